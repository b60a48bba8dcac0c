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

export interface AuditChainReport {
  /** `sha256` is the hash of the export with the same filters. */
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
    query: filters.extend({
      call_type: word,
      status: word,
      limit: pageLimit(51, 200),
      offset: z.coerce.number<number>().int().min(0).default(0),
    }),
    reply: reply<{ events: AuditEvent[] }>(),
  },
  /** The newest entries of every kind as JSON lines, the oldest of them first. */
  "GET /audit/export": {
    access: "admin",
    query: filters.extend({ limit: pageLimit(AUDIT_EXPORT_LIMIT, AUDIT_EXPORT_LIMIT) }),
    reply: rawReply,
  },
  /** Checks the whole chain, whatever the filters. */
  "GET /audit/eu-compliance-report": { access: "admin", query: filters, reply: reply<AuditChainReport>() },
} satisfies Contract;
