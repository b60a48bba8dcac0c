/** The audit log's calls to models. */

import type { AuditEvent } from "#common/api/admin/audit.ts";
import { answersInEurope } from "#common/residency.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, type Column, DataTable } from "#ui/index.ts";
import { formatDateTime } from "../../../lib/format.ts";

/**
 * Audit events become table rows here, with a dash for what an event lacks. The call type, status
 * and privacy columns share this one map of tones, so a value has the same tone in each of them.
 * One that is not listed, such as "managed", gets no tone.
 */
const TONES = new Map<string | null, "good" | "warning" | "danger">([
  ["ok", "good"],
  ["smart", "good"],
  ["error", "danger"],
  ["policy-blocked", "warning"],
]);

/**
 * `||` shows the dash for null and for an empty string alike.
 */
const AuditBadge = ({ value }: { value: string | null }) => (
  <Badge tone={TONES.get(value)}>{value || "—"}</Badge>
);

/**
 * The token columns use `??`, so a count of 0 is shown as 0 and only a missing one as a dash. The
 * model uses `||`, as an empty id says nothing.
 */
const COLUMNS: Column<AuditEvent>[] = [
  { key: "time", header: "Time", cell: (event) => formatDateTime(event.occurred_at) },
  { key: "vendor", header: "Vendor", cell: ({ vendor }) => (vendor ? vendorLabel(vendor) : "—") },
  {
    key: "residency",
    header: "Residency",
    // A blocked turn went to no vendor.
    cell: ({ vendor }) => (vendor ? (answersInEurope(vendor) ? "EU/EEA" : "SCC/DPA") : "—"),
  },
  { key: "model", header: "Model", cell: (event) => event.model_id || "—" },
  { key: "type", header: "Type", cell: (event) => <AuditBadge value={event.call_type} /> },
  { key: "in", header: "Tokens in", numeric: true, cell: (event) => event.tokens_in ?? "—" },
  { key: "out", header: "Tokens out", numeric: true, cell: (event) => event.tokens_out ?? "—" },
  { key: "status", header: "Status", cell: (event) => <AuditBadge value={event.status} /> },
  { key: "privacy", header: "Privacy", cell: (event) => <AuditBadge value={event.privacy_mode} /> },
];

/**
 * Row keys are the event ids, so the list must not hold an event twice. `useAuditEvents` sees to
 * that when it appends a page.
 */
export const AuditTable = ({ events }: { events: readonly AuditEvent[] }) => (
  <DataTable
    label="Audit events"
    className="audit-table"
    columns={COLUMNS}
    rows={events}
    rowKey={(event) => event.id}
    empty="No audit events found for the selected filters."
  />
);
