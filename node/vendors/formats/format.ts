/**
 * What a vendor's format knows: how a question is written and how an answer is read. Chats, private mode and the
 * gateway for other programs all ask through it. Between the formats stand texts, files, tools and their calls.
 */
import { asRecord, asText } from "#common/normalise.ts";
import type { AnswerSettings } from "../capabilities.ts";
import type { ReachedModel } from "../catalogue.ts";
import { at, type Json, records } from "../fields.ts";
import type { MediaFile, Message } from "../messages.ts";
import { readReason } from "../refusals.ts";
import { readStopReason, type StopReason } from "../stopReasons.ts";

export { at, type Json, records };

export interface ToolCall {
  readonly kind: "call";
  readonly id: string;
  readonly name: string;
  /** The JSON text of its arguments. */
  readonly input: string;
}

export interface ToolResult {
  readonly kind: "result";
  readonly callId: string;
  readonly name: string;
  readonly text: string;
  readonly files: readonly MediaFile[];
}

export type Part =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "file"; readonly file: MediaFile }
  | ToolCall
  | ToolResult;

export interface Turn {
  readonly role: "user" | "assistant";
  readonly parts: readonly Part[];
}

export interface Tool {
  readonly name: string;
  readonly description: string;
  /** A JSON schema of its arguments. */
  readonly schema: Json;
}

/** The answer is to be JSON, of a schema where there is one. */
export interface AnswerForm {
  readonly name: string;
  readonly schema?: Json | undefined;
  /** OpenAI's own way to keep to the schema, which asks more of it. */
  readonly isStrict?: boolean | undefined;
}

export type ToolChoice = "none" | "required" | { readonly name: string };

export interface Question extends AnswerSettings {
  readonly system?: string | undefined;
  /** How `system` begins in the next questions too. The vendor is asked to keep that part in its cache. */
  readonly cachedPrefix?: string | undefined;
  /** The two sides take turns. */
  readonly turns: readonly Turn[];
  readonly tools: readonly Tool[];
  /** Left out, the model decides. */
  readonly toolChoice?: ToolChoice | undefined;
  /** An answer may call one tool at most, where the vendor can be held to that. */
  readonly callsOneTool?: boolean | undefined;
  /** The next question will begin with all of this one. The vendor is asked to keep it in its cache. */
  readonly isGrowing?: boolean | undefined;
  /** The next question will begin with all but the last turn of this one. */
  readonly keepsEarlier?: boolean | undefined;
  /** The answer ends before the first of these words. */
  readonly stop: readonly string[];
  /** Left out, the answer is a text. */
  readonly answerForm?: AnswerForm | undefined;
}

export interface Asked {
  readonly question: Question;
  readonly model: ReachedModel;
  /** The model's name in the request. */
  readonly name: string;
  readonly isStream: boolean;
  /** Whether a stream ends with its token counts only when it is asked to. */
  readonly asksForCounts: boolean;
}

/** One step of an answer. A whole reply is read as a list of them too. */
export type Piece =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "call"; readonly index: number; readonly id: string; readonly name: string }
  | { readonly kind: "input"; readonly index: number; readonly text: string }
  /** `name` is what the vendor calls the reason. */
  | { readonly kind: "stop"; readonly reason: StopReason; readonly name?: string };

export type ReadPiece =
  | Piece
  /** Why the vendor or its model declines to answer. */
  | { readonly kind: "refusal"; readonly text: string }
  /** The answer ended in an error. Its beginning must not pass for a whole one. */
  | { readonly kind: "failure"; readonly reason: string };

export interface Format {
  headers(credential: string): Record<string, string>;
  /** The body of the request. What the model can't take is left out, or written as it can. */
  writeQuestion(asked: Asked): Json;
  /** From a whole reply or one event of a stream. An error that stands at its top is read before. */
  readPieces(replyOrEvent: Json): ReadPiece[];
  /**
   * The model and the token counts, as far as this part has them, as they stand in a whole reply. Where
   * the counts lack the vendor's web searches, these are in `searches`.
   */
  readCounts(replyOrEvent: Json): Json;
}

export const readText = (text: unknown): ReadPiece[] => (text ? [{ kind: "text", text: asText(text) }] : []);
export const readRefusal = (text: unknown): ReadPiece[] =>
  text ? [{ kind: "refusal", text: asText(text) }] : [];

/** `name` is what the vendor calls the reason; missing or empty while it writes on. One that nobody knows is an error. */
export function readStop(name: unknown): ReadPiece[] {
  if (!name) return [];
  const reason = readStopReason(asText(name));
  return [reason ? { kind: "stop", reason, name: asText(name) } : { kind: "failure", reason: asText(name) }];
}

export const readFailure = (holder: unknown): ReadPiece => ({
  kind: "failure",
  reason: readReason(holder) ?? "error",
});

/** A whole reply or an event, whose error may stand at its top in every format. */
export const readPieces = (format: Pick<Format, "readPieces">, part: Json): ReadPiece[] =>
  part.error ? [readFailure(part)] : format.readPieces(part);

export const ofKind = <Kind extends Part["kind"]>(parts: readonly Part[], kind: Kind) =>
  parts.filter((part): part is Extract<Part, { kind: Kind }> => part.kind === kind);

export const textIn = (parts: readonly Part[]): string =>
  ofKind(parts, "text")
    .map(({ text }) => text)
    .join("\n\n");

type Said = Extract<Part, { kind: "text" | "file" }>;

/** What a turn says and shows in its own order, as in "Before:", a picture, "After:", another. Files of its tools come first. */
export function listSaid(parts: readonly Part[]): Said[] {
  const shown = ofKind(parts, "result").flatMap(({ files }) => files);
  const said: Said[] = shown.map((file) => ({ kind: "file", file }));
  for (const part of parts) {
    const last = said.at(-1);
    if (part.kind === "file") said.push(part);
    else if (part.kind !== "text" || part.text === "") continue;
    else if (last?.kind === "text")
      said[said.length - 1] = { kind: "text", text: `${last.text}\n\n${part.text}` };
    else said.push(part);
  }
  return said;
}

/** The files of a turn, also those that its tools have answered with. */
export const filesIn = (parts: readonly Part[]): MediaFile[] =>
  listSaid(parts).flatMap((said) => (said.kind === "file" ? said.file : []));

export const dataUrlOf = ({ mediaType, base64 }: MediaFile): string => `data:${mediaType};base64,${base64}`;

/** The files stand before the text. */
export const toTurns = (messages: readonly Message[]): Turn[] =>
  messages.map(({ role, content, files = [] }) => ({
    role,
    parts: [...files.map((file) => ({ kind: "file", file }) as const), { kind: "text", text: content }],
  }));

export const parseInput = (input: string): Json => {
  try {
    return asRecord(JSON.parse(input || "{}"));
  } catch {
    return {};
  }
};
