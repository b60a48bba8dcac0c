/** This month's model cost, the budget guard and the spend per vendor. Read again whenever the window is focused. */

import { useContext, useEffect } from "react";
import { formatDecimal } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { vendorLabel } from "#common/vendors.ts";
import { AlertLine, Button, cx, DescriptionList, LoadingState, useLoad } from "#ui/index.ts";
import { AccountChanges } from "../../app/shellState.ts";
import { systemBridge, type UsageDashboard } from "../../lib/bridge/index.ts";
import { formatCount, formatMoney } from "../../lib/format.ts";

/**
 * Keyed by the scope type, so a scope added to UsageDashboard fails to compile until it has a note
 * here.
 */
const SCOPE_NOTES: Record<UsageDashboard["scope"], string> = {
  computer: "These are the calls of this computer that no account counts. Months begin at midnight UTC.",
  account:
    "These are your account's calls, from the web app and all your computers, and those of this computer that it never learns of: Private, Local only or signed out. Months begin at midnight UTC.",
  "account-last-known":
    "Your account can't be asked right now. These are its last known figures, with this computer's calls since.",
};

/**
 * Chooses between three views. Once there is data, Dashboard is drawn, even if a later read
 * failed. Without data, an error gives a full message with a retry button, and the lack of both
 * means that the first read is still running.
 */
export function UsageSection() {
  // The value of the AccountChanges context goes in as the revision, which ties the figures to the
  // account as well as to the window's focus.
  const { data, error, reload } = useLoad(systemBridge.getUsageDashboard, {
    revision: useContext(AccountChanges),
  });

  // Subscribes again whenever reload gets a new identity, so the listener cannot hold on to an
  // outdated one.
  useEffect(() => {
    // Kept in a constant because removeEventListener needs the very function that was added. A
    // fresh arrow in the cleanup would leave the old listener in place.
    const again = () => void reload();
    window.addEventListener("focus", again);
    return () => window.removeEventListener("focus", again);
  }, [reload]);

  // Data is tested before the error on purpose. When a reload fails after an earlier success, the
  // last figures stay on screen and the error becomes a line above them. Testing the error first
  // would replace the figures with the full-page message.
  if (data) return <Dashboard dashboard={data} error={error?.message} onRetry={reload} />;
  return (
    <div className="billing-pane billing-pane--centered">
      {error ? (
        <>
          <h2 className="title">Usage needs attention</h2>
          <p role="alert">{error.message}</p>
          <Button variant="primary" onClick={() => void reload()}>
            Try again
          </Button>
        </>
      ) : (
        <>
          <h2 className="title">Loading account usage</h2>
          <LoadingState inline label="Reading this month's usage and budget…" />
        </>
      )}
    </div>
  );
}

/**
 * Draws the figures of one dashboard and keeps no state. Averages that are undefined appear as a
 * dash and not as 0, because no measurement is different from a measured zero.
 */
function Dashboard({
  dashboard: { scope, usage, budget, vendorSpend },
  error,
  onRetry,
}: {
  dashboard: UsageDashboard;
  /**
   * Set only when a read failed while older figures were still at hand, so it is shown together
   * with them and not in their place.
   */
  error: string | undefined;
  onRetry(): Promise<void>;
}) {
  // Adds the estimated spend of the vendor rows to usage.costUsd, from which the sum starts. With
  // a cost of 2.00 and rows of 1.50 and 0.25 the card shows 3.75, and with no rows it shows 2.00.
  // The sum is right only as long as usage.costUsd does not already contain the vendor rows, which
  // would then count twice.
  const costUsd = vendorSpend.reduce((sum, { estimatedUsd }) => sum + estimatedUsd, usage.costUsd);
  return (
    <div className="billing-pane">
      <header>
        <h2 className="moment">Usage you can understand</h2>
        <p className="lead">
          Model spend and limits in one place. Vendor figures are estimates, never what a vendor itself
          charges.
        </p>
      </header>
      {error && <AlertLine onRetry={() => void onRetry()}>{error}</AlertLine>}
      <div className="billing-cards">
        <section aria-label="This month">
          <h3 className="heading">This month</h3>
          <p className="billing-cards__figure">
            <strong className="moment cost">{formatMoney(costUsd)}</strong> estimated model cost
          </p>
          <DescriptionList
            pairs={[
              ["Tokens", formatCount(usage.inputTokens + usage.outputTokens), "number"],
              [
                "Average latency",
                usage.averageLatencyMs === undefined ? "—" : `${formatCount(usage.averageLatencyMs)} ms`,
                "number",
              ],
              [
                "Quality signal",
                usage.averageQuality === undefined ? "—" : `${formatDecimal(usage.averageQuality)} / 5`,
                "number",
              ],
            ]}
          />
        </section>
        <section aria-label="Budget guard" className={cx(budget.blocked && "billing-cards__blocked")}>
          <h3 className="heading">Budget guard</h3>
          <p className="billing-cards__figure">
            <strong className="moment">{budget.blocked ? "Paused" : "Healthy"}</strong> {budget.mode} mode
          </p>
          <p className="note">
            {budget.blocked
              ? "Smart and Incognito are paused until the budget changes or resets. Private mode still answers, and so do models that cost nothing, unless the budget counts tokens."
              : "No account budget block is active."}
          </p>
          {budget.mode === "shared keys" && (
            <p className="note">
              A team's budget, which can stop questions on its keys, stands in the web app under Usage and
              Budgets.
            </p>
          )}
        </section>
      </div>
      <section aria-label="Vendor spend">
        <h3 className="heading">Vendor spend</h3>
        {vendorSpend.length === 0 ? (
          <p className="note">No vendor-key spend was estimated this month.</p>
        ) : (
          <table className="table">
            <tbody>
              {vendorSpend.map((row) => (
                <tr key={row.vendor}>
                  <th scope="row">{vendorLabel(row.vendor)}</th>
                  <td className="number">{pluralize(row.calls, "call")}</td>
                  <td className="number cost">{formatMoney(row.estimatedUsd)}</td>
                </tr>
              ))}
            </tbody>
          </table>
        )}
      </section>
      <p className="note">{SCOPE_NOTES[scope]}</p>
    </div>
  );
}
