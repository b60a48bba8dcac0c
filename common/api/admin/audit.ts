/** The audit log of all accounts, for administrators. It holds no content, and names accounts by pseudonyms. */
import { z } from "zod";
import { AUDIT_EXPORT_LIMIT } from "../../usage.ts";
import { type Contract, rawReply, reply } from "../contract.ts";
import { pageLimit } from "../schemas.ts";
import { instant } from "../usage/periods.ts";

export interface AuditEvent {
  id: number;
  occurred_at: string;
  vendor: string | null;
  model_id: string | null;
  call_type: string | null;
  tokens_in: number | null;
  tokens_out: number | null;
  status: string;
  privacy_mode: string | null;
}

export interface AuditPage {
  events: AuditEvent[];
  /** How many calls the filters name. */
  total: number;
  /** All calls of the last 1, 7 and 30 days, whatever the filters. */
  recent: { day: number; week: number; month: number };
}

export interface AuditChainReport {
  /** `sha256` is the hash of the whole export with the same filters. */
  manifest: { chain_root_sha256: string; sha256: string };
  summary: { total_events: number; nis2_dora_resilience: { chain_integrity_verified: boolean } };
}

const word = z.string().max(64).optional();
const filters = z.object({ vendor: word, after: instant.optional(), before: instant.optional() });
export type AuditFilters = z.output<typeof filters>;

export const auditApi = {
  /** Calls to models, the newest first. */
  "GET /audit/events": {
    access: "admin",
    audit: "audit_log.read",
    query: filters.extend({
      call_type: word,
      status: word,
      limit: pageLimit(51, 200),
      offset: z.coerce.number<number>().int().min(0).default(0),
    }),
    reply: reply<AuditPage>(),
  },
  /**
   * The newest entries of every kind as JSON lines, the oldest of them first. The header `X-Audit-Total` says how many
   * there are; ask for those beyond the limit with `before_id`, the id in the first line.
   */
  "GET /audit/export": {
    access: "admin",
    audit: "audit_log.export",
    query: filters.extend({
      limit: pageLimit(AUDIT_EXPORT_LIMIT, AUDIT_EXPORT_LIMIT),
      before_id: z.coerce.number<number>().int().min(1).optional(),
    }),
    reply: rawReply,
  },
  /** Checks the whole chain, whatever the filters. */
  "GET /audit/eu-compliance-report": {
    access: "admin",
    audit: false,
    query: filters,
    reply: reply<AuditChainReport>(),
  },
} satisfies Contract;
