/** The user's own vendor keys, for a request that asks a model. After a reload they are not in memory yet. */
import { syncVendorKeysFromServer } from "../../../lib/vault/vendorKeySync.ts";
import { getVendorKeys, type VendorKeyMap } from "../../../lib/vault/vendorKeys.ts";

export async function loadOwnKeys(): Promise<VendorKeyMap> {
  if (Object.keys(getVendorKeys()).length === 0) await syncVendorKeysFromServer();
  return getVendorKeys();
}
