/*
 * Runs device sync and shares with no peer engine, over a temporary vault device and an identity
 * that a test switches on when it wants. The tests follow the engine through its life: not built
 * without an identity, built once for calls that come together, and built again after a failure.
 * The last two look at what hangs on it: the stored folder agreements, and the index that makes a
 * share askable.
 */
import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { CodedError } from "#node/errors.ts";
import type { IdentityFacade } from "../identity/types.ts";
import { createTestIdentity } from "../sync/testing/testDevice.ts";
import { createTestDevice, removeTestDevice } from "../vault/testing/testDevice.ts";
import type { VaultChangeEvent } from "../vault/types.ts";
import { createSync, type SyncOptions } from "./sync.ts";

function start(onVaultChange?: SyncOptions["onVaultChange"]) {
  const device = createTestDevice();
  onTestFinished(() => removeTestDevice(device));
  const created = createTestIdentity();
  // An identity without a public key counts as none. Sync asks getIdentity each time, so
  // createIdentity takes effect without a new createSync.
  let identity: IdentityFacade = { ...created, getPublicKey: async () => null };
  // A copy, so that a test can replace getDevice while the device keeps its own store.
  const vaultStore = { ...device.store };
  const { syncProvider, getSharesProvider } = createSync({
    getVaultStore: () => vaultStore,
    getIdentity: () => identity,
    emit: () => undefined,
    ...(onVaultChange && { onVaultChange }),
    getSharesFile: () => join(device.dir, "shares.json"),
    getFiles: () => ({
      isPathPicked: () => true,
      isAdded: async (path) => path === join(device.dir, "vaults"),
    }),
  });
  const createIdentity = () => {
    identity = created;
  };
  return { ...device, vaultStore, syncProvider, getSharesProvider, createIdentity };
}

test("sync begins with the identity, once, and works without the peer engine", async () => {
  const { syncProvider, vaultStore, createIdentity } = start();
  let reads = 0;
  const { getDevice } = vaultStore;
  vaultStore.getDevice = () => {
    reads++;
    return getDevice();
  };
  expect(await syncProvider.getStatus()).toBeUndefined();
  await expect(syncProvider.requestPairing()).rejects.toMatchObject({
    code: "NO_IDENTITY",
    message: "Create or restore an identity before pairing devices.",
  });
  // Building the engine starts with getDevice, so zero reads show that no build was tried.
  expect(reads).toBe(0);

  createIdentity();
  const alone = { state: "synced", deviceCount: 1, transport: "none" };
  // Both calls wait for the same build. Without a peer engine it falls back to the unavailable
  // transport, which still gives a status but refuses pairing.
  expect(await Promise.all([syncProvider.getStatus(), syncProvider.getStatus()])).toEqual([alone, alone]);
  await expect(syncProvider.requestPairing()).rejects.toMatchObject({ code: "TRANSPORT_UNAVAILABLE" });
});

test("a credential store that is locked for a while does not end sync for the day", async () => {
  const { syncProvider, vaultStore, createIdentity } = start();
  createIdentity();
  const { getDevice } = vaultStore;
  vaultStore.getDevice = async () => {
    throw new CodedError("KEYCHAIN_UNAVAILABLE", "locked");
  };
  // The failed build is forgotten, so the next call starts a new one instead of getting the old
  // rejection.
  await expect(syncProvider.listDevices()).rejects.toMatchObject({ code: "KEYCHAIN_UNAVAILABLE" });
  vaultStore.getDevice = getDevice;
  expect(await syncProvider.listDevices()).toEqual({ devices: [] });
});

test("a device that is let in has agreed on no file with the others yet", async () => {
  let tell = (_: VaultChangeEvent) => {};
  const { syncProvider, createIdentity, dir } = start((listener) => {
    tell = listener;
    return () => undefined;
  });
  createIdentity();
  // The engine subscribes to vault changes at the end of its build; before that, tell does
  // nothing.
  await syncProvider.getStatus();
  const agreements = join(dir, "folder-sync");
  mkdirSync(agreements);
  tell({ type: "vault-synced", vaultId: "1" });
  // That nothing is removed can only be seen by waiting a little. Only "vault-imported" makes sync
  // forget its agreements.
  await setTimeout(50);
  expect(existsSync(agreements)).toBe(true);
  tell({ type: "vault-imported", vaultId: "1" });
  await expect.poll(() => existsSync(agreements)).toBe(false);
});

test("a share is askable when its path is in the local index", async () => {
  const { getSharesProvider, vaultStore, dir } = start();
  await vaultStore.ensurePersonalVault();
  const shares = getSharesProvider();
  await shares.createShare({ path: join(dir, "vaults"), withHandle: "@river" });
  await shares.createShare({ path: dir, withHandle: "@river" });
  // Both paths count as picked, so both shares are made, but only "vaults" is in the index: true
  // for the first, false for its parent folder.
  expect((await shares.listShares()).shares.map(({ askable }) => askable)).toEqual([true, false]);
});
