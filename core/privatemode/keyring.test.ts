/*
 * Runs the keyring, the merged connection list and the choice of an answering vendor against an
 * in-memory keystore and scripted daemon replies. Every test calls start, which puts one keyring
 * under the synced connections, so a key set through the connections can be read back from the
 * keyring. The later tests wrap those connections in choosingFirstConnected and look at what the
 * choice store holds after a set. The clock is fixed, so stored records compare exactly.
 */
import { expect, test } from "vitest";
import { CodedError } from "#node/errors.ts";
import { keyringLocked } from "#node/keystore.ts";
import { createInMemoryKeystore } from "../identity/keystore.ts";
import { DaemonCommandError } from "../runtime/driftwellIpcClient.ts";
import { createVendorConnectionsProvider } from "../runtime/models/vendorConnections.ts";
import { createTestClient } from "../runtime/testing/testClient.ts";
import { choosingFirstConnected, createChoiceStore } from "./choices.ts";
import { createProviderKeyring, withKeyringSync } from "./keyring.ts";
import { PROVIDER_VENDORS } from "./providers.ts";

const NOW = "2027-01-01T00:00:00.000Z";

function start(replies: Parameters<typeof createTestClient>[0]) {
  const keystore = createInMemoryKeystore();
  const keyring = createProviderKeyring({ keystore, now: () => NOW });
  const { client } = createTestClient(replies);
  const connections = withKeyringSync(createVendorConnectionsProvider(client), keyring);
  const configured = async () =>
    (await connections.list()).connections.filter((connection) => connection.configured);
  return { keystore, keyring, connections, configured };
}
/**
 * This code is not in the keyring's list of wrong input, so a set that meets it still stores the
 * key and reports validated as false.
 */
const stopped = new CodedError("RUNTIME_UNAVAILABLE", "Corvane's local service is not running.");

test("a key is kept and listed while the daemon is stopped, and goes again, but for the daemon's copy", async () => {
  const { keystore, keyring, connections, configured } = start({
    LIST_VENDOR_CONNECTIONS: stopped,
    SET_VENDOR_CONNECTION: stopped,
    REMOVE_VENDOR_CONNECTION: stopped,
  });
  const input = { vendor: "mistral", credential: " my-key\n", label: "Work" } as const;
  expect(await connections.set(input)).toEqual({ stored: true, validated: false, vendor: "mistral" });
  // The raw string is compared, so the order of fields counts: updatedAt first, then the details
  // in the order of DETAILS.
  expect(await keystore.getSecret("provider:mistral")).toBe(
    `{"updatedAt":"${NOW}","credential":"my-key","label":"Work"}`,
  );
  // The list is built from PROVIDER_VENDORS and not from the daemon's reply, so it stays complete
  // when the daemon's own list fails.
  expect((await connections.list()).connections.map(({ vendor }) => vendor)).toEqual(PROVIDER_VENDORS);
  expect(await configured()).toEqual([
    { vendor: "mistral", configured: true, label: "Work", updatedAt: NOW },
  ]);
  // The removed flag speaks of the daemon's copy alone; the entry in the keystore is gone although
  // it says false.
  expect(await connections.remove({ vendor: "mistral" })).toEqual({ removed: false, vendor: "mistral" });
  expect([await configured(), await keyring.get("mistral")]).toEqual([[], null]);
});

test("what the daemon knows comes first; what it refuses as wrong is stored nowhere", async () => {
  const { keyring, connections, configured } = start({
    LIST_VENDOR_CONNECTIONS: { vendors: [{ vendor: "openai", label: "Theirs" }, { vendor: "xai" }] },
    SET_VENDOR_CONNECTION: { stored: true, validated: true },
  });
  expect(await connections.set({ vendor: "openai", credential: "k", label: "Ours" })).toMatchObject({
    validated: true,
  });
  // The daemon's entry is spread over the keyring's, so its label wins, while updatedAt survives
  // because the daemon gave none. For xai there is no key here, and the daemon's word is enough.
  expect(await configured()).toEqual([
    { vendor: "openai", configured: true, label: "Theirs", updatedAt: NOW },
    { vendor: "xai", configured: true },
  ]);
  // The scripted client would accept this, so the refusal comes from the connections provider. It
  // is thrown before the keyring is written.
  await expect(connections.set({ vendor: "azure", credential: "k" })).rejects.toMatchObject({
    code: "AZURE_CONFIGURATION_REQUIRED",
  });
  expect(await keyring.get("azure")).toBeNull();
  const place = { endpoint: "https://farm.openai.azure.com", deployment: "geese" };
  await connections.set({ vendor: "azure", credential: "k", ...place, deployment: "geese " });
  expect(await keyring.get("azure")).toMatchObject(place);
});

// Trimming takes only the outer whitespace: "my key" keeps its inner space, and two spaces become
// an empty text. The check runs before the daemon or the keyring is asked, so the earlier key
// stays.
test.each(["my key", "schlüssel", "  "])("%j is no key, and takes the place of none", async (credential) => {
  const { keyring, connections } = start({ SET_VENDOR_CONNECTION: stopped });
  await connections.set({ vendor: "xai", credential: "good" });
  await expect(connections.set({ vendor: "xai", credential })).rejects.toThrow("It has no spaces or special");
  expect(await keyring.get("xai")).toMatchObject({ credential: "good" });
});

test("a key that the provider refuses takes the place of none", async () => {
  const refused = new DaemonCommandError("xAI refused this key.", "KEY_REFUSED");
  // The replies are used in turn: the first set succeeds, the second is refused. The daemon is
  // asked before the keystore is written, which is why "good" is still there.
  const { keyring, connections } = start({
    SET_VENDOR_CONNECTION: [{ stored: true, validated: true }, refused],
  });
  await connections.set({ vendor: "xai", credential: "good" });
  await expect(connections.set({ vendor: "xai", credential: "mistyped" })).rejects.toThrow(
    "refused this key",
  );
  expect(await keyring.get("xai")).toMatchObject({ credential: "good" });
});

test("entries that hold no key count as none, and a locked store hides no connection", async () => {
  const { keystore, keyring, configured } = start({
    LIST_VENDOR_CONNECTIONS: { vendors: [{ vendor: "cohere" }] },
  });
  // Text that does not parse, a record without a key, an empty key and an array all end as null in
  // get.
  for (const text of ["no json", "{}", '{"credential":""}', '["credential"]']) {
    await keystore.setSecret("provider:google", text);
    expect(await keyring.describe("google")).toEqual({ configured: false });
  }
  await expect(keyring.get("driftwell")).rejects.toMatchObject({ code: "CONNECTION_VENDOR_INVALID" });
  // From here on reading fails. The list catches that for each vendor and falls back on the
  // daemon's entry, whereas get passes the error on, so that a locked store is not taken for a
  // missing key.
  keystore.getSecret = () => Promise.reject(new CodedError("KEYCHAIN_UNAVAILABLE", "locked"));
  expect(await configured()).toEqual([{ vendor: "cohere", configured: true }]);
  await expect(keyring.get("google")).rejects.toMatchObject({ code: "KEYCHAIN_UNAVAILABLE" });
});

test("the first vendor with a key answers in private mode, until it has none", async () => {
  const { connections, keyring } = start({
    SET_VENDOR_CONNECTION: stopped,
    REMOVE_VENDOR_CONNECTION: stopped,
  });
  const choices = createChoiceStore();
  const findLocalModels = async () => [];
  const { set, remove } = choosingFirstConnected(connections, { choices, keyring, findLocalModels });
  const chosenAfter = async (vendor: "mistral" | "openai" | "xai") => {
    await set({ vendor, credential: "k" });
    return choices.get()?.vendor;
  };
  // Mistral is chosen because nothing was; openai then changes nothing, since mistral still has
  // its key.
  expect([await chosenAfter("mistral"), await chosenAfter("openai")]).toEqual(["mistral", "mistral"]);
  // Removing the key leaves the choice at mistral, but the keyring now answers null for it, so the
  // next vendor to be connected takes over.
  await remove({ vendor: "mistral" });
  expect(await chosenAfter("xai")).toBe("xai");
  // Cohere has no key yet. Connecting the very vendor that was picked must keep the model too, not
  // replace the choice with a bare vendor.
  const picked = { vendor: "cohere", model: "command-a" };
  choices.set(undefined, picked);
  await set({ vendor: "cohere", credential: "k" });
  expect(choices.get()).toEqual(picked);
});

test("a key added while the keyring is locked takes no private chat from the vendor that was picked", async () => {
  const { connections } = start({ SET_VENDOR_CONNECTION: stopped });
  const choices = createChoiceStore();
  const picked = { vendor: "cohere", model: "command-a" };
  choices.set(undefined, picked);
  // Only this keyring is locked; the connections write to a working one. The rejected get becomes
  // undefined, not null, and so counts as a key that still exists.
  const keyring = { get: () => Promise.reject(keyringLocked()) };
  const { set } = choosingFirstConnected(connections, { choices, keyring, findLocalModels: async () => [] });
  await set({ vendor: "mistral", credential: "k" });
  expect(choices.get()).toEqual(picked);
});

test("a key takes no private chat away from the models on this computer", async () => {
  const { keyring, connections } = start({ SET_VENDOR_CONNECTION: stopped });
  const connectWith = async (choices: ReturnType<typeof createChoiceStore>, localModels: string[]) => {
    const findLocalModels = async () => localModels;
    const { set } = choosingFirstConnected(connections, { choices, keyring, findLocalModels });
    await set({ vendor: "mistral", credential: "k" });
    return choices.get();
  };
  // With no choice made, one local model is enough for ollama to be written as the choice.
  expect(await connectWith(createChoiceStore(), ["llama3.2:3b"])).toEqual({ vendor: "ollama" });
  const choices = createChoiceStore();
  choices.set(undefined, { vendor: "ollama", model: "qwen3" });
  // An explicit ollama choice holds even when no local model is found, as the models are looked up
  // only when nothing is chosen.
  expect(await connectWith(choices, [])).toEqual({ vendor: "ollama", model: "qwen3" });
});

test("a model that is chosen while a key is tried stays chosen", async () => {
  const { keyring, connections } = start({ SET_VENDOR_CONNECTION: stopped });
  const choices = createChoiceStore();
  choices.set(undefined, { vendor: "ollama" });
  const slow: typeof connections = {
    ...connections,
    // Changes the choice after choosingFirstConnected has read the old one and before the key is
    // stored. Writing the old choice back would lose the model qwen3.
    set(input) {
      choices.set(undefined, { vendor: "ollama", model: "qwen3" });
      return connections.set(input);
    },
  };
  const findLocalModels = async () => ["qwen3"];
  await choosingFirstConnected(slow, { choices, keyring, findLocalModels }).set({
    vendor: "mistral",
    credential: "k",
  });
  expect(choices.get()).toEqual({ vendor: "ollama", model: "qwen3" });
});
