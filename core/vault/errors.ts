/** The vaults' refusals, each with its one sentence for the user. */
import { CodedError } from "#node/errors.ts";
import type { AclVerdict, VaultErrorCode } from "./types.ts";

/**
 * The Record type makes a new code without a sentence a compile error. ACCESS_DENIED is left out
 * because its sentence depends on the verdict's reason.
 */
const MESSAGES: Record<Exclude<VaultErrorCode, "ACCESS_DENIED">, string> = {
  INVALID_VAULT_ID: "That vault identifier is not valid.",
  VAULT_NOT_FOUND: "That vault does not exist on this device.",
  VAULT_CORRUPT: "That vault file is not in a recognised format.",
  VAULT_NEWER_LAYOUT: "That vault was written by a newer version of the app. Update the app to open it.",
  VAULT_TOO_LARGE:
    "This vault has grown too large for that. Export the history on the Memory page, and then remove old conversations there.",
  DEVICE_KEY_MISSING: "This device’s vault key is missing from the secure credential store.",
  NOT_A_KEY_HOLDER: "This device does not hold a key for that vault.",
  NO_RECOVERY_KEY:
    "No recovery phrase opens this export: it is from an earlier version. Import it on a computer that had this vault when it was written, and export from there again.",
  UNWRAP_FAILED: "This device’s key could not open that vault.",
  INVALID_NAME: "A vault needs a name.",
  INVALID_KIND: "That vault kind is not supported.",
  ALREADY_A_HOLDER: "That device already holds a key for this vault.",
  CANNOT_REMOVE_SELF: "You cannot remove yourself.",
  ALREADY_A_MEMBER: "That person is already a member. Change their access instead.",
  POLICY_ALREADY_EXPIRED: "That access period has already ended, so no key is shared.",
  NOT_A_MEMBER: "That person is not a member of this vault.",
  CANNOT_EDIT_SELF: "You cannot change your own access.",
  INVALID_FORMAT: "Choose an encrypted or plaintext export.",
  INVALID_DESTINATION: "An export needs a destination.",
  INDEX_TOO_LARGE: "The search index is too large for a copy in the vault.",
  INVALID_CONTEXT: "A key derivation context must be exactly 8 bytes.",
};

/**
 * Reasons without an entry get the general sentence in accessDenied.
 */
const DENIED: Partial<Record<AclVerdict["reason"], string>> = {
  expired: "Your access to this container has ended.",
  outside_access_window: "Your access to this container is not open at this time.",
  insufficient_role: "Your role does not allow that action.",
};

/**
 * The redeclared code only narrows the type. Without "declare" it could become a field of its own,
 * initialised after the base constructor and overwriting the value set there.
 */
export class VaultError extends CodedError {
  override readonly name = "VaultError";
  declare readonly code: VaultErrorCode;

  constructor(
    code: Exclude<VaultErrorCode, "ACCESS_DENIED">,
    options?: { message?: string; cause?: unknown },
  );
  /**
   * This overload makes the message compulsory, since MESSAGES has nothing to fall back on for
   * this code.
   */
  constructor(code: "ACCESS_DENIED", options: { message: string });
  constructor(code: VaultErrorCode, options: { message?: string; cause?: unknown } = {}) {
    // The standard sentence steps in only when the message is undefined. What remains, such as the
    // cause, goes on to the base class.
    const { message = MESSAGES[code as keyof typeof MESSAGES], ...rest } = options;
    super(code, message, rest);
  }
}

export const accessDenied = (reason: AclVerdict["reason"]): VaultError =>
  new VaultError("ACCESS_DENIED", { message: DENIED[reason] ?? "Access to this container is not allowed." });

/**
 * Without codes this accepts every VaultError; with codes, the failure must carry one of them. For
 * example, isDamage passes four, so a VAULT_NEWER_LAYOUT failure is not damage.
 */
export const isVaultError = (failure: unknown, ...codes: VaultErrorCode[]): failure is VaultError =>
  failure instanceof VaultError && (codes.length === 0 || codes.includes(failure.code));

/** Failures that say the local copy is of no use, as opposed to one that can't be read at this moment. */
export const isDamage = (failure: unknown): boolean =>
  isVaultError(failure, "VAULT_CORRUPT", "INVALID_VAULT_ID", "NOT_A_KEY_HOLDER", "UNWRAP_FAILED");
