/** How answers were rated and used. */

import { ThumbsDown, ThumbsUp } from "lucide-react";
import type { QualitySignals } from "#common/api/usage/analytics.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Chart } from "#ui/chart/index.tsx";
import { StatGrid, StatTile, SvgIcon } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";
import { formatPercent } from "../../../lib/format.ts";
import { loadQuality } from "../api.ts";
import { DayPanel, NoData } from "./panelParts.tsx";

function Quality({ signals }: { signals: QualitySignals }) {
  if (signals.total === 0) return <NoData />;
  return (
    <>
      <StatGrid>
        <StatTile
          label={
            <>
              <SvgIcon of={ThumbsUp} small /> Positive
            </>
          }
          value={`${signals.thumbs_up_pct}%`}
        />
        <StatTile
          label={
            <>
              <SvgIcon of={ThumbsDown} small /> Negative
            </>
          }
          value={formatPercent(signals.thumbs_down / signals.total)}
        />
        <StatTile label="Retry rate" value={`${signals.retry_pct}%`} />
        <StatTile label="Copy rate" value={`${signals.copy_pct}%`} />
      </StatGrid>
      <ReportSection title="Positive rate by vendor" note="Of all answers, rated or not">
        <Chart
          label="Rate by vendor"
          type="bar"
          height={200}
          domain={[0, 100]}
          rows={signals.by_vendor}
          x={(row) => vendorLabel(row.vendor)}
          series={[{ key: "thumbs_up_pct", label: "Positive rate" }]}
          formatValue={(value) => `${value}%`}
        />
      </ReportSection>
    </>
  );
}

export const AnalyticsQualityTab = () => (
  <DayPanel title="Quality Signals" load={loadQuality}>
    {(signals) => <Quality signals={signals} />}
  </DayPanel>
);
