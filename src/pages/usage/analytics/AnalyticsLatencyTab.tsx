/** Response times, of all answers and by vendor. */

import type { LatencyStats } from "#common/api/usage/analytics.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Chart } from "#ui/chart/index.tsx";
import { type Column, DataTable, StatGrid, StatTile } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";
import { formatDollars } from "../../../lib/format.ts";
import { loadLatency } from "../api.ts";
import { Milliseconds } from "./Milliseconds.tsx";
import { DayPanel, NoData } from "./panelParts.tsx";

/**
 * Shows response times and cache figures from one LatencyStats record, which DayPanel loads and
 * passes to Latency. The tiles read the totals, while the chart and the table read the same
 * by_vendor rows, so a vendor's bars and its table row agree. formatTime serves both of them,
 * which keeps their figures alike: 1234 reads "1,234ms" in an American English locale.
 */
const formatTime = (value: number) => `${value.toLocaleString()}ms`;
const COLUMNS: Column<LatencyStats["by_vendor"][number]>[] = [
  { key: "vendor", header: "Vendor", cell: (row) => vendorLabel(row.vendor) },
  { key: "median", header: "Median", numeric: true, cell: (row) => formatTime(row.p50_ms) },
  { key: "slow", header: "95th percentile", numeric: true, cell: (row) => formatTime(row.p95_ms) },
];
/**
 * One text names both the section and its chart, so the heading and the chart's label cannot drift
 * apart.
 */
const BY_VENDOR = "Median and 95th percentile response time by vendor";

function Latency({ stats }: { stats: LatencyStats }) {
  // The panel gives way to NoData only if the overall median and the vendor rows are both missing.
  // The test is for undefined, so a median of 0 counts as a figure. If vendors exist without an
  // overall median, the tiles are drawn and Milliseconds shows a dash for it.
  if (stats.p50_ms === undefined && stats.by_vendor.length === 0) return <NoData />;
  return (
    <>
      <StatGrid>
        <StatTile label="Median response time" value={<Milliseconds value={stats.p50_ms} />} />
        <StatTile label="95th percentile response time" value={<Milliseconds value={stats.p95_ms} />} />
        <StatTile
          label="Cache hit rate"
          value={`${stats.cache_hit_pct}%`}
          note="of all input came from the vendors' own caches"
        />
        <StatTile label="Saved by caches" value={formatDollars(stats.cache_saved_usd)} tone="good" />
      </StatGrid>
      <ReportSection title={BY_VENDOR}>
        <Chart
          label={BY_VENDOR}
          type="bar"
          named
          height={200}
          rows={stats.by_vendor}
          x={(row) => vendorLabel(row.vendor)}
          series={[
            { key: "p50_ms", label: "Median" },
            { key: "p95_ms", label: "95th percentile" },
          ]}
          formatValue={formatTime}
        />
        <DataTable
          label="Response times"
          columns={COLUMNS}
          rows={stats.by_vendor}
          rowKey={(row) => row.vendor}
        />
      </ReportSection>
    </>
  );
}

/**
 * DayPanel supplies the record, so Latency holds no loading state and can be drawn from stats
 * alone.
 */
export const AnalyticsLatencyTab = () => (
  <DayPanel title="Latency & Cache" load={loadLatency}>
    {(stats) => <Latency stats={stats} />}
  </DayPanel>
);
