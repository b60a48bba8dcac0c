/** Spending by day, vendor and conversation, with the month's forecast. */
import type { FinopsSpendSummary } from "#common/api/usage/analytics.ts";
import { roundTo, sumByKey } from "#common/figures.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Chart, DonutChart } from "#ui/chart/index.tsx";
import { cx, StatGrid, StatTile } from "#ui/index.ts";
import { ReportColumns, ReportSection } from "../../../components/report/index.ts";
import { formatDollars, formatUtcDay } from "../../../lib/format.ts";
import { loadFinopsSummary } from "../api.ts";
import { DOLLAR_CHART, lookOfVendor, shortenId } from "../formats.ts";
import { DayPanel, NoData } from "./panelParts.tsx";

/**
 * Draws one spending summary as tiles, a line by day, a donut by vendor and a list of
 * conversations. DayPanel gets the loader and a child function, and that function passes the
 * summary to Spending. The tiles, the days and the conversations are shown as they arrive, while
 * the vendor totals are added up here from daily_breakdown. Nothing in this code ties those totals
 * to the monthly figure, so the two can differ.
 */
const FORECAST_WARNING_USD = 5;

/**
 * The forecast tile warns above FORECAST_WARNING_USD and not at it: a forecast of exactly 5 is
 * still "good", and 5.01 is a "warning".
 */
function Spending({ summary }: { summary: FinopsSpendSummary }) {
  const { days, daily_breakdown, top_conversations: conversations } = summary;
  // Rows of the same vendor are added up first, then rounded, then sorted with the largest first.
  // Rounding after the sum removes floating-point residue: 0.1 and 0.2 add up to
  // 0.30000000000000004, which becomes 0.3. The sort works in place, but on the new array that map
  // returns, so the loaded summary stays as it was.
  const vendors = [
    ...sumByKey(
      daily_breakdown,
      (row) => row.vendor,
      (row) => row.cost_usd,
    ),
  ]
    .map(([vendor, sum]) => ({ vendor, value: roundTo(sum, 4) }))
    .sort((a, b) => b.value - a.value);
  // Each section leaves itself out when it has no rows, so that no empty chart is drawn. NoData
  // depends on vendors and conversations together and takes no account of days: it appears when
  // both lists are empty, even if the daily line is shown above it.
  return (
    <>
      <StatGrid>
        <StatTile label="This month" value={formatDollars(summary.monthly_total_usd)} tone="cost" />
        <StatTile label="Daily average over 7 days" value={formatDollars(summary.daily_avg_usd)} />
        <StatTile
          label="Month forecast"
          value={formatDollars(summary.forecast_usd, 2)}
          tone={summary.forecast_usd > FORECAST_WARNING_USD ? "warning" : "good"}
        />
      </StatGrid>
      {days.length > 0 && (
        <ReportSection title="Daily spend">
          <Chart
            label="Daily spend"
            type="line"
            height={160}
            rows={days}
            x={({ day }) => formatUtcDay(day)}
            series={[{ key: "cost_usd", label: "Cost", color: "cost" }]}
            openEnd
            {...DOLLAR_CHART}
          />
        </ReportSection>
      )}
      <ReportColumns>
        {vendors.length > 0 && (
          <ReportSection title="By vendor">
            <DonutChart
              label="By vendor"
              valueLabel="Cost"
              height={160}
              slices={vendors.map(({ vendor, value }) => ({
                label: vendorLabel(vendor),
                value,
                look: lookOfVendor(vendor),
              }))}
              formatValue={(value) => formatDollars(value)}
            />
          </ReportSection>
        )}
        {conversations.length > 0 && (
          <ReportSection title="Top conversations by cost">
            <ul className="report-list report-list--tight">
              {conversations.map(({ session_id, name, calls, cost_usd }) => (
                <li key={session_id}>
                  <p className="report-line">
                    <span className={cx("report-line__grow", !name && "report-mono")}>
                      {name ?? shortenId(session_id)}
                    </span>
                    <span className="note">{calls} calls</span>
                    <span className="cost">{formatDollars(cost_usd)}</span>
                  </p>
                </li>
              ))}
            </ul>
          </ReportSection>
        )}
        {vendors.length + conversations.length === 0 && <NoData />}
      </ReportColumns>
    </>
  );
}

/**
 * The child is a function because the summary exists only once the load has given one.
 */
export const AnalyticsFinopsTab = () => (
  <DayPanel title="Spending — AI Cost Visibility" load={loadFinopsSummary}>
    {(summary) => <Spending summary={summary} />}
  </DayPanel>
);
