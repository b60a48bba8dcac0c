/** What the protections did, read from the ledger: how much was hidden, held back or blocked. Never the text itself. */
import type { PrivacyCounter, PrivacyEventType } from "#common/api/usage/analytics.ts";
import type { ServiceContext } from "../../context.ts";
import { type CallScope, createCallReports } from "./callReports.ts";

/**
 * One call can yield several of these, one for each type whose count is above zero, and they then
 * share the call's `id` and `at`.
 */
export interface SafetyEvent {
  readonly id: string;
  readonly at: number;
  readonly account_id: string;
  readonly vendor: string;
  readonly model: string;
  readonly type: PrivacyEventType;
  readonly count: number;
}

/**
 * SQL that `list` splices into its SELECT as `count`, so these must stay fixed strings, never
 * input. The comparison under `policy` yields 1 or 0: a call with that status gives an event with
 * count 1, and others drop out through `count > 0`.
 */
const COUNTS: Record<PrivacyEventType, string> = {
  dlp: "secret_redactions",
  pii: "personal_redactions",
  injection: "quarantines",
  policy: "(status = 'policy-blocked')",
};

export function createSafetyEvents({ db, use }: ServiceContext) {
  const reports = use(createCallReports);
  return {
    count(scope: CallScope): Record<PrivacyCounter, number> {
      const measures = ["secret_redactions", "personal_redactions", "quarantines", "blocked"] as const;
      // `only` stands after the spread, so a scope that brings its own value can't replace it. The
      // sums keep the ledger's names; the object below maps them to the names of the API.
      const sums = reports.sum({ ...scope, only: "withBlocked" }, measures);
      return {
        dlp_hits: sums.secret_redactions,
        pii_replacements: sums.personal_redactions,
        injection_quarantines: sums.quarantines,
        policy_blocks: sums.blocked,
      };
    },

    /** The newest first. Without `accountId`, those of all accounts. */
    list: (
      type: PrivacyEventType,
      { accountId, since = 0, until = Number.MAX_SAFE_INTEGER }: CallScope,
      limit = -1,
    ) =>
      db
        .prepare<[object], SafetyEvent>(
          `SELECT id, at, account_id, vendor, model, $type AS type, ${COUNTS[type]} AS count FROM calls
           WHERE ${accountId === undefined ? "" : "account_id = $accountId AND"} at >= $since AND at < $until AND count > 0
             AND privacy_mode != 'incognito' ORDER BY at DESC LIMIT $limit`,
        )
        .all({ type, accountId, since, until, limit }),
  };
}
