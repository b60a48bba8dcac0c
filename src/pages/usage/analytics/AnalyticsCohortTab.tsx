/** How the active accounts use the service, under pseudonyms. The service answers administrators only. */
import type { BetaCohortRow } from "#common/api/admin/metrics.ts";
import { type Column, DataTable, useLoad } from "#ui/index.ts";
import { ReportSection, ReportState } from "../../../components/report/index.ts";
import { loadBetaCohort } from "../api.ts";
import { NoData } from "./panelParts.tsx";

/**
 * Shows the cohort as one table, with a row for each record that loadBetaCohort returns. COLUMNS
 * says how a record becomes cells, and AnalyticsCohortTab joins it to the loaded rows inside
 * ReportState. The list stands outside the component, so that it is built once and not at each
 * render.
 */
const COLUMNS: Column<BetaCohortRow>[] = [
  { key: "user", header: "User", className: "report-mono", cell: (row) => row.user_hash },
  { key: "days", header: "Active days/wk", numeric: true, cell: (row) => row.active_days_per_week },
  { key: "projects", header: "Projects", numeric: true, cell: (row) => row.project_count },
  { key: "imports", header: "Imports", numeric: true, cell: (row) => row.import_count },
  { key: "switches", header: "Model switches", numeric: true, cell: (row) => row.model_switch_count },
  {
    key: "seen",
    header: "Last seen",
    numeric: true,
    // The date follows the reader's own locale and time zone, so two readers can see different
    // days for the same last_seen near midnight.
    cell: (row) => new Date(row.last_seen).toLocaleDateString(),
  },
];

export function AnalyticsCohortTab() {
  const cohort = useLoad(loadBetaCohort);
  // user_hash is both the first column and the row key, so it must be unique within the cohort. An
  // empty cohort keeps its section and title, with NoData given to the table for the missing rows.
  return (
    <ReportState of={cohort} failure="Failed to load cohort data">
      {(rows) => (
        <ReportSection title="Beta Cohort" note="One row for each account, under a pseudonym. Admin only.">
          <DataTable
            label="Beta Cohort"
            columns={COLUMNS}
            rows={rows}
            rowKey={(row) => row.user_hash}
            empty={<NoData />}
          />
        </ReportSection>
      )}
    </ReportState>
  );
}
