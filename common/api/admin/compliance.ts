/** What the protections did across all accounts, for administrators. */
import { z } from "zod";
import { COMPLIANCE_REGULATIONS } from "../../usage.ts";
import { type Contract, rawReply, reply } from "../contract.ts";
import { dayCount, quarter } from "../usage/periods.ts";

export interface PolicyComplianceSnapshot {
  redaction_hits_month: number;
  injection_quarantines_month: number;
  policy_blocks_month: number;
  policy_templates: string[];
  locked_fields: Record<string, string | number | boolean>;
  last_updated: string;
}

/**
 * Nothing here ties `days` to `quarter`: a query with both passes, and the handler has to let the
 * quarter win.
 */
const exportChoice = z.object({
  format: z.enum(["csv", "json", "jsonl"]),
  days: dayCount,
  /** In place of the days. */
  quarter: quarter.optional(),
  regulation: z.enum(COMPLIANCE_REGULATIONS),
});
/**
 * The type after parsing, so a handler sees converted values and not the raw strings of the query.
 */
export type ComplianceExportChoice = z.output<typeof exportChoice>;

/**
 * Reading the snapshot leaves no audit entry, but an export does, under `compliance.export`. Its
 * reply is raw because the format varies with the query.
 */
export const complianceApi = {
  "GET /v1/admin/analytics/policy-compliance": {
    access: "admin",
    audit: false,
    reply: reply<PolicyComplianceSnapshot>(),
  },
  "GET /admin/analytics/compliance-export": {
    access: "admin",
    audit: "compliance.export",
    query: exportChoice,
    reply: rawReply,
  },
} satisfies Contract;
