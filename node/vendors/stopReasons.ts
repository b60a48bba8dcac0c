/** Why a vendor stopped writing. A cut or broken answer must never pass for a whole one. */

import { type CutReason, endsInCode, writeCutLine } from "#common/chat/cutNotes.ts";
import { CodedError } from "../errors.ts";

/** "calls": the model waits for what a tool answers. */
export type StopReason = "complete" | "calls" | "length" | "filtered";

/** The stop reasons of all protocols, in lower case. Any other one is an error. */
const STOP_REASONS = new Map<string, StopReason>([
  ...["stop", "end_turn", "stop_sequence", "complete", "eos"].map((name) => [name, "complete"] as const),
  ...["tool_calls", "tool_use", "tool_call", "function_call"].map((name) => [name, "calls"] as const),
  ...[
    "length",
    "max_tokens",
    "max_output_tokens",
    "model_length",
    "model_context_window_exceeded",
    "pause_turn",
    "compaction",
  ].map((name) => [name, "length"] as const),
  ...[
    "content_filter",
    "refusal",
    "safety",
    "recitation",
    "blocklist",
    "prohibited_content",
    "spii",
    "error_toxic",
  ].map((name) => [name, "filtered"] as const),
]);

/** Undefined for a reason that is an error, or that nobody knows. */
export const readStopReason = (name: string): StopReason | undefined => STOP_REASONS.get(name.toLowerCase());

const MAX_ANSWER = 200_000;

export interface ReceivedAnswer {
  readonly text: string;
  /** As the vendor names it; empty when it gave none. */
  readonly stopReason: string;
  /** Why the vendor or its model declined to answer; empty when neither did. */
  readonly refusal: string;
}

/** The text and whether it is cut. Throws for an answer that ended in an error, was declined or is empty. */
export function checkEnding(
  vendorLabel: string,
  { text, stopReason, refusal }: ReceivedAnswer,
): { text: string; cut?: CutReason } {
  const given = stopReason === "" ? "complete" : readStopReason(stopReason);
  const ending = given && refusal !== "" ? "filtered" : given;
  // No tool was offered.
  if (!ending || ending === "calls") throw brokeOffError(vendorLabel, stopReason.slice(0, 60));
  if (text.trim() === "") {
    if (ending === "filtered")
      throw new CodedError(
        "PROVIDER_REFUSED",
        `${vendorLabel} declined to answer: ${(refusal || stopReason).slice(0, 300)}`,
      );
    if (ending === "length")
      throw new CodedError(
        "PROVIDER_LIMIT_REACHED",
        "The model reached the length limit before it wrote a word.",
      );
    throw new CodedError("PROVIDER_EMPTY_RESPONSE", "The vendor returned an empty answer.");
  }
  if (text.length > MAX_ANSWER) return { text: text.slice(0, MAX_ANSWER), cut: "length" };
  return ending === "complete" ? { text } : { text, cut: ending };
}

/** The text with a last line that says it is cut, for readers that see nothing but the text. */
export function withCutNote({ text, cut }: { text: string; cut?: CutReason | undefined }): string {
  if (!cut) return text;
  return `${text}${endsInCode(text) ? "\n```" : ""}\n\n${writeCutLine(cut)}`;
}

/** Room for the line that `withCutNote` adds. */
const NOTE_ROOM = 100;

/** The answer within `max` characters, with a last line that says so where that took a cut. */
export const fitAnswer = (text: string, max = MAX_ANSWER): string =>
  text.length <= max ? text : withCutNote({ text: text.slice(0, max - NOTE_ROOM), cut: "length" });

export const brokeOffError = (vendorLabel: string, reason?: string) =>
  new CodedError("PROVIDER_BROKE_OFF", `${vendorLabel} broke off its answer${reason ? `: ${reason}` : "."}`);
