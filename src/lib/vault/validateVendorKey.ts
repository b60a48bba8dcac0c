/** Asks a vendor whether it takes a key, before the key is stored for a person or a team. */
import type { vendorKeysApi } from "#common/api/vendorKeys.ts";
import { clientFor } from "../api/clientFor.ts";

const call = clientFor<typeof vendorKeysApi>();

export const validateVendorKey = (vendor: string, key: string) =>
  call("POST /v1/byok/validate", { body: { vendor, key } });

/** `reason` is the vendor's own, where it gave one. */
export const explainRefusedKey = (label: string, reason: string | undefined): string =>
  reason || `${label} did not accept this key, or could not be reached.`;
