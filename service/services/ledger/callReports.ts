/** Sums and groups over the ledger, in SQL. Every report is put together from these, so all figures agree. */

import { DAY_MS } from "#common/periods.ts";
import { RIGHT_OF_ROLE, ROLES } from "#node/people/members.ts";
import type { ServiceContext } from "../../context.ts";
import { createCalls, DESKTOP_PURPOSE, MEMORY_PURPOSE, type NewCall } from "./calls.ts";

/** Which calls count. Without an owner, all that the service made itself. */
export interface CallScope {
  readonly accountId?: string | undefined;
  readonly teamId?: string | undefined;
  readonly projectId?: string | undefined;
  readonly keySource?: NewCall["keySource"] | undefined;
  /** Of the calls on members' own keys, only this account's count. */
  readonly payerId?: string | undefined;
  readonly since?: number;
  /** The first moment that no longer counts. */
  readonly until?: number;
  readonly only?: keyof typeof CONDITIONS;
}

/** A call that a policy blocked reached no model, so it is no usage. */
const SENT = "status != 'policy-blocked'";

/** When memory reads a chat, its user has sent no message and gets no answer. */
const OF_USER = `purpose != '${MEMORY_PURPOSE}'`;
const ANSWERED_USER = `status = 'ok' AND ${OF_USER}`;

const READERS = ROLES.flatMap((role) => (RIGHT_OF_ROLE[role] === "read" ? `'${role}'` : [])).join();

const CONDITIONS = {
  sent: SENT,
  answered: "status = 'ok'",
  answeredUser: ANSWERED_USER,
  /** Incognito calls count in totals and stand in no list. */
  listed: `${SENT} AND privacy_mode != 'incognito'`,
  inConversation: `${SENT} AND privacy_mode != 'incognito' AND conversation_id NOT NULL`,
  history_compression: "saved_tokens > 0",
  context_dedup: "repeated_tokens > 0",
  vendor_cache: "cache_read_tokens > 0",
  saving: "saved_tokens + repeated_tokens + cache_read_tokens > 0",
  judged: "privacy_mode = 'smart' AND (rating NOT NULL OR copied OR retried)",
  /** By whoever may only read in the team that the call counts for. */
  ofReaders: `${SENT} AND EXISTS (SELECT 1 FROM space_members AS member
    WHERE space_id = team_id AND member.account_id = calls.account_id AND role IN (${READERS}))`,
  withBlocked: "TRUE",
};

const KEYS = {
  /** The start of the UTC day. */
  day: `at / ${DAY_MS} * ${DAY_MS}`,
  vendor: "vendor",
  model: "model",
  purpose: "purpose",
  key_source: "key_source",
  task_class: "coalesce(task_class, 'unclassified')",
  account_id: "account_id",
  persona_id: "persona_id",
  project_id: "project_id",
  work_item_id: "work_item_id",
  conversation_id: "conversation_id",
};
type OptionalKey = "persona_id" | "project_id" | "work_item_id" | "conversation_id";
export type CallKey = keyof typeof KEYS;

const MEASURES = {
  calls: "count(*)",
  turns: `count(DISTINCT coalesce(turn_id, id)) FILTER (WHERE ${OF_USER})`,
  sessions: `count(DISTINCT coalesce(conversation_id, turn_id, id)) FILTER (WHERE ${OF_USER})`,
  tokens: "total(input_tokens + output_tokens)",
  tokens_in: "total(input_tokens)",
  tokens_out: "total(output_tokens)",
  cost_usd: "total(cost_usd)",
  /** Calls to models without a known price, which stand in no sum of costs. */
  unpriced_calls: "total(is_price_unknown)",
  /** Spent on answers that failed, were asked for again or were rated down. */
  wasted_usd: "total(cost_usd) FILTER (WHERE status = 'error' OR retried OR rating <= 2)",
  baseline_cost_usd: "total(baseline_cost_usd)",
  /** Input that was not sent. What a vendor read from its cache was, and only cost less. */
  tokens_saved: "total(saved_tokens + repeated_tokens)",
  cost_saved_usd: "total(saved_cost_usd + repeated_cost_usd + cache_saved_usd)",
  /** All input that cost less than it would have, or nothing. */
  reused_tokens: "total(saved_tokens + repeated_tokens + cache_read_tokens)",
  history_compression_tokens: "total(saved_tokens)",
  history_compression_usd: "total(saved_cost_usd)",
  context_dedup_tokens: "total(repeated_tokens)",
  context_dedup_usd: "total(repeated_cost_usd)",
  vendor_cache_tokens: "total(cache_read_tokens)",
  vendor_cache_usd: "total(cache_saved_usd)",
  redactions: "total(secret_redactions + personal_redactions)",
  secret_redactions: "total(secret_redactions)",
  personal_redactions: "total(personal_redactions)",
  quarantines: "total(quarantines)",
  blocked: "total(status = 'policy-blocked')",
  latency_ms: `total(latency_ms) FILTER (WHERE ${ANSWERED_USER})`,
  answered: `total(${ANSWERED_USER})`,
  avg_latency_ms: `coalesce(avg(latency_ms) FILTER (WHERE ${ANSWERED_USER}), 0)`,
  p50_ms: "round(coalesce(percentile(latency_ms, 50), 0))",
  p95_ms: "round(coalesce(percentile(latency_ms, 95), 0))",
  avg_rating: "coalesce(avg(rating), 0)",
  rated: "count(rating)",
  liked: "total(rating >= 4)",
  liked_cost_usd: "total(cost_usd) FILTER (WHERE rating >= 4)",
  disliked: "total(rating <= 2)",
  copied: "total(copied)",
  retried: "total(retried)",
  /** A rating holds over what was done with the answer. */
  preferred: "total(coalesce(rating >= 4, copied AND NOT retried))",
};
export type Measure = keyof typeof MEASURES;

export type CallGroup<K extends CallKey, M extends Measure> = Record<M, number> & {
  [Key in K]: Key extends "day" ? number : Key extends OptionalKey ? string | null : string;
};

export function createCallReports({ db, use }: ServiceContext) {
  use(createCalls);

  /** All SQL comes from the tables above; what a caller gives is bound. */
  function select<Row>(scope: CallScope, columns: readonly string[], rest = ""): Row[] {
    const conditions = [
      scope.accountId !== undefined && "account_id = $accountId",
      scope.teamId !== undefined && "team_id = $teamId",
      scope.projectId !== undefined && "project_id = $projectId",
      scope.keySource !== undefined && "key_source = $keySource",
      scope.payerId !== undefined && "(key_source != 'own' OR account_id = $payerId)",
      scope.accountId === undefined && `purpose != '${DESKTOP_PURPOSE}'`,
      "at >= $since",
      scope.until !== undefined && "at < $until",
      CONDITIONS[scope.only ?? "sent"],
    ].filter(Boolean);
    return db
      .prepare<[object], Row>(`SELECT ${columns} FROM calls WHERE ${conditions.join(" AND ")} ${rest}`)
      .all({ since: 0, ...scope });
  }
  const selectMeasures = (measures: readonly Measure[]) =>
    measures.map((name) => `${MEASURES[name]} AS ${name}`);

  return {
    sum: <M extends Measure>(scope: CallScope, measures: readonly M[]) =>
      select<Record<M, number>>(scope, selectMeasures(measures))[0] as Record<M, number>,

    /** In the order of the keys, or with the largest `top` first. */
    group<K extends CallKey, M extends Measure>(
      scope: CallScope,
      keys: readonly K[],
      measures: readonly M[],
      { top, limit = -1 }: { top?: NoInfer<M>; limit?: number } = {},
    ): CallGroup<K, M>[] {
      // Each further key makes the sorting slower, and within one account's calls this one is always the same.
      const isFixed = (key: CallKey) =>
        key === "account_id" && scope.accountId !== undefined && keys.length > 1;
      const positions = keys.flatMap((key, index) => (isFixed(key) ? [] : [index + 1]));
      return select(
        scope,
        [...keys.map((key) => `${KEYS[key]} AS ${key}`), ...selectMeasures(measures)],
        `GROUP BY ${positions} ORDER BY ${top ? `${top} DESC, ` : ""}${positions} LIMIT ${limit}`,
      );
    },
  };
}

export type CallReports = ReturnType<typeof createCallReports>;
