/**
 * The vendor keys on the service, each under the account's content key: fetched into memory, and written anew when
 * the content key changes.
 */

import type { StoredVendorKey } from "#common/api/vendorKeys.ts";
import { pathSegment } from "#common/pathSegment.ts";
import { apiClient } from "../api/client.ts";
import { failureStatus } from "../api/errors.ts";
import { decryptLegacyBlob, encryptHexBlob, type HexBlob } from "../crypto/cipher.ts";
import { getEncryptionKey, setEncryptionKey } from "../crypto/contentKey.ts";
import type { Bytes } from "../crypto/encoding.ts";
import { currentEncryptionSalt, followEncryptionMode } from "./encryptionMode.ts";
import { getVendorKeys, readBlobs, removeVendorKey, setVendorKey } from "./vendorKeys.ts";

export const VENDOR_KEYS_UNDECRYPTABLE = "dw:byok-undecryptable";

/** What the service keeps of one vendor. */
export type VendorKeyRecord = Partial<StoredVendorKey>;

const PREFIX = "/v1/byok";
const SHORTEST_KEY = 9;

/** Older services know these paths without their version. */
export async function byokRequest<T = VendorKeyRecord>(
  method: "get" | "post",
  path: string,
  body?: unknown,
): Promise<T | undefined> {
  const send = (to: string) => (method === "get" ? apiClient.get<T>(to) : apiClient.post<T>(to, body));
  try {
    return await send(path);
  } catch (failure) {
    if (failureStatus(failure) !== 404 || !path.startsWith(PREFIX)) throw failure;
    return send(path.replace(PREFIX, "/byok"));
  }
}

export const listVendorRecords = async () =>
  (await byokRequest<{ vendors?: VendorKeyRecord[] }>("get", PREFIX))?.vendors ?? [];

const recordPath = (vendor: string) => `${PREFIX}/${pathSegment(vendor)}`;
const readVendorRecord = (vendor: string) => byokRequest("get", recordPath(vendor));

function parseBlob(record: VendorKeyRecord | undefined): HexBlob | null {
  try {
    return JSON.parse(record?.key_blob ?? "null") as HexBlob | null;
  } catch {
    return null;
  }
}

async function findBlob(vendor: string, record: VendorKeyRecord): Promise<HexBlob | null> {
  const blob = parseBlob(record) ?? parseBlob(await readVendorRecord(vendor).catch(() => undefined));
  return blob?.iv && blob.ciphertext ? blob : null;
}

function announceUndecryptable(vendors: string[]): void {
  if (vendors.length === 0) return;
  window.dispatchEvent(new CustomEvent(VENDOR_KEYS_UNDECRYPTABLE, { detail: { vendors } }));
}

/** Takes keys that were removed on another device out of memory. */
function dropRemovedKeys(records: readonly VendorKeyRecord[]): void {
  for (const vendor of readBlobs.keys()) {
    if (records.some((record) => record.vendor === vendor)) continue;
    readBlobs.delete(vendor);
    removeVendorKey(vendor);
  }
}

/** True when at least one key came into memory. */
export async function syncVendorKeysFromServer({
  shouldCommit = () => true,
  isQuiet = false,
}: {
  shouldCommit?: () => boolean;
  /** Doesn't tell again which keys can't be opened. */
  isQuiet?: boolean;
} = {}): Promise<boolean> {
  const contentKey = getEncryptionKey();
  if (!contentKey) return false;
  const failed: string[] = [];
  let added = false;
  try {
    const records = await listVendorRecords();
    dropRemovedKeys(records);
    const known = new Set(Object.keys(getVendorKeys()));
    for (const record of records) {
      const { vendor, key_blob } = record;
      if (!vendor) continue;
      if (known.has(vendor) && readBlobs.get(vendor) === key_blob) continue;
      const blob = await findBlob(vendor, record);
      if (!blob) continue;
      try {
        const key = await decryptLegacyBlob(contentKey, blob);
        // After a sign-out or a change of key meanwhile, this key is no longer this page's to hold.
        const isCurrent = getEncryptionKey() === contentKey;
        if (typeof key !== "string" || key.length < SHORTEST_KEY || !isCurrent || !shouldCommit()) continue;
        setVendorKey(vendor, key);
        readBlobs.set(vendor, key_blob);
        known.add(vendor);
        added = true;
      } catch {
        if (!known.has(vendor)) failed.push(vendor);
      }
    }
  } catch {
    return false;
  }
  // A passphrase that was changed on another device opens them: whoever is told otherwise would forget good keys.
  if (!isQuiet && failed.length > 0)
    void followEncryptionMode()
      .catch(() => {})
      .then(() => getEncryptionKey() === contentKey && announceUndecryptable(failed));
  return added;
}

/** Writes one vendor's key to the service under the given content key. */
export async function storeVendorKey(
  contentKey: Bytes,
  vendor: string,
  key: string,
  { label, extras }: Pick<VendorKeyRecord, "label" | "extras"> = {},
): Promise<void> {
  const encryption_salt = currentEncryptionSalt();
  await byokRequest("post", recordPath(vendor), {
    key_blob: JSON.stringify(await encryptHexBlob(contentKey, key)),
    encryption_salt,
    ...(label === undefined ? {} : { label }),
    ...(extras === undefined ? {} : { extras }),
  });
}

/** The new key is put into place whether or not every vendor could be written. */
export async function reencryptVendorKeys(newKey: Bytes): Promise<{ failed: string[] }> {
  await syncVendorKeysFromServer();
  const failed: string[] = [];
  for (const [vendor, { api_key }] of Object.entries(getVendorKeys())) {
    try {
      const record = await readVendorRecord(vendor);
      if (record && Object.keys(record).length > 0) await storeVendorKey(newKey, vendor, api_key, record);
    } catch {
      failed.push(vendor);
    }
  }
  setEncryptionKey(newKey);
  announceUndecryptable(failed);
  return { failed };
}

/** The stored vendor keys that a content key opens, with their records. */
async function openVendorKeys(contentKey: Bytes) {
  const opened: { vendor: string; key: string; record: VendorKeyRecord }[] = [];
  for (const record of await listVendorRecords()) {
    const blob = parseBlob(record);
    const key = blob && (await decryptLegacyBlob(contentKey, blob).catch(() => undefined));
    if (record.vendor && typeof key === "string") opened.push({ vendor: record.vendor, key, record });
  }
  return opened;
}

export const hasVendorKeysUnder = async (contentKey: Bytes): Promise<boolean> =>
  (await openVendorKeys(contentKey)).length > 0;

/** Takes the vendor keys that are still under an earlier content key over to the present one, when there is one. */
export async function adoptVendorKeys(earlierKey: Bytes): Promise<void> {
  const presentKey = getEncryptionKey();
  if (!presentKey) return;
  for (const { vendor, key, record } of await openVendorKeys(earlierKey).catch(() => []))
    await storeVendorKey(presentKey, vendor, key, record);
  await syncVendorKeysFromServer();
}

/**
 * False only when keys are stored and the given content key opens none of them. Those under a passphrase that was given up
 * open with that one alone, and do not count.
 */
export async function opensStoredVendorKeys(contentKey: Bytes): Promise<boolean> {
  const records = (await listVendorRecords().catch(() => [])).filter(({ earlier_salt }) => !earlier_salt);
  const blobs = records.map(parseBlob).filter((blob) => blob?.iv && blob.ciphertext) as HexBlob[];
  if (blobs.length === 0) return true;
  const opened = await Promise.allSettled(blobs.map((blob) => decryptLegacyBlob(contentKey, blob)));
  return opened.some(({ status }) => status === "fulfilled");
}

/**
 * Every stored vendor key under another content key, by vendor; nothing is written. A blob that the present key
 * does not open stays as it is.
 */
export async function rewrapVendorKeys(newKey: Bytes): Promise<Record<string, string>> {
  const presentKey = getEncryptionKey();
  const blobs: Record<string, string> = {};
  for (const { vendor = "", key_blob = "" } of await listVendorRecords()) {
    const key = presentKey && (await decryptLegacyBlob(presentKey, key_blob).catch(() => null));
    blobs[vendor] = key ? JSON.stringify(await encryptHexBlob(newKey, key)) : key_blob;
  }
  return blobs;
}
