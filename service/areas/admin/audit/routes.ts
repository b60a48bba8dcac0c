/** The audit log for administrators: its calls to models, its export, and the check of its chain. */
import { type AuditFilters, auditApi } from "#common/api/admin/audit.ts";
import { DAY_MS } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { fileReply, JSON_LINES } from "../../../files.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAudit } from "../../../services/audit.ts";

/** The log compares times as texts, so they must be in its own form. */
const toUtc = (time: string | undefined) => time && new Date(time).toISOString();
const readFilters = ({ vendor, after, before }: AuditFilters) => ({
  vendor,
  after: toUtc(after),
  before: toUtc(before),
});

export default defineRoutes(auditApi, ({ now, use }) => {
  const audit = use(createAudit);
  const countCallsOf = (days: number) =>
    audit.count({ kind: "model_call", after: isoDate(now() - days * DAY_MS) });

  return {
    "GET /audit/events": ({ query }) => {
      const { limit, offset, ...filters } = { ...query, ...readFilters(query), kind: "model_call" };
      return {
        events: audit.list({ ...filters, limit, offset }),
        total: audit.count(filters),
        recent: { day: countCallsOf(1), week: countCallsOf(7), month: countCallsOf(30) },
      };
    },

    "GET /audit/export": async ({ query: { before_id: beforeId, limit, ...query } }) => {
      const filters = { ...readFilters(query), beforeId };
      const total = audit.count(filters);
      const lines = await audit.writeLines(filters, limit);
      return fileReply("audit-export.jsonl", JSON_LINES, lines, {
        "X-Audit-Hash": sha256Hex(lines),
        "X-Audit-Total": String(total),
      });
    },

    "GET /audit/eu-compliance-report": async ({ query, c }) => {
      const { isIntact, count, root, exportHash } = await audit.verify(readFilters(query));
      c.header("X-Audit-Chain-Root", root);
      return {
        manifest: { chain_root_sha256: root, sha256: exportHash },
        summary: { total_events: count, nis2_dora_resilience: { chain_integrity_verified: isIntact } },
      };
    },
  };
});
