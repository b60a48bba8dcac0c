/*
 * Kills a writing child process again and again and checks that each fact it had acknowledged is
 * still in the vault. Several lanes run side by side, each with its own device and vault, and each
 * round adds a bundle, runs the child until it is killed, and reads everything back through the
 * same files. A lane keeps its list of acknowledged keys across rounds, so a later kill must not
 * lose earlier facts either.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { buildProgram, runAndKill } from "../shared/testing/testProgram.ts";
import { conversation, createTestDevice, removeTestDevice } from "./testing/testDevice.ts";

const LANES = 5;
const KILLS_PER_LANE = 42;

test("a process killed at any moment loses nothing that it was told is stored", async () => {
  const program = await buildProgram(join(import.meta.dirname, "testing/killLoop.child.ts"));
  let stored = 0;
  const lane = async () => {
    const device = createTestDevice();
    const { vaultId } = await device.store.ensurePersonalVault();
    const account = `vault-device:${(await device.store.getDevice()).deviceId}`;
    const seed = await device.keystore.getSecret(account);
    const acknowledged: string[] = [];
    for (let round = 0; round < KILLS_PER_LANE; round++) {
      // A new store each round, as after a restart of the application.
      const store = device.restart();
      await store.addBundle(vaultId, conversation(`${round}`));
      acknowledged.push(...(await runAndKill(program, { dir: device.dir, vaultId, account, seed, round })));
      expect(await store.readBundles(vaultId)).toHaveLength(round + 1);
      const facts = await store.readFacts(vaultId);
      expect(acknowledged.filter((key) => !(key in facts))).toEqual([]);
      // At most the one that was stored but not yet acknowledged when the process was killed.
      expect(Object.keys(facts).length - acknowledged.length).toBeLessThanOrEqual(round + 1);
      await store.getIndex(vaultId);
      expect(await device.restart().ensurePersonalVault()).toEqual({ vaultId, created: false });
      // The vault file is alone in its folder: no half-written file of a killed child remains.
      expect(readdirSync(join(device.dir, "vaults"))).toEqual([`${vaultId}.json`]);
    }
    stored += acknowledged.length;
    removeTestDevice(device);
  };
  await Promise.all(Array.from({ length: LANES }, lane));
  // With 5 × 42 = 210 kills, at least 105 facts must have been acknowledged. Otherwise the kills
  // came too early to prove anything.
  expect(stored).toBeGreaterThanOrEqual((LANES * KILLS_PER_LANE) / 2);
});
