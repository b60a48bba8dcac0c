/** An account's keys for model vendors, encrypted in the browser before they come to the service. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "./contract.ts";
import { jsonObject, requiredText } from "./schemas.ts";

export interface StoredVendorKey {
  readonly vendor: string;
  readonly key_blob: string;
  readonly label?: string | undefined;
  readonly extras?: Record<string, unknown> | undefined;
}

export const vendorKeysApi = {
  /** The key is tried at its vendor and then forgotten. */
  "POST /v1/byok/validate": {
    access: "account",
    body: z.object({ vendor: requiredText(64), key: requiredText(4_096) }),
    reply: reply<{ valid: boolean }>(),
  },
  "GET /v1/byok": { access: "account", reply: reply<{ vendors: StoredVendorKey[] }>() },
  "GET /v1/byok/:vendor": { access: "account", reply: reply<Partial<StoredVendorKey>>() },
  "POST /v1/byok/:vendor": {
    access: "account",
    body: z.object({
      key_blob: requiredText(16_384),
      label: z.string().max(200).optional(),
      extras: jsonObject.optional(),
    }),
    reply: emptyReply,
  },
  "DELETE /v1/byok/:vendor": { access: "account", reply: emptyReply },
} satisfies Contract;
