/** This month's four counters of protection, and what each means. */
import { Link } from "react-router";
import type { PrivacyStats } from "#common/api/usage/analytics.ts";
import { Chart } from "#ui/chart/index.tsx";
import { type Column, DataTable, StatGrid, StatTile, useLoad } from "#ui/index.ts";
import { ReportSection, ReportState } from "../../../components/report/index.ts";
import { loadPrivacyStats } from "../api.ts";
import { PRIVACY_COUNTERS } from "../privacyCounters.ts";
import { REPORT_FAILURE } from "./reportParts.ts";

/**
 * Joins the fixed list of counters with the month's numbers and shows the result three times: as
 * tiles, as bars, and as a table that adds the explanations. PrivacyReport does the loading,
 * PrivacyFigures the joining. A counter added to PRIVACY_COUNTERS turns up in all three places
 * without a change here.
 */
const COLUMNS: Column<(typeof PRIVACY_COUNTERS)[number] & { count: number }>[] = [
  { key: "label", header: "Counter", cell: (row) => row.label },
  { key: "description", header: "What it means", cell: (row) => row.description },
  { key: "count", header: "Count", numeric: true, cell: (row) => row.count.toLocaleString() },
];

function PrivacyFigures({ stats }: { stats: PrivacyStats }) {
  // The list sets the order and the statistics only fill in numbers, so a counter at 0 keeps its
  // row. If dlp_hits is 3, the first row is "Secrets redacted" with a count of 3.
  const rows = PRIVACY_COUNTERS.map((counter) => ({ ...counter, count: stats[counter.key] }));
  return (
    <>
      <StatGrid>
        {rows.map(({ key, label, count }) => (
          <StatTile key={key} label={label} value={count.toLocaleString()} />
        ))}
      </StatGrid>
      <ReportSection title="Protection events">
        <Chart
          label="Protection events"
          type="bar"
          named
          height={260}
          rows={rows}
          x={(row) => row.label}
          series={[{ key: "count", label: "Count" }]}
        />
      </ReportSection>
      <DataTable label="Counters" columns={COLUMNS} rows={rows} rowKey={(row) => row.key} />
    </>
  );
}

export function PrivacyReport() {
  const loaded = useLoad(loadPrivacyStats);
  // The heading is kept outside ReportState, so the link to the full analytics stays there when
  // the figures can't be loaded.
  return (
    <>
      <ReportSection
        title="Privacy protection"
        note="This month"
        actions={
          <Link className="link" to="/app/analytics?panel=privacy">
            Full analytics →
          </Link>
        }
      />
      <ReportState of={loaded} failure={REPORT_FAILURE}>
        {(stats) => <PrivacyFigures stats={stats} />}
      </ReportState>
    </>
  );
}
