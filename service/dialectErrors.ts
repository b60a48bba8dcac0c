/** Refusals in the form of the vendor whose programs the endpoint serves, so that they show the sentence. */
import type { WireDialect } from "#common/api/contract.ts";
import type { Refusal } from "./errors.ts";

type Failure = Pick<Refusal, "status" | "code" | "message" | "fields">;

export const NO_APPLICATION_KEY =
  "This needs a valid API key of Corvane. Make one in its settings, under Advanced, API keys.";

/**
 * A status that a table lacks falls back by its range in `describeFailure`: here 507 becomes
 * `api_error` and 409 `invalid_request_error`.
 */
const ANTHROPIC_TYPES: Record<number, string> = {
  400: "invalid_request_error",
  401: "authentication_error",
  402: "billing_error",
  403: "permission_error",
  404: "not_found_error",
  413: "request_too_large",
  429: "rate_limit_error",
  529: "overloaded_error",
};
const OPENAI_TYPES: Record<number, string> = {
  401: "authentication_error",
  402: "insufficient_quota",
  403: "permission_error",
  429: "rate_limit_error",
};
const GOOGLE_STATUSES: Record<number, string> = {
  401: "UNAUTHENTICATED",
  402: "RESOURCE_EXHAUSTED",
  403: "PERMISSION_DENIED",
  404: "NOT_FOUND",
  429: "RESOURCE_EXHAUSTED",
  503: "UNAVAILABLE",
  504: "DEADLINE_EXCEEDED",
};

export function describeFailure(dialect: WireDialect, { status, code, message, fields }: Failure): object {
  const isServerFault = status >= 500;
  if (dialect === "anthropic") {
    const type = ANTHROPIC_TYPES[status] ?? (isServerFault ? "api_error" : "invalid_request_error");
    // By these its package knows what to do next.
    const { details } = fields;
    // Of `fields`, only `details` reaches the client, and in this dialect alone.
    return { type: "error", error: { type, message, ...(details !== undefined && { details }) } };
  }
  if (dialect === "google") {
    const name = GOOGLE_STATUSES[status] ?? (isServerFault ? "INTERNAL" : "INVALID_ARGUMENT");
    // `code` is the HTTP status as a number here, not the service's own code. 402 and 429 share
    // the name `RESOURCE_EXHAUSTED`, so only that number and the message tell them apart.
    return { error: { code: status, message, status: name } };
  }
  // Any dialect other than the two above ends here. Only this form passes on the service's own
  // `code`: a 404 gets the type `invalid_request_error`, while `not_found` still says what was
  // wrong.
  const type = OPENAI_TYPES[status] ?? (isServerFault ? "server_error" : "invalid_request_error");
  return { error: { message, type, param: null, code } };
}
