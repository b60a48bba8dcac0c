/** This month's gravest privacy events and the latest violations of a family's policy. */
import type { Notification } from "#common/api/notifications.ts";
import { capitalize } from "#common/text.ts";
import {
  AlertLine,
  Button,
  type Column,
  DataTable,
  StatTile,
  StatusLine,
  useLoad,
  useSave,
} from "#ui/index.ts";
import { LocalMailNote } from "../../../components/LocalMailNote.tsx";
import { ReportSection, ReportState } from "../../../components/report/index.ts";
import { formatDateTime } from "../../../lib/format.ts";
import { loadNotifications, loadPrivacyStats, mailUsageReport } from "../api.ts";
import { REPORT_FAILURE } from "./reportParts.ts";

/**
 * Combines two separate loads with one action: the month's counters, the latest policy violations,
 * and a button that mails the usage report. The violations are drawn inside the counters' render
 * function, so the table appears only once the counters are there, yet it has a failure state of
 * its own. The mail's outcome stands above both and does not depend on either load.
 */
const COLUMNS: Column<Notification>[] = [
  {
    key: "event",
    header: "Event",
    // The || also skips an empty title, so the cell falls back to the kind and then to a fixed
    // text.
    cell: ({ title, kind }) => capitalize(title || kind || "Policy violation"),
  },
  { key: "details", header: "Details", cell: ({ body }) => body || "—" },
  { key: "time", header: "Time", numeric: true, cell: ({ created_at }) => formatDateTime(created_at) },
];

export function BreachReport() {
  const stats = useLoad(loadPrivacyStats);
  // Tile and table count different things. With 3 redactions and 2 quarantines the tile shows 5,
  // even if this list is empty.
  const violations = useLoad(() => loadNotifications({ kind: "family.policy_violation", limit: 20 }));
  // While mail.busy is set the button is disabled, so a second click can't start another mail.
  const mail = useSave(3000);
  return (
    <ReportSection
      title="Breach report"
      actions={
        <Button disabled={mail.busy} onClick={() => mail.run(mailUsageReport)}>
          Email report
        </Button>
      }
    >
      {mail.saved && (
        <>
          <StatusLine>Report sent to your email</StatusLine>
          <LocalMailNote />
        </>
      )}
      {mail.error && <AlertLine>{mail.error}</AlertLine>}
      <ReportState of={stats} failure={REPORT_FAILURE}>
        {({ dlp_hits, injection_quarantines }) => (
          <>
            <StatTile
              label="Total breach-level events"
              value={(dlp_hits + injection_quarantines).toLocaleString()}
              note="Secrets redacted + injection quarantines (this month)"
            />
            <ReportState of={violations} failure={REPORT_FAILURE}>
              {(rows) => (
                <DataTable
                  label="Breach events"
                  columns={COLUMNS}
                  rows={rows}
                  rowKey={(row) => row.id}
                  empty="No breach events recorded: this service keeps no list of a family's policy violations."
                />
              )}
            </ReportState>
          </>
        )}
      </ReportState>
    </ReportSection>
  );
}
