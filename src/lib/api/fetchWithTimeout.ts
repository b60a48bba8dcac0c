/** Sends one request under a time limit for the reply's headers and the caller's own cancellation. */
import { ApiError } from "./errors.ts";
import { countRequest } from "./pageRests.ts";
import type { ApiRequestOptions } from "./types.ts";

const DEFAULT_TIMEOUT_MS = 120_000;
/** What a slow line carries in a millisecond (200 kbit/s). Over one, large files would else never arrive. */
const SLOW_LINE_BYTES = 25;
/** The service waits no longer for the end of a request. */
const LONGEST_SENDING_MS = 300_000;

export interface PendingReply {
  response: Response;
  /** Ends the reading of the body. */
  abort(): void;
  /** What a broken-off request or body means to the caller. */
  explain(failure: unknown): unknown;
  /** Call it once the body has been read. */
  release(): void;
}

export async function fetchWithTimeout(
  send: typeof fetch,
  url: string,
  init: RequestInit,
  {
    timeoutMs = DEFAULT_TIMEOUT_MS,
    signal,
    isForLater = false,
  }: Pick<ApiRequestOptions, "timeoutMs" | "signal" | "isForLater">,
): Promise<PendingReply> {
  const controller = new AbortController();
  const abort = () => controller.abort();
  const length = typeof init.body === "string" ? init.body.length : 0;
  const timer = setTimeout(abort, timeoutMs + Math.min(length / SLOW_LINE_BYTES, LONGEST_SENDING_MS));
  if (signal?.aborted) abort();
  else signal?.addEventListener("abort", abort, { once: true });
  const release = () => signal?.removeEventListener("abort", abort);

  const explain = (failure: unknown): unknown => {
    if (signal?.aborted) {
      return new ApiError({ message: "Generation cancelled.", code: "canceled", status: 0 });
    }
    if (!controller.signal.aborted) return failure;
    return new ApiError({
      message: "The request took too long and was cancelled. Please try again.",
      code: "request_timeout",
      status: 504,
    });
  };

  try {
    const begin = () => send(url, { ...init, signal: controller.signal });
    const response = await (isForLater ? begin() : countRequest(begin));
    return { response, abort, explain, release };
  } catch (failure) {
    release();
    throw explain(failure);
  } finally {
    clearTimeout(timer);
  }
}
