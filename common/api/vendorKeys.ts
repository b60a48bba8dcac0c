/** An account's keys for model vendors, encrypted in the browser before they come to the service. */

import { z } from "zod";
import { asRecord, parseJson } from "../normalise.ts";
import { vendorKeys } from "./chat.ts";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { jsonObject, knownEncryptionSalt, profileBlob, requiredText } from "./schemas.ts";

export interface StoredVendorKey {
  readonly vendor: string;
  readonly key_blob: string;
  readonly label?: string | undefined;
  readonly extras?: Record<string, unknown> | undefined;
  /** Set while the key is under a passphrase that was given up: its key is made with this. */
  readonly earlier_salt?: string | undefined;
}

export interface KeptVendorKeys {
  /** The vendors whose key the service keeps at the user's wish. */
  readonly kept: readonly string[];
  /** The vendors that answer while the user is away: on a kept key, a team's or the operator's, or without one on this computer. */
  readonly unattended: readonly string[];
}

/** Anything else might be a key in clear. */
export const encryptedKeyBlob = requiredText(16_384).refine((blob) => {
  const { iv, ciphertext } = asRecord(parseJson(blob));
  return [iv, ciphertext].every((part) => typeof part === "string" && /^[0-9a-f]+$/.test(part));
}, "Vendor keys are only kept encrypted.");

/**
 * What the browser stores encrypted, under a new content key. It changes together with what makes the old key useless, so
 * that no failure leaves anything under a key that is gone.
 */
export const rewrappedSecrets = {
  /** Every stored vendor key, by vendor. */
  vendor_keys: z.record(z.string(), encryptedKeyBlob).optional(),
  profile_blob: profileBlob.optional(),
};
export type RewrappedSecrets = z.output<z.ZodObject<typeof rewrappedSecrets>>;

export const vendorKeysApi = {
  /** The key is tried at its vendor and then forgotten. */
  "POST /v1/byok/validate": {
    access: "account",
    isIdempotent: true,
    body: z.object({ vendor: requiredText(64), key: requiredText(4_096) }),
    /** `reason` is the vendor's, where it has told more than that the key is wrong. */
    reply: reply<{ valid: boolean; reason?: string }>(),
  },
  /** Holds the caller's keys in memory for a while, for the requests that follow and bring none themselves. */
  "POST /v1/byok/lend": {
    access: "account",
    isIdempotent: true,
    body: z.object({ endpoints: vendorKeys }),
    reply: emptyReply,
  },
  "GET /v1/byok/kept": { access: "account", reply: reply<KeptVendorKeys>() },
  /** The service keeps this key, sealed, so that it serves while no browser is open. */
  "PUT /v1/byok/:vendor/kept": {
    access: "account",
    body: vendorKeys.valueType.required({ api_key: true }),
    erases: true,
    reply: emptyReply,
  },
  "DELETE /v1/byok/:vendor/kept": { access: "account", reply: emptyReply },

  "GET /v1/byok": { access: "account", reply: reply<{ vendors: StoredVendorKey[] }>() },
  "GET /v1/byok/:vendor": { access: "account", reply: reply<Partial<StoredVendorKey>>() },
  "POST /v1/byok/:vendor": {
    access: "account",
    body: z.object({
      key_blob: encryptedKeyBlob,
      encryption_salt: knownEncryptionSalt,
      label: z.string().max(200).optional(),
      extras: jsonObject.optional(),
    }),
    reply: emptyReply,
  },
  "DELETE /v1/byok/:vendor": { access: "account", reply: emptyReply },
} satisfies Contract;
