/** How much of a limit is used, and when it starts anew in the user's own time. */
import type { BudgetStanding } from "#common/api/budgets.ts";
import { Meter } from "#ui/index.ts";
import { formatDollars, formatStart } from "../../../lib/format.ts";

const NEAR_LIMIT = 0.9;

export function StandingMeter({ standing }: { standing: BudgetStanding }) {
  const { name, metric, used, quota, starts_anew } = standing;
  const format = (amount: number, decimals?: number) =>
    metric === "tokens" ? `${Math.round(amount).toLocaleString()} tokens` : formatDollars(amount, decimals);
  return (
    <Meter
      label={`${name}: used`}
      value={used}
      max={quota}
      className="budget-standing"
      tone={used >= quota * NEAR_LIMIT ? "danger" : "cost"}
      start={`${format(used)} of ${format(quota, 2)}`}
      end={`starts anew ${formatStart(starts_anew)}`}
    />
  );
}
