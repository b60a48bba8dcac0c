/** All that the service keeps under the content key, for the moment at which that key changes. */
import type { Bytes } from "../crypto/encoding.ts";
import { hasPrivateProfile, rewrapPrivateProfile } from "../privateProfile/api.ts";
import { listVendorRecords, rewrapVendorKeys } from "./vendorKeySync.ts";

export const hasStoredSecrets = async (): Promise<boolean> =>
  (await listVendorRecords()).length > 0 || (await hasPrivateProfile());

/** For the request that changes the key. Nothing is written here. */
export const rewrapStoredSecrets = async (newKey: Bytes) => ({
  vendor_keys: await rewrapVendorKeys(newKey),
  profile_blob: await rewrapPrivateProfile(newKey),
});
