/** One question to one vendor. */
import { setTimeout as delay } from "node:timers/promises";

import type { CutReason } from "#common/chat/cutNotes.ts";
import type { VendorId } from "#common/vendors.ts";
import { CodedError, isCodedError } from "../errors.ts";
import { type Fetch, fetchKnown, fetchPublic } from "../wayOut.ts";
import { type AnswerSettings, findMostCharacters, searchesWeb } from "./capabilities.ts";
import { type ModelRef, refer, type TokenUsage } from "./catalogue.ts";
import { firstModelOf, vendorOf } from "./chatModels.ts";
import { toTurns } from "./formats/format.ts";
import { type Message, toAlternatingTurns } from "./messages.ts";
import { ANSWER_TIMEOUT_MS, createPatience, type Patience } from "./patience.ts";
import { countWhole, dropRefused, lengthOfFiles } from "./readableMessages.ts";
import { asksForLess, isTooLong } from "./refusals.ts";
import { createReplyReader, readRefusal } from "./replies.ts";
import { findUsualPause, sendQuestion } from "./send.ts";
import { formatSourceList, type WebSource } from "./sources.ts";
import { spentOn } from "./spent.ts";
import { checkEnding } from "./stopReasons.ts";
import type { VendorConnection } from "./vendors.ts";

export interface VendorCall extends AnswerSettings, Patience {
  readonly connection: VendorConnection;
  /** The vendor's default model when left out. */
  readonly modelId?: string;
  readonly system?: string | undefined;
  /** How `system` begins in the next questions too, for the vendor's cache. */
  readonly cachedPrefix?: string | undefined;
  /** All but the last message comes again in the next question, for the vendor's cache. */
  readonly keepsEarlier?: boolean | undefined;
  readonly messages: readonly Message[];
  readonly signal?: AbortSignal | undefined;
  /** Receives the answer piece by piece while it is written. */
  readonly onText?: ((piece: string) => void) | undefined;
  /** Runs for each request that failed or was aborted, with what it has cost all the same. */
  readonly onFailedCall?: ((call: FailedCall) => void) | undefined;
  /** Other addresses for the vendors, see `originsFromEnvironment`. */
  readonly origins?: Partial<Record<VendorId, string>> | undefined;
  readonly fetch?: Fetch | undefined;
  /** Asks an endpoint that the user has named, where no `fetch` is given. Without it only the public web is asked. */
  readonly fetchNamed?: Fetch | undefined;
}

export interface AnsweredCall extends TokenUsage, ModelRef {
  readonly latencyMs: number;
}

export interface FailedCall extends AnsweredCall {
  /** The error's code, or ABORTED. */
  readonly code: string;
}

export interface VendorAnswer extends AnsweredCall {
  /** With the list of its sources at the end, where it has any. */
  readonly text: string;
  readonly cut?: CutReason;
  readonly sources: readonly WebSource[];
  /** The names of earlier questions' files that the vendor has refused, so that the answer was written without them. */
  readonly refusedFiles?: readonly string[];
  /** How many of the oldest messages the vendor had no room for, or for parts alone. */
  readonly leftOut?: number;
}

const NAMES_A_SETTING = /temperature|top_?p|reasoning|thinking|effort/i;
/**
 * Groq counts the longest answer towards what may be asked within a minute, and others towards what a model can read: "300 in
 * the messages, 32500 in the completion".
 */
const NAMES_THE_LIMIT =
  /max[_ ]?(?:completion_|output_?)?tokens|request too large|(?:in the|messages or) (?:completion|output)\b/i;
/** Every model can write as much. */
const LEAST_LIMIT = 1_000;

/** As in "Could not process image" and "The PDF specified was not valid". Nothing else weighs too much for a request. */
const NAMES_A_FILE =
  /\b(?:image|picture|pdf|document|file|media|mime)|exceeds the maximum size|payload size exceeds|entity too large/i;

/**
 * The call without the files of earlier questions: one that a vendor can't open, or for which the model has no room, would
 * end the conversation for good.
 */
function withoutEarlierFiles({ messages, ...call }: VendorCall, failure: unknown) {
  const refused = messages.flatMap(({ files = [] }) => files.filter(({ isEarlier }) => isEarlier));
  const isAboutFile =
    isCodedError(failure) &&
    failure.code === "PROVIDER_REFUSED" &&
    (NAMES_A_FILE.test(failure.message) || isTooLong(failure.message));
  if (!isAboutFile || refused.length === 0) return undefined;
  const others = messages.map(({ files, ...message }) => ({
    ...message,
    ...(files && { files: files.filter((file) => !refused.includes(file)) }),
  }));
  return { call: { ...call, messages: others }, refusedFiles: refused.map(({ name }) => name) };
}

export const chooseFetch = (
  { vendor, endpoint }: VendorConnection,
  { origins, fetchNamed = fetchPublic }: Pick<VendorCall, "origins" | "fetchNamed">,
): Fetch => (endpoint && !origins?.[vendor] ? fetchNamed : fetchKnown);

/** The call without the settings that made it fail; undefined when it failed for another reason. */
function withoutRefusedSettings(call: VendorCall, failure: unknown): VendorCall | undefined {
  if (!isCodedError(failure)) return undefined;
  const reason = failure.code === "PROVIDER_REFUSED" ? failure.message : "";
  const { temperature, topP, reasoning, ...withoutTuning } = call;
  if (NAMES_A_SETTING.test(reason) && (temperature ?? topP ?? reasoning) !== undefined) return withoutTuning;
  // Some models use the whole limit up with thinking.
  if ((NAMES_THE_LIMIT.test(reason) || failure.code === "PROVIDER_LIMIT_REACHED") && call.maxTokens)
    return { ...call, maxTokens: undefined };
  // What may only cost so much keeps a limit, and some models write less than that.
  const { maxBilledTokens = 0 } = call;
  if (NAMES_THE_LIMIT.test(reason) && maxBilledTokens > LEAST_LIMIT)
    return { ...call, maxBilledTokens: Math.floor(maxBilledTokens / 2) };
  return undefined;
}

/** Some of Google's free keys can't search the web, and are refused as if they had asked too much. */
const hintAtSearch = (refusal: CodedError): CodedError =>
  refusal.code === "PROVIDER_RATE_LIMITED"
    ? new CodedError(
        refusal.code,
        `${refusal.message} If waiting doesn't help, turn web search off: free keys may have none.`,
        { cause: refusal },
      )
    : refusal;

/** The call without its oldest messages, which would end a long conversation for good. */
function withoutOldest(call: VendorCall, failure: unknown): VendorCall | undefined {
  if (!isCodedError(failure) || failure.code !== "PROVIDER_REFUSED" || !asksForLess(failure.message))
    return undefined;
  const messages = dropRefused(call.messages, { system: call.system, refusal: failure.message });
  return messages && { ...call, messages, keepsEarlier: false };
}

/**
 * Fails with a coded error whose text is for the user: PROVIDER_AUTH, PROVIDER_QUOTA, PROVIDER_RATE_LIMITED,
 * PROVIDER_UNAVAILABLE, PROVIDER_TIMEOUT, PROVIDER_MODEL_GONE, PROVIDER_REFUSED, PROVIDER_BROKE_OFF,
 * PROVIDER_LIMIT_REACHED, PROVIDER_EMPTY_RESPONSE, PROVIDER_NOT_CONNECTED, PROVIDER_INSECURE_URL.
 */
export async function callVendor(call: VendorCall): Promise<VendorAnswer> {
  const deadline = performance.now() + (call.timeoutMs ?? ANSWER_TIMEOUT_MS);
  try {
    return await request(call);
  } catch (failure) {
    const timeoutMs = Math.max(Math.floor(deadline - performance.now()), 1);
    const bare = withoutEarlierFiles(call, failure);
    if (bare) {
      const { refusedFiles } = bare;
      return { ...(await callVendor({ ...bare.call, timeoutMs })), refusedFiles };
    }
    const simpler = withoutRefusedSettings(call, failure);
    if (simpler) return callVendor({ ...simpler, timeoutMs });
    const shorter = withoutOldest(call, failure);
    if (!shorter) throw failure;
    const answer = await callVendor({ ...shorter, timeoutMs });
    const leftOut = countWhole(call.messages) - countWhole(shorter.messages) + (answer.leftOut ?? 0);
    return { ...answer, leftOut };
  }
}

const lengthOf = ({ messages, system = "" }: VendorCall) =>
  messages.reduce((sum, { content, files }) => sum + content.length + lengthOfFiles(files), system.length);

async function request(call: VendorCall): Promise<VendorAnswer> {
  const { connection, messages, onText, signal, origins } = call;
  const { fetch: usual = chooseFetch(connection, call) } = call;
  /** Whether the vendor has the question, and has not refused it. */
  let isTaken = false;
  const send: Fetch = async (...sent) => {
    isTaken = true;
    const reply = await usual(...sent);
    isTaken = reply.ok;
    return reply;
  };
  const { vendor } = connection;
  const { label } = vendorOf(vendor);
  const model = refer(connection, call.modelId || firstModelOf(connection));
  signal?.throwIfAborted();

  const patience = createPatience(vendor, call);
  const mostCharacters = findMostCharacters(model, call);
  const reader = createReplyReader(connection, mostCharacters);
  /** Such an answer was ended here, before its vendor had counted it. */
  const isFull = () => reader.received.text.length === mostCharacters;
  const started = performance.now();
  const figures = (): AnsweredCall => ({
    vendor,
    modelId: model.modelId,
    ...spentOn(model, {
      counts: reader.received.counts,
      sentLength: lengthOf(call),
      receivedLength: reader.received.writtenLength,
      hasSearched: reader.received.hasSearched,
      isWhole: reader.received.stopReason !== "" && !isFull(),
      // A vendor that has not begun to reply in time may have read nothing.
      isStopped:
        isTaken &&
        (signal?.aborted === true || (patience.signal.aborted && response !== undefined) || isFull()),
      workedMs: performance.now() - started,
    }),
    latencyMs: Math.round(performance.now() - started),
  });
  const stopping = signal ? AbortSignal.any([signal, patience.signal]) : patience.signal;
  let response: Response | undefined;

  function explain(cause: unknown): unknown {
    if (isCodedError(cause) || signal?.aborted) return cause;
    if (patience.signal.aborted)
      return new CodedError("PROVIDER_TIMEOUT", `${label} did not answer in time.`, { cause });
    if (response?.ok) return reader.brokeOff();
    return new CodedError("PROVIDER_UNAVAILABLE", `${label} cannot be reached.`, { cause });
  }

  async function ask(): Promise<void> {
    response = undefined;
    patience.awaitReply();
    const sent = await sendQuestion(
      {
        connection,
        modelId: model.modelId,
        question: { ...call, turns: toTurns(toAlternatingTurns(messages)), tools: [], stop: [] },
        // Also where nobody reads along: nothing else shows that the vendor is still at work.
        isStream: true,
        origin: origins?.[vendor],
      },
      { ...patience, fetch: send, signal: stopping },
    );
    response = sent.response;
    if (!response.ok) {
      const refusal = await readRefusal(connection, response);
      throw vendor === "google" && searchesWeb(model, call) ? hintAtSearch(refusal) : refusal;
    }
    patience.letThink();
    await reader.read(sent, (text) => {
      if (reader.isThinking()) patience.letThink();
      else patience.awaitSign();
      if (text) onText?.(text);
    });
  }

  /** Vendors tell of a busy moment also after they have begun to answer. Before the first word nobody has read anything. */
  async function askAgainWhileBusy(repeats = 0): Promise<void> {
    try {
      await ask();
    } catch (cause) {
      const pause = findUsualPause(repeats);
      const failure = explain(cause);
      const isEarly = isCodedError(failure) && failure.code === "PROVIDER_BROKE_OFF" && !reader.received.text;
      if (!isEarly || pause === undefined || pause >= patience.timeLeft()) throw cause;
      // The next try counts anew, and the vendor charges for what it had read by then.
      const spent = figures();
      if (spent.inputTokens > 0) call.onFailedCall?.({ ...spent, code: failure.code });
      reader.received.counts = {};
      reader.received.hasSearched = false;
      await delay(pause, undefined, { signal: stopping });
      await askAgainWhileBusy(repeats + 1);
    }
  }

  try {
    await askAgainWhileBusy();
    const { sources } = reader.received;
    const answer = checkEnding(label, reader.received);
    if (sources.length > 0) onText?.(formatSourceList(sources));
    return { ...figures(), ...answer, text: answer.text + formatSourceList(sources), sources };
  } catch (cause) {
    const failure = explain(cause);
    call.onFailedCall?.({ ...figures(), code: isCodedError(failure) ? failure.code : "ABORTED" });
    throw failure;
  } finally {
    patience.close();
  }
}
