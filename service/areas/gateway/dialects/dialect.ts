/** What the gateway knows of a dialect, and the form between two dialects: texts, pictures, tools and their calls. */
import { asRecord, asText, isRecord } from "#common/normalise.ts";
import type { AnswerSettings } from "#node/vendors/capabilities.ts";
import type { ModelRef, TokenUsage } from "#node/vendors/catalogue.ts";
import { readStopReason, type StopReason } from "#node/vendors/stopReasons.ts";
import { refuse } from "../../../errors.ts";
import type { JsonPath } from "../jsonText.ts";

export type Json = Record<string, unknown>;

export interface Picture {
  readonly mediaType: string;
  readonly base64: string;
}

export interface ToolCall {
  readonly kind: "call";
  readonly id: string;
  readonly name: string;
  /** The JSON text of its arguments. */
  readonly input: string;
}

export type Part =
  | { readonly kind: "text"; readonly text: string }
  | ({ readonly kind: "picture" } & Picture)
  | ToolCall
  | {
      readonly kind: "result";
      readonly callId: string;
      readonly name: string;
      readonly text: string;
      readonly pictures: readonly Picture[];
    };

export interface GatewayTurn {
  readonly role: "user" | "assistant";
  readonly parts: readonly Part[];
}

export interface Tool {
  readonly name: string;
  readonly description: string;
  readonly schema: Json;
}

export interface Question extends Pick<AnswerSettings, "temperature" | "topP" | "maxTokens"> {
  readonly system: string;
  readonly turns: readonly GatewayTurn[];
  readonly tools: readonly Tool[];
  /** Left out, the model decides. */
  readonly toolChoice?: "none" | "required" | { readonly name: string } | undefined;
  readonly stop: readonly string[];
}

export type { StopReason };

/** One step of an answer. A whole reply is read as a list of them too. */
export type Piece =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "call"; readonly index: number; readonly id: string; readonly name: string }
  | { readonly kind: "input"; readonly index: number; readonly text: string }
  | { readonly kind: "stop"; readonly reason: StopReason };

/** An answer that ended in an error. Its beginning must not pass for a whole one. */
export interface Failure {
  readonly kind: "failure";
}

/** `name` is what the vendor calls the reason; empty or missing while it writes on. */
export function readStop(name: unknown): (Piece | Failure)[] {
  if (!name) return [];
  const reason = readStopReason(asText(name));
  return [reason ? { kind: "stop", reason } : { kind: "failure" }];
}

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

/** What is needed to pass a request and its answer on as they come. */
export interface PassedDialect {
  /** The field that holds the conversation, and the role of its answers. */
  readonly conversation: { readonly field: string; readonly answerRole: string };
  /** From a whole reply or one event of a stream. */
  readPieces(replyOrEvent: Json): (Piece | Failure)[];
  /** Whether a text of this event goes on in the next one: plain, or as a part of JSON. */
  continues(event: Json, path: JsonPath): "text" | "json" | undefined;
  /** Whether texts that have begun end with this event. */
  endsTexts(event: Json): boolean;
}

/** A vendor that is asked in its own form. */
export interface VendorSide extends Pick<PassedDialect, "readPieces"> {
  writeQuestion(question: Question, model: ModelRef, isStream: boolean): Json;
}

/** A program that is answered in its own form. */
export interface ClientSide {
  /** It refuses what would change the answer's form. */
  readQuestion(body: Json): Question;
  createWriter(request: Json, model: string): AnswerWriter;
  writeWhole(pieces: readonly Piece[], usage: TokenUsage, model: string): Json;
}

export type Dialect = PassedDialect & VendorSide & ClientSide;

export const records = (value: unknown): Json[] => (Array.isArray(value) ? value.filter(isRecord) : []);
export const numberOf = (value: unknown): number | undefined =>
  typeof value === "number" ? value : undefined;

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

export function readDataUrl(url: unknown): Picture {
  const [, mediaType, base64] = /^data:([^;,]+);base64,(.*)$/s.exec(asText(url)) ?? [];
  if (!mediaType || !base64) throw refuseField("a picture's web address");
  return { mediaType, base64 };
}

/** Vendors refuse two turns of one side in a row. */
export function joinTurns(turns: readonly GatewayTurn[]): GatewayTurn[] {
  const joined: GatewayTurn[] = [];
  for (const turn of turns) {
    const last = joined.at(-1);
    if (turn.parts.length === 0) continue;
    if (last?.role === turn.role)
      joined[joined.length - 1] = { ...last, parts: [...last.parts, ...turn.parts] };
    else joined.push(turn);
  }
  return joined;
}

export const parseInput = (input: string): Json => {
  try {
    return asRecord(JSON.parse(input || "{}"));
  } catch {
    return {};
  }
};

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
