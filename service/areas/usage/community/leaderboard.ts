/** How often each model's answers were preferred, over all accounts. Private and incognito calls take no part. */
import type { LeaderboardEntry } from "#common/api/usage/community.ts";
import { groupBy, roundTo, sumBy } from "#common/figures.ts";
import { LEADERBOARD_MIN_SAMPLES } from "#common/usage.ts";
import { isVendorId } from "#common/vendors.ts";
import { listKnownNames } from "#node/vendors/chatModels.ts";
import { countStrangeWords } from "#node/vendors/modelNames.ts";
import type { ServiceContext } from "../../../context.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";

/** Anybody may ask, so the ledger is not read for every request. */
const KEPT_MS = 5 * 60_000;

const CATEGORIES = new Map([
  ["code.review", "code_review"],
  ["code.generate", "code_generation"],
  ["math.reasoning", "math_reasoning"],
  ["creative.writing", "creative_writing"],
  ["analysis.general", "data_analysis"],
  ["factual.quick", "q_and_a"],
  ["factual.research", "q_and_a"],
  ["summarize.short", "summarization"],
  ["summarize.long_document", "summarization"],
  ["translation", "translation"],
]);

/** Newer models have the words of known ones, and trained ones their owner's as well. */
const isPublicName = (vendor: string, model: string) =>
  isVendorId(vendor) &&
  !model.includes(":") &&
  listKnownNames(vendor).some((known) => countStrangeWords(known, model) === 0);

export function createLeaderboard({ steadyNow: now, use }: ServiceContext) {
  const reports = use(createCallReports);
  let kept = { until: 0, board: {} as Record<string, LeaderboardEntry[]> };

  function compute() {
    const groups = reports
      .group({ only: "judged" }, ["task_class", "vendor", "model"], ["calls", "preferred"])
      // The name of somebody's own deployment must not become public.
      .filter(({ vendor, model }) => isPublicName(vendor, model));
    const categories = [...groupBy(groups, ({ task_class }) => CATEGORIES.get(task_class) ?? "other")];
    const rank = (rows: typeof groups) =>
      [...groupBy(rows, ({ model }) => model)]
        .map(([model, parts]) => {
          const sample_count = sumBy(parts, (part) => part.calls);
          return {
            model,
            win_rate: roundTo(sumBy(parts, (part) => part.preferred) / sample_count, 4),
            sample_count,
          };
        })
        .filter(({ sample_count }) => sample_count >= LEADERBOARD_MIN_SAMPLES)
        .sort((a, b) => b.win_rate - a.win_rate);
    const ranked = categories.map(([category, rows]) => [category, rank(rows)] as const);
    return Object.fromEntries(ranked.filter(([, entries]) => entries.length > 0));
  }

  return () => {
    if (now() >= kept.until) kept = { until: now() + KEPT_MS, board: compute() };
    return kept.board;
  };
}
