/** The figures of the analytics page's panels. `days` counts back from today. */
import type {
  FinopsSpendSummary,
  LatencyStats,
  LearnedTaskClass,
  PersonalAnalytics,
  PrivacyEventType,
  PrivacyStats,
  QualitySignals,
} from "#common/api/usage/analytics.ts";
import { percentOf, roundAmounts, roundTo, roundUsd, sumBy, sumByKey } from "#common/figures.ts";
import { summarizeBanditStates } from "#common/learning.ts";
import { dayKey, listSteps, readPeriodStart } from "#common/periods.ts";
import { pluralize } from "#common/text.ts";
import { SHOWN } from "#common/usage.ts";
import { vendorLabel } from "#common/vendors.ts";
import { isoDate } from "#node/commands.ts";
import type { ServiceContext } from "../../../context.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { createContextNames } from "../../../services/ledger/contextNames.ts";
import { createLearning } from "../../../services/ledger/learning.ts";
import { createSafetyEvents } from "../../../services/ledger/safetyEvents.ts";
import { forecastMonth } from "../forecast.ts";

/** What the flat-rate subscriptions cost that the page compares with: $20 for 30 days. */
const FLAT_RATE_USD_PER_DAY = 20 / 30;
/**
 * Caps the model and task rows of the personal panel. The list of dearest conversations has its
 * own limit of 5.
 */
const TOP = 10;

/**
 * The keys do double duty: privacy() walks them to decide which event types it lists and in what
 * order. The Record type makes a new event type fail to compile until it has a sentence here.
 */
const SAFE_SUMMARIES: Record<PrivacyEventType, (count: number, vendor: string) => string> = {
  dlp: (count, vendor) => `${pluralize(count, "secret")} hidden from ${vendor}`,
  pii: (count, vendor) => `${pluralize(count, "personal detail")} hidden from ${vendor}`,
  injection: (count) => `${pluralize(count, "injection attempt")} held back`,
  policy: () => "A request was blocked by a policy",
};

/**
 * Services are fetched once, but now() is read on each call, so a long-lived instance keeps
 * counting back from the current moment.
 */
export function createPanels({ now, use }: ServiceContext) {
  const [reports, safetyEvents] = [use(createCallReports), use(createSafetyEvents)];
  const [learning, contextNames] = [use(createLearning), use(createContextNames)];
  const scopeOf = (accountId: string, days: number) => ({ accountId, since: readPeriodStart(days, now()) });

  return {
    personal(accountId: string, days: number): PersonalAnalytics {
      const scope = scopeOf(accountId, days);
      const vendors = reports.group(scope, ["vendor"], ["cost_usd"], { top: "cost_usd" });
      // The rating is split off so that `speed` holds just the two percentiles and can be returned
      // as it stands.
      const { avg_rating, ...speed } = reports.sum({ ...scope, only: "answeredUser" }, [
        "avg_rating",
        "p50_ms",
        "p95_ms",
      ]);
      // Added up from the unrounded rows and rounded once afterwards, so the roundings per vendor
      // don't pile up in the total.
      const total = sumBy(vendors, (row) => row.cost_usd);
      // Over 30 days the flat rate comes to $20: spending $12.50 gives a saving of $7.50, while
      // spending $25 gives 0 and not a negative figure.
      const saved = roundUsd(Math.max(0, days * FLAT_RATE_USD_PER_DAY - total));
      // An average rating of 0 is returned as null, and so is the savings comparison when the
      // period has no vendor rows. Otherwise an account without calls would seem to have saved the
      // whole flat rate.
      return {
        cost: { total_usd: roundUsd(total), by_vendor: vendors.map(roundAmounts) },
        quality: { avg_rating: roundTo(avg_rating, 1) || null },
        speed,
        savings_calculator: vendors.length > 0 ? { vs_chatgpt_plus: saved, vs_claude_pro: saved } : null,
        top_models: reports
          .group(scope, ["model"], ["calls", "cost_usd"], { top: "calls", limit: TOP })
          .map(roundAmounts),
        top_tasks: reports.group(scope, ["task_class"], ["calls"], { top: "calls", limit: TOP }),
      };
    },

    finops(accountId: string, days: number): FinopsSpendSummary {
      const scope = scopeOf(accountId, days);
      // The forecast is given no `days`, so the monthly total, forecast and daily average stay the
      // same whichever period the page shows.
      const { forecast, monthUsd, dailyUsd } = forecastMonth(reports, { accountId }, now());
      const breakdown = reports.group(scope, ["day", "vendor"], ["cost_usd"]);
      // A day with two vendors has two rows, and $1 and $2 become 3 here. The key is the raw day,
      // since the lookup below uses the raw steps and formats them with dayKey only for output.
      const costs = sumByKey(
        breakdown,
        ({ day }) => day,
        (row) => row.cost_usd,
      );
      // The breakdown has rows just for days and vendors with calls. `days` fills the gaps with 0
      // for a continuous chart, but stays empty when the period has no rows at all.
      return {
        daily_breakdown: breakdown.map((row) => roundAmounts({ ...row, day: dayKey(row.day) })),
        days: (breakdown.length > 0 ? listSteps(scope.since, now()) : []).map((day) =>
          roundAmounts({ day: dayKey(day), cost_usd: costs.get(day) ?? 0 }),
        ),
        top_conversations: reports
          .group({ ...scope, only: "inConversation" }, ["conversation_id"], ["calls", "cost_usd"], {
            top: "cost_usd",
            limit: 5,
          })
          .map(({ conversation_id, ...figures }) => {
            // The grouped column is turned into a string because it serves both as the returned id
            // and as the key of the name lookup.
            const session_id = String(conversation_id);
            const name = contextNames.find(accountId, "conversation_id", session_id);
            return { session_id, name, ...roundAmounts(figures) };
          }),
        monthly_total_usd: monthUsd,
        forecast_usd: forecast.projected_cost_usd,
        daily_avg_usd: dailyUsd,
      };
    },

    // Takes a moment and not a number of days, unlike the other panels, so that a caller can pass
    // 0 for all time.
    privacy(accountId: string, since: number): PrivacyStats {
      const scope = { accountId, since };
      // The limit is passed for each type on its own, and the lists are joined type by type
      // without sorting them by time. The type becomes part of the id, so two types that share a
      // number still get distinct ids.
      const events = (Object.keys(SAFE_SUMMARIES) as PrivacyEventType[])
        .flatMap((type) => safetyEvents.list(type, scope, SHOWN.privacyEvents))
        .map(({ id, type, count, vendor, at }) => ({
          id: `${id} ${type}`,
          type,
          safe_summary: SAFE_SUMMARIES[type](count, vendorLabel(vendor)),
          timestamp: isoDate(at),
        }));
      // The counts are asked for separately over the whole scope. Counting the listed events would
      // stop at the display limit.
      return { ...safetyEvents.count(scope), events };
    },

    quality(accountId: string, days: number): QualitySignals {
      const scope = { ...scopeOf(accountId, days), only: "answeredUser" } as const;
      const vendors = reports.group(
        scope,
        ["vendor"],
        ["calls", "rated", "liked", "disliked", "retried", "copied"],
      );
      // The type leaves out "vendor", the one column of these rows that can't be added up.
      const sum = (measure: Exclude<keyof (typeof vendors)[number], "vendor">) =>
        sumBy(vendors, (row) => row[measure]);
      // There are two denominators: likes are a share of the rated answers, retries and copies of
      // all answers. With 40 answers, 10 rated, 8 liked and 4 retried, that is 80 percent liked
      // and 10 percent retried.
      const [total, rated] = [sum("calls"), sum("rated")];
      return {
        total,
        rated,
        thumbs_up_pct: percentOf(sum("liked"), rated),
        thumbs_down: sum("disliked"),
        retry_pct: percentOf(sum("retried"), total),
        copy_pct: percentOf(sum("copied"), total),
        by_vendor: vendors
          .filter((row) => row.rated > 0)
          .map(({ vendor, liked, rated }) => ({ vendor, thumbs_up_pct: percentOf(liked, rated), rated })),
      };
    },

    learning(accountId: string): LearnedTaskClass[] {
      const arms = learning.listStates(accountId);
      return summarizeBanditStates(arms).map(({ task_class, n, state, preferred_arm }) => {
        // Arms of all task classes are in one list, so both the class and the arm must match. If
        // none does, alpha and beta fall back to 1, which gives a win rate of 0.
        const { alpha = 1, beta = 1 } =
          arms.find((arm) => arm.task_class === task_class && arm.arm_id === preferred_arm) ?? {};
        // The starting 1 is taken off both counts: alpha 8 and beta 4 mean 7 wins in 10 trials, so
        // 0.7. Math.max avoids dividing by 0 when both are still 1. The label turns "code_review"
        // into "Code review".
        return {
          task_class,
          label: task_class.replace(/[._]/g, " ").replace(/^./, (letter) => letter.toUpperCase()),
          status: state,
          top_model: preferred_arm,
          win_rate: roundTo((alpha - 1) / Math.max(1, alpha + beta - 2), 4),
          total_trials: n,
        };
      });
    },

    latency(accountId: string, days: number): LatencyStats {
      // Two scopes are needed: speed looks at "answeredUser" calls, the cache figures at the
      // "answered" ones.
      const all = scopeOf(accountId, days);
      const scope = { ...all, only: "answeredUser" } as const;
      const by_vendor = reports.group(scope, ["vendor"], ["p50_ms", "p95_ms"]);
      const cache = reports.sum({ ...all, only: "answered" }, [
        "vendor_cache_tokens",
        "vendor_cache_usd",
        "tokens_in",
      ]);
      // Without vendor rows the spread value is `false`, which adds no fields, so the overall
      // percentiles are left out and not reported as 0.
      return {
        ...(by_vendor.length > 0 && reports.sum(scope, ["p50_ms", "p95_ms"])),
        cache_hit_pct: percentOf(cache.vendor_cache_tokens, cache.tokens_in),
        cache_saved_usd: roundUsd(cache.vendor_cache_usd),
        by_vendor,
      };
    },
  };
}
