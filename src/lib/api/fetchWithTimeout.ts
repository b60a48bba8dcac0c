/** Sends one request under a time limit for the reply's headers and the caller's own cancellation. */
import { sendingTimeOf } from "#common/sendingTime.ts";
import { ApiError } from "./errors.ts";
import { countRequest } from "./pageRests.ts";
import type { ApiRequestOptions } from "./types.ts";

const DEFAULT_TIMEOUT_MS = 120_000;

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
  const timer = setTimeout(abort, timeoutMs + sendingTimeOf(length));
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
