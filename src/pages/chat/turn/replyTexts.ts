/** What the page tells about a finished answer: notices above the thread, and lines of the session log. */

import type { OrchestrateResult } from "#common/chat/wire.ts";
import { formatFixedUsd, markEstimate } from "#common/figures.ts";
import { pluralize } from "#common/text.ts";
import { vendorLabel } from "#common/vendors.ts";
import { streamErrorMessage } from "../../../lib/api/errors.ts";
import { modelOfPin, vendorOfPin } from "../../../lib/chat/models.ts";

export type Line = readonly [type: "info" | "warn", text: string];

/**
 * Lets callers write `condition && [type, text]` in a list: whatever falsy value the condition
 * leaves, such as 0 from a count, is dropped, and the order of the rest is kept.
 */
const present = (lines: readonly (Line | false | "" | 0 | null | undefined)[]): Line[] =>
  lines.filter((line): line is Line => Boolean(line));

/**
 * Null only when the header is absent. "param_ignored:seed,top_p" is told as "seed, top_p"; the
 * prefix is removed once, at its first occurrence.
 */
export function ignoredParamsNotice(headers: Headers): string | null {
  const names = headers.get("X-DW-Mode-Warnings")?.replace("param_ignored:", "").split(",");
  return names ? `Some request parameters were ignored by the server: ${names.join(", ")}.` : null;
}

/**
 * Only a reason that begins with "byok_" blames the user's key. Any other reason, or none, gets
 * the neutral sentence, and an error code is then left out too.
 */
function freeModelText({ byok_fallback_reason: reason, byok_error_code: code }: OrchestrateResult): string {
  if (!reason?.startsWith("byok_")) return "A free model answered this turn.";
  const why = code ? ` ${streamErrorMessage(code)}` : "";
  return `Your API key's model did not answer, so a free model answered this turn.${why}`;
}

/** Why the vendor that was to answer did not. */
const FALLBACK_CAUSES = new Map([
  ["provider_unavailable", "it has problems right now"],
  ["provider_timeout", "it took too long"],
  ["provider_auth", "it refused the key"],
  ["managed_mode_unavailable", "the shared key for it does not work at the moment"],
  ["provider_quota", "its balance or a limit is used up"],
  ["model_not_free", "the key may ask none of its models at the moment"],
  ["provider_model_gone", "the key reaches none of its known models"],
  ["provider_refused", "it declined to answer"],
  ["provider_broke_off", "it broke off"],
  ["provider_limit_reached", "it reached the length limit"],
  ["provider_empty_response", "it gave no answer"],
  ["no_vendor_key", "it has no key"],
  ["vendor_blocked", "it is blocked or has reached its daily limit"],
]);

/** When another model has answered. What the user can mend is said first. */
export const ANSWERED_TEXTS = {
  key: (label: string) =>
    `${label} had a key or billing issue. Auto-fallback answered this turn. Check Settings → Models and connections.`,
  balance: (label: string) =>
    `The balance or a limit at ${label} is used up, so another model answered this turn.`,
};

/**
 * The two causes that the user can mend return early with their own text, so their entries in the
 * map serve only fallbackReason. A reason that the map doesn't know is left out here, as a bare
 * code would tell a reader nothing.
 */
function describeFallback({ from, to, reason = "" }: NonNullable<OrchestrateResult["fallback"]>): string {
  if (reason === "provider_auth") return ANSWERED_TEXTS.key(vendorLabel(from));
  if (reason === "provider_quota") return ANSWERED_TEXTS.balance(vendorLabel(from));
  const cause = FALLBACK_CAUSES.get(reason);
  return `${vendorLabel(to)} answered this turn in place of ${vendorLabel(from)}${cause ? `: ${cause}` : ""}.`;
}

/**
 * A short form of who stood in for whom. When both fields are set, `fallback` wins over the rate
 * limit. Unlike the notice, it shows an unknown reason as its raw code.
 */
export function fallbackReason({
  fallback,
  rate_limit_fallback: limited,
}: Pick<OrchestrateResult, "fallback" | "rate_limit_fallback">): string | null {
  if (limited && !fallback)
    return `${vendorLabel(limited.original_vendor)} rate-limited -> ${vendorLabel(limited.fallback_vendor)}`;
  if (!fallback) return null;
  const { from, to, reason = "" } = fallback;
  const cause = FALLBACK_CAUSES.get(reason) ?? reason;
  // An empty cause adds nothing, so there are no empty brackets when the reason is missing.
  return `${vendorLabel(from)} -> ${vendorLabel(to)}${cause && ` (${cause})`}`;
}

/** "llama3.2:3b (Ollama)" for "ollama:llama3.2:3b". */
function describePin(pin: string): string {
  // Only the first colon separates the vendor, since a model name may contain colons itself. A pin
  // without one is taken as a vendor alone.
  const colon = pin.indexOf(":");
  return colon < 0 ? vendorLabel(pin) : `${pin.slice(colon + 1)} (${vendorLabel(pin.slice(0, colon))})`;
}

/** All are logged; the last one stays as the notice. */
export function replyNotices(reply: OrchestrateResult): Line[] {
  // The order is a ranking: findNotice takes from the end, so a later entry displaces an earlier
  // one above the thread. A cut-off reply therefore comes last. Moving an entry changes what the
  // user sees, not just the log.
  const { free_tier_notice, rate_limit_fallback: limited, model_switched: switched, interrupted } = reply;
  const { fallback } = reply;
  return present([
    free_tier_notice && ["info", free_tier_notice],
    limited && [
      "warn",
      `${vendorLabel(limited.original_vendor)} was rate-limited — used ${vendorLabel(limited.fallback_vendor)} for this turn.`,
    ],
    switched && [
      "info",
      `Switched from ${describePin(switched.previous_vendor)} to ${describePin(switched.new_vendor)} for this turn.`,
    ],
    fallback && ["warn", describeFallback(fallback)],
    reply.unsearched && [
      "warn",
      `${vendorLabel(reply.vendor ?? "")} stood in and has no web search, so nothing was looked up.`,
    ],
    reply.byok_fallback && ["warn", freeModelText(reply)],
    interrupted && ["warn", `This reply was cut off. ${interrupted}`],
  ]);
}

/** The notice above the thread. That another model stands in for the chosen one is told once, not with each answer. */
export function findNotice(reply: OrchestrateResult, lastModel: string | null): string | undefined {
  // With no earlier model the switch is always told. Otherwise it is dropped when the new vendor
  // equals `lastModel`, and the next notice in rank moves up.
  const isTold = lastModel !== null && reply.model_switched?.new_vendor === lastModel;
  const told = isTold ? { ...reply, model_switched: undefined } : reply;
  // With `fallback` and `unsearched` set and nothing after them, the result is both texts on two
  // lines. Without `unsearched` only the last text is taken, and an empty list gives undefined.
  const texts = replyNotices(told).map(([, text]) => text);
  // Why another one stood in stays above what that one lacks: a key or a balance may wait for the user.
  return reply.unsearched ? texts.slice(-2).join("\n") : texts.at(-1);
}

/**
 * Steps are matched to calls by position. A call without a latency, or with zero, is skipped: 800,
 * none and 1200 give "Drift: · Draft 800ms · Refined 1200ms".
 */
function driftLine({ model_calls: calls }: OrchestrateResult): string {
  const times = ["Draft", "Critique", "Refined"].map((step, at) => {
    const latency = Array.isArray(calls) && calls[at]?.latency_ms;
    return latency ? ` · ${step} ${latency}ms` : "";
  });
  return `Drift:${times.join("")}`;
}

/**
 * Names are chosen with `||`, so an empty vendor or model falls through to the next source. The
 * first attribution comes before the reply's own fields.
 */
function answerLine({ attribution, vendor, model, usage, latency_ms }: OrchestrateResult): string {
  const first = attribution?.[0];
  const who = first?.vendor || vendor || vendorOfPin(model) || "unknown";
  // The usage may carry its figures under camelCase names instead. These are read only where the
  // snake_case field is missing.
  const older = (usage ?? {}) as { tokensIn?: number; tokensOut?: number; costUsd?: number };
  const [input, output] = [usage?.input_tokens ?? older.tokensIn, usage?.output_tokens ?? older.tokensOut];
  // Without a stated total the two sides are added, a missing one counting as 0. An input of 120
  // and an output of 30 give "120↑ 30↓ (150 tokens)"; if only one side is known, just the total is
  // shown.
  const total = usage?.total_tokens ?? (input ?? 0) + (output ?? 0);
  const cost = usage?.cost_usd ?? older.costUsd ?? 0;
  const latency = latency_ms ?? usage?.latency_ms;
  const tokens = `${total.toLocaleString()} tokens`;
  const parts = [
    `← ${who} · ${modelOfPin(first?.model || model || "unknown")}`,
    input != null && output != null
      ? `${input.toLocaleString()}↑ ${output.toLocaleString()}↓ (${tokens})`
      : total > 0 && tokens,
    cost > 0 && markEstimate(formatFixedUsd(cost), usage?.cost_unknown),
    latency && `${latency}ms`,
  ];
  // Parts that came out false, 0 or undefined vanish together with their dash, so an unknown cost
  // or latency leaves no gap.
  return parts.filter(Boolean).join(" — ");
}

export function replyLogLines(reply: OrchestrateResult): Line[] {
  // A retrieved count of 0 is kept and doesn't fall back to `chunks_used`; the memory line is then
  // left out.
  const memories = reply.context_meta?.retrieved_count ?? reply.context_meta?.chunks_used;
  const redacted = reply.policy_redacted_count;
  // The answer line has no condition, so the log gets at least one line for a reply, and that line
  // stands last.
  return present([
    reply.cache_hit && ["info", "⚡ Cache hit — skipped generation"],
    memories && ["info", `Memory: ${pluralize(memories, "past conversation")} injected`],
    redacted && ["info", `Policy: ${pluralize(redacted, "item")} redacted`],
    reply.budget_warning && ["warn", `⚠ ${reply.budget_warning}`],
    reply.stages?.draft && ["info", driftLine(reply)],
    ["info", answerLine(reply)],
  ]);
}
