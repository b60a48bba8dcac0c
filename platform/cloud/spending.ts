/** What each account has spent on models, call by call, and the limits that its owner has set. */
import type { Database } from "../database.ts";
import type { AnsweredCall } from "../models/questions.ts";
import type { Records } from "./records.ts";

export interface SpendLimits {
  /** US dollars; null for no limit. */
  readonly per_message_usd: number | null;
  readonly per_day_usd: number | null;
  readonly per_month_usd: number | null;
  /** Whether the owner may be asked to send a message all the same. */
  readonly on_limit: "ask" | "block";
}

export type LimitName = "per_message" | "per_day" | "per_month";
export type Spending = ReturnType<typeof createSpending>;

const NO_LIMITS: SpendLimits = {
  per_message_usd: null,
  per_day_usd: null,
  per_month_usd: null,
  on_limit: "ask",
};

export function createSpending(db: Database, records: Records, now: () => number) {
  db.exec(`CREATE TABLE IF NOT EXISTS model_calls (
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, at INTEGER NOT NULL, vendor TEXT NOT NULL,
    model TEXT NOT NULL, input_tokens INTEGER NOT NULL, output_tokens INTEGER NOT NULL, cost_usd REAL NOT NULL,
    latency_ms INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS model_calls_by_account ON model_calls (account_id, at)`);
  const insert = db.prepare("INSERT INTO model_calls VALUES (?, ?, ?, ?, ?, ?, ?, ?)");
  const sum = db
    .prepare<[string, number], number>(
      "SELECT coalesce(sum(cost_usd), 0) FROM model_calls WHERE account_id = ? AND at >= ?",
    )
    .pluck();
  const since = (accountId: string, date: Date) => sum.get(accountId, date.getTime()) ?? 0;

  /** The limits, beside what was spent this day and this month. */
  function current(accountId: string) {
    const date = new Date(now());
    const [year, month] = [date.getFullYear(), date.getMonth()];
    return {
      ...(records.find<SpendLimits>(accountId, "spend-limits") ?? NO_LIMITS),
      spent_today_usd: since(accountId, new Date(year, month, date.getDate())),
      spent_month_usd: since(accountId, new Date(year, month, 1)),
    };
  }

  return {
    book(accountId: string, call: AnsweredCall): void {
      const { vendor, modelId, inputTokens, outputTokens, costUsd, latencyMs } = call;
      insert.run(accountId, now(), vendor, modelId, inputTokens, outputTokens, costUsd, latencyMs);
    },
    current,
    setLimits: (accountId: string, limits: SpendLimits) => records.put(accountId, "spend-limits", limits),

    /** The limit that another expense would go over. */
    exceeded(accountId: string, expected: number): LimitName | undefined {
      const limits = current(accountId);
      const over = (limit: number | null, spent: number) => limit !== null && spent + expected > limit;
      if (over(limits.per_day_usd, limits.spent_today_usd)) return "per_day";
      if (over(limits.per_month_usd, limits.spent_month_usd)) return "per_month";
      return over(limits.per_message_usd, 0) ? "per_message" : undefined;
    },
  };
}
