/** Who got at the account's data, and when. */
import type { AccessEvent } from "#common/api/usage/activity.ts";
import { DataTable, useLoad } from "#ui/index.ts";
import { ReportState } from "../../../components/report/index.ts";
import { formatDateTime } from "../../../lib/format.ts";
import { loadAccessLog } from "../api.ts";

/**
 * Typed by the actions of AccessEvent, so the compiler asks for a text when an action is added.
 * The table has no fallback for an action without an entry, so the two must be kept in step.
 */
const ACTIONS: Record<AccessEvent["action"], string> = {
  "sign-in": "Signed in",
  "wrong-passwords": "Tried many wrong passwords",
  export: "Downloaded all data",
  deletion: "Deleted a conversation",
  program: "Used an API key",
};

/**
 * The row key joins time, action and program because none of them is enough alone: the same action
 * or program can come up in many rows.
 */
export function AccessLog() {
  const events = useLoad(loadAccessLog);
  return (
    <ReportState of={events} loading="Loading data access…">
      {(rows) => (
        <DataTable
          label="Data access"
          rows={rows}
          rowKey={({ at, action, program }) => `${at} ${action} ${program}`}
          empty="Nothing has got at your data yet."
          columns={[
            { key: "at", header: "Time", cell: ({ at }) => formatDateTime(at) },
            { key: "action", header: "Access", cell: ({ action }) => ACTIONS[action] },
            { key: "program", header: "Program", cell: ({ program }) => program ?? "—" },
          ]}
        />
      )}
    </ReportState>
  );
}
