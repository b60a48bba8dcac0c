/** How much of a limit is used, and when it starts anew in the user's own time. */
import type { BudgetStanding } from "#common/api/budgets.ts";
import { Meter } from "#ui/index.ts";
import { formatStart, formatUsd } from "../../../lib/format.ts";
import "../usage.css";

const NEAR_LIMIT = 0.9;

export function StandingMeter({ standing }: { standing: BudgetStanding }) {
  const { name, metric, used, quota, starts_anew } = standing;
  const text =
    metric === "tokens"
      ? `${Math.round(used).toLocaleString()} of ${quota.toLocaleString()} tokens`
      : `${formatUsd(used)} of ${formatUsd(quota)}`;
  return (
    <div className="budget-standing">
      <Meter
        label={`${name}: used`}
        value={used}
        max={quota}
        tone={used >= quota * NEAR_LIMIT ? "danger" : "cost"}
        start={text}
      />
      <p className="note">starts anew {formatStart(starts_anew)}</p>
    </div>
  );
}
