/** What a client is told of a failure. */
import { CodedError, isDiskFull } from "#node/errors.ts";
import { Refusal, refuse } from "./errors.ts";

/** Modules that the daemon shares refuse with a code alone. */
const STATUS_BY_CODE: Record<string, 403 | 404> = { FORBIDDEN: 403, NOT_FOUND: 404 };

export const isDamaged = (failure: unknown) =>
  /^SQLITE_(CORRUPT|NOTADB)/.test(String((failure as { code?: unknown }).code));

export function explainFailure(failure: Error): Refusal {
  if (failure instanceof Refusal) return failure;
  if (failure instanceof CodedError)
    return refuse(STATUS_BY_CODE[failure.code] ?? 400, failure.code, failure.message);
  // Trying again never helps.
  if (isDiskFull(failure)) return refuse(507, "disk_full", "The disk is full. Nothing was saved.");
  if (isDamaged(failure))
    return refuse(500, "data_damaged", "The service's data is damaged. Tell whoever runs it.");
  return refuse(500, "internal_error", "Something went wrong. Please try again.");
}
