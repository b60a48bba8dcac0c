/*
 * Runs the vault wiring and its stores over temporary folders and a fake shell. The first test
 * follows an export as far as the file name that the save dialog offers. The second fills a vault,
 * changes who holds it, and then tries a foreign recovery phrase on the device. Hooks remove the
 * folders and restore the clock when a test ends, also when it fails.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { generateMnemonic } from "../identity/crypto.ts";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import { conversation, createTestDevice, removeTestDevice } from "../vault/testing/testDevice.ts";
import type { Core } from "./core.ts";
import { createStores, type Stores } from "./stores.ts";
import { createVaultsGroup } from "./vaults.ts";

// A slash and a colon each become a hyphen and the space stays, so "Ann/Bob: plans" gives
// "Ann-Bob- plans".
test.each([
  ["Work", "encrypted", "Work-2026-03-02.crvvault.json"],
  ["Ann/Bob: plans", "plaintext", "Ann-Bob- plans-2026-03-02.json"],
] as const)("an export of the vault %s proposes a name for a file", async (name, format, proposed) => {
  const userData = mkdtempSync(join(tmpdir(), "vaults-"));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }));
  const shell = createFakeShell({ userData });
  const stores = createStores({ shell, smokeTest: true });
  // The group takes only `shell` and `stores` from the core, hence the cast. An export must not
  // read the local history: asking for it fails the test.
  const { vaultProvider } = createVaultsGroup({ shell, stores } as unknown as Core, {
    getLocalHistory: () => expect.unreachable(),
  }).providers();
  const { vaultId } = await stores.getProductionVaultStore().createVault({ name, kind: "team" });
  // Months count from zero, so this is 2 March, one minute before midnight in UTC. East of
  // Greenwich it is already 3 March, which a name made from local time would show. Only `Date` is
  // faked, so real timers go on working.
  vi.useFakeTimers({ now: Date.UTC(2026, 2, 2, 23, 59), toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  // The export ends in a coded failure here; what counts is the dialog it opened before that.
  await expect(vaultProvider?.exportVault({ vaultId, format })).rejects.toMatchObject({
    code: expect.any(String),
  });
  expect(shell.dialogs).toMatchObject([{ kind: "save", options: { defaultName: proposed } }]);
});

const pairWithAnother = async (stores: Stores, vaultId: string) => {
  const other = createTestDevice();
  onTestFinished(() => removeTestDevice(other));
  await stores.getProductionVaultStore().addHolder(vaultId, await other.asHolder());
};

// Each row gives the use made of the device and whether a phrase may then replace its identity.
test.each<[string, (stores: Stores, vaultId: string) => Promise<unknown>, boolean]>([
  ["is unused", async () => {}, true],
  ["was backed up", (stores) => stores.getProductionIdentityStore().markRecoveryPhraseBackedUp(), true],
  ["is shared with another device", pairWithAnother, false],
  [
    "was shared with a device that is removed",
    async (stores, vaultId) => {
      await pairWithAnother(stores, vaultId);
      const store = stores.getProductionVaultStore();
      const own = (await store.getDevice()).deviceId;
      // Only the device's own entry stays, so it is the sole holder again and the row expects
      // `true`.
      for (const { id } of await store.getHolders(vaultId))
        if (id !== own) await store.removeHolder(vaultId, id);
    },
    true,
  ],
])("a phrase replaces the identity of a device that is on its own: it %s", async (_, use, isReplaced) => {
  const userData = mkdtempSync(join(tmpdir(), "vaults-"));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true }));
  const stores = createStores({ shell: createFakeShell({ userData }), smokeTest: true });
  const identity = stores.getProductionIdentityStore();
  const { fingerprint } = await identity.createSilent();
  const store = stores.getProductionVaultStore();
  const { vaultId } = await store.ensurePersonalVault();
  await store.addBundle(vaultId, conversation("Birds", "Geese"));
  await use(stores, vaultId);

  expect(await identity.canRestore()).toEqual({ possible: isReplaced });
  // The phrase is a new one and so belongs to another identity. A refusal is expected in the row
  // with a second device, so the failure is dropped and the state below decides.
  await identity.restoreFromRecoveryPhrase({ candidateRecoveryPhrase: generateMnemonic() }).catch(() => {});
  expect((await identity.getPublicKey()) !== fingerprint).toBe(isReplaced);
  // The conversation must stay readable whether or not the identity was replaced.
  expect(await store.readBundles(vaultId)).toHaveLength(1);
  // Earlier encrypted exports open with no other one.
  expect(await stores.getProductionKeystore().getSecret(`secretkey:${fingerprint}`)).not.toBeNull();
});
