/**
 * The spending limits that the user has set for the account. They stand at the cloud service; while that cannot
 * be reached, the last ones that were read hold.
 */

import { asRecord, clampNumber } from "../../../common/normalise.ts";
import { isCodedError } from "../../../core/shared/errors.ts";
import { refuse } from "../../commands.ts";
import type { Documents } from "./documents.ts";
import type { Session } from "./session.ts";

interface Limits {
  readonly perMessage: number | null;
  readonly perDay: number | null;
  readonly perMonth: number | null;
  /** Whether the user may be asked to send a message all the same. */
  readonly mayAsk: boolean;
  /** What the account has spent elsewhere. */
  readonly spentToday: number;
  readonly spentThisMonth: number;
}

const NONE: Limits = {
  perMessage: null,
  perDay: null,
  perMonth: null,
  mayAsk: true,
  spentToday: 0,
  spentThisMonth: 0,
};
const FRESH_MS = 60_000;
const READ_TIMEOUT_MS = 1_500;

const amount = (value: unknown) => (typeof value === "number" && value >= 0 ? value : null);
const dollars = (value: number) => `$${value.toFixed(value < 0.1 ? 4 : 2)}`;

export type SpendingLimits = ReturnType<typeof createSpendingLimits>;

export function createSpendingLimits(options: {
  documents: Documents;
  session: Pick<Session, "cloud">;
  now: () => number;
  /** What was spent on this computer since a moment. */
  spentSince: (since: number) => number;
}) {
  const { documents, session, now, spentSince } = options;
  let readAt = Number.NEGATIVE_INFINITY;

  async function current(): Promise<Limits> {
    const known = () => documents.get("spending-limits", NONE);
    if (now() - readAt < FRESH_MS) return known();
    try {
      const response = await session.cloud("/v1/account/spend-limits", {
        signal: AbortSignal.timeout(READ_TIMEOUT_MS),
      });
      if (!response.ok) return known();
      const reply = asRecord(await response.json());
      documents.set("spending-limits", {
        perMessage: amount(reply.per_message_usd),
        perDay: amount(reply.per_day_usd),
        perMonth: amount(reply.per_month_usd),
        mayAsk: reply.on_limit !== "block",
        spentToday: clampNumber(reply.spent_today_usd),
        spentThisMonth: clampNumber(reply.spent_month_usd),
      } satisfies Limits);
      readAt = now();
    } catch (failure) {
      // Without an account nobody has set limits.
      if (isCodedError(failure) && failure.code === "SIGNED_OUT") return NONE;
    }
    return known();
  }

  /** The account's and this computer's spending together, against each limit of a period. */
  function periodsOf(limits: Limits) {
    const today = new Date(now());
    const day = new Date(today.getFullYear(), today.getMonth(), today.getDate()).getTime();
    const month = new Date(today.getFullYear(), today.getMonth(), 1).getTime();
    return [
      { name: "daily", limit: limits.perDay, spent: limits.spentToday + spentSince(day) },
      { name: "monthly", limit: limits.perMonth, spent: limits.spentThisMonth + spentSince(month) },
    ];
  }

  return {
    /** Whether the limit of the day or the month is used up. */
    isBlocked: async () =>
      periodsOf(await current()).some(({ limit, spent }) => limit !== null && spent >= limit),

    /** Refuses what would go over a limit. Only the one for a single message gives way to the user's word. */
    async check(expected: number, confirmed: boolean): Promise<void> {
      const limits = await current();
      const over = (limit: number | null, spent: number) => limit !== null && spent + expected > limit;
      const stop = (name: string, limit: number | null) =>
        refuse(
          "SPEND_LIMIT_EXCEEDED",
          `This message is over your ${name} limit of ${dollars(limit ?? 0)}: it may cost up to ${dollars(expected)}. Choose a cheaper model or answer mode, or change the limit in your account.`,
        );
      for (const { name, limit, spent } of periodsOf(limits)) if (over(limit, spent)) throw stop(name, limit);
      if (over(limits.perMessage, 0) && !(confirmed && limits.mayAsk))
        throw stop("per message", limits.perMessage);
    },
  };
}
