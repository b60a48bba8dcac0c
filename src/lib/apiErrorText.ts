/** One short sentence for any failure of an API call. */
import { useCallback, useState } from "react";

const GENERIC = "Something went wrong. Please try again.";
const RATE_LIMITED = "Too many requests. Please wait a moment and try again.";
const SESSION_EXPIRED = "Session expired. Please sign in again.";

/**
 * A known code is looked up before the status, so `cost_cap_exceeded` keeps its own text whatever
 * status came with it.
 */
const TEXT_BY_CODE: Readonly<Record<string, string>> = {
  cost_cap_exceeded: "Spending limit reached. You can change it under Usage, Budgets.",
  rate_limited: RATE_LIMITED,
  not_found: "Not found.",
  unauthorized: SESSION_EXPIRED,
};

const TEXT_BY_STATUS: Readonly<Record<number, string>> = {
  401: SESSION_EXPIRED,
  403: "Access denied.",
  404: "Not found.",
  429: RATE_LIMITED,
};

interface Failure {
  code?: unknown;
  status?: unknown;
  statusCode?: unknown;
  message?: unknown;
  body?: { code?: unknown; message?: unknown; error?: unknown } | null;
}

export function apiErrorText(error: unknown): string {
  if (!error) return GENERIC;
  const { code, status, statusCode, message, body } = error as Failure;
  const knownCode = String(code ?? body?.code ?? "");
  // `hasOwn` keeps a code such as "constructor" from finding an inherited member instead of a
  // text.
  if (Object.hasOwn(TEXT_BY_CODE, knownCode)) return TEXT_BY_CODE[knownCode] as string;
  // Without either field this is NaN, which matches no entry and is not >= 500, so an unreachable
  // service goes on to its own message.
  const httpStatus = Number(status ?? statusCode);
  const byStatus = TEXT_BY_STATUS[httpStatus];
  if (byStatus) return byStatus;
  if (httpStatus >= 500) return "A server error occurred. Please try again in a moment.";
  // `||` rather than `??`, so that an empty message also gives way to the body's.
  const text = message || body?.message || body?.error;
  // Up to 149 characters are shown. Longer texts, objects and what looks like a stack trace give
  // the generic sentence.
  const isPlain =
    typeof text === "string" && text.length < 150 && !text.includes("stack") && !text.includes("at Object");
  return isPlain ? text : GENERIC;
}

export function useApiError() {
  const [error, setError] = useState<string | null>(null);
  // The empty dependency list keeps this function the same between renders, so effects may depend
  // on it. A falsy failure clears the text.
  const setApiError = useCallback((failure: unknown) => {
    if (failure) console.error("[api-error]", failure);
    setError(failure ? apiErrorText(failure) : null);
  }, []);
  return { error, setApiError, clearError: useCallback(() => setError(null), []) };
}
