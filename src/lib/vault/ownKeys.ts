/**
 * The user's own vendor keys for requests that ask a model. The service has them only while a browser lends them, or
 * when the user leaves them there for the time that no browser is open.
 */
import type { KeptVendorKeys, vendorKeysApi } from "#common/api/vendorKeys.ts";
import { clientFor } from "../api/clientFor.ts";
import { syncVendorKeysFromServer } from "./vendorKeySync.ts";
import { getVendorKeys, type VendorKeyMap } from "./vendorKeys.ts";

const call = clientFor<typeof vendorKeysApi>();

/** After a reload not all keys are in memory yet, and another device may have replaced one since. */
export async function loadOwnKeys(): Promise<VendorKeyMap> {
  await syncVendorKeysFromServer({ isQuiet: Object.keys(getVendorKeys()).length > 0 });
  return getVendorKeys();
}

export async function lendOwnKeys(): Promise<void> {
  const endpoints = await loadOwnKeys();
  if (Object.keys(endpoints).length > 0) await call("POST /v1/byok/lend", { body: { endpoints } });
}

/** An area's client whose requests reach the user's own models, too. Requests that take `endpoints` do without it. */
export function withOwnKeys<Client extends (...given: never[]) => Promise<unknown>>(client: Client): Client {
  // When lending fails, the request itself says what is wrong.
  const send = (...given: never[]) =>
    lendOwnKeys()
      .catch(() => {})
      .then(() => client(...given));
  return Object.assign(send, client);
}

/** The service keeps one key more, or one less. */
export const KEPT_KEYS_CHANGED = "dw:kept-keys-updated";
const announceKept = () => window.dispatchEvent(new Event(KEPT_KEYS_CHANGED));

export const loadKeptKeys = (): Promise<KeptVendorKeys> => call("GET /v1/byok/kept");

export async function keepVendorKey(vendor: string): Promise<void> {
  const key = (await loadOwnKeys())[vendor];
  if (!key)
    throw new Error(
      "This browser can't open that key. Enter it again under Settings, Models and connections.",
    );
  await call("PUT /v1/byok/:vendor/kept", { params: { vendor }, body: key });
  announceKept();
}

export async function releaseVendorKey(vendor: string): Promise<void> {
  await call("DELETE /v1/byok/:vendor/kept", { params: { vendor } });
  announceKept();
}
