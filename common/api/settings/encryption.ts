/** Private encryption: the switch, and the checks that keep a mistyped secret from ever encrypting anything. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { rewrappedSecrets } from "../vendorKeys.ts";

/** A passphrase that was given up while conversations were under it. */
export interface EarlierPassphrase {
  /** What its key is made with. */
  readonly salt: string;
  readonly conversations: number;
}

const digest = z.string().regex(/^[0-9a-f]{64}$/);
const encryptionSalt = z.string().regex(/^[A-Za-z0-9+/]{22}==$/, "The encryption salt is not valid.");
const keyCheck = z.string().min(1).max(1_024);

export const encryptionApi = {
  "POST /v1/user/encryption/enable": {
    access: "account",
    erases: true,
    body: z.object({
      encryption_salt: encryptionSalt,
      /** Of the proofs that a browser makes from the recovery codes. */
      recovery_code_hashes: z.array(digest).length(8),
      /** The content key under each code, in the same order. */
      recovery_keys: z.array(z.string().min(1).max(1_024)).length(8).optional(),
      /** A fixed text under the content key. */
      key_check: keyCheck.optional(),
      ...rewrappedSecrets,
    }),
    reply: emptyReply,
  },
  "POST /v1/user/encryption/disable": {
    access: "account",
    isIdempotent: true,
    body: z.object({
      /** Refuses while an encrypted conversation remains. Who has lost the passphrase leaves it out. */
      require_all_decrypted: z.boolean().optional(),
      ...rewrappedSecrets,
    }),
    reply: emptyReply,
  },
  /** Answers the account's check value. An account in Private mode that has none yet takes the offered one. */
  "POST /v1/user/encryption/key-check": {
    access: "account",
    body: z.object({ offer: keyCheck }),
    reply: reply<{ key_check: string }>(),
  },
  /** Answers the content key under a recovery code, which is spent with it. */
  "POST /v1/user/encryption/recover": {
    access: "account",
    body: z.object({ encryption_salt: encryptionSalt, proof: digest }),
    reply: reply<{ recovery_key: string }>(),
  },
  "GET /v1/user/encryption/earlier": {
    access: "account",
    reply: reply<{ passphrases: EarlierPassphrase[] }>(),
  },
  "POST /v1/user/encryption/verify-password": {
    access: "account",
    body: z.object({ authKeyHex: digest }),
    reply: reply<{ valid: boolean }>(),
  },
} satisfies Contract;
