/** Response times, of all answers and by vendor. */

import type { LatencyStats } from "#common/api/usage/analytics.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Chart } from "#ui/chart/index.tsx";
import { StatGrid, StatTile } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";
import { loadLatency } from "../api.ts";
import { Milliseconds } from "./Milliseconds.tsx";
import { DayPanel, NoData } from "./panelParts.tsx";

const BY_VENDOR = "Median and 95th percentile response time by vendor";

function Latency({ stats }: { stats: LatencyStats }) {
  if (stats.p50_ms === undefined && stats.by_vendor.length === 0) return <NoData />;
  return (
    <>
      <StatGrid>
        <StatTile label="Median response time" value={<Milliseconds value={stats.p50_ms} />} />
        <StatTile label="95th percentile response time" value={<Milliseconds value={stats.p95_ms} />} />
        <StatTile label="Cache hit rate" value={`${stats.cache_hit_pct}%`} note="answers are not cached" />
        <StatTile label="Average time saved" value={<Milliseconds value={stats.avg_cache_saved_ms} />} />
      </StatGrid>
      <ReportSection title={BY_VENDOR}>
        <Chart
          label={BY_VENDOR}
          type="bar"
          height={200}
          rows={stats.by_vendor}
          x={(row) => vendorLabel(row.vendor)}
          series={[
            { key: "p50_ms", label: "Median" },
            { key: "p95_ms", label: "95th percentile" },
          ]}
          formatValue={(value) => `${value}ms`}
        />
      </ReportSection>
    </>
  );
}

export const AnalyticsLatencyTab = () => (
  <DayPanel title="Latency & Cache" load={loadLatency}>
    {(stats) => <Latency stats={stats} />}
  </DayPanel>
);
