/**
 * For a vendor that is silent before its first byte, as a model on this computer is while it reads a long conversation.
 * Programs give up then, so the answer begins with signs of life, and a late refusal follows as an event.
 */
import { asRecord } from "#common/normalise.ts";
import { KEEP_ALIVE, STREAM_HEADERS, writeError, writeFailure } from "./answers.ts";
import { streamTexts } from "./eventStream.ts";
import type { Form } from "./vendorRequest.ts";

const PATIENCE_MS = 10_000;

async function* follow(form: Form, sign: string, answering: Promise<Response>): AsyncGenerator<string> {
  yield sign;
  let response: Response;
  try {
    response = await answering;
  } catch (failure) {
    return yield writeFailure(form, failure);
  }
  if (!response.ok) return yield writeError(form, asRecord(await response.json().catch(() => undefined)));
  const decoder = new TextDecoder();
  for await (const chunk of response.body ?? []) yield decoder.decode(chunk, { stream: true });
}

/** The answer to a request for a stream. `onStop` runs when the program hangs up before the vendor has begun. */
export async function answerInTime(
  form: Form,
  answering: Promise<Response>,
  onStop: () => void,
  patienceMs = PATIENCE_MS,
): Promise<Response> {
  const keepAlive = KEEP_ALIVE[form];
  if (!keepAlive) return answering;
  let timer: NodeJS.Timeout | undefined;
  const silence = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), patienceMs);
  });
  const response = await Promise.race([answering, silence]).finally(() => clearTimeout(timer));
  if (response) return response;
  const texts = follow(form, keepAlive, answering);
  return new Response(streamTexts(texts, { onStop, keepAlive }), { headers: STREAM_HEADERS });
}
