/** Limits that hold besides the account's budget rules: its spend limits, and the budgets of administrators. */
import type { BudgetStanding } from "#common/api/budgets.ts";
import { Card } from "#ui/index.ts";
import { StandingMeter } from "./StandingMeter.tsx";

/**
 * The standings are shown as they are passed in, with no filtering here. Each name serves as the
 * key, so two standings must not share one.
 */
export function OtherLimits({ standings }: { standings: readonly BudgetStanding[] }) {
  // Without standings nothing is rendered, so no card with a bare heading is left on the page.
  if (standings.length === 0) return null;
  return (
    <Card>
      <h2 className="heading">Other limits on your spending</h2>
      <ul className="stack">
        {standings.map((standing) => (
          <li key={standing.name}>
            <p>{standing.name}</p>
            <StandingMeter standing={standing} />
            {standing.set_by === "administrator" && (
              <p className="note">Ask an administrator of this service if you need more.</p>
            )}
          </li>
        ))}
      </ul>
    </Card>
  );
}
