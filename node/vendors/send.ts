/** Sends a vendor its question, and again where a moment later it may be taken. */
import { setTimeout as delay } from "node:timers/promises";
import { shortenRefusal } from "../shortenRefusal.ts";
import { type Fetch, withoutHurry } from "../wayOut.ts";
import { withoutRedirects } from "../withoutRedirects.ts";
import type { Question } from "./formats/format.ts";
import { type Body, prepareBody, writeJson } from "./longBody.ts";
import type { RunningPatience } from "./patience.ts";
import { asksForNewerForm, readPauseMs, readRefusalCode } from "./refusals.ts";
import { type VendorQuestion, type VendorRequest, writeRequest } from "./request.ts";

/** As often as the vendors' own packages do. */
const MOST_REPEATS = 2;
const FIRST_PAUSE_MS = 500;
/** Whoever asks to wait longer is not busy for a moment, and another model may answer. */
const LONGEST_PAUSE_MS = 20_000;

/** Some accounts must prove who they are before they may have a stream, and get the same answer whole. */
export const REFUSES_STREAM = /must be verified to stream/i;

/** Some small models know a user and themselves alone. */
const REFUSES_SYSTEM =
  /\bsystem\W{1,3}(?:role|prompt|message|instruction)|developer instruction|only user and assistant roles/i;

/** A router wants the longest possible answer paid in advance, and says how long a one the credit covers. */
const COVERED_TOKENS = /can only afford (\d+)/i;
/** With less than that, a model that thinks first may use it all up without a word. */
const LEAST_COVERED = 4_000;

/** The question with an answer as long as the credit covers; undefined where that would not help. */
function fitToCredit(question: Question, status: number, refusal: string): Question | undefined {
  const covered = status === 402 ? Number(COVERED_TOKENS.exec(refusal)?.[1] ?? 0) : 0;
  const { maxBilledTokens = Number.POSITIVE_INFINITY } = question;
  return covered >= LEAST_COVERED && covered < maxBilledTokens
    ? { ...question, maxBilledTokens: covered }
    : undefined;
}

/** Whoever asks then says himself what else would stand above the conversation. */
function withoutSystem({ system = "", cachedPrefix: _, turns, ...question }: Question): Question {
  const [first, ...others] = turns;
  const parts = [{ kind: "text", text: system } as const, ...(first?.parts ?? [])];
  return { ...question, turns: [{ role: "user", parts }, ...others] };
}

interface Sending {
  readonly fetch: Fetch;
  readonly signal: AbortSignal;
}

export async function sendRequest(
  { url, headers, body }: Pick<VendorRequest, "url" | "headers"> & { readonly body: Body },
  { fetch: send, signal }: Sending,
): Promise<Response> {
  const prepared = await prepareBody(body);
  const response = await withoutRedirects(send)(
    url,
    await withoutHurry({
      method: "POST",
      ...prepared.init,
      headers: { ...headers, ...prepared.headers },
      signal,
    }),
  );
  return response.ok ? response : shortenRefusal(response, signal);
}

/** How long to wait before a question that failed goes out again; undefined after the last time. */
export const findUsualPause = (repeats: number): number | undefined =>
  repeats < MOST_REPEATS ? FIRST_PAUSE_MS * 2 ** repeats : undefined;

/** How long to wait before the question goes out again; undefined where that would not help. */
export function findPause({ status, headers }: Response, reply: string, repeats: number): number | undefined {
  const advice = headers.get("x-should-retry");
  const isBusy = [408, 409, 429].includes(status) || status >= 500;
  const usual = findUsualPause(repeats);
  if (usual === undefined || advice === "false" || !(isBusy || advice === "true")) return undefined;
  const code = readRefusalCode(status, reply);
  if (code === "PROVIDER_QUOTA" || (status === 429 && code === "PROVIDER_REFUSED")) return undefined;
  const pause = readPauseMs(headers, reply) ?? usual;
  return pause <= LONGEST_PAUSE_MS ? Math.max(pause, 0) : undefined;
}

export interface SentQuestion extends Pick<VendorRequest, "protocol"> {
  readonly response: Response;
  /** False also where a stream was asked for and refused. */
  readonly isStream: boolean;
}

/** `timeLeft` answers how many milliseconds there are for another try. */
export async function sendQuestion(
  asked: VendorQuestion,
  options: Sending & Pick<RunningPatience, "timeLeft" | "letThink">,
): Promise<SentQuestion> {
  const { protocol, url, headers, body } = writeRequest(asked);
  const request = { url, headers, body: await writeJson(body) };
  const { isStream } = asked;
  // Not even its headers come before the model is done.
  if (!isStream) options.letThink();
  for (let repeats = 0; ; repeats += 1) {
    const response = await sendRequest(request, options);
    if (response.ok) return { response, protocol, isStream };
    const refusal = await response.text();
    if (isStream && REFUSES_STREAM.test(refusal)) return sendQuestion({ ...asked, isStream: false }, options);
    if (protocol !== "responses" && asksForNewerForm(asked.connection.vendor, refusal))
      return sendQuestion({ ...asked, protocol: "responses" }, options);
    if (asked.question.system && response.status < 429 && REFUSES_SYSTEM.test(refusal))
      return sendQuestion({ ...asked, question: withoutSystem(asked.question) }, options);
    const shorter = fitToCredit(asked.question, response.status, refusal);
    if (shorter) return sendQuestion({ ...asked, question: shorter }, options);
    const pause = findPause(response, refusal, repeats);
    if (pause === undefined || pause >= options.timeLeft())
      return { response: new Response(refusal, response), protocol, isStream };
    await delay(pause, undefined, { signal: options.signal });
  }
}
