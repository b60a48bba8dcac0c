/** Private encryption: the switch, and the checks that keep a mistyped secret from ever encrypting anything. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { encryptedKeyBlob } from "../vendorKeys.ts";

const digest = z.string().regex(/^[0-9a-f]{64}$/);
const keyCheck = z.string().min(1).max(1_024);

/**
 * Every stored vendor key under the content key of the new mode. They change together with the mode, so that no
 * failure leaves them under a key that is gone.
 */
const vendorKeys = z.record(z.string(), encryptedKeyBlob).optional();

export const encryptionApi = {
  "POST /v1/user/encryption/enable": {
    access: "account",
    erases: true,
    sessionOnly: true,
    body: z.object({
      encryption_salt: z.string().regex(/^[A-Za-z0-9+/]{22}==$/, "The encryption salt is not valid."),
      recovery_code_hashes: z.array(digest).length(8),
      /** A fixed text under the content key. */
      key_check: keyCheck.optional(),
      vendor_keys: vendorKeys,
    }),
    reply: emptyReply,
  },
  "POST /v1/user/encryption/disable": {
    access: "account",
    sessionOnly: true,
    body: z.object({
      /** Refuses while an encrypted conversation remains. Who has lost the passphrase leaves it out. */
      require_all_decrypted: z.boolean().optional(),
      vendor_keys: vendorKeys,
    }),
    reply: emptyReply,
  },
  /** Answers the account's check value. An account in Private mode that has none yet takes the offered one. */
  "POST /v1/user/encryption/key-check": {
    access: "account",
    sessionOnly: true,
    body: z.object({ offer: keyCheck }),
    reply: reply<{ key_check: string }>(),
  },
  "POST /v1/user/encryption/verify-password": {
    access: "account",
    sessionOnly: true,
    body: z.object({ authKeyHex: digest }),
    reply: reply<{ valid: boolean }>(),
  },
} satisfies Contract;
