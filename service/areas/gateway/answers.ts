/**
 * The way back: a vendor's answer as it comes, or written anew in the program's own form. Whatever happens to it, the
 * call is booked once.
 */
import { asRecord, asText } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import { modelOf } from "#node/models/askModels.ts";
import { findMostCharacters } from "#node/vendors/capabilities.ts";
import { FORMATS } from "#node/vendors/formats/formats.ts";
import { hideCredential } from "#node/vendors/refusals.ts";
import { isWholeReply, parseReply, readEventData } from "#node/vendors/replies.ts";
import { fitToolName } from "#node/vendors/request.ts";
import { createThoughtFilter } from "#node/vendors/thoughts.ts";
import type { VendorProtocol } from "#node/vendors/vendors.ts";
import { describeFailure } from "../../dialectErrors.ts";
import { Refusal, refuse } from "../../errors.ts";
import type { Relay } from "../../services/assistant/relay.ts";
import { WITHHELD } from "../../services/assistant/rules/policies.ts";
import { type ClientSide, collect, type Json, type Piece, type Question } from "./dialects/dialect.ts";
import { readEvents, streamTexts, writeEvent } from "./eventStream.ts";
import { FORMS } from "./forms.ts";
import { markLongNumbers, restoreLongNumbers } from "./longNumbers.ts";
import { createMeter, type Meter } from "./meter.ts";
import { createEventRevealer, readExpected, revealTexts } from "./texts.ts";
import { checkAnswer, checkPieces, collectPieces, endInTime, revealPieces } from "./translation.ts";
import { addsCounts, type Form } from "./vendorRequest.ts";

export interface Exchange {
  readonly relay: Relay;
  readonly form: Form;
  /** The program's request. */
  readonly body: Json;
  readonly isStream: boolean;
  readonly sentLength: number;
  readonly response: Response;
  /** Set where the conversation must be saved. */
  readonly record?: AnswerRecord | undefined;
  /** Gets the id of a passed answer, by which the program may go on from it. */
  onId?(answerId: string): void;
  /** Gets each part of a passed answer as it came. */
  onPart?(json: string): void;
  /** Ends the vendor's request. */
  stop(): void;
}

/** What the program is told, to be saved once the answer ends or breaks off. */
export interface AnswerRecord {
  add(pieces: readonly Piece[]): void;
  close(): void;
}

export function createAnswerRecord(save: (answer: string) => void): AnswerRecord {
  const told: Piece[] = [];
  return {
    add: (pieces) => void told.push(...pieces),
    close: () => save(collect(told).text),
  };
}

const PASSED_HEADERS = /^(?:content-type|retry-after(?:-ms)?|x-should-retry|(?:x-)?request-id)$|ratelimit/;
export const STREAM_HEADERS = {
  "content-type": "text/event-stream; charset=utf-8",
  "cache-control": "no-cache",
};
/** Programs give up after a long silence. Google's own packages know no such sign. */
export const KEEP_ALIVE: Partial<Record<Form, string>> = {
  messages: writeEvent({ name: "ping", data: { type: "ping" } }),
  chat: ": still working\n\n",
  responses: ": still working\n\n",
};

export const passHeaders = ({ headers }: Response): Record<string, string> =>
  Object.fromEntries([...headers].filter(([name]) => PASSED_HEADERS.test(name)));

const brokeOff = (reason = "The model's vendor broke off its answer.") =>
  refuse(502, "provider_broke_off", reason);

const brokeOffBecause = (reason: string) =>
  brokeOff(`The model's vendor broke off its answer: ${reason.slice(0, 300)}`);

/** How long a program may take to read why its answer was cut off. */
const LAST_READ_MS = 500;

const serviceEnded = () =>
  refuse(503, "service_ended", "The service was stopped before the answer was whole. Ask again.");

/** What a program is told of an answer that could not be read to its end. */
function explainBreak(failure: unknown): Refusal {
  if (failure instanceof Refusal) return failure;
  if (!(failure instanceof CodedError)) return brokeOff();
  // Programs repeat what broke off, and would pay again for an answer that is too large.
  return failure.code === "PROVIDER_REFUSED"
    ? refuse(422, "provider_refused", failure.message)
    : brokeOff(failure.message);
}

export const writeError = (form: Form, data: object): string =>
  writeEvent({ ...(FORMS[form].name === "anthropic" && { name: "error" }), data });

export const writeFailure = (form: Form, failure: unknown): string =>
  writeError(form, describeFailure(FORMS[form].name, explainBreak(failure)));

/** Follows a stream to its end, to a failure, or to the moment when the program hangs up, and books it then. */
function followStream(
  exchange: Exchange,
  meter: Meter,
  texts: AsyncGenerator<string>,
  isWhole = () => true,
): AsyncGenerator<string> {
  const followed = follow(exchange, meter, texts, isWhole);
  // A program that has stopped reading would otherwise keep the call open for ever. One that reads on gets the reason first.
  const endSoon = () => setTimeout(() => void followed.return(undefined), LAST_READ_MS);
  exchange.relay.signal.addEventListener("abort", endSoon, { once: true });
  return followed;
}

async function* follow(
  { relay, form, record, stop }: Exchange,
  meter: Meter,
  texts: AsyncGenerator<string>,
  isWhole: () => boolean,
): AsyncGenerator<string> {
  let errorCode: string | undefined = "ABORTED";
  let ending = "";
  try {
    yield* texts;
    errorCode = isWhole() ? undefined : "PROVIDER_BROKE_OFF";
  } catch (failure) {
    const isStopped = relay.signal.aborted;
    if (!isStopped)
      errorCode = failure instanceof Refusal && failure.status < 500 ? undefined : "PROVIDER_BROKE_OFF";
    // Whoever has hung up reads nothing of it. Where the service ends, half an answer would pass for a whole one.
    ending = writeFailure(form, isStopped ? serviceEnded() : failure);
  } finally {
    record?.close();
    // At a stop word, at its longest length or by a rule, an answer is ended here, before its vendor has counted it.
    const isEndedHere = errorCode === undefined && !meter.hasEnded();
    relay.finish({ ...meter.spent(errorCode === "ABORTED" || isEndedHere), errorCode });
    stop();
  }
  // Last, as nobody may ask for it.
  if (ending) yield ending;
}

async function readWhole<Result>(
  { relay, response, record }: Exchange,
  meter: Meter,
  read: (text: string) => Result,
) {
  let errorCode: string | undefined = "PROVIDER_BROKE_OFF";
  try {
    const result = await read(await response.text());
    if (meter.findFailure() === undefined) errorCode = undefined;
    return result;
  } catch (failure) {
    if (relay.signal.aborted) errorCode = "ABORTED";
    throw relay.signal.aborted ? serviceEnded() : explainBreak(failure);
  } finally {
    record?.close();
    // A vendor that had begun to send it charges for it, also where it broke off before its own counts.
    const isBegun = errorCode !== undefined && meter.findFailure() === undefined;
    relay.finish({ ...meter.spent(isBegun), errorCode });
  }
}

/**
 * For a vendor that speaks the program's own dialect: every byte as it came, but for what is put back and for what the
 * account's rules change. An answer that a rule may replace waits until it is whole.
 */
export async function passAnswer(exchange: Exchange): Promise<Response> {
  const { relay, form, body, sentLength, response, record, onId, onPart, stop } = exchange;
  const isStream = exchange.isStream && !isWholeReply(response);
  const { passed, client } = FORMS[form];
  const { screen, candidate } = relay;
  const meter = createMeter(modelOf(candidate), passed.format, sentLength);
  const hasHidden = screen.hidesAny();
  const isChecked = screen.policies.mayChangeAnswer;
  const mayReplace = screen.policies.mayReplaceAnswer;
  /** A form that only passes through is not written anew: each of its texts is checked in its place. */
  const check =
    isChecked && !client
      ? (text: string) => screen.policies.runSearches(() => screen.policies.checkAnswer(text).text)
      : undefined;
  const headers = passHeaders(response);
  const expected = readExpected(body, screen);

  const received: Piece[] = [];
  let answerId = "";
  function take(part: Json, json: string): void {
    onPart?.(json);
    if (!answerId) {
      answerId = asText(part.id ?? asRecord(part.response ?? part.message).id);
      if (answerId) onId?.(answerId);
    }
    const pieces = meter.take(part);
    if (isChecked) received.push(...pieces);
    else record?.add(pieces);
  }
  /** The answer as the rules have changed it; undefined where it can go out as it came. */
  async function findChanged(): Promise<{ pieces: Piece[]; client: ClientSide } | undefined> {
    if (!isChecked) return undefined;
    const changed = await checkAnswer(received, screen.policies);
    if (changed && !client && mayReplace) throw refuse(403, "policy_blocked", WITHHELD);
    const pieces = await collectPieces(revealPieces(changed ?? received, screen.reveal, expected));
    record?.add(pieces);
    return changed && client && { pieces, client };
  }

  if (!isStream) {
    const text = await readWhole(exchange, meter, async (whole) => {
      const reply = parseReply(markLongNumbers(whole));
      if (reply === undefined) throw brokeOff();
      take(asRecord(reply), whole);
      const changed = await findChanged();
      if (changed)
        return restoreLongNumbers(
          JSON.stringify(changed.client.writeWhole(changed.pieces, meter.spent(), candidate.modelId, body)),
        );
      return hasHidden || check ? revealTexts(whole, screen.reveal, expected, check) : whole;
    });
    return new Response(text, { status: response.status, headers });
  }

  const dropsCounts = addsCounts(form, candidate, body);
  const isCountAlone = ({ choices, usage }: Json) => usage && Array.isArray(choices) && choices.length === 0;
  const waits = isChecked && mayReplace;
  let isBlocked = false;
  const block = () => {
    isBlocked = true;
  };
  const hold = (onText: (text: string) => void) => screen.policies.holdStream(onText, block);
  const holds = isChecked && !waits;
  const revealer =
    hasHidden || holds
      ? createEventRevealer(passed, screen.reveal, { expected, check, hold: holds ? hold : undefined })
      : undefined;
  async function* pass() {
    for await (const event of readEvents(response.body ?? new ReadableStream())) {
      const data = parseReply(markLongNumbers(event.data));
      if (data === undefined) {
        if (event.data === "[DONE]" && revealer) yield* await revealer.endAll();
        yield event.text;
        continue;
      }
      take(asRecord(data), event.data);
      if (dropsCounts && isCountAlone(asRecord(data))) continue;
      const texts = revealer ? await revealer.rewrite(event, asRecord(data)) : [event.text];
      if (isBlocked) return;
      yield* texts;
    }
    if (revealer) yield* await revealer.endAll();
  }
  /** The whole answer is checked again at its end, which tells of matches and refuses a blocked one. */
  async function* passHeld() {
    yield* pass();
    await findChanged();
  }
  async function* passWhole() {
    const events: string[] = [];
    for await (const event of pass()) events.push(event);
    const changed = await findChanged();
    if (!changed) return yield* events;
    const writer = changed.client.createWriter(body, candidate.modelId);
    const written = [
      ...writer.open(),
      ...changed.pieces.flatMap(writer.write),
      ...writer.close(meter.spent()),
    ];
    yield* written.map(writeEvent);
  }
  // The program reads in its own way that a passed answer is not whole.
  const isWhole = () => meter.findFailure() === undefined && meter.hasEnded();
  const texts = followStream(exchange, meter, waits ? passWhole() : holds ? passHeld() : pass(), isWhole);
  const keepAlive = isChecked ? KEEP_ALIVE[form] : undefined;
  return new Response(streamTexts(texts, { onStop: stop, keepAlive }), {
    headers: { ...headers, ...STREAM_HEADERS },
  });
}

/** For a request that was written anew, as this question in the vendor's format. */
export async function translateAnswer(
  exchange: Exchange,
  client: ClientSide,
  { question, protocol }: { readonly question: Question; readonly protocol: VendorProtocol },
): Promise<Response> {
  const { relay, form, body, isStream, sentLength, response, record, stop } = exchange;
  const { screen, candidate } = relay;
  const meter = createMeter(modelOf(candidate), FORMATS[protocol], sentLength);
  const { credential } = candidate.connection;
  const ending = {
    stop: question.stop,
    mostCharacters: findMostCharacters(modelOf(candidate), question),
  };

  /** The vendor may know the tool by a shorter name. */
  function nameTool(piece: Piece): Piece {
    if (piece.kind !== "call") return piece;
    const tool = question.tools.find(({ name }) => fitToolName(name) === piece.name);
    return { ...piece, name: tool?.name ?? piece.name };
  }
  const thoughts = createThoughtFilter();
  /** Without the thoughts that some models write into their answer. */
  function dropThoughts(piece: Piece): Piece[] {
    if (piece.kind !== "text" && piece.kind !== "stop") return [piece];
    const text =
      piece.kind === "text" ? thoughts.push(piece.text) : thoughts.end(piece.reason === "complete");
    return [...(text ? [{ kind: "text", text } as const] : []), ...(piece.kind === "stop" ? [piece] : [])];
  }
  async function* readPieces(parts: AsyncIterable<string> | Iterable<string>): AsyncGenerator<Piece> {
    for await (const part of parts) {
      if (part === "[DONE]") continue;
      const event = parseReply(markLongNumbers(part));
      const pieces = meter.take(asRecord(event));
      const failure = meter.findFailure();
      if (failure !== undefined) throw brokeOffBecause(hideCredential(failure, credential));
      if (event === undefined) throw brokeOff();
      yield* pieces.map(nameTool).flatMap(dropThoughts);
    }
    if (!meter.hasEnded()) throw brokeOff();
  }
  async function* present(parts: AsyncIterable<string> | Iterable<string>) {
    // Rules judge the model's own words. What was the user's comes back as it was.
    const checked = checkPieces(endInTime(readPieces(parts), ending), screen.policies, isStream);
    for await (const piece of revealPieces(checked, screen.reveal, readExpected(body, screen))) {
      record?.add([piece]);
      yield piece;
    }
  }

  if (!isStream) {
    const pieces = await readWhole(exchange, meter, (whole) => collectPieces(present([whole])));
    const whole = JSON.stringify(client.writeWhole(pieces, meter.spent(), candidate.modelId, body));
    return new Response(restoreLongNumbers(whole), { headers: { "content-type": "application/json" } });
  }

  const events = isWholeReply(response)
    ? [await response.text()]
    : readEventData(response.body ?? new ReadableStream(), protocol);
  const writer = client.createWriter(body, candidate.modelId);
  async function* translate() {
    yield* writer.open().map(writeEvent);
    for await (const piece of present(events)) yield* writer.write(piece).map(writeEvent);
    yield* writer.close(meter.spent()).map(writeEvent);
  }
  const texts = followStream(exchange, meter, translate());
  const keepAlive = KEEP_ALIVE[form];
  return new Response(streamTexts(texts, { onStop: stop, keepAlive }), { headers: STREAM_HEADERS });
}
