/** Calls, tokens and cost of 7, 30 or 90 days. */
import { useState } from "react";
import type { AnalyticsSummary } from "#common/api/usage/analytics.ts";
import type { DayWindow } from "#common/api/usage/periods.ts";
import { Chart } from "#ui/chart/index.tsx";
import { type Column, DataTable, PaneEmptyState, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { PillSelector, ReportColumns, ReportSection, ReportState } from "../../../components/report/index.ts";
import { formatCompactCount, formatDollars, formatUtcDay } from "../../../lib/format.ts";
import { loadSummary } from "../api.ts";
import { DOLLAR_CHART } from "../formats.ts";
import { REPORT_FAILURE } from "./reportParts.ts";

/**
 * Loads the summary anew for the window picked and draws it as tiles, two charts and a table.
 * UsageReport owns the window and the load, UsageFigures turns the totals into one list of
 * finished texts for tiles and table alike, and UsageCharts draws the days. Without any days only
 * the charts give way to a sentence; tiles and table remain.
 */
const METRIC_COLUMNS: Column<{ label: string; value: string }>[] = [
  { key: "label", header: "Metric", cell: (row) => row.label },
  { key: "value", header: "Value", numeric: true, cell: (row) => row.value },
];

function UsageCharts({ daily }: Pick<AnalyticsSummary, "daily">) {
  if (daily.length === 0) return <PaneEmptyState text="No activity in this period" />;
  // Spread into both charts, so that they share the same days, labels and height and can be
  // compared side by side.
  const days = {
    rows: daily,
    x: ({ date }: (typeof daily)[number]) => formatUtcDay(date),
    height: 240,
    openEnd: true,
  };
  // Cost has its own axis on the right, because 400 calls and $2 on one scale would press the cost
  // flat against zero. Only formatTick is taken from DOLLAR_CHART, since spreading all of it would
  // write the calls as dollars too. It uses the fewest decimals that lose nothing, from two to
  // four: 0.125 gets three.
  return (
    <ReportColumns>
      <ReportSection title="Traffic and cost">
        <Chart
          label="Traffic and cost"
          type="line"
          {...days}
          series={[
            { key: "calls", label: "Calls" },
            { key: "cost_usd", label: "Cost", color: "cost", axis: "right", format: DOLLAR_CHART.formatTick },
          ]}
        />
      </ReportSection>
      <ReportSection title="Token volume">
        <Chart
          label="Token volume"
          type="bar"
          stacked
          {...days}
          series={[
            { key: "tokens_in", label: "Tokens in" },
            { key: "tokens_out", label: "Tokens out" },
          ]}
          formatValue={formatCompactCount}
        />
      </ReportSection>
    </ReportColumns>
  );
}

function UsageFigures({ summary: { totals, daily } }: { summary: AnalyticsSummary }) {
  // The label is also the key of the tile and of the table row, so no two metrics may share one.
  const metrics = [
    { label: "Total conversations", value: totals.sessions.toLocaleString() },
    { label: "Total API calls", value: totals.calls.toLocaleString() },
    { label: "Tokens in", value: formatCompactCount(totals.tokens_in) },
    { label: "Tokens out", value: formatCompactCount(totals.tokens_out) },
    { label: "Total cost", value: formatDollars(totals.cost_usd) },
  ];
  return (
    <>
      <StatGrid>
        {metrics.map((metric) => (
          <StatTile key={metric.label} {...metric} />
        ))}
      </StatGrid>
      <UsageCharts daily={daily} />
      <DataTable label="Usage summary" columns={METRIC_COLUMNS} rows={metrics} rowKey={(row) => row.label} />
    </>
  );
}

export function UsageReport() {
  const [range, setRange] = useState<DayWindow>("7d");
  // The window goes into the request and into the key; without the key a new choice would not be
  // told to useLoad.
  const loaded = useLoad(() => loadSummary({ from: range }), { key: range });
  return (
    <>
      <ReportSection
        title="Usage summary"
        actions={
          <PillSelector label="Range" options={["7d", "30d", "90d"]} value={range} onChange={setRange} />
        }
      />
      <ReportState of={loaded} failure={REPORT_FAILURE}>
        {(summary) => <UsageFigures summary={summary} />}
      </ReportState>
    </>
  );
}
