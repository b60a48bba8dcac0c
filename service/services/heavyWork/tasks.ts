/** What can keep a thread busy for long. No task needs the service's connections or settings, so each can run in any thread. */
import { conversationMessageText, createTextMatcher, type TextMatch } from "#common/chat/messageText.ts";
import { asRecord, isRecord, parseJson } from "#common/normalise.ts";
import { hideNamedElsewhere } from "#common/redaction/namedElsewhere.ts";
import { compact } from "#node/people/sharedDocument.ts";
import { splitPassages, takeLatest } from "#node/recall/passages.ts";
import { badRequest, refuse } from "../../errors.ts";
import { readJson } from "../../requests.ts";
import { readYamlAhead, type YamlReading } from "../artifacts/yaml.ts";
import { spellNames } from "../assistant/screening/googleNames.ts";
import { repeatsField } from "../assistant/screening/jsonText.ts";
import { isBase64 } from "../assistant/screening/requestTexts.ts";
import { findDetails, nameSearched, runScreenJob } from "../assistant/screening/screenTask.ts";
import { decrypt, encrypt } from "../atRest.ts";
import { type PlainHead, readPlainConversation, readPlainHead } from "../conversations/readable.ts";
import { type ReadableTurn, readSaid, type Said } from "../memories/learning/said.ts";
import { type QuotedTurns, readTurns, type WantedTurns } from "../recall/quotedTurns.ts";
import {
  checkPatternsIn,
  createSearch,
  createTimeLimit,
  type PatternProblem,
  packSpans,
  type Wanted,
} from "../userPatterns.ts";
import { takeLongTexts, type WithoutLongTexts } from "./longTexts.ts";
import { bufferOf } from "./movedBytes.ts";
import { renderSpendPdf } from "./spendPdf.ts";
import { countStoredBytes } from "./storedBytes.ts";

export interface ReadAhead {
  readonly documents: readonly (readonly [text: string, reading: YamlReading])[];
  readonly patterns: readonly PatternProblem[];
}

/** More than the largest context window holds. */
export const MAX_CHARACTERS = 4_500_000;
export const tooLong = () =>
  refuse(413, "too_long", "This is more text than any model can read. Send less, or start a new chat.");

/** A picture or document, as the vendors' formats hold it. What a tool is called with or answers is text all the same. */
const isMedia = (name: string, text: string) =>
  /(?:^|_)(?:data|url|result)$/.test(name) && (text.startsWith("data:") || isBase64(text));
const TOOL_FIELDS = ["input", "args", "response", "arguments"];

function countText(value: unknown, name = "", isOfTool = false): number {
  if (typeof value === "string") return !isOfTool && isMedia(name, value) ? 0 : value.length;
  if (typeof value !== "object" || value === null) return 0;
  let count = 0;
  for (const [key, part] of Object.entries(value))
    count += countText(
      part,
      Array.isArray(value) ? name : key,
      isOfTool || (name !== "" && TOOL_FIELDS.includes(key)),
    );
  return count;
}

/** A program's question to a model, as it came and as a value. */
export interface Question {
  readonly json: string;
  readonly value: unknown;
}

/** Some packages send the numbers of a text's tokens in its place, and up to 300,000 at once. */
const NUMBER_WEIGHT = 0.25;

/** Refuses one that no model can read, before anybody looks into it. */
export function readQuestion(sent: string, isGoogles = false): Question {
  const given = readJson(sent, NUMBER_WEIGHT);
  if (sent.length > MAX_CHARACTERS && countText(given) > MAX_CHARACTERS) throw tooLong();
  const json = isGoogles ? spellNames(sent) : sent;
  const value = json === sent ? given : parseJson(json);
  // What is checked has to be what the vendor reads, and of a field that stands there twice it may read the other one.
  return { json: isRecord(value) && repeatsField(json) ? JSON.stringify(value) : json, value };
}

/** Encrypting and reading a larger one at once would let everybody else wait. In characters or bytes. */
export const LARGE_BLOB = 256 * 1_024;

export interface SealedConversation {
  readonly sealed: ArrayBuffer;
  readonly head: PlainHead;
}

/** Encrypts a conversation, and reads what lists show of it. */
const sealConversation = (blob: string, key: Uint8Array): SealedConversation => ({
  sealed: bufferOf(encrypt(key, Buffer.from(blob))),
  head: readPlainHead(blob),
});

/** A file that came in a text. */
export function readBase64(text: string): ArrayBuffer {
  const bytes = Buffer.from(text, "base64");
  if (bytes.toString("base64") !== text) throw badRequest("The file did not arrive as base64.");
  return bufferOf(bytes);
}

const joinText = (pieces: readonly ArrayBuffer[]): string =>
  new TextDecoder().decode(Buffer.concat(pieces.map((piece) => new Uint8Array(piece))));

/** Those that begin with "read" get a large body in pieces. */
export const heavyTasks = {
  readJson: (...body: ArrayBuffer[]): WithoutLongTexts => takeLongTexts(readJson(joinText(body))),

  readQuestion: (isGoogles: boolean, ...body: ArrayBuffer[]): Question =>
    readQuestion(joinText(body), isGoogles),

  /** A large body with a file in base64. The file's text would hold up the service's own thread. */
  readWithFile(name: string, ...body: ArrayBuffer[]): { value: unknown; file?: ArrayBuffer } {
    const value = readJson(joinText(body));
    const text = asRecord(value)[name];
    if (typeof text !== "string") return { value };
    return { value: { ...asRecord(value), [name]: "read" }, file: readBase64(text) };
  },

  /** A large body whose `blob` is a conversation. What is encrypted here never holds up the service's own thread. */
  readUpload(key: Uint8Array, ...body: ArrayBuffer[]): { value: unknown } & Partial<SealedConversation> {
    const value = readJson(joinText(body));
    const { blob } = asRecord(value);
    if (typeof blob !== "string" || blob.length < LARGE_BLOB) return { value };
    return { value: { ...asRecord(value), blob: "sealed" }, ...sealConversation(blob, key) };
  },

  sealConversation,
  countStoredBytes,

  /** The passages of an encrypted conversation. */
  openPassages: (sealed: ArrayBuffer, key: Uint8Array): string[] =>
    splitPassages(
      takeLatest(readPlainConversation(decrypt(key, new Uint8Array(sealed)).toString()).messages).map(
        ({ content }) => content,
      ),
    ),

  /** What is quoted of an encrypted conversation. */
  readTurns: (sealed: ArrayBuffer, key: Uint8Array, wanted: WantedTurns): QuotedTurns =>
    readTurns(decrypt(key, new Uint8Array(sealed)).toString(), wanted),

  /** What the user says in an encrypted conversation. */
  readSaid: (sealed: ArrayBuffer, key: Uint8Array, turns?: readonly ReadableTurn[]): Said[] =>
    readSaid(decrypt(key, new Uint8Array(sealed)).toString(), turns),

  /** A reply as JSON, in which encrypted conversations take the places of the words that stand for them. */
  writeReply(
    reply: unknown,
    key: Uint8Array,
    words: readonly string[],
    ...sealed: readonly ArrayBuffer[]
  ): ArrayBuffer {
    const open = (at: number) => decrypt(key, new Uint8Array(sealed[at] as ArrayBuffer)).toString();
    const json = JSON.stringify(reply, (name, part) =>
      name === "blob" && words.includes(part) ? open(words.indexOf(part)) : part,
    );
    return bufferOf(Buffer.from(json));
  },

  /** Whether somebody says the text in an encrypted conversation. */
  findInConversation: (sealed: ArrayBuffer, key: Uint8Array, text: string, match: TextMatch): boolean =>
    createTextMatcher(
      text,
      match,
    )(conversationMessageText(parseJson(decrypt(key, new Uint8Array(sealed)).toString()))),

  compactBoard: (updates: readonly Uint8Array[]): Uint8Array[] => compact(updates),
  renderSpendPdf,
  nameSearched,
  runScreenJob,
  findDetails,
  hideNamedElsewhere,

  /** The same for a passage of an encrypted conversation. */
  hideNamedInConversation: (sealed: ArrayBuffer, key: Uint8Array, text: string): string =>
    hideNamedElsewhere(
      text,
      conversationMessageText(parseJson(decrypt(key, new Uint8Array(sealed)).toString())),
    ),

  /** Reads the documents, and checks the patterns in them and in the rest of a request. */
  readAhead(texts: readonly string[], body: unknown): ReadAhead {
    const documents = texts.map((text) => [text, readYamlAhead(text)] as const);
    const values = documents.flatMap(([, reading]) => ("json" in reading ? JSON.parse(reading.json) : []));
    return { documents, patterns: checkPatternsIn([body, ...values]) };
  },

  /** Where all matches start and end, in turn, and how long that took: the limit where it was not enough. */
  findSpans(wanted: Wanted, text: string, limitMs: number): { ms: number; ends: Uint32Array } {
    const started = performance.now();
    const tooSlow = new Error("The search took too long.");
    try {
      const spans = createTimeLimit(limitMs, () => tooSlow)(() => [...createSearch(wanted)(text)]);
      return { ms: performance.now() - started, ends: packSpans(spans) };
    } catch (failure) {
      if (failure !== tooSlow) throw failure;
      return { ms: limitMs, ends: new Uint32Array() };
    }
  },
};

export type HeavyTasks = typeof heavyTasks;
