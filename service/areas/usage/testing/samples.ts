/** Ninety days of calls to models, with ratings, redactions and savings; budgets; and a contributor. */
import type { ContributorDashboard } from "#common/api/usage/community.ts";
import type { VendorId } from "#common/vendors.ts";
import { cacheSavingOf, costOf } from "#node/vendors/catalogue.ts";
import { firstModelOf } from "#node/vendors/chatModels.ts";
import { createAudit } from "../../../services/audit.ts";
import { createRecords } from "../../../services/records.ts";
import type { AddSamples, SampleScene } from "../../../testing/areaFixtures.ts";
import { bookCall, MONTHLY_RULE } from "./calls.ts";

/**
 * Repeats are weights: of thirteen entries, anthropic and openai have three each and google two.
 * Thirteen and the three task classes share no divisor, so each vendor comes up with each class
 * within 39 calls.
 */
const VENDORS: readonly VendorId[] = [
  ...(["anthropic", "openai", "anthropic", "mistral", "google", "openai", "anthropic"] as const),
  ...(["xai", "openai", "groq", "deepseek", "google", "perplexity"] as const),
];
const TASK_CLASSES = ["code.generate", "summarize.long_document", "factual.quick"];
const CALLS = 900;

const CONTRIBUTOR: ContributorDashboard = {
  contributor_number: 42,
  contribution_score: { total: 1_530, weekly: [12, 18, 9, 24, 31, 22, 40, 37] },
  cohort_percentile_weekly: 12,
  corpus_growth: { total_contributors: 214, total_events: 2_345_678, total_redaction_patterns: 87 },
  loom_archive: [],
};

/**
 * Everything follows from `n` and nothing is random, so each run gives the same calls. The
 * remainders with different divisors mix the traits: a call can be cached, compacted and redacted
 * at once.
 */
function addCall({ cloud, ada, ben, teamId, projectId }: SampleScene, n: number): void {
  const vendor = VENDORS[n % VENDORS.length] as VendorId;
  const model = { vendor, modelId: firstModelOf({ vendor }) };
  // The large factors scatter neighbouring calls over 400 to 9,399 tokens in and 100 to 1,599 out.
  // Call 1 has 400 + 7,919 = 8,319 in and 713 out.
  const [inputTokens, outputTokens] = [400 + ((n * 7_919) % 9_000), 100 + ((n * 613) % 1_500)];
  const isBens = n % 7 === 0;
  // Six neighbouring values of `n` share a conversation id. A condition that fails spreads
  // `false`, which adds no field.
  const id = bookCall(cloud, isBens ? ben.id : ada.id, {
    ...model,
    teamId: n % 3 === 0 ? teamId : undefined,
    projectId: !isBens && n % 4 === 0 ? projectId : undefined,
    conversationId: `${(Math.floor(n / 6) * 7_919).toString(16)}-sample`,
    turnId: `sample-turn-${n}`,
    taskClass: TASK_CLASSES[n % TASK_CLASSES.length],
    inputTokens,
    outputTokens,
    costUsd: costOf(model, inputTokens, outputTokens),
    latencyMs: 600 + outputTokens * 4,
    status: n % 41 === 40 ? "error" : "ok",
    ...(n % 13 === 1 && { redactions: { "Email address": 2, "Contextual secret": 1 } }),
    ...(n % 5 === 2 && {
      fromCache: {
        tokens: Math.round(inputTokens / 2),
        costUsd: cacheSavingOf(model, Math.round(inputTokens / 2)),
      },
    }),
    ...(n % 8 === 4 && {
      compacted: { tokens: 6_000, costUsd: costOf(model, 6_000, 0) },
    }),
  });
  // The rating is written straight to the row by the id that bookCall returned. One call in four
  // gets one: call 1 is rated 1, call 5 is rated 5.
  if (n % 4 === 1) cloud.db.prepare("UPDATE calls SET rating = ? WHERE id = ?").run(n % 11 < 3 ? 1 : 5, id);
  if (n % 60 === 2)
    cloud.use(createAudit).append({ accountId: ada.id, kind: "tool_call", vendor, action: "read_page" });
}

/**
 * The power bends the spacing: call 899 lies almost ninety days back, call 450 about 34 and call 0
 * at today, so half of the calls fall in the last five weeks. Each step is awaited before the
 * next, which keeps the order of booking.
 */
export default (async (scene) => {
  const { cloud, ada, ben, teamId, daysAgo } = scene;
  // The oldest first, as the audit log's chain has them. Use grows towards today.
  for (let n = CALLS - 1; n >= 0; n -= 1) await daysAgo((n / CALLS) ** 1.4 * 90, () => addCall(scene, n));
  // The later fields replace those of MONTHLY_RULE, but its percentages stay: the warning comes at
  // 40 of the 50 dollars.
  await ada.post("/v1/finops/budgets", {
    ...MONTHLY_RULE,
    metric: "both",
    quota_usd: 50,
    quota_tokens: 5_000_000,
  });
  await ada.put("/v1/budget", {
    scope: "team",
    scope_id: teamId,
    period: "monthly",
    cap_usd: 20,
    on_breach: "hard-block",
  });
  await ada.put("/v1/budget", {
    scope: "user",
    scope_id: ben.id,
    period: "monthly",
    cap_usd: 0.5,
    on_breach: "warn",
  });
  // Fixed figures, not worked out from the calls above.
  cloud.use(createRecords).put(ada.id, "contributor", CONTRIBUTOR);
}) satisfies AddSamples;
