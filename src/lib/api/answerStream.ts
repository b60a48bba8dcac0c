/** Puts a streamed answer together from its events, and says what it means when the stream breaks off. */
import { ApiError, streamErrorMessage } from "./errors.ts";
import { type OnEvent, readEventStream } from "./eventStream.ts";
import type { PendingReply } from "./fetchWithTimeout.ts";
import type { ApiRequestOptions, StreamResult } from "./types.ts";

const IDLE_MS = 90_000;

export interface AnswerOptions extends ApiRequestOptions {
  onEvent?: OnEvent | undefined;
  onFirstByte?: (() => void) | undefined;
}

/** Adds one event of a streamed answer: a piece of text, the finished answer's fields, or an error. */
function foldEvent(result: StreamResult, pieces: string[], data: unknown): void {
  if (typeof data !== "object" || data === null) return;
  const event = data as Record<string, unknown>;
  if (event.text !== undefined && event.text !== null) pieces.push(String(event.text));
  else if (event.done) Object.assign(result, event);
  else if (event.error) {
    result._streamError = event.error;
    // The vendor bills what had arrived.
    if (event.usage) result.usage = event.usage;
  }
}

export async function readAnswer(reply: PendingReply, options: AnswerOptions): Promise<StreamResult> {
  const result: StreamResult = { content: "", _streamed: true };
  const pieces: string[] = [];
  let idle = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const restartTimer = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      idle = true;
      reply.abort();
    }, IDLE_MS);
  };
  restartTimer();
  try {
    await readEventStream(
      reply.response,
      (name, data) => {
        restartTimer();
        try {
          options.onEvent?.(name, data);
        } finally {
          foldEvent(result, pieces, data);
        }
      },
      options.onFirstByte,
    );
  } catch (failure) {
    if (options.signal?.aborted || (!idle && pieces.length === 0)) throw reply.explain(failure);
    if (idle) result._streamError = "stream_idle_timeout";
  } finally {
    clearTimeout(timer);
    reply.release();
  }
  result.content = pieces.join("");

  // A stream that ends without its last event was cut, however whole its text looks.
  const error = result._streamError ?? (result.done ? undefined : "stream_failed");
  if (!error) return result;
  const message = streamErrorMessage(error);
  if (!result.content) {
    const code = error === "stream_idle_timeout" ? error : "stream_error";
    throw new ApiError({ message, code, body: { usage: result.usage } });
  }
  result.interrupted = message;
  return result;
}
