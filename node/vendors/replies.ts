/** Reads a vendor's reply: a whole one, a stream of events, or a refusal. */

import { createParser } from "eventsource-parser";
import { asRecord, parseJson } from "#common/normalise.ts";
import { HOUR_MS, MINUTE_MS } from "#common/periods.ts";
import { pluralize } from "#common/text.ts";
import type { VendorId } from "#common/vendors.ts";
import { CodedError } from "../errors.ts";
import { hasTooManyValues } from "../hasTooManyValues.ts";
import { createLineReader } from "../jsonLines.ts";
import { vendorOf } from "./chatModels.ts";
import { mergeCounts } from "./counts.ts";
import { type Format, readPieces } from "./formats/format.ts";
import { FORMATS } from "./formats/formats.ts";
import {
  hasNoFreeAnswersLeft,
  hasNoRoom,
  hideCredential,
  isAboveMinute,
  isUsedUpToday,
  needsBilling,
  parseRefusal,
  readErrorReason,
  readPauseMs,
  readReason,
  readRefusalCode,
} from "./refusals.ts";
import type { SentQuestion } from "./send.ts";
import { beginsSearch, dedupeSources, readSources, type WebSource } from "./sources.ts";
import { brokeOffError, readStopReason } from "./stopReasons.ts";
import { createThoughtFilter } from "./thoughts.ts";
import type { VendorConnection, VendorProtocol } from "./vendors.ts";

/** In front of further words; empty for a moment that is over when the user has read of it. */
function describePause(ms = 0): string {
  const [unitMs, unit] =
    ms < 2 * MINUTE_MS ? [1_000, "second"] : ms < 2 * HOUR_MS ? [MINUTE_MS, "minute"] : [HOUR_MS, "hour"];
  return ms > 5_000 ? `${pluralize(Math.ceil(ms / unitMs), unit)} ` : "";
}

const REPLY_CAP = 16 * 1024 * 1024;
const tooLarge = () => new CodedError("PROVIDER_REFUSED", "The vendor's answer is too large.");

/** Programs may ask for the twenty likeliest words in the place of each one, with the numbers of their bytes. */
const MOST_VALUES = { most: 300_000, numberWeight: 0.25 };

/** The value of a whole reply or of one event, whose server may be anybody's; undefined when it is no JSON. */
export function parseReply(json: string): unknown {
  if (hasTooManyValues(json, MOST_VALUES)) throw tooLarge();
  return parseJson(json);
}

const typeOf = ({ headers }: Response) => headers.get("content-type") ?? "";

/** In the place of an answer: the network of a hotel or a company wants its user to sign in first. */
export const isWebPage = (response: Response): boolean => typeOf(response).startsWith("text/html");

/** In the place of a stream: some servers between here and the vendor know none. */
export const isWholeReply = (response: Response): boolean =>
  /^(?:application\/json|text\/plain)\b/.test(typeOf(response));

async function* chunksOf(response: Response): AsyncGenerator<Buffer> {
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > REPLY_CAP) throw tooLarge();
    yield Buffer.from(chunk);
  }
}

async function readWhole(response: Response): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of chunksOf(response)) chunks.push(chunk);
  return Buffer.concat(chunks).toString("utf8");
}

function createEventReader(): (chunk: Buffer) => string[] {
  let events: string[] = [];
  const decoder = new TextDecoder();
  const parser = createParser({ onEvent: ({ data }) => void events.push(data) });
  return (chunk) => {
    events = [];
    parser.feed(decoder.decode(chunk, { stream: true }));
    return events;
  };
}

/** Ollama writes its events as bare lines. */
function createBareReader(): (chunk: Buffer) => string[] {
  const { push } = createLineReader();
  return (chunk) => push(chunk) ?? [];
}

/**
 * The data of a stream's events, also of a last one that no line feed ends. Some servers between here and the vendor send
 * empty ones to keep the line open.
 */
export async function* readEventData(
  chunks: AsyncIterable<Uint8Array>,
  protocol: VendorProtocol,
): AsyncGenerator<string> {
  const read = protocol === "ollama" ? createBareReader() : createEventReader();
  const isFilled = (data: string) => data.trim() !== "";
  for await (const chunk of chunks) yield* read(Buffer.from(chunk)).filter(isFilled);
  yield* read(Buffer.from("\n\n")).filter(isFilled);
}

export const readWebPage = async (vendor: VendorId, response: Response): Promise<CodedError> =>
  new CodedError(
    "PROVIDER_REFUSED",
    `${vendorOf(vendor).label} did not answer. A web page came in its place: ${readReason(parseRefusal(await readWhole(response)))}`,
  );

/** `received` holds what has arrived so far, also after a failure: the vendor bills that too. */
export function createReplyReader(
  { vendor, credential }: VendorConnection,
  mostCharacters = Number.POSITIVE_INFINITY,
) {
  const { label } = vendorOf(vendor);
  const received = {
    text: "",
    /** How many characters the model has written, thoughts in its answer included. */
    writtenLength: 0,
    stopReason: "",
    refusal: "",
    sources: [] as WebSource[],
    hasSearched: false,
    /** The model and the token counts, as they stand in a whole reply. */
    counts: {} as Record<string, unknown>,
  };

  const brokeOff = (reason = "") => brokeOffError(label, hideCredential(reason, credential).slice(0, 300));

  let thoughts = createThoughtFilter();
  /** What was said before a search is a paragraph of its own. */
  let isSearching = false;

  /** Answers the text that a whole reply or an event adds. */
  function take(part: Record<string, unknown>, format: Format): string {
    let added = "";
    received.counts = mergeCounts(received.counts, format.readCounts(part));
    // A stream names them one by one, or all of them again and again.
    received.sources = dedupeSources([...received.sources, ...readSources(part)]);
    for (const piece of readPieces(format, part)) {
      if (piece.kind === "text") {
        received.writtenLength += piece.text.length;
        added += thoughts.push(piece.text);
      }
      if (piece.kind === "refusal") received.refusal += piece.text;
      if (piece.kind === "stop") received.stopReason = piece.name ?? piece.reason;
      if (piece.kind !== "failure") continue;
      received.text += added;
      throw brokeOff(piece.reason);
    }
    isSearching ||= beginsSearch(part);
    received.hasSearched ||= isSearching;
    if (isSearching && added) {
      if (received.text.at(-1)?.trim() && added[0]?.trim()) added = `\n\n${added}`;
      isSearching = false;
    }
    const room = mostCharacters - received.text.length;
    if (added.length > room) {
      added = added.slice(0, room);
      received.stopReason = "length";
    }
    // Nothing looks into the whole text before its end: that would copy it each time.
    received.text += added;
    return added;
  }

  /** Answers the text that only the answer's end shows to be one. */
  function takeRest(): string {
    const rest = thoughts.end(!received.stopReason || readStopReason(received.stopReason) === "complete");
    received.text += rest;
    return rest;
  }

  return {
    received,
    brokeOff,
    /** Before its first word, and again while it reads what a search has found. */
    isThinking: () => received.text === "" || isSearching,

    /** `onEvent` gets the text that a whole reply or each event adds, which may be none. */
    async read(
      { response, protocol, isStream }: SentQuestion,
      onEvent: (text: string) => void,
    ): Promise<void> {
      thoughts = createThoughtFilter();
      if (isWebPage(response)) throw await readWebPage(vendor, response);
      if (!isStream || isWholeReply(response)) {
        const reply = parseReply(await readWhole(response));
        if (reply === undefined) throw brokeOff();
        return onEvent(take(asRecord(reply), FORMATS[protocol]) + takeRest());
      }
      let isDone = false;
      for await (const data of readEventData(chunksOf(response), protocol)) {
        isDone ||= data === "[DONE]";
        if (isDone) continue;
        const event = parseReply(data);
        if (event === undefined) throw brokeOff();
        onEvent(take(asRecord(event), FORMATS[protocol]));
        // One that fills it exactly may end there or go on, which only the next event tells.
        if (received.text.length === mostCharacters && received.stopReason) return;
      }
      if (!isDone && !received.stopReason && !received.refusal) throw brokeOff();
      const rest = takeRest();
      if (rest) onEvent(rest);
    },
  };
}

/** The error for a reply whose status is not a success. */
export async function readRefusal(
  { vendor, credential }: VendorConnection,
  response: Response,
): Promise<CodedError> {
  const { label } = vendorOf(vendor);
  const { status } = response;
  const text = await readWhole(response);
  const reply = parseRefusal(text);
  const reason = readErrorReason(reply, credential);
  const code = readRefusalCode(status, reply);
  if (code === "PROVIDER_QUOTA" && needsBilling(text))
    return new CodedError(
      code,
      `${label} offers this model only with billing. Set up billing there, or pick another model.`,
    );
  if (code === "PROVIDER_QUOTA" && isUsedUpToday(text))
    return new CodedError(
      code,
      `${label} answers no more questions today with this model. Pick another model, or go on tomorrow.`,
    );
  if (code === "PROVIDER_QUOTA" && hasNoFreeAnswersLeft(text))
    return new CodedError(
      code,
      `${label} has given all free answers of today. Its free models go on tomorrow, after midnight UTC.`,
    );
  if (code === "PROVIDER_QUOTA")
    return new CodedError(code, `The quota at ${label} is used up. ${reason ?? ""}`.trim());
  // On this computer no key is wrong and no vendor is busy: memory is short, or the user has to sign in to Ollama's cloud.
  if (vendor === "ollama" && reason)
    return new CodedError(
      code === "PROVIDER_MODEL_GONE" ? code : "PROVIDER_REFUSED",
      `${label} refused the question: ${reason}`,
    );
  if (code === "PROVIDER_AUTH" || (status === 403 && !reason))
    return new CodedError(
      "PROVIDER_AUTH",
      vendor === "azure"
        ? `${label} does not accept the stored key at the stored address. Check both in Connections.`
        : `${label} does not accept the stored key. Replace it in Connections.`,
    );
  if (code === "PROVIDER_RATE_LIMITED" && isAboveMinute(response.headers, text))
    return new CodedError(
      "PROVIDER_REFUSED",
      `${label} refused the question: It is too long for what this key may ask within a minute.`,
    );
  if (code === "PROVIDER_RATE_LIMITED") {
    const pause = describePause(readPauseMs(response.headers, text));
    const message = hasNoRoom(text)
      ? `${label} has no room for more questions to this model at the moment. Pick another model, or try again ${pause ? `in ${pause.trim()}` : "later"}.`
      : `${label} asks to wait ${pause}before the next question.`;
    return new CodedError(code, message);
  }
  if (code === "PROVIDER_UNAVAILABLE") return new CodedError(code, `${label} cannot answer at the moment.`);
  return new CodedError(code, `${label} refused the question: ${reason ?? `status ${status}`}`);
}
