/** The requests of the vendor key pages. A change also reaches the keys in memory, which the chat sends. */
import type { vendorKeysApi } from "#common/api/vendorKeys.ts";
import { clientFor } from "../../lib/api/clientFor.ts";
import { getEncryptionKey } from "../../lib/crypto/contentKey.ts";
import { followEncryptionMode, withCurrentEncryption } from "../../lib/vault/encryptionMode.ts";
import { keepVendorKey, lendOwnKeys, loadKeptKeys } from "../../lib/vault/ownKeys.ts";
import { storeVendorKey } from "../../lib/vault/vendorKeySync.ts";
import { removeVendorKey, setVendorKey } from "../../lib/vault/vendorKeys.ts";
import type { KeyVendor } from "./keyVendors.ts";

const call = clientFor<typeof vendorKeysApi>();

export const loadStoredKeys = async () => (await call("GET /v1/byok")).vendors;

export async function saveVendorKey({ id, label }: KeyVendor, key: string): Promise<void> {
  // Under an earlier password's key, which this tab may still hold, nothing else could open it.
  await followEncryptionMode().catch(() => {});
  await withCurrentEncryption(() => {
    const contentKey = getEncryptionKey();
    if (!contentKey) throw new Error("Vault is locked");
    return storeVendorKey(contentKey, id, key, { label });
  });
  setVendorKey(id, key);
  // Programs and routines would ask with the old one for as long as it is lent.
  await lendOwnKeys().catch(() => {});
  // What runs while the user is away must not go on with the old key.
  if ((await loadKeptKeys()).kept.includes(id)) await keepVendorKey(id);
}

export async function deleteVendorKey(vendor: string): Promise<void> {
  await call("DELETE /v1/byok/:vendor", { params: { vendor } });
  removeVendorKey(vendor);
}
