/*
 * Runs the content key, the local vault, the unlock hook and the vendor key sync together, with
 * real encryption and a fake service in place of the network. The tests set a content key, put
 * records into local storage or into the service's answers, and then look at what ends up in
 * memory, on the device or in the requests. The keys live in module state that outlasts a single
 * test, so each test starts from a cleared state and sets the content key itself where it needs
 * one.
 */
import { createCipheriv, pbkdf2Sync } from "node:crypto";
import { act, renderHook } from "@testing-library/react";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { fakeService } from "#tests/fakeService.ts";
import { encryptHexBlob } from "../crypto/cipher.ts";
import {
  clearEncryptionKey,
  getEncryptionKey,
  restoreEncryptionKey,
  setEncryptionKey,
} from "../crypto/contentKey.ts";
import { loadDeviceWrappedKey, writeDeviceAccount } from "../crypto/deviceKeyStore.ts";
import { authStore } from "../stores/auth.ts";
import { claimDeviceFor } from "./deviceAccount.ts";
import { hasLocalVault, saveLocalVault, unlockLocalVault } from "./localVault.ts";
import { loadOwnKeys } from "./ownKeys.ts";
import { useVault } from "./useVault.ts";
import { reencryptVendorKeys, syncVendorKeysFromServer, VENDOR_KEYS_UNDECRYPTABLE } from "./vendorKeySync.ts";
import { clearVendorKeys, getVendorKeys, setVendorKey } from "./vendorKeys.ts";

/**
 * The bytes run from 0 to 31, which makes the 32 that AES-256 needs.
 */
const key = Uint8Array.from({ length: 32 }, (_, at) => at);
/**
 * Every bit is flipped, so 0 becomes 255 and 31 becomes 224: no position agrees with `key`, and
 * what one encrypts the other fails to open.
 */
const otherKey = key.map((byte) => byte ^ 0xff);
const salt = new Uint8Array(16).fill(9);

/** A reload: the tab's memory is gone, the device's copy stays. */
const reload = () => setEncryptionKey(null);

// Clearing the content key is awaited because it also removes the device's copy, which the next
// test could otherwise restore.
beforeEach(async () => {
  vi.restoreAllMocks();
  clearVendorKeys();
  await clearEncryptionKey();
});

describe("the content key on this device", () => {
  it("comes back after a reload, and not after a sign-out", async () => {
    setEncryptionKey(key);
    // setEncryptionKey is not awaited and the device's copy follows later. A reload before it is
    // written would leave nothing to restore.
    await vi.waitFor(async () => expect(await loadDeviceWrappedKey()).toEqual(key));
    reload();
    expect(await restoreEncryptionKey()).toBe(true);
    expect(getEncryptionKey()).toEqual(key);

    reload();
    // Deliberately not awaited: the sign-out comes while the restore is still under way, and the
    // restore must then answer false and not put the key back into memory.
    const restoring = restoreEncryptionKey();
    await clearEncryptionKey();
    expect(await restoring).toBe(false);
    expect(getEncryptionKey()).toBeNull();
  });

  it("leaves nothing when it is set and cleared at once", async () => {
    setEncryptionKey(key);
    // Nothing waits between the two calls, so a write that was started by the first must not land
    // after the second.
    await clearEncryptionKey();
    expect(await loadDeviceWrappedKey()).toBeNull();
  });

  it("goes, with everything else, when another account signs in", async () => {
    await claimDeviceFor({ id: "first" });
    setEncryptionKey(key);
    setVendorKey("openai", "sk-first-account");
    await saveLocalVault("secret", key, salt);
    localStorage.setItem("dw_cs_chat", "{}");
    // Claiming again for the same account must keep everything. Only the different id below makes
    // the device forget.
    await claimDeviceFor({ id: "first" });
    expect(hasLocalVault()).toBe(true);

    await claimDeviceFor({ id: "second" });
    expect(getEncryptionKey()).toBeNull();
    expect(await loadDeviceWrappedKey()).toBeNull();
    expect(hasLocalVault()).toBe(false);
    expect(getVendorKeys()).toEqual({});
    expect(localStorage.getItem("dw_cs_chat")).toBeNull();
  });

  it("goes when the account has got a new password on another device", async () => {
    // As earlier versions have left it.
    await writeDeviceAccount("first");
    setEncryptionKey(key);
    // The device's account was noted without a salt, so there is nothing to compare "old" with and
    // the key stays. The claim with "new" then differs from "old", and the device's copy goes too,
    // as the failing restore shows.
    await claimDeviceFor({ id: "first", key_salt: "old" });
    expect(getEncryptionKey()).toEqual(key);
    await claimDeviceFor({ id: "first", key_salt: "new" });
    expect(await restoreEncryptionKey()).toBe(false);
  });
});

describe("the local vault", () => {
  it("opens a record of the first version and writes it anew", async () => {
    const oldSalt = Buffer.alloc(16, 5);
    const iv = Buffer.alloc(12, 6);
    // Node's own cryptography builds the record, so the test does not depend on the code it
    // checks. The figures have to match what derivePassphraseKey does, or the vault would not
    // open.
    const writer = createCipheriv("aes-256-gcm", pbkdf2Sync("secret", oldSalt, 200_000, 32, "sha256"), iv);
    const content = JSON.stringify({
      encKey: Buffer.from(key).toString("hex"),
      salt: Buffer.from(salt).toString("base64"),
    });
    // Web Crypto expects the GCM tag at the end of the ciphertext, while Node hands it out
    // separately, and only after final().
    const ciphertext = Buffer.concat([writer.update(content), writer.final(), writer.getAuthTag()]);
    // There is no `v`: unlockLocalVault takes a missing version for the first one and reads
    // `pbkdfSalt`, not `kdfSalt`.
    const record = {
      pbkdfSalt: oldSalt.toString("hex"),
      iv: iv.toString("hex"),
      ciphertext: ciphertext.toString("hex"),
    };
    localStorage.setItem("dw_vault", JSON.stringify(record));

    expect(await unlockLocalVault("secret")).toEqual({ encKey: key, salt });
    const rewritten = localStorage.getItem("dw_vault") ?? "";
    expect(JSON.parse(rewritten).v).toBe(2);

    // The record is version 2 by now, so this and the last unlock go through Argon2. A wrong
    // secret fails at decryption and must leave the stored text untouched.
    await expect(unlockLocalVault("wrong")).rejects.toThrow();
    expect(localStorage.getItem("dw_vault")).toBe(rewritten);
    expect(await unlockLocalVault("secret")).toEqual({ encKey: key, salt });
  });
});

it("all who need the content key get the answer of one question, which a shared account is not asked", async () => {
  const { result } = renderHook(() => useVault());
  // An empty object is enough, since hasLocalVault only asks whether a text is there and nothing
  // here opens it.
  localStorage.setItem("dw_vault", "{}");
  authStore.getState().login({ id: "m", encryption_mode: "shared" });
  expect(await result.current.ensureUnlocked()).toBe(false);

  authStore.getState().login({ id: "m", encryption_mode: "private" });
  const answers: Promise<boolean>[] = [];
  // Both calls run up to their place in the waiting list before the dialog is settled. This needs
  // an empty content key, or each would answer true at once without a dialog.
  act(() => void answers.push(result.current.ensureUnlocked(), result.current.ensureUnlocked()));
  expect(result.current.unlockModalOpen).toBe(true);
  // handleUnlock passes on the dialog's word and looks for no key, so the answers are true
  // although none was loaded.
  act(result.current.handleUnlock);
  expect(await Promise.all(answers)).toEqual([true, true]);
  expect(result.current.unlockModalOpen).toBe(false);
});

describe("vendor keys on the service", () => {
  const blobOf = async (value: unknown, under = key) => JSON.stringify(await encryptHexBlob(under, value));

  it("come into memory when the content key opens them; the others are announced", async () => {
    // Each vendor takes another path: openai's blob is in the list, google's has to be fetched
    // singly, mistral's opens but its 5 characters are under the minimum of 9, and anthropic's is
    // under another key. Only the last counts as failed; the short one is passed over silently.
    const service = fakeService({
      "GET /v1/byok": {
        vendors: [
          { vendor: "openai", key_blob: await blobOf("sk-long-enough") },
          { vendor: "google" },
          { vendor: "mistral", key_blob: await blobOf("short") },
          { vendor: "anthropic", key_blob: await blobOf("sk-under-another", otherKey) },
        ],
      },
      "GET /v1/byok/google": { key_blob: await blobOf("AIza-long-enough") },
    });
    const announced = vi.fn();
    // Listening starts before the sync, and `once` takes the listener away after the first event.
    window.addEventListener(VENDOR_KEYS_UNDECRYPTABLE, (event) => announced((event as CustomEvent).detail), {
      once: true,
    });
    setEncryptionKey(key);
    expect(await syncVendorKeysFromServer()).toBe(true);
    expect(getVendorKeys()).toEqual({
      openai: { api_key: "sk-long-enough" },
      google: { api_key: "AIza-long-enough" },
    });
    // The sync returns without waiting for followEncryptionMode, after which the event is sent, so
    // the test has to wait for it.
    await vi.waitFor(() => expect(announced).toHaveBeenCalledWith({ vendors: ["anthropic"] }));
    expect(service.calls.filter((call) => call.startsWith("GET /v1/byok/"))).toEqual(["GET /v1/byok/google"]);
  });

  it("follow what another device replaces or removes, and leave alone what was never stored", async () => {
    const vendors = [{ vendor: "openai", key_blob: await blobOf("sk-the-first") }];
    // The steps below change this array in place, which stands for another device's work between
    // two syncs.
    fakeService({ "GET /v1/byok": () => ({ vendors }) });
    setEncryptionKey(key);
    // dropRemovedKeys goes through the vendors whose blobs were read from the service, so a key
    // that was only set in this tab survives although no listing has it.
    setVendorKey("groq", "gsk-of-this-tab");
    await syncVendorKeysFromServer();
    // The vendor is already known, but its blob text differs from the one last read, so it is
    // decrypted again.
    vendors[0] = { vendor: "openai", key_blob: await blobOf("sk-the-second") };
    await syncVendorKeysFromServer();
    expect(getVendorKeys()).toMatchObject({ openai: { api_key: "sk-the-second" } });
    vendors.pop();
    await syncVendorKeysFromServer();
    expect(getVendorKeys()).toEqual({ groq: { api_key: "gsk-of-this-tab" } });
  });

  it("go along as they are now, whichever device saved them and whatever this tab has", async () => {
    const vendors = [{ vendor: "openai", key_blob: await blobOf("sk-the-first") }];
    fakeService({ "GET /v1/byok": () => ({ vendors }) });
    setEncryptionKey(key);
    setVendorKey("openai", "sk-the-first");
    await loadOwnKeys();
    vendors[0] = { vendor: "openai", key_blob: await blobOf("sk-the-second") };
    vendors.push({ vendor: "google", key_blob: await blobOf("AIza-long-enough") });
    // Had loadOwnKeys been content with the keys in memory, openai would still be the first one
    // and google would be missing.
    expect(await loadOwnKeys()).toEqual({
      openai: { api_key: "sk-the-second" },
      google: { api_key: "AIza-long-enough" },
    });
  });

  it("are written anew under a new content key, with what the service keeps beside them", async () => {
    // No content key is set, so the sync at the start returns before it lists anything, and the
    // two keys below are taken from memory. The text "old" is therefore not decrypted. Google's
    // record fails to load, which must stop neither openai nor the change of key.
    const service = fakeService({
      "GET /v1/byok": { vendors: [] },
      "GET /v1/byok/openai": { key_blob: "old", label: "OpenAI", extras: { project: 1 } },
      "POST /v1/byok/openai": {},
      "GET /v1/byok/google": 500,
    });
    setVendorKey("openai", "sk-long-enough");
    setVendorKey("google", "AIza-long-enough");
    expect(await reencryptVendorKeys(otherKey)).toEqual({ failed: ["google"] });
    expect(getEncryptionKey()).toBe(otherKey);
    // Calls and bodies share their index. The new blob is left unchecked here; what matters is
    // that label and extras are sent along and not lost.
    const written = service.bodies[service.calls.indexOf("POST /v1/byok/openai")];
    expect(written).toMatchObject({ label: "OpenAI", extras: { project: 1 } });
  });
});
