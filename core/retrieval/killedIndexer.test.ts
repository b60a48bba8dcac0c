/*
 * Kills a child program again and again and checks after each kill that a restarted device brings
 * its index back in step with its vault. The lanes run side by side, each with one device whose
 * directory outlives the kills, so that damage from one round would show in a later one. A round
 * runs the child, reindexes, searches, and waits for the index copies before the next child
 * starts.
 */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { buildProgram, runAndKill } from "../shared/testing/testProgram.ts";
import { createTestDevice, removeTestDevice } from "../vault/testing/testDevice.ts";
import { createIndexer } from "./indexer.ts";
import { createVaultBackedVectorStore } from "./vaultBackedStore.ts";

const LANES = 5;
const KILLS_PER_LANE = 21;

test("after a kill at any moment the next start finds everything again", async () => {
  const program = await buildProgram(join(import.meta.dirname, "testing/killedIndexer.child.ts"));
  let indexed = 0;
  const lane = async () => {
    const device = createTestDevice();
    const { vaultId } = await device.store.ensurePersonalVault();
    const account = `vault-device:${(await device.store.getDevice()).deviceId}`;
    const seed = await device.keystore.getSecret(account);
    const names: string[] = [];
    for (let round = 0; round < KILLS_PER_LANE; round++) {
      names.push(...(await runAndKill(program, { dir: device.dir, vaultId, account, seed, round })));
      const vaultStore = device.restart();
      // The vault's copy of the index is written behind all else, and must not meet the next program's changes.
      const copies: Promise<unknown>[] = [];
      // Passes each call on and keeps its promise, so that the round can wait for copies that
      // `reindex` does not wait for.
      const setIndex: typeof vaultStore.setIndex = (...args) => {
        const copy = vaultStore.setIndex(...args);
        copies.push(copy);
        return copy;
      };
      const vectorStore = createVaultBackedVectorStore({
        vaultStore: { ...vaultStore, setIndex },
        storePath: join(device.dir, "retrieval-index.enc.json"),
        warn: () => undefined,
      });
      const indexer = createIndexer({ vaultStore, vectorStore, emit: () => undefined });
      const { total } = await indexer.reindex();
      // As many sources as conversations: a lost or left-over one would show here.
      expect((await vectorStore.listSources()).length).toBe(total);
      // The names gather over all rounds, so these may include some from before the last kill.
      for (const name of names.slice(-3)) {
        // A name can share its place in the vectors with another word, and then any conversation comes first.
        const found = await vectorStore.query(`${name} flies south`, { limit: 4_000 });
        expect(found.map(({ sourceTitle }) => sourceTitle)).toContain(name);
      }
      for (const copy of copies) await copy;
    }
    indexed += names.length;
    expect(readdirSync(device.dir).filter((name) => name.endsWith(".tmp"))).toEqual([]);
    removeTestDevice(device);
  };
  await Promise.all(Array.from({ length: LANES }, lane));
  // Guards against children killed before they did anything: 5 lanes of 21 kills must give at
  // least 5 × 10 = 50 names.
  expect(indexed).toBeGreaterThanOrEqual(LANES * Math.floor(KILLS_PER_LANE / 2));
});
