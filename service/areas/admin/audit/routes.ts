/** The audit log for administrators: its calls to models, its export, and the check of its chain. */
import { type AuditFilters, auditApi } from "#common/api/admin/audit.ts";
import { AUDIT_EXPORT_LIMIT } from "#common/usage.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { fileReply, JSON_LINES, toJsonLines } from "../../../files.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAudit } from "../../../services/audit.ts";

/** The log compares times as texts, so they must be in its own form. */
const toUtc = (time: string | undefined) => time && new Date(time).toISOString();
const readFilters = ({ vendor, after, before }: AuditFilters) => ({
  vendor,
  after: toUtc(after),
  before: toUtc(before),
});

export default defineRoutes(auditApi, ({ use }) => {
  const audit = use(createAudit);
  const exportLines = (filters: AuditFilters, limit: number) =>
    toJsonLines(audit.list({ ...readFilters(filters), limit }).reverse());

  return {
    "GET /audit/events": ({ query }) => ({
      events: audit.list({ ...query, ...readFilters(query), kind: "model_call" }),
    }),

    "GET /audit/export": ({ query }) => {
      const lines = exportLines(query, query.limit);
      return fileReply("audit-export.jsonl", JSON_LINES, lines, { "X-Audit-Hash": sha256Hex(lines) });
    },

    "GET /audit/eu-compliance-report": ({ query, c }) => {
      const { isIntact, count, root } = audit.verify();
      c.header("X-Audit-Chain-Root", root);
      return {
        manifest: { chain_root_sha256: root, sha256: sha256Hex(exportLines(query, AUDIT_EXPORT_LIMIT)) },
        summary: { total_events: count, nis2_dora_resilience: { chain_integrity_verified: isIntact } },
      };
    },
  };
});
