/** What each vendor has cost, over all time. */

import type { AnalyticsSummary } from "#common/api/usage/analytics.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Chart } from "#ui/chart/index.tsx";
import { type Column, DataTable, PaneEmptyState, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { ReportSection, ReportState } from "../../../components/report/index.ts";
import { formatCompactCount, formatDollars, formatPercent } from "../../../lib/format.ts";
import { loadSummary } from "../api.ts";
import { DOLLAR_CHART } from "../formats.ts";
import { REPORT_FAILURE } from "./reportParts.ts";

/**
 * Turns the summary into two tiles, a bar chart and a table with a row for each vendor. CostReport
 * loads the summary and leaves waiting and failure to ReportState. The columns are built inside
 * CostFigures because their footers carry the totals of this very summary, which come from the
 * service and are not added up from the rows.
 */
function CostFigures({ summary: { totals, by_vendor } }: { summary: AnalyticsSummary }) {
  // Decided by the rows and not by the cost, so vendors whose calls cost nothing still get the
  // full report.
  if (by_vendor.length === 0)
    return <PaneEmptyState text="No cost data yet — start chatting to see vendor breakdown." />;
  // Each text is used twice, in a tile and in a footer, so the two can't be formatted differently.
  const [calls, cost] = [totals.calls.toLocaleString(), formatDollars(totals.cost_usd)];
  const columns: Column<(typeof by_vendor)[number]>[] = [
    { key: "vendor", header: "Vendor", cell: (row) => vendorLabel(row.vendor), footer: "Total" },
    {
      key: "calls",
      header: "Calls",
      numeric: true,
      cell: (row) => row.calls.toLocaleString(),
      footer: calls,
    },
    {
      key: "tokens",
      header: "Tokens",
      numeric: true,
      cell: (row) => formatCompactCount(row.tokens),
      footer: formatCompactCount(totals.tokens),
    },
    {
      key: "cost",
      header: "Cost",
      numeric: true,
      className: "cost",
      cell: (row) => formatDollars(row.cost),
      footer: cost,
    },
    {
      key: "share",
      header: "Share",
      numeric: true,
      // If the total is 0, && yields that 0 and the division is skipped, which would otherwise
      // give NaN. A vendor with $1 of $4 passes 0.25 on.
      cell: (row) => formatPercent(totals.cost_usd && row.cost / totals.cost_usd),
      footer: "100%",
    },
  ];
  return (
    <>
      <StatGrid>
        <StatTile label="Total cost" value={cost} tone="cost" />
        <StatTile label="Total calls" value={calls} />
      </StatGrid>
      <ReportSection title="Cost by vendor">
        <Chart
          label="Cost by vendor"
          type="bar"
          named
          height={260}
          rows={by_vendor}
          x={(row) => vendorLabel(row.vendor)}
          series={[{ key: "cost", label: "Cost", color: "cost" }]}
          {...DOLLAR_CHART}
        />
      </ReportSection>
      <DataTable label="Vendors" columns={columns} rows={by_vendor} rowKey={(row) => row.vendor} />
    </>
  );
}

export function CostReport() {
  // Passed without a window, which is what the note "All time" rests on; UsageReport calls the
  // same function with a `from`.
  const loaded = useLoad(loadSummary);
  return (
    <>
      <ReportSection title="Cost breakdown" note="All time" />
      <ReportState of={loaded} failure={REPORT_FAILURE}>
        {(summary) => <CostFigures summary={summary} />}
      </ReportState>
    </>
  );
}
