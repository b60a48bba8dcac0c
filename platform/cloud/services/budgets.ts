/** What an account may spend on models. `check` is the one place that says whether a call is within it. */
import type { SpendLimits } from "../../../common/api/budgets.ts";
import type { ServiceContext } from "../context.ts";
import { startOfDay, startOfMonth } from "../periods.ts";
import { createCalls } from "./calls.ts";
import { createRecords } from "./records.ts";

export interface Expense {
  readonly accountId: string;
  readonly expectedUsd: number;
  readonly teamId?: string | undefined;
  readonly projectId?: string | undefined;
}

export interface Breach {
  readonly limit: "per_message" | "per_day" | "per_month";
  /** Whether the owner may send the message all the same, after a confirmation. */
  readonly canConfirm: boolean;
}

const NO_LIMITS: SpendLimits = {
  per_message_usd: null,
  per_day_usd: null,
  per_month_usd: null,
  on_limit: "ask",
};

export function createBudgets({ now, use }: ServiceContext) {
  const [calls, records] = [use(createCalls), use(createRecords)];
  /** Calls that are on their way and not booked yet. Without them, requests that come at once would all pass. */
  const reservations = new Set<Expense>();

  const readLimits = (accountId: string) => ({
    ...(records.find<SpendLimits>(accountId, "spend-limits") ?? NO_LIMITS),
    spent_today_usd: calls.sumSince(accountId, startOfDay(now())).costUsd,
    spent_month_usd: calls.sumSince(accountId, startOfMonth(now())).costUsd,
  });

  const sumReserved = (accountId: string) =>
    [...reservations].reduce((sum, held) => sum + (held.accountId === accountId ? held.expectedUsd : 0), 0);

  return {
    /** The limits, beside what was spent this day and this month. */
    readLimits,
    setLimits: (accountId: string, limits: SpendLimits) => records.put(accountId, "spend-limits", limits),

    /** The limit that the expense would go over, if any. */
    check({ accountId, expectedUsd }: Expense): Breach | undefined {
      const limits = readLimits(accountId);
      const pending = sumReserved(accountId) + expectedUsd;
      const exceeds = (limit: number | null, amount: number) => limit !== null && amount > limit;
      if (exceeds(limits.per_day_usd, limits.spent_today_usd + pending))
        return { limit: "per_day", canConfirm: false };
      if (exceeds(limits.per_month_usd, limits.spent_month_usd + pending))
        return { limit: "per_month", canConfirm: false };
      if (exceeds(limits.per_message_usd, expectedUsd))
        return { limit: "per_message", canConfirm: limits.on_limit === "ask" };
      return undefined;
    },

    /** Counts the expense until the returned function is called. No `await` may stand between `check` and this. */
    reserve(expense: Expense): () => void {
      const held = { ...expense };
      reservations.add(held);
      return () => void reservations.delete(held);
    },
  };
}
