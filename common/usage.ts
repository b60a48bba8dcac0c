/** Tables and rates that the usage pages and the service both read. */

export const BUDGET_PERIODS = ["cycle", "daily", "weekly", "monthly"] as const;
export const BUDGET_METRICS = ["tokens", "cost_usd", "both"] as const;
export type BudgetPeriod = (typeof BUDGET_PERIODS)[number];

export const ENVELOPE_SCOPES = ["user", "team", "project"] as const;
export const ENVELOPE_PERIODS = ["daily", "weekly", "monthly"] as const;
export const BREACH_ACTIONS = ["warn", "soft-block", "hard-block"] as const;

/** What made a call's input cheaper: older messages left out, repeats sent once, and the vendor's own cache. */
export const REUSE_KINDS = ["history_compression", "context_dedup", "vendor_cache"] as const;
export type ReuseKind = (typeof REUSE_KINDS)[number];

/** The most that a desktop may report: calls in one request, and the figures of one call. */
export const MAX_REPORTED = { calls: 200, tokens: 20_000_000, costUsd: 1_000, latencyMs: 3_600_000 };

/** Vendors count a picture by its dots and a PDF by its pages, so that their size in bytes says nothing. */
export const PICTURE_TOKENS = 1_500;

/**
 * What a vendor's web search adds to a question: the pages that the vendor reads for it, and a fee. It is known only
 * afterwards, and some searches cost several times as much.
 */
export const WEB_SEARCH_TOKENS = 10_000;
/** The fee for a search by a model whose tokens cost nothing. */
export const FREE_MODELS_SEARCH_USD = 0.02;

/** A fixed rate: the service asks nobody for the day's. */
export const USD_TO_EUR_RATE = 0.92;
export const LEADERBOARD_MIN_SAMPLES = 10;
/** From this many sessions in a month on, savings are shown. */
export const SAVINGS_MIN_SESSIONS = 10;

export const COMPLIANCE_REGULATIONS = [
  "GDPR-ART30-EU-AI-ACT-ART12-NIS2-DORA",
  "EU-AI-ACT-ART12",
  "GDPR-ART30",
  "NIS2-DORA",
  "ISO27001",
] as const;
export type Regulation = (typeof COMPLIANCE_REGULATIONS)[number];

/** Stands beside every count of blocked injections, so that nobody takes a list for more than it is. */
export const INJECTION_CHECK =
  "Passages of web pages, feeds, sources, tools' results and imported issues that a list of known tricks held back.";

/** An export of the audit log holds at most this many entries, the newest. */
export const AUDIT_EXPORT_LIMIT = 10_000;

/** How many entries these lists show at the most; the pages say so where there are more. */
export const SHOWN = { privacyEvents: 25, traceEvents: 200, contexts: 100 };
