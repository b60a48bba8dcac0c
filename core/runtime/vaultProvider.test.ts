/*
 * Runs the vault provider over the store of a test device that is made anew before each test and
 * removed after it. The tests go through the provider and then read the store, the export file or
 * the recorded requests to see what happened. They share the device and a clock offset, so a test
 * that moves time on affects only itself.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createTestDevice, removeTestDevice, type TestDevice } from "../vault/testing/testDevice.ts";
import { createVaultProvider } from "./vaultProvider.ts";

let device: TestDevice;
let passedMs = 0;
beforeEach(() => {
  passedMs = 0;
  // The clock adds passedMs at each call, so a test moves the store's time by assigning the
  // variable, without fake timers.
  device = createTestDevice({ deviceLabel: "Laptop", clock: () => Date.now() + passedMs });
});
afterEach(() => removeTestDevice(device));

test("the personal vault comes with the identity, once", async () => {
  // Without an identity, list skips ensurePersonalVault and the store stays empty. The second
  // provider leaves the option out, and its default answers true.
  const without = createVaultProvider({ store: device.store, isIdentityConfigured: async () => false });
  expect(await without.list()).toEqual({ vaults: [] });
  const provider = createVaultProvider({ store: device.store });
  const { vaults } = await provider.list();
  const { deviceId } = await device.store.getDevice();
  expect(vaults).toEqual([
    {
      vaultId: expect.any(String),
      name: "Personal",
      kind: "personal",
      deviceCount: 1,
      sizeBytes: expect.any(Number),
      maxSizeBytes: expect.any(Number),
      keyHolders: [{ deviceId, label: "Laptop" }],
    },
  ]);
  // This list calls ensurePersonalVault again. An equal result shows that a repeated call adds no
  // second vault.
  expect(await provider.list()).toEqual({ vaults });
  expect(await provider.get({ vaultId: vaults[0]?.vaultId ?? "" })).toEqual(vaults[0]);
});

test("a team vault has a name of at most 120 characters", async () => {
  const provider = createVaultProvider({ store: device.store });
  const { vaultId } = await provider.createTeamVault({ name: "n".repeat(120) });
  expect(await provider.get({ vaultId })).toMatchObject({ kind: "team" });
  await expect(provider.createTeamVault({ name: "n".repeat(121) })).rejects.toThrow(
    "name must be a bounded string",
  );
});

test("members are listed without those whose access has ended", async () => {
  // The hook removes only the shared device, so this one is removed at the end of the test.
  const guest = createTestDevice();
  const provider = createVaultProvider({ store: device.store });
  const { vaultId } = await provider.createTeamVault({ name: "Team" });
  const invite = async (expiresAt: string | null) =>
    device.store.inviteMember(vaultId, {
      memberId: "anna",
      role: "read",
      expiresAt,
      holder: await guest.asHolder(),
    });
  // The access ends 60 seconds from now. Setting passedMs to 61,000 puts the store's clock one
  // second past that, and the count falls from 2 to 1.
  await invite(new Date(Date.now() + 60_000).toISOString());
  expect((await provider.listMembers({ vaultId })).members).toHaveLength(2);
  passedMs = 61_000;
  expect((await provider.listMembers({ vaultId })).members).toHaveLength(1);
  await invite(null);
  // An invitation without an end has null here. The provider passes expiresAt on only when it is a
  // string, so the property is absent.
  expect((await provider.listMembers({ vaultId })).members[1]).not.toHaveProperty("expiresAt");
  expect(
    await provider.setMemberPolicy({ vaultId, memberId: "anna", role: "share", accessWindows: [] }),
  ).toEqual({ updated: true });
  expect(await provider.removeMember({ vaultId, memberId: "anna" })).toEqual({ removed: true });
  removeTestDevice(guest);
});

test("an export goes where the user chooses, or nowhere", async () => {
  const { vaultId } = await device.store.createVault({ name: "Notes" });
  const target = join(device.dir, "export.json");
  // Both providers below push into this one array, so it holds the requests of the whole test in
  // order.
  const asked: unknown[] = [];
  const provider = (path?: string) =>
    createVaultProvider({
      store: device.store,
      chooseExport: async (request) => {
        asked.push(request);
        return path;
      },
    });
  await expect(provider().exportVault({ vaultId, format: "plaintext" })).rejects.toMatchObject({
    code: "EXPORT_CANCELLED",
  });
  expect(existsSync(target)).toBe(false);
  expect(await provider(target).exportVault({ vaultId, format: "encrypted" })).toEqual({
    exportPath: target,
  });
  expect(readFileSync(target, "utf8")).toBe(device.file(vaultId));
  expect(asked[0]).toEqual({ vaultId, format: "plaintext", name: "Notes" });
  const missing = { vaultId: "00000000-0000-4000-8000-000000000000", format: "encrypted" } as const;
  await expect(provider(target).exportVault(missing)).rejects.toMatchObject({ code: "VAULT_NOT_FOUND" });
  // The unknown vault fails in getVault, before the user is asked. The two requests are the
  // cancelled one and the encrypted one.
  expect(asked).toHaveLength(2);
});
