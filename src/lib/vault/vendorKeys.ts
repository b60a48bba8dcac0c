/**
 * The user's own API keys for model vendors, in memory only. An older release kept them in local storage; what it
 * left there is taken over once and deleted.
 */
import { localStore } from "#ui/helpers/storage.ts";

export type VendorKeyMap = Record<string, { api_key: string }>;

export const VENDOR_KEYS_CHANGED = "dw:endpoints-updated";
const LEGACY_KEY = "dw_endpoints";

let keys: VendorKeyMap = {};

/** What the service held for each vendor when its key was read. Another text there was stored on another device. */
export const readBlobs = new Map<string, string | undefined>();

const announce = () => window.dispatchEvent(new Event(VENDOR_KEYS_CHANGED));

function migrateLegacyVendorKeys(): void {
  const stored = localStore.get(LEGACY_KEY);
  if (stored === null) return;
  try {
    const entries: unknown = JSON.parse(stored);
    if (typeof entries === "object" && entries !== null && !Array.isArray(entries)) {
      for (const [vendor, entry] of Object.entries(entries)) {
        const key = entry?.api_key || entry?.apiKey;
        if (typeof key === "string" && key) keys = { ...keys, [vendor]: { api_key: key } };
      }
    }
  } catch {
    // Unreadable keys are of no use to anybody; they go with the entry.
  }
  localStore.remove(LEGACY_KEY);
}

/** A copy: changing it changes nothing here. */
export function getVendorKeys(): VendorKeyMap {
  migrateLegacyVendorKeys();
  return structuredClone(keys);
}

/** Without a key the vendor is removed. */
export function setVendorKey(vendor: string, key?: string): void {
  migrateLegacyVendorKeys();
  const { [vendor]: _, ...others } = keys;
  keys = key ? { ...keys, [vendor]: { api_key: key } } : others;
  announce();
}

export const removeVendorKey = (vendor: string): void => setVendorKey(vendor);

export function clearVendorKeys(): void {
  keys = {};
  readBlobs.clear();
  localStore.remove(LEGACY_KEY);
  announce();
}
