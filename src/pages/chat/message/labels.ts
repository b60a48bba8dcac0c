/** The words that stand around a reply: its age, its cost, and the lines that sum it up. */
import type { ContextMeta, Redaction } from "#common/chat/wire.ts";
import { pluralize } from "#common/text.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { formatAnsweringModel, vendorOfPin } from "../../../lib/chat/models.ts";
import { findModeEntry } from "../../../lib/chat/modes.ts";
import { formatUsd } from "../../../lib/format.ts";

/**
 * Units are rounded down: 135 minutes read "2h ago", and 47 hours "1d ago". Tests pass their own
 * now.
 */
export function relativeTime(timestamp: string, now = Date.now()): string {
  const minutes = Math.floor((now - Date.parse(timestamp)) / 60_000);
  // Written as a negation so that NaN from an unreadable timestamp ends here too, along with
  // future times and ages under a minute.
  if (!(minutes >= 1)) return "just now";
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}

/**
 * Null means there is nothing to say: the cost is unknown, not finite, zero or negative.
 * answerSummaryParts then leaves the part out.
 */
export function costInWords(usd: number | undefined): string | null {
  if (usd === undefined || !Number.isFinite(usd) || usd <= 0) return null;
  if (usd < 0.01) return "less than 1 cent";
  // The unit is chosen before rounding, so 0.999 gives "about 100 cents" and only 1 or more is
  // written in dollars.
  return `about ${usd < 1 ? pluralize(Math.round(usd * 100), "cent") : formatUsd(usd)}`;
}

export function retrievedCount(meta: ContextMeta | null | undefined): number {
  // The first count that is present wins, even if it is 0: a retrieved_count of 0 is not replaced
  // by a chunk_count of 4.
  const count = meta?.retrieved_count ?? meta?.chunks_used ?? meta?.chunk_count ?? 0;
  return Number.isFinite(count) && count > 0 ? count : 0;
}

/**
 * Anything but an array counts as no redactions, so callers can loop over the result without a
 * check.
 */
export const hiddenItems = ({ redactions }: ChatMessage): Redaction[] =>
  Array.isArray(redactions) ? redactions : [];

export const hiddenItemLabel = (item: Redaction): string =>
  typeof item === "string" ? item : item.type || item.field || item.reason || "item";

/**
 * The message's own vendor comes first, then the first one in the attribution, and last the one
 * read from the model's id.
 */
export const answeringVendor = ({ vendor, attribution, model }: ChatMessage): string | null =>
  vendor || attribution?.[0]?.vendor || vendorOfPin(model);

/** Of a reply that sets the answers of several models side by side; null for any other. */
export const comparedAnswers = ({ mode, council_responses: answers = [] }: ChatMessage) =>
  mode === "compare" && answers.length > 0 ? answers : null;

/**
 * Answers from these vendors get no cost in the summary, even if the usage names one.
 */
const LOCAL_VENDORS = new Set(["ollama", "local"]);

/**
 * The order of the array is the order on screen. Parts that don't apply come out as false, null or
 * empty and are filtered at the end.
 */
export function answerSummaryParts(message: ChatMessage, modelName?: string): string[] {
  const model = modelName ?? formatAnsweringModel(message.model, message.attribution);
  const memories = retrievedCount(message.context_meta);
  // A plain string is one item, an object as many as its count, or one if it has none: "email", a
  // count of 3 and an object without a count make 5.
  const hidden = hiddenItems(message).reduce(
    (sum, item) => sum + (typeof item === "string" ? 1 : (item.count ?? 1)),
    0,
  );
  const isFree = message.cache_hit || LOCAL_VENDORS.has(answeringVendor(message) ?? "");
  return [
    model && !comparedAnswers(message) && `Answered by ${model}`,
    ...describeCalls(message),
    memories > 0 && `used ${pluralize(memories, "memory", "memories")}`,
    hidden > 0 && `${pluralize(hidden, "item")} hidden`,
    !isFree && costInWords(message.usage?.cost_usd),
  ].filter((part): part is string => Boolean(part));
}

/**
 * Drops whatever is falsy, a count of 0 included, so callers can write each part as a condition
 * followed by its text.
 */
const present = (parts: unknown[]) => parts.filter(Boolean).map(String);

/** Empty for the one call of a plain answer. */
function describeCalls({ mode, model_calls, summary }: ChatMessage): string[] {
  // A message without a mode is treated as a single answer. That mode and "auto" add no label.
  const { id, label } = findModeEntry(mode ?? "single");
  // The calls come either as a list or as a plain number, and none at all counts as 0.
  const calls = Array.isArray(model_calls) ? model_calls.length : (model_calls ?? 0);
  return present([
    id !== "auto" && id !== "single" && label,
    calls > 1 && `${calls} calls`,
    summary?.escalations && pluralize(summary.escalations, "escalation"),
  ]);
}

/**
 * Several warnings can apply at once, and they keep this order.
 */
export const answerWarnings = ({ fallback_reason, degraded, lone_answer }: ChatMessage): string[] =>
  present([
    lone_answer && "one model's answer alone",
    fallback_reason && `fallback: ${fallback_reason}`,
    degraded && "response limited",
  ]);

/** For the details: the vendors that took part, and whose key paid. */
export function answerOriginParts({ attribution = [], key_source }: ChatMessage): string[] {
  // The synthesizer is left out because it only merges the others' answers. A single remaining
  // vendor isn't listed, so "openai" alone adds nothing, while two read "openai + anthropic".
  const vendors = attribution.filter(({ role }) => role !== "synthesizer").map(({ vendor }) => vendor);
  return present([vendors.length > 1 && vendors.join(" + "), key_source]);
}

/**
 * Keyed by the reason code. Each text tells the user what to do about it.
 */
const DEGRADED_REASON_TEXTS = new Map([
  [
    "vendor_key_invalid",
    "Your AI vendor API key is invalid or expired. Check Settings → Models and connections.",
  ],
  ["budget_exceeded", "Your budget is nearly used up, so replies are kept short. Raise it under Budgets."],
  [
    "no_vendor_key",
    "No API key is configured for this vendor. Add one in Settings → Models and connections.",
  ],
  ["vendor_unavailable", "The AI vendor is temporarily unavailable. Try again shortly."],
]);

/**
 * A missing reason, or one without an entry above, gets the general text, so the result is never
 * undefined.
 */
export const degradedText = (reason = ""): string =>
  DEGRADED_REASON_TEXTS.get(reason) ??
  "The response was cut short due to a budget or vendor key issue. Check Settings → Models and connections if this persists.";
