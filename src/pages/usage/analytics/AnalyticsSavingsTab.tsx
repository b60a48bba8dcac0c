/** What this month's calls cost against the baseline rates. */
import { Link } from "react-router";
import type { AnalyticsSummary } from "#common/api/usage/analytics.ts";
import { SAVINGS_MIN_SESSIONS } from "#common/usage.ts";
import { Chart } from "#ui/chart/index.tsx";
import { Disclosure, Meter, StatTile, useLoad } from "#ui/index.ts";
import { ReportSection, ReportState } from "../../../components/report/index.ts";
import { formatDollars } from "../../../lib/format.ts";
import { loadSummary } from "../api.ts";
import { CONTEXT_SAVINGS, DOLLAR_CHART, ROUTING_SAVINGS } from "../formats.ts";
import { ANALYTICS_FAILURE } from "./panelParts.tsx";

/**
 * Shows the month's savings, a cost comparison over time and an explanation of the terms.
 * AnalyticsSavingsTab loads one summary and passes it to MonthSavings, which shows either the
 * amount saved or the progress towards the number of sessions needed. The comparison chart depends
 * on the sparkline alone, so it can appear while the savings are still held back. The amounts are
 * displayed as the summary gives them; nothing is subtracted here.
 */
function MonthSavings({ summary }: { summary: AnalyticsSummary }) {
  // The flag in the summary decides, not a comparison with SAVINGS_MIN_SESSIONS, so the limit
  // shown below must agree with the rule behind the flag. The non-breaking spaces around the dot
  // in the note keep it on one line with the words on both sides.
  if (summary.has_enough_data)
    return (
      <StatTile
        label={`${ROUTING_SAVINGS} this month`}
        value={formatDollars(summary.savings_usd)}
        tone="good"
        note={`Your spend: ${formatDollars(summary.actual_cost_usd)}\u00a0·\u00a0Without Corvane: ${formatDollars(summary.baseline_cost_usd)}`}
      />
    );
  // One constant feeds the title, the meter's end and its text, so these three change together.
  return (
    <ReportSection title={`${ROUTING_SAVINGS} appear after ${SAVINGS_MIN_SESSIONS}+ sessions`}>
      <Meter
        label="Sessions this month"
        value={summary.total_messages}
        max={SAVINGS_MIN_SESSIONS}
        start={`${summary.total_messages} / ${SAVINGS_MIN_SESSIONS} sessions this month`}
      />
    </ReportSection>
  );
}

export function AnalyticsSavingsTab() {
  const loaded = useLoad(loadSummary);
  // The explanation describes a rule that is applied before the summary arrives: with a baseline
  // of 3 and an actual cost of 5, the savings would be 0 and not -2. If that rule changes, this
  // text has to follow. The token rates are given 6 decimals because with two they would read as
  // zero. DOLLAR_CHART is spread last, so a setting in it wins over one of the same name written
  // before it.
  return (
    <ReportState of={loaded} failure={ANALYTICS_FAILURE}>
      {(summary) => (
        <>
          <MonthSavings summary={summary} />
          {summary.sparkline.length > 0 && (
            <ReportSection title="3-month cost comparison">
              <Chart
                label="3-month cost comparison"
                type="line"
                height={200}
                rows={summary.sparkline}
                x={(point) => point.month_key}
                series={[
                  { key: "actual_cost_usd", label: "Actual", color: "cost" },
                  { key: "baseline_cost_usd", label: "Without Corvane" },
                ]}
                openEnd
                {...DOLLAR_CHART}
              />
            </ReportSection>
          )}
          <Disclosure summary="How is this calculated?">
            <div className="stack lead">
              <p>
                <strong>Actual cost</strong> is what you paid through Corvane using smart model routing.
              </p>
              <p>
                <strong>Baseline cost</strong> is what the same token usage would have cost at Claude Opus 3
                rates ({formatDollars(0.000003, 6)}/input token, {formatDollars(0.000015, 6)}/output token).
              </p>
              <p>
                <strong>{ROUTING_SAVINGS}</strong> = max(0, Baseline − Actual). Negative savings are shown as{" "}
                {formatDollars(0, 0)}.
              </p>
              <p>
                <strong>{CONTEXT_SAVINGS}</strong> are another figure: what was left out of requests, or read
                from a vendor's cache.{" "}
                <Link className="link" to="/app/finops">
                  See them under Savings
                </Link>
                .
              </p>
            </div>
          </Disclosure>
        </>
      )}
    </ReportState>
  );
}
