/** Refusals of the identity store; each message is one sentence for the user. */
import { CodedError } from "#node/errors.ts";

export type IdentityErrorCode =
  | "NO_IDENTITY"
  | "RECOVERY_PHRASE_NOT_AVAILABLE"
  | "INVALID_PENDING_RECOVERY_PHRASE"
  | "INVALID_RECOVERY_PHRASE"
  | "NOT_ACKNOWLEDGED"
  | "ALREADY_CONFIGURED"
  | "NO_PENDING_IDENTITY";

export class IdentityError extends CodedError {
  override readonly name = "IdentityError";
  declare readonly code: IdentityErrorCode;

  constructor(code: IdentityErrorCode, message: string) {
    super(code, message);
  }
}
