/** Reports that are handed on. With `format` each is a file, whose SHA-256 the report names. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { reportPeriod } from "./periods.ts";

export interface Recommendation {
  priority: "high" | "medium";
  recommendedAction: string;
  estimatedSavingsUsd: number;
  estimatedSavingsEur: number;
}

export interface VendorResidency {
  vendor: string;
  eu_resident: boolean;
  jurisdiction: string;
  calls: number;
  tokens_in: number;
  tokens_out: number;
}

export interface FinopsInsights {
  unit_economics: {
    total_calls: number;
    total_tokens: number;
    total_cost_usd: number;
    total_cost_eur: number;
    eu_resident_cost_usd: number;
    cost_per_call_usd: number;
    cost_per_1k_tokens_usd: number;
  };
  forecast: {
    daily_burn_usd: number;
    projected_30d_usd: number;
    projected_30d_eur: number;
    will_exceed_budget: boolean;
  };
  recommendations: Recommendation[];
  vendors: { vendor: string; cost_usd: number }[];
  finops_sha256: string;
}

export interface EuComplianceReport {
  summary: { total_calls: number; eu_resident_calls: number; cross_border_scc_calls: number };
  vendors: VendorResidency[];
  report_sha256: string;
  /** Checks the file's Ed25519 signature: SPKI, in base64. */
  public_key: string;
}

/**
 * The insights and the EU report share this one. A request without `from` reads as "30d", and
 * "2026-Q3" passes through the quarter half of the union. "cycle" fails both halves, although the
 * spending endpoints take it.
 */
const from = reportPeriod.default("30d");

/**
 * Each `format` admits a single literal, so any other value fails the query's check instead of
 * being ignored. The reply types of the two finance and compliance reports describe the JSON form
 * alone; the mailed one has nothing to type and uses `emptyReply`. `satisfies` checks the object
 * against `Contract` but keeps its exact keys and reply types for code that derives from them.
 */
export const reportsApi = {
  /** Mails this month's usage to the account. */
  "GET /v1/reports/usage": {
    access: "account",
    admitsKeys: false,
    query: z.object({ format: z.literal("json").optional() }),
    reply: emptyReply,
  },
  "GET /v1/finops/reports/finops-insights": {
    access: "account",
    query: z.object({ from, format: z.literal("focus-csv").optional() }),
    reply: reply<FinopsInsights>(),
  },
  "GET /v1/reports/eu-compliance": {
    access: "account",
    query: z.object({ from, format: z.literal("csv").optional() }),
    reply: reply<EuComplianceReport>(),
  },
} satisfies Contract;
