/** Wording that several sections share. */

export const LOCAL_ONLY_NOTE = "Kept in this browser only. It does not change answers, routing or spending.";

export const STORAGE_REFUSED = "Could not save in this browser.";

/** For a list whose failure needs no alert, but must not read as "there is nothing". */
export const NOT_AVAILABLE = "Not available right now.";

/** Of a Smart conversation in an account with end-to-end encryption. */
export const SEALED_CONVERSATIONS =
  "Encrypted with your passphrase before it is saved: Corvane cannot read these conversations. It can read your memory, what agents and routines write, and conversations that were saved without end-to-end encryption.";

/** Asked before somebody leaves them behind. */
export const CODES_SHOWN_ONCE = "Your recovery codes are shown only once.";
