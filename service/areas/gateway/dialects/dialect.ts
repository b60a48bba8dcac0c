/** What the gateway knows of a dialect in which programs ask. How vendors are asked stands in `node/vendors/formats/`. */
import { asText } from "#common/normalise.ts";
import { REASONING_EFFORTS, type ReasoningEffort } from "#node/vendors/capabilities.ts";
import type { TokenUsage } from "#node/vendors/catalogue.ts";
import { type Json, records } from "#node/vendors/fields.ts";
import {
  type Format,
  type Part,
  type Piece,
  parseInput as parseArguments,
  type Question,
  type ToolCall,
  type Turn,
} from "#node/vendors/formats/format.ts";
import type { MediaFile } from "#node/vendors/messages.ts";
import type { StopReason } from "#node/vendors/stopReasons.ts";
import { refuse } from "../../../errors.ts";
import type { JsonPath } from "../../../services/assistant/screening/jsonText.ts";
import type { ConversationField } from "../../../services/assistant/screening/requestTexts.ts";
import { markLongNumbers } from "../longNumbers.ts";

export type {
  Part,
  Piece,
  Question,
  ToolCall,
  Turn,
} from "#node/vendors/formats/format.ts";
export { type Json, type MediaFile, records, type StopReason };

/** An event of a stream with its name, where the dialect gives it one. */
export interface WrittenEvent {
  readonly name?: string;
  readonly data: object | string;
}

export interface AnswerWriter {
  open(): WrittenEvent[];
  write(piece: Piece): WrittenEvent[];
  /** What a stream ends with, once the vendor's counts are known. */
  close(usage: TokenUsage): WrittenEvent[];
}

/** The model's own words, JSON, or what a tool is called with as a plain text, such as a patch. */
export type StreamedKind = "text" | "json" | "input";

/** What is needed to pass a request and its answer on as they come. */
export interface PassedDialect {
  readonly format: Pick<Format, "readPieces" | "readCounts">;
  readonly conversation: ConversationField;
  /** What a text of this event is, if it goes on in the next one. */
  continues(event: Json, path: JsonPath): StreamedKind | undefined;
  /** Whether texts that have begun end with this event. */
  endsTexts(event: Json): boolean;
  /** Whether what an earlier event has said ends before this one, where no event of its own tells so. */
  endsBefore?(event: Json, earlier: Json): boolean;
}

/** A program that is answered in its own form. */
export interface ClientSide {
  /** It refuses what would change the answer's form. */
  readQuestion(body: Json): Question;
  createWriter(request: Json, model: string): AnswerWriter;
  writeWhole(pieces: readonly Piece[], usage: TokenUsage, model: string, request: Json): Json;
}

export type Dialect = PassedDialect & ClientSide;

/** For an answer that is written anew. */
export const parseInput = (input: string): Json => parseArguments(markLongNumbers(input));

export const numberOf = (value: unknown): number | undefined =>
  typeof value === "number" ? value : undefined;

const OTHER_EFFORTS: Record<string, ReasoningEffort> = {
  none: "low",
  minimal: "low",
  xhigh: "high",
  max: "high",
};

/** How hard a model shall think: each vendor has steps that others lack. */
export function readEffort(wish: unknown): ReasoningEffort | undefined {
  const name = asText(wish).toLowerCase();
  return REASONING_EFFORTS.find((effort) => effort === name) ?? OTHER_EFFORTS[name];
}

/** The text of a field that is a text or a list of parts. */
export const readText = (content: unknown): string =>
  typeof content === "string"
    ? content
    : records(content)
        .map(({ text }) => asText(text))
        .filter(Boolean)
        .join("\n\n");

export const refuseField = (name: string) =>
  refuse(
    400,
    "not_supported",
    `"${name}" cannot be passed on to a model of another vendor. Leave it out, or pick a model whose vendor knows it.`,
  );

/** Refuses the first of the fields that is set. */
export function refuseFields(body: Json, names: readonly string[]): void {
  // Some programs name every field, with what it is without them.
  const set = names.find((name) => ![undefined, null, false].includes(body[name] as null));
  if (set) throw refuseField(set);
}

export function readDataUrl(url: unknown, name = "picture"): MediaFile {
  const [, mediaType, base64] = /^data:([^;,]+);base64,(.*)$/s.exec(asText(url)) ?? [];
  if (!mediaType || !base64) throw refuseField(`the address of a ${name}`);
  return { name, mediaType, base64 };
}

/** Vendors refuse two turns of one side in a row. */
export function joinTurns(turns: readonly Turn[]): Turn[] {
  const joined: { readonly role: Turn["role"]; readonly parts: Part[] }[] = [];
  for (const { role, parts } of turns) {
    const last = joined.at(-1);
    if (parts.length === 0) continue;
    if (last?.role !== role) joined.push({ role, parts: [...parts] });
    // Copied for each turn, a long list would hold up everybody.
    else for (const part of parts) last.parts.push(part);
  }
  return joined;
}

/** The texts and calls of a whole answer, put together from its pieces. */
export function collect(pieces: readonly Piece[]): {
  text: string;
  calls: ToolCall[];
  reason: StopReason;
} {
  let text = "";
  let reason: StopReason = "complete";
  const calls = new Map<number, ToolCall>();
  for (const piece of pieces) {
    if (piece.kind === "text") text += piece.text;
    else if (piece.kind === "call") calls.set(piece.index, { ...piece, input: "" });
    else if (piece.kind === "input") {
      const call = calls.get(piece.index);
      if (call) calls.set(piece.index, { ...call, input: call.input + piece.text });
    } else reason = piece.reason;
  }
  return {
    text,
    calls: [...calls.values()],
    reason: calls.size > 0 && reason === "complete" ? "calls" : reason,
  };
}
