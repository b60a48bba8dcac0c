/** Takes a desktop's calls into the ledger. They stay out of the audit log, which holds what the service did. */
import {
  type AccountUsage,
  type BlockingCap,
  desktopUsageApi,
  type ReportedCall,
} from "#common/api/usage/desktop.ts";
import { clampNumber } from "#common/normalise.ts";
import { startOfBudgetPeriod, startOfMonth } from "#common/periods.ts";
import { isVendorId } from "#common/vendors.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import type { Account } from "../../../services/accounts.ts";
import type { Cap } from "../../../services/budgets/budgetCaps.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { createCalls, DESKTOP_PURPOSE } from "../../../services/ledger/calls.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";

/**
 * Answers a desktop with its account's caps and the figures of the current month, and takes in the
 * calls that it made by itself. A report passes the vendor check, then the two rate limits, then
 * one transaction that books its calls. The reply is the same reading that a plain request gets,
 * taken after the booking, so it already includes what was just sent.
 */
const REPORTS_PER_MINUTE = 120;
/** One every nine seconds, day and night. Each report and each of the account's statistics reads them all again. */
const CALLS_PER_DAY = 10_000;
const DAY_MINUTES = 24 * 60;
const MONTH_FIGURES = ["calls", "tokens_in", "tokens_out", "cost_usd", "answered", "latency_ms"] as const;

/**
 * A monthly cap from a rule reads "your monthly budget", one from an envelope "your
 * administrator's monthly budget", and one of any other kind "your monthly limit".
 */
function labelOf({ limit, period }: Cap): string {
  if (limit === "envelope") return `your administrator's ${period} budget`;
  return `your ${period} ${limit === "rule" ? "budget" : "limit"}`;
}

export default defineRoutes(desktopUsageApi, ({ db, now, use }) => {
  const [calls, reports, budgets] = [use(createCalls), use(createCallReports), use(createBudgets)];
  const rateLimits = use(createRateLimits);

  // One transaction for the whole report: if a call cannot be booked, none of them stays, and the
  // desktop can send the same report again.
  const bookAll = db.transaction((account: Account, reported: readonly ReportedCall[]) => {
    // The second argument of `book` is true for the last call alone; in a report of one call that
    // is the first. An empty report books nothing.
    for (const [at, call] of reported.entries())
      calls.book(
        {
          accountId: account.id,
          // The prefix keeps a reported call out of the turns that the service ran.
          id: `desktop-${call.id}`,
          turnId: `desktop-${call.turn_id}`,
          // A computer's clock may be wrong.
          at: clampNumber(call.at, account.created_at, now()),
          purpose: DESKTOP_PURPOSE,
          vendor: call.vendor,
          modelId: call.model,
          keySource: "own",
          inputTokens: call.input_tokens,
          outputTokens: call.output_tokens,
          costUsd: call.cost_usd,
          latencyMs: call.latency_ms,
          privacyMode: call.privacy_mode,
        },
        at === reported.length - 1,
      );
  });

  // Caps that never block have a null `blockAt` and are dropped. The test is for null, so a cap
  // that blocks at 0 is kept.
  const listBlockingCaps = (accountId: string): BlockingCap[] =>
    budgets.listStandings(accountId).flatMap(({ cap, used }) =>
      cap.blockAt === null
        ? []
        : {
            label: labelOf(cap),
            limit: cap.limit,
            period: cap.period,
            metric: cap.metric,
            block_at: cap.blockAt,
            lets_last_call_pass: cap.letsLastCallPass === true,
            used,
            since: startOfBudgetPeriod(cap.period, now()),
          },
    );

  function readUsage(accountId: string): AccountUsage {
    const month = { accountId, since: startOfMonth(now()) };
    const { per_message_usd, on_limit } = budgets.readLimits(accountId);
    return {
      per_message_usd,
      on_limit,
      caps: listBlockingCaps(accountId),
      month_start: month.since,
      month: reports.group(month, ["vendor", "key_source"], MONTH_FIGURES),
      ...reports.sum(month, ["avg_rating"]),
    };
  }

  return {
    "GET /v1/usage/desktop": ({ account }) => readUsage(account.id),

    "POST /v1/usage/desktop": ({ account, body }) => {
      // One unknown vendor refuses the whole report, before it has used up any of the limits.
      if (!body.calls.every(({ vendor }) => isVendorId(vendor)))
        throw refuse(400, "unknown_vendor", "That model vendor is not supported.");
      const reporter = `desktop-usage ${account.id}`;
      // Taken first and by itself, so a report that the daily limit then refuses still counts as
      // one of the 120.
      rateLimits.take(reporter, REPORTS_PER_MINUTE);
      // What is refused waits on the desktop, which counts it in until then.
      return rateLimits.takeTime(reporter, () => {
        // Weighs a report by its calls: one with 500 calls takes 500 of the 10,000. This has to
        // come before the booking, so that a refusal leaves nothing in the ledger.
        rateLimits.take(`${reporter} calls`, CALLS_PER_DAY, DAY_MINUTES, body.calls.length);
        bookAll(account, body.calls);
        return readUsage(account.id);
      });
    },
  };
});
