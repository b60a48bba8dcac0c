/** A finished turn as the chat reads it. Every figure comes from the calls that were booked. */

import { CUT_NOTES } from "#common/chat/cutNotes.ts";
import type { OrchestrateResult } from "#common/chat/wire.ts";
import { isReplaced, modelOf } from "#node/models/askModels.ts";
import type { TurnAnswer } from "#node/models/chatModes.ts";
import { canRead } from "#node/models/readableFiles.ts";
import { verificationReply } from "#node/models/verify.ts";
import { supports } from "#node/vendors/capabilities.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import { roleOf, sumUp, type TurnLedger } from "./ledger.ts";
import { pinOf } from "./models.ts";
import type { RoutedTurn } from "./steps/generate.ts";
import { keepMessages } from "./steps/retrieve.ts";
import type { TurnRequest } from "./types.ts";

/** What the models wrote on the way, in the form that the mode's card shows. */
function describeContributions({ mode, contributions, stages }: TurnAnswer): OrchestrateResult {
  const textOf = (wanted: string) => {
    const found = contributions.find(({ label }) => label === wanted);
    return found ? withCutNote(found) : "";
  };
  if (mode === "compare" && contributions.length > 0)
    return {
      council_responses: stages
        .filter((stage) => stage.label === "Answer" && !isReplaced(stage))
        .map(({ vendor, modelId, error }) => {
          const given = contributions.find((one) => one.vendor === vendor && one.modelId === modelId);
          return {
            vendor,
            model: modelId,
            content: given ? withCutNote(given) : "",
            ...(given ? { cost_usd: given.costUsd, latency_ms: given.latencyMs } : { error }),
          };
        }),
    };
  if (mode === "drift")
    return { stages: { draft: textOf("Draft"), critique: textOf("Critique"), refined: textOf("Refine") } };
  if (mode !== "council" && mode !== "debate") return {};
  const voices = contributions.filter(({ label }) => label !== "Combine" && label !== "Judge");
  return {
    council_responses: voices.map((voice) => ({
      vendor: voice.vendor,
      model: voice.modelId,
      content: withCutNote(voice),
    })),
  };
}

/** Says so when a vendor's next model had to answer for one that it has retired, or sells alone. */
function describeSuccessor({ stages }: TurnAnswer): OrchestrateResult {
  const at = stages.findIndex(isReplaced);
  const [replaced, next] = [stages[at], stages.slice(at).find((stage) => !isReplaced(stage))];
  return replaced && next && replaced.vendor === next.vendor
    ? { model_switched: { previous_vendor: pinOf(replaced), new_vendor: pinOf(next) } }
    : {};
}

/** Says so when another vendor had to answer for the chosen one. */
function describeFallback(
  { vendor, mode, stages }: TurnAnswer,
  { booked }: Pick<TurnLedger, "booked">,
): OrchestrateResult {
  const tries = stages.filter((stage) => stage.label === "Answer" && stage.vendor === stages[0]?.vendor);
  // A free key is used up for today at all of its vendor's models, one after another.
  const first = tries.find((stage) => !isReplaced(stage)) ?? tries.at(-1);
  if (mode !== "single" || !first?.errorCode) return {};
  if (first.errorCode === "PROVIDER_RATE_LIMITED")
    return { rate_limit_fallback: { original_vendor: first.vendor, fallback_vendor: vendor } };
  // A key of the operator's or of a team is nothing that its user finds in their settings.
  const failed = booked.find((call) => call.errorCode === "PROVIDER_AUTH" && call.vendor === first.vendor);
  const reason =
    failed && failed.keySource !== "own" ? "managed_mode_unavailable" : first.errorCode.toLowerCase();
  return { fallback: { from: first.vendor, to: vendor, reason } };
}

/** The author first: the chat names the answer after that entry. */
function describeAttribution({ vendor, modelId, contributions }: TurnAnswer) {
  const entries = contributions.map((given) => ({
    vendor: given.vendor,
    model: given.modelId,
    role: roleOf(given.label),
  }));
  const author = entries.findLast((entry) => entry.vendor === vendor && entry.model === modelId);
  return author ? [author, ...entries.filter((entry) => entry !== author)] : entries;
}

function describeRedactions({ screened }: RoutedTurn): OrchestrateResult {
  const counts = Object.entries(screened.countRedactions());
  return {
    policy_redacted_count: counts.reduce((sum, [, count]) => sum + count, 0),
    redactions: counts.map(([type, count]) => ({
      type,
      count,
      field: type,
      reason: `${count} hidden from the vendor`,
    })),
    policy_actions: screened.listActions(),
  };
}

/** The names of those that earlier questions have brought. */
export const listEarlierFiles = ({ textFiles = [], mediaFiles = [] }: TurnRequest): string[] =>
  [...textFiles, ...mediaFiles].flatMap(({ name, isEarlier }) => (isEarlier ? name : []));

export function buildReply(routed: RoutedTurn, answer: TurnAnswer): OrchestrateResult {
  const { turn, screened, route, ledger, trace } = routed;
  const leftOut = Math.max(0, ...answer.contributions.map((given) => given.leftOut ?? 0));
  const { messages } = routed.retrieved;
  const retrieved = keepMessages(routed.retrieved, screened.messages, messages.slice(leftOut));
  const usage = sumUp(ledger.booked);
  const [cachedTokens, reasoningTokens] = [ledger.sum("cacheReadTokens"), ledger.sum("reasoningTokens")];
  const totalMs = trace.elapsedMs();
  const author = ledger.booked.findLast(({ vendor }) => vendor === answer.vendor);
  const { tone, length } = turn.style ?? {};
  const model = [...route.candidates, ...route.fallbacks]
    .map(modelOf)
    .find((candidate) => pinOf(candidate) === pinOf(answer));
  // A budget that is nearly used up can set a lower one than the team.
  const lengthLimit = route.settings.maxTokens === turn.settings?.maxTokens && turn.lengthLimit;
  const again = listEarlierFiles(turn);
  const refused = answer.contributions.flatMap(({ refusedFiles = [] }) => refusedFiles);
  const unread = (turn.mediaFiles ?? []).filter(
    (file) => (model && !canRead(model, file)) || (file.isEarlier && refused.includes(file.name)),
  );
  // As with a picture that its model never got: nobody could tell from the answer that a stand-in has looked nothing up. Where
  // several answer, whoever has the last word stands in for nobody, and the others may have searched.
  const isUnsearched =
    answer.mode === "single" &&
    route.settings.webSearch &&
    !route.ignored.includes("web_search") &&
    model !== undefined &&
    !supports(model, "webSearch");
  return {
    answer: answer.content,
    content: answer.content,
    ...(answer.cut && { interrupted: CUT_NOTES[answer.cut] }),
    ...(answer.cut === "length" && {
      interrupted: [CUT_NOTES.length, lengthLimit].filter(Boolean).join(" "),
      can_continue: true,
    }),
    ...(route.isLimited && { degraded: true, degraded_reason: "budget_exceeded" }),
    vendor: answer.vendor,
    model: pinOf(answer),
    ...(author && author.vendor !== "ollama" && { key_owner: author.keySource }),
    mode: turn.mode === "auto" ? answer.mode : turn.mode,
    usage: {
      ...usage,
      latency_ms: totalMs,
      ...(cachedTokens > 0 && { cache_read_tokens: cachedTokens }),
      ...(reasoningTokens > 0 && { reasoning_tokens: reasoningTokens }),
    },
    latency_ms: totalMs,
    cache_hit: false,
    summary: { escalations: 0, total_cost_usd: usage.cost_usd, total_ms: totalMs },
    timing: {
      scope: "completion",
      total_ms: totalMs,
      provider_ms: answer.latencyMs,
      driftwell_overhead_ms: Math.max(totalMs - answer.latencyMs, 0),
    },
    attribution: describeAttribution(answer),
    model_calls: ledger.booked
      .filter(({ errorCode }) => !errorCode)
      .map(({ vendor, modelId, role, latencyMs, costUsd }) => ({
        vendor,
        model: modelId,
        role,
        latency_ms: latencyMs,
        cost_usd: costUsd,
      })),
    ...describeContributions(answer),
    ...(answer.isOneModels && { lone_answer: true }),
    ...(answer.sources.length > 0 && { search_results: { sources: [...answer.sources] } }),
    ...(answer.verification && { verification: verificationReply(answer.verification) }),
    context_meta: retrieved.contextMeta,
    ...(again.length > 0 && { earlier_files: again }),
    ...(unread.length > 0 && { unread_files: unread.map(({ name }) => name) }),
    ...(retrieved.compaction && { compaction_stats: retrieved.compaction }),
    ...((tone || length) && {
      prompt_engineering: { ...(tone && { tone }), ...(length && { length_target: length }) },
    }),
    ...describeRedactions(routed),
    routing_decision: route.decision,
    ...route.notices,
    ...describeSuccessor(answer),
    ...describeFallback(answer, ledger),
    ...(isUnsearched && { unsearched: true }),
    trace_stages: trace.stages(),
    timeline: trace.timeline(),
  };
}
