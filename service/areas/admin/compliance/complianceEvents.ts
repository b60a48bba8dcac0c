/** The safety events of all accounts that bear on a regulation. Accounts stand under their pseudonym of the audit log. */
import { setImmediate as pause } from "node:timers/promises";
import type { PrivacyEventType } from "#common/api/usage/analytics.ts";
import type { readPeriod } from "#common/periods.ts";
import type { Regulation } from "#common/usage.ts";
import { isoDate } from "#node/commands.ts";
import type { ServiceContext } from "../../../context.ts";
import { type AuditQuery, createAudit } from "../../../services/audit.ts";
import { createSafetyEvents } from "../../../services/ledger/safetyEvents.ts";

type Period = ReturnType<typeof readPeriod>;

export const COMPLIANCE_COLUMNS = [
  "occurred_at",
  "actor",
  "event",
  "count",
  "vendor",
  "model",
  "action",
  "status",
] as const;
type ComplianceEvent = Record<(typeof COMPLIANCE_COLUMNS)[number], string | number | null>;

/** Where each kind of event is read: from the ledger by its type, or from the audit log by a query. */
const SOURCES = {
  secret_redaction: "dlp",
  personal_data_redaction: "pii",
  injection_quarantine: "injection",
  policy_block: "policy",
  failed_model_call: { kind: "model_call", status: "error" },
  tool_call: { kind: "tool_call" },
  admin_change: { kind: "admin_change" },
  data_access: { kind: "data_access" },
} satisfies Record<string, PrivacyEventType | AuditQuery>;
type EventKind = keyof typeof SOURCES;

const KINDS: Record<Regulation, readonly EventKind[]> = {
  "GDPR-ART30-EU-AI-ACT-ART12-NIS2-DORA": Object.keys(SOURCES) as EventKind[],
  "EU-AI-ACT-ART12": ["policy_block", "injection_quarantine", "failed_model_call", "tool_call"],
  "GDPR-ART30": [
    "personal_data_redaction",
    "secret_redaction",
    "policy_block",
    "admin_change",
    "data_access",
  ],
  "NIS2-DORA": ["secret_redaction", "injection_quarantine", "failed_model_call", "admin_change"],
  ISO27001: [
    "secret_redaction",
    "personal_data_redaction",
    "injection_quarantine",
    "policy_block",
    "admin_change",
  ],
};

export function createComplianceEvents({ use }: ServiceContext) {
  const [audit, safetyEvents] = [use(createAudit), use(createSafetyEvents)];

  function listOfKind(event: EventKind, { since, until }: Period): ComplianceEvent[] {
    const source: PrivacyEventType | AuditQuery = SOURCES[event];
    if (typeof source === "string")
      return safetyEvents.list(source, { since, until }).map(({ at, account_id, count, vendor, model }) => {
        const actor = audit.actorOf(account_id);
        return { occurred_at: isoDate(at), actor, event, count, vendor, model, action: null, status: null };
      });
    return audit
      .list({ ...source, after: isoDate(since), ...(until && { before: isoDate(until - 1) }) })
      .map(({ occurred_at, actor, vendor, model_id: model, action, status }) => ({
        occurred_at,
        actor,
        event,
        count: 1,
        vendor,
        model,
        action,
        status,
      }));
  }

  /** The oldest first. Others are answered between one kind and the next. */
  return async (regulation: Regulation, period: Period): Promise<ComplianceEvent[]> => {
    let events: ComplianceEvent[] = [];
    for (const event of KINDS[regulation]) {
      events = events.concat(listOfKind(event, period));
      await pause();
    }
    return events.sort((a, b) => String(a.occurred_at).localeCompare(String(b.occurred_at)));
  };
}
