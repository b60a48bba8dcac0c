/** The contributors' cohort in figures. */
import type { AlphaCohortReport } from "#common/api/admin/metrics.ts";
import { Chart } from "#ui/chart/index.tsx";
import { StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { formatCompactCount, formatDateTime } from "../../lib/format.ts";
import { loadAlphaCohort } from "./api.ts";

/**
 * Loads one report and lays it out as titled groups of figures, with a bar chart of the months
 * below. The nested report is first turned into a table of title, label and value, which one loop
 * then renders, so a further figure needs only an entry in that table. Without months the chart
 * and its heading are left out.
 */
function Cohort({ report }: { report: AlphaCohortReport }) {
  const {
    cohort,
    engagement,
    contribution_distribution: events,
    funnel,
    retention_by_month: months,
  } = report;
  // The groups and their figures appear in the order written here, since Object.entries keeps the
  // order of such keys. The texts are also the React keys: a title must be unique among the
  // groups, and a label within its group.
  const groups = {
    "Cohort size": {
      "Active contributors": cohort.active,
      "Total ever joined": cohort.total_ever,
      Withdrawals: cohort.withdrawal_count,
    },
    Engagement: {
      "Daily active contributors": engagement.dac,
      "Weekly active contributors": engagement.wac,
      "Median events/day": engagement.median_events_per_day,
    },
    "Contribution distribution": {
      "P50 events/contributor": events.p50,
      "P90 events/contributor": events.p90,
      "P99 events/contributor": events.p99,
    },
    "Recent signup funnel (30 days)": { "New signups": funnel.recent_signups, Withdrawn: funnel.withdrawn },
  };
  // All figures pass through the same compact format. For the chart's axis a month is cut to its
  // first seven characters, so 2025-03-01 becomes 2025-03.
  return (
    <>
      <p className="note">As of: {formatDateTime(report.as_of)}</p>
      {Object.entries(groups).map(([title, figures]) => (
        <ReportSection key={title} title={title}>
          <StatGrid>
            {Object.entries(figures).map(([label, value]) => (
              <StatTile key={label} label={label} value={formatCompactCount(value)} />
            ))}
          </StatGrid>
        </ReportSection>
      ))}
      {months.length > 0 && (
        <ReportSection title="Active contributors by month">
          <Chart
            label="Active contributors by month"
            type="bar"
            height={160}
            rows={months}
            x={({ month }) => month.slice(0, 7)}
            series={[{ key: "active_contributors", label: "contributors" }]}
          />
        </ReportSection>
      )}
    </>
  );
}

export default function AlphaCohortMetrics() {
  // Cohort is created only in the function that receives the loaded report, so it takes the report
  // apart without checking for a missing one. An error with an empty message falls back to
  // "Failed".
  const loaded = useLoad(loadAlphaCohort);
  return (
    <ReportPage
      title="Alpha Cohort Metrics"
      lead="Aggregates only — no personal information. Admin only. This service has no contributor programme."
    >
      <ReportState
        of={loaded}
        loading="Loading alpha cohort metrics..."
        failure={loaded.error?.message || "Failed"}
      >
        {(report) => <Cohort report={report} />}
      </ReportState>
    </ReportPage>
  );
}
