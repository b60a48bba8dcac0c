/**
 * Replies that take longer than clients wait for the first byte of one, because a model thinks. Such a reply begins
 * without its content, with spaces, which JSON allows before it.
 */
import { setTimeout as delay } from "node:timers/promises";
import { explainFailure } from "./explainFailure.ts";

/** The web app and many servers in between give up after two minutes. */
const REPLY_DUE_MS = 110_000;
/** The latter also when nothing more comes for a while. */
const SIGN_OF_LIFE_MS = 20_000;

/** The status has been sent by then, so a failure carries its own. */
async function writeLate(reply: Promise<Response>): Promise<string> {
  try {
    const response = await reply;
    const text = await response.text();
    return response.ok ? text : JSON.stringify({ ...JSON.parse(text), late_status: response.status });
  } catch (failure) {
    const { code, message, fields, status } = explainFailure(failure as Error);
    return JSON.stringify({ error: code, message, ...fields, late_status: status });
  }
}

/** The time counts once the request has `arrived`: over a slow line, a question's files can take minutes. */
export async function replyInTime(
  reply: Promise<Response>,
  arrived: Promise<void>,
  dueMs = REPLY_DUE_MS,
): Promise<Response> {
  const waiting = new AbortController();
  const wait = (ms: number) =>
    delay(ms, undefined, { signal: waiting.signal, ref: false }).catch(() => undefined);
  const due = arrived.then(() => wait(dueMs));
  const response = await Promise.race([reply, due]).finally(() => waiting.abort());
  if (response) return response;

  async function* write(): AsyncGenerator<Buffer> {
    const late = writeLate(reply);
    for (;;) {
      yield Buffer.from(" ");
      const text = await Promise.race([late, delay(SIGN_OF_LIFE_MS, undefined, { ref: false })]);
      if (text === undefined) continue;
      yield Buffer.from(text);
      return;
    }
  }
  // A proxy would hold the spaces back.
  const headers = { "content-type": "application/json", "x-accel-buffering": "no" };
  return new Response(ReadableStream.from(write()), { headers });
}
