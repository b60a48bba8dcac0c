/** The one kind of error that calls of the cloud API fail with, and the texts for broken-off replies. */

import { rewriteAmounts } from "#common/figures.ts";

interface ApiErrorFields {
  message: string;
  code?: string | undefined;
  status?: number;
  retryable?: unknown;
  action?: unknown;
  body?: Record<string, unknown>;
}

export class ApiError extends Error {
  readonly code: string | undefined;
  readonly status: number | undefined;
  readonly retryable: unknown;
  readonly action: unknown;
  readonly body: Record<string, unknown>;

  constructor(fields: ApiErrorFields) {
    super(rewriteAmounts(fields.message));
    this.name = "ApiError";
    this.code = fields.code;
    this.status = fields.status;
    this.retryable = fields.retryable ?? null;
    this.action = fields.action ?? null;
    this.body = fields.body ?? {};
  }
}

/** For a request that got no answer at all. */
export const unreachable = (): ApiError =>
  new ApiError({
    message: "Corvane can't be reached right now. Check your connection and try again.",
    code: "unreachable",
  });

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;

const text = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);

/** The error that a failed reply describes. */
export function errorFromBody(body: Record<string, unknown>, status: number): ApiError {
  const inner = isObject(body.error) ? body.error : {};
  return new ApiError({
    message:
      text(body.message) ?? text(body.error) ?? text(inner.message) ?? text(inner.code) ?? "Request failed",
    code: text(body.error) ?? text(inner.code),
    status,
    retryable: inner.retryable,
    action: inner.action,
    body,
  });
}

/** What a page tells the user about a failure: its own words, or the page's when it has none. */
export function failureText(error: unknown, otherwise: string): string {
  return (isObject(error) && text(error.message)) || otherwise;
}

export const failureStatus = (error: unknown): number | undefined =>
  isObject(error) && typeof error.status === "number" ? error.status : undefined;

/** Whether the user has deleted what was asked for. After a restored backup the service can also just lack it. */
export const saysDeleted = (error: unknown): boolean =>
  error instanceof ApiError && error.body.deleted === true;

/** Whether the same request could succeed later: all but the service's plain refusals could. */
export function isRetryable(error: unknown): boolean {
  const status = failureStatus(error) ?? 0;
  return status < 400 || status >= 500 || [408, 425, 429].includes(status);
}

/** The service gave no answer: there is no connection, or a proxy stands in for it. */
export const isConnectionFailure = (error: unknown): boolean =>
  ["unreachable", "request_timeout"].includes(failureCode(error) ?? "") ||
  (failureCode(error) === "NON_JSON_RESPONSE" && [502, 503, 504].includes(failureStatus(error) ?? 0));

export const failureCode = (error: unknown): string | undefined =>
  isObject(error) ? text(error.code) : undefined;

export const STREAM_ERROR_MESSAGES: Readonly<Record<string, string>> = {
  stream_idle_timeout: "The model stopped responding. Try again, or pick another model.",
  provider_timeout: "The model took too long to answer. Try again, or pick another model.",
  provider_rate_limited: "The model vendor is rate-limiting requests right now. Wait a moment and try again.",
  provider_unavailable: "The model vendor is having problems right now. Try again, or pick another model.",
  provider_auth: "The model vendor rejected the API key. Check your key in Settings, Models and connections.",
  stream_failed: "The reply failed partway through. Try again.",
};

export function streamErrorMessage(code: unknown): string {
  if (typeof code !== "string") return STREAM_ERROR_MESSAGES.stream_failed as string;
  return (Object.hasOwn(STREAM_ERROR_MESSAGES, code) && STREAM_ERROR_MESSAGES[code]) || code;
}
