/** How answers were rated and used. */

import { ThumbsDown, ThumbsUp } from "lucide-react";
import type { QualitySignals } from "#common/api/usage/analytics.ts";
import { pluralize } from "#common/text.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Chart } from "#ui/chart/index.tsx";
import { type Column, DataTable, StatGrid, StatTile, SvgIcon } from "#ui/index.ts";
import { ReportSection } from "../../../components/report/index.ts";
import { formatPercent } from "../../../lib/format.ts";
import { loadQuality } from "../api.ts";
import { DayPanel, NoData } from "./panelParts.tsx";

/**
 * Shows ratings, retries and copies from one QualitySignals record, which DayPanel loads and
 * passes to Quality. Two bases are in play: the positive and negative tiles are shares of the
 * rated answers, while retry and copy rates are shares of all answers, and the note under each
 * tile says which. The chart and the table by vendor share the same rows, and they appear only if
 * something was rated.
 */
const COLUMNS: Column<QualitySignals["by_vendor"][number]>[] = [
  { key: "vendor", header: "Vendor", cell: (row) => vendorLabel(row.vendor) },
  { key: "positive", header: "Positive", numeric: true, cell: (row) => `${row.thumbs_up_pct}%` },
  { key: "rated", header: "Rated answers", numeric: true, cell: (row) => row.rated.toLocaleString() },
];

function Quality({ signals }: { signals: QualitySignals }) {
  // No answers at all ends the panel here. Answers without ratings go on, as retry and copy rates
  // still have a meaning.
  if (signals.total === 0) return <NoData />;
  const ofAll = `of all ${signals.total.toLocaleString()} answers`;
  // Guards the shares of rated answers. Without it, a period with no ratings would divide 0 by 0
  // for the negative tile and show a positive rate that rests on nothing.
  const isRated = signals.rated > 0;
  const ofRated = isRated ? `of ${pluralize(signals.rated, "rated answer")}` : "no answer was rated";
  // The positive share arrives as a finished percentage, but the negative one is worked out here
  // as a fraction: 2 thumbs down among 8 rated answers pass 0.25 to formatPercent. The chart's
  // domain is fixed at 0 to 100, so that bars of 90 and 95 keep their true proportion.
  return (
    <>
      <StatGrid>
        <StatTile
          label={
            <>
              <SvgIcon of={ThumbsUp} small /> Positive
            </>
          }
          value={isRated ? `${signals.thumbs_up_pct}%` : "—"}
          note={ofRated}
        />
        <StatTile
          label={
            <>
              <SvgIcon of={ThumbsDown} small /> Negative
            </>
          }
          value={isRated ? formatPercent(signals.thumbs_down / signals.rated) : "—"}
          note={ofRated}
        />
        <StatTile label="Retry rate" value={`${signals.retry_pct}%`} note={ofAll} />
        <StatTile label="Copy rate" value={`${signals.copy_pct}%`} note={ofAll} />
      </StatGrid>
      {isRated && (
        <ReportSection title="Positive rate by vendor">
          <Chart
            label="Rate by vendor"
            type="bar"
            named
            height={200}
            domain={[0, 100]}
            rows={signals.by_vendor}
            x={(row) => vendorLabel(row.vendor)}
            series={[{ key: "thumbs_up_pct", label: "Positive rate" }]}
            formatValue={(value) => `${value}%`}
          />
          <DataTable
            label="Ratings"
            columns={COLUMNS}
            rows={signals.by_vendor}
            rowKey={(row) => row.vendor}
          />
        </ReportSection>
      )}
    </>
  );
}

export const AnalyticsQualityTab = () => (
  <DayPanel title="Quality Signals" load={loadQuality}>
    {(signals) => <Quality signals={signals} />}
  </DayPanel>
);
