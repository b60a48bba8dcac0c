/*
 * Runs the vault-backed index against a test device's vault and a real file, and restarts it to
 * see what was kept. Most cases write through one store, then harm the file, rotate the vault's
 * key or swap an option, and ask a second store on the same path. The copy to the vault is made in
 * the background, so a test that depends on it must first wait until file and copy are equal.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestDevice, removeTestDevice, type TestDevice } from "../vault/testing/testDevice.ts";
import { readLegacyIndexKey, retireLegacyIndexKey } from "./legacyKey.ts";
import { createSqliteVecEngine } from "./sqliteVecEngine.ts";
import { createVaultBackedVectorStore, type VaultBackedStoreOptions } from "./vaultBackedStore.ts";
import { createVectorStore } from "./vectorStore.ts";

const devices: TestDevice[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it hands the devices over, so the next test does not remove
  // them again.
  for (const device of devices.splice(0)) removeTestDevice(device);
});

function start() {
  const device = createTestDevice();
  devices.push(device);
  const storePath = join(device.dir, "retrieval-index.enc.json");
  // Makes a fresh store on the same path, with nothing opened yet, so its first read has to go
  // through the file or the vault's copy. Later options win, which lets a test replace even
  // `vaultStore`.
  const restart = (options: Partial<VaultBackedStoreOptions> = {}) =>
    createVaultBackedVectorStore({
      vaultStore: device.restart(),
      storePath,
      warn: () => undefined,
      ...options,
    });
  // Compares byte for byte. A vault without a copy counts as an empty buffer, which equals no
  // written index.
  const isMirrored = async (vaultId: string) =>
    Buffer.compare((await device.store.getIndex(vaultId)) ?? Buffer.alloc(0), readFileSync(storePath)) === 0;
  return { ...device, storePath, restart, isMirrored };
}
const geese = { sourceId: "/geese", text: "Grey geese fly south" };

test("the index is locked until there is a personal vault, and opens then without a restart", async () => {
  const { store: vaults, restart } = start();
  const index = restart();
  expect(await index.query("geese")).toEqual([]);
  expect(await index.listSources()).toEqual([]);
  expect(await index.stats()).toEqual({ chunkCount: 0, sourceCount: 0, engine: "locked" });
  await expect(index.addDocument(geese)).rejects.toMatchObject({ code: "INDEX_LOCKED" });
  await vaults.ensurePersonalVault();
  // Both calls come while nothing is opened yet, so both go through `open` at the same time.
  await Promise.all([index.addDocument(geese), index.stats()]);
  expect(await restart().query("geese")).toMatchObject([{ sourceId: "/geese" }]);
});

test.each([
  ["missing", (path: string) => rmSync(path)],
  ["damaged", (path: string) => writeFileSync(path, readFileSync(path, "utf8").slice(0, 400))],
])("a %s file comes back from the vault", async (_, harm) => {
  const { store: vaults, storePath, restart, isMirrored } = start();
  const { vaultId } = await vaults.ensurePersonalVault();
  await restart().addDocument(geese);
  // `addDocument` does not wait for the vault. Harming the file before the copy has arrived would
  // leave nothing to recover from.
  await vi.waitFor(async () => expect(await isMirrored(vaultId)).toBe(true));
  harm(storePath);
  const onLost = vi.fn();
  expect(await restart({ onLost }).query("geese")).toHaveLength(1);
  expect(onLost).not.toHaveBeenCalled();
  // This vault offers no copy, so the answer can only come from the file: the restart before has
  // written it back.
  expect(
    await restart({ vaultStore: { ...vaults, getIndex: async () => null } }).query("geese"),
  ).toHaveLength(1);
});

test.each([
  ["taken from the vault", (path: string) => rmSync(path)],
  ["that was taken from it earlier", () => undefined],
])("an index %s keeps only the paths that this device lists", async (_, prepare) => {
  const { store: vaults, storePath, restart, isMirrored } = start();
  const { vaultId } = await vaults.ensurePersonalVault();
  const index = restart();
  for (const sourceId of ["/theirs", "/mine", "conversation:1"])
    await index.addDocument({ ...geese, sourceId });
  await vi.waitFor(async () => expect(await isMirrored(vaultId)).toBe(true));
  prepare(storePath);
  // Sorted, because the order of equally good matches is not the point; "/" sorts before "c".
  const found = async (store: typeof index) =>
    (await store.query("geese")).map(({ sourceId }) => sourceId).sort();
  expect(await found(restart({ listAddedPaths: async () => ["/mine"] }))).toEqual([
    "/mine",
    "conversation:1",
  ]);
  await vi.waitFor(async () => expect(await isMirrored(vaultId)).toBe(true));
  // Without `listAddedPaths` nothing is filtered, so "/theirs" is missing here only if it has left
  // the file itself.
  expect(await found(restart())).toEqual(["/mine", "conversation:1"]);
});

test("the index follows a new vault key; one that nobody followed is made anew", async () => {
  const { store: vaults, storePath, restart, isMirrored } = start();
  const { vaultId } = await vaults.ensurePersonalVault();
  const index = restart();
  await index.addDocument(geese);
  await vaults.rotateKey(vaultId);
  await index.followKey();
  // The second call finds the key unchanged. It must then wipe the key it has just derived and not
  // the equal one in use, and the index must still take a document afterwards.
  await index.followKey();
  await index.addDocument({ sourceId: "/swans", text: "White swans" });

  // The key may also change while the index is being opened.
  const late = restart({
    // `open` creates the engine after it has fetched the key and before it reads the file, so the
    // rotation starts just between the two. `rotated` is declared further down, which works
    // because this runs only at the first query.
    createEngine: () => {
      rotated = vaults.rotateKey(vaultId).then(late.followKey);
      return createSqliteVecEngine();
    },
    // `fill` awaits the legacy key before it reads the file, so waiting here holds the opening
    // until `followKey` is through. With nothing opened yet, that call merely marks the key as
    // outdated, and `open` has to follow it at the end.
    legacyKey: async () => {
      await rotated;
      return undefined;
    },
  });
  let rotated: Promise<void> | undefined;
  expect(await late.query("geese")).toHaveLength(1);
  expect(await restart().query("geese")).toHaveLength(1);
  await vi.waitFor(async () => expect(await isMirrored(vaultId)).toBe(true));

  // Nobody calls `followKey` this time, so the file and the vault's copy both stay under the
  // earlier key, and a new store can open neither.
  await vaults.rotateKey(vaultId);
  const onLost = vi.fn();
  const renewed = restart({ onLost });
  expect(await renewed.query("geese")).toEqual([]);
  expect(onLost).toHaveBeenCalledOnce();
  expect(existsSync(`${storePath}.unreadable`)).toBe(true);
  await renewed.addDocument(geese);
  expect(await restart().query("geese")).toHaveLength(1);
});

test("an index of an earlier build is taken over, and its key file goes", async () => {
  const { store: vaults, dir, storePath, restart } = start();
  await vaults.ensurePersonalVault();
  const encryptionKey = Buffer.alloc(32, 0xab);
  await createVectorStore({ storePath, encryptionKey }).addDocument(geese);
  const keyFile = join(dir, "retrieval-index.key");
  // The same key as above in another dress: 64 capital hex digits for 32 bytes, with a blank
  // before and a line break after, which the reader has to put up with.
  writeFileSync(keyFile, ` ${"AB".repeat(32)}\n`);
  const index = restart({
    legacyKey: () => readLegacyIndexKey(dir),
    retireLegacyKey: () => retireLegacyIndexKey(dir),
  });
  expect(await index.query("geese")).toHaveLength(1);
  expect(existsSync(keyFile)).toBe(false);
  // No legacy key is given here, so the index opens only if it was rewritten under the vault's key
  // before the key file went.
  expect(await restart().query("geese")).toHaveLength(1);
});

test("a protected key file needs the system's help", async () => {
  const { dir } = start();
  writeFileSync(join(dir, "retrieval-index.key"), `dpapi:${Buffer.from("sealed").toString("base64")}`);
  expect(await readLegacyIndexKey(dir)).toBeUndefined();
  // `unprotect` ignores what it is given and returns hex text with a line break, so this checks
  // that the result is decoded like a plain key file.
  const protection = { available: () => true, unprotect: () => `${"0f".repeat(32)}\n` };
  expect(await readLegacyIndexKey(dir, { protection })).toEqual(Buffer.alloc(32, 0x0f));
});

test("without the extension, and with a vault that takes no copy, the index still answers", async () => {
  const { store: vaults, restart } = start();
  await vaults.ensurePersonalVault();
  const warn = vi.fn();
  const index = restart({
    warn,
    createEngine: () => {
      throw new Error("no such module");
    },
    vaultStore: { ...vaults, setIndex: () => Promise.reject(new Error("read only")) },
  });
  await index.addDocument(geese);
  expect(await index.query("geese")).toHaveLength(1);
  expect(await index.stats()).toMatchObject({ engine: "exact" });
  // The first warning comes while the index opens, the second from the background copy, which may
  // fail after `addDocument` has returned. Comparing the whole list also shows that neither comes
  // twice.
  await vi.waitFor(() =>
    expect(warn.mock.calls.flat()).toEqual([
      "sqlite-vec is unavailable, using exact scan: no such module",
      "could not store the index in the vault: read only",
    ]),
  );
});
