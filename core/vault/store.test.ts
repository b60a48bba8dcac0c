/*
 * Drives the vault store from outside, on real files in a test device's folder. Each test makes a
 * device, acts through its store and then checks both what the store returns and what lies on
 * disk. A restart gives a second store over the same folder, which shows what was really written
 * and lets a test swap in a failing file system, another keystore or other limits. Devices are
 * collected as they are made and removed after each test.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, describe, expect, test } from "vitest";
import { createDefaultKeystore } from "../identity/keystore.ts";
import { realFs } from "./store/files.ts";
import { createVaultStore } from "./store.ts";
import { conversation, createTestDevice, removeTestDevice, type TestDevice } from "./testing/testDevice.ts";
import type { VaultErrorCode } from "./types.ts";

const devices: TestDevice[] = [];
/**
 * Registered at once, so that the device is removed even if its test fails later.
 */
const device = (options?: Parameters<typeof createTestDevice>[0]) => {
  const made = createTestDevice(options);
  devices.push(made);
  return made;
};
// splice(0) empties the list while handing over its devices, so none is removed twice.
afterEach(() => devices.splice(0).forEach(removeTestDevice));

/**
 * Compares by name and code, and by message only when one is given.
 */
const refused = (code: VaultErrorCode, message?: string) =>
  expect.objectContaining({ name: "VaultError", code, ...(message && { message }) });
/**
 * Well formed, but the id of no vault made here, so it gets past the format check and reaches the
 * lookup.
 */
const MISSING = "00000000-0000-4000-8000-000000000000";

describe("the device", () => {
  test("is made once and outlives a restart", async () => {
    const { store, dir, restart } = device({ deviceLabel: "Laptop" });
    // Both calls start before a record exists, and still they must agree on one device.
    const [first, second] = await Promise.all([store.getDevice(), store.getDevice()]);
    expect(second).toEqual(first);
    expect(await restart().getDevice()).toEqual(first);
    // The exact list of fields shows that the record holds only public halves and no seed.
    expect(Object.keys(JSON.parse(readFileSync(join(dir, "device.json"), "utf8")))).toEqual([
      "deviceId",
      "label",
      "publicKey",
      "kemPublicKey",
    ]);
    expect(statSync(join(dir, "device.json")).mode & 0o777).toBe(0o600);
    // Two stores derive the same secret, so it depends on the stored seed and not on anything held
    // in memory.
    expect(await restart().deriveSecret("crvwspes")).toBe(await store.deriveSecret("crvwspes"));
    expect(() => createVaultStore({ dir: "" } as never)).toThrow(
      "createVaultStore requires dir and keystore",
    );
  });

  // Runs only where TEST_KEYRING is set, because it writes to the real credential store of the
  // system.
  test.skipIf(process.env.TEST_KEYRING === undefined)("keeps its seed in the system's store", async () => {
    const keystore = createDefaultKeystore();
    const { store, titles, dir, restart } = device({ keystore });
    const { vaultId } = await store.ensurePersonalVault();
    await store.addBundle(vaultId, conversation("a"));
    expect(await restart().ensurePersonalVault()).toEqual({ vaultId, created: false });
    expect(await titles(vaultId)).toEqual(["a"]);
    const { deviceId } = await store.getDevice();
    const seed = await keystore.getSecret(`vault-device:${deviceId}`);
    expect(seed).toMatch(/^[0-9a-f]{64}$/);
    expect(readFileSync(join(dir, "device.json"), "utf8")).not.toContain(seed);
    // The seed lies outside the test folder, so removing the device's files would leave it behind.
    await keystore.deleteSecret(`vault-device:${deviceId}`);
  });

  test("comes back from its seed when its record is damaged", async () => {
    const { store, dir, restart, titles } = device();
    const { vaultId } = await store.createVault({ name: "Notes" });
    await store.addBundle(vaultId, conversation("a"));
    const own = await store.getDevice();
    // Cut off in the middle of the JSON, as an interrupted write would leave it.
    writeFileSync(join(dir, "device.json"), '{"deviceId":');
    // The id and keys come back unchanged, and with them access to the vault made earlier. A new
    // identity would hold no key for it.
    expect(await restart().getDevice()).toEqual(own);
    expect(await titles(vaultId)).toEqual(["a"]);
    // The broken record is set aside under another name.
    expect(readdirSync(dir).filter((name) => name.endsWith(".damaged"))).toHaveLength(1);
  });

  test("is never replaced because its record can't be read at the moment", async () => {
    const { store, dir, restart } = device();
    const own = await store.getDevice();
    // Switches the failure off later, so that the same store can show that it recovers without a
    // restart.
    let fails = true;
    const readFile = (async (...given: Parameters<typeof realFs.readFile>) => {
      // Shaped like Node's own system errors, with code and errno, so the store sees a temporary
      // fault of the disk and not a damaged record.
      if (fails) throw Object.assign(new Error("busy"), { code: "EBUSY", errno: -16 });
      return realFs.readFile(...given);
    }) as typeof realFs.readFile;
    const later = restart({ fsImpl: { ...realFs, readFile } });
    await expect(later.getDevice()).rejects.toThrow("busy");
    fails = false;
    // Still the first device: the failed read neither replaced the record nor left a lasting
    // failure in the store.
    expect(await later.getDevice()).toEqual(own);
    expect(existsSync(join(dir, "device.json"))).toBe(true);
  });

  test("without its seed opens nothing, until the personal vault starts a new one", async () => {
    const { store, keystore, restart } = device();
    const { vaultId } = await store.ensurePersonalVault();
    const own = await store.getDevice();
    await keystore.deleteSecret(`vault-device:${own.deviceId}`);
    await expect(store.getVault(vaultId)).rejects.toEqual(refused("DEVICE_KEY_MISSING"));
    // The public record is still readable without the seed; only opening a vault needs the secret.
    expect(await store.getDevice()).toEqual(own);
    // A locked keystore throws, while a lost seed is simply absent. The two must be told apart, or
    // a locked keychain would cost the user the device identity and its vaults.
    const locked = restart({
      keystore: {
        ...keystore,
        getSecret: async () => {
          throw Object.assign(new Error("locked"), { code: "KEYCHAIN_UNAVAILABLE" });
        },
      },
    });
    await expect(locked.ensurePersonalVault()).rejects.toThrow("locked");
    // With the keystore readable and the seed gone, a new device and a new personal vault are
    // made.
    const next = await store.ensurePersonalVault();
    expect(next.created).toBe(true);
    expect(await store.ensurePersonalVault()).toEqual({ ...next, created: false });
    // The old vault's key was wrapped for the former device, so the new one is no holder. The file
    // stays but can't be opened.
    await expect(store.getVault(vaultId)).rejects.toEqual(refused("NOT_A_KEY_HOLDER"));
    expect((await store.getDevice()).deviceId).not.toBe(own.deviceId);
  });
});

describe("contents", () => {
  test("come back as they were put in, and lie in the file as ciphertext", async () => {
    const { store, file, events, restart } = device({ deviceLabel: "Laptop" });
    const { vaultId } = await store.createVault({ name: "Reise", kind: "share" });
    expect(await store.readBundles(vaultId)).toEqual([]);
    expect(await store.getIndex(vaultId)).toBeNull();
    const first = conversation("Zürich", "Wo ist der Zug?");
    await store.addBundle(vaultId, first);
    await store.addFactDelta(vaultId, { key: "city", value: "Bern", updatedAt: 1, deviceId: "a" });
    await store.setIndex(vaultId, Buffer.from("first index"));
    // Started together on one store, these changes must take effect in the order of the calls. The
    // invalid bundle in between fails alone and must not hold up or drop those behind it.
    await Promise.all([
      store.addBundle(vaultId, conversation("two")),
      expect(store.addBundle(vaultId, { id: 1 } as never)).rejects.toThrow("Invalid Tesk bundle: "),
      store.addFactDelta(vaultId, { key: "city", value: "Basel", updatedAt: 2, deviceId: "a" }),
      store.addBundle(vaultId, conversation("three")),
      store.setIndex(vaultId, Buffer.from("second index")),
    ]);

    const later = restart();
    // Read through a restarted store, so the order comes from the file.
    expect((await later.readBundles(vaultId)).map(({ title }) => title)).toEqual(["Zürich", "two", "three"]);
    expect((await later.readBundles(vaultId))[0]).toEqual(first);
    expect({ ...(await later.readFacts(vaultId)) }).toEqual({
      city: { value: "Basel", updatedAt: 2, deviceId: "a" },
    });
    expect(Buffer.from((await later.getIndex(vaultId)) ?? []).toString()).toBe("second index");
    const { deviceId } = await store.getDevice();
    // The file's text is plain ASCII, so its length as a string equals its size in bytes.
    expect(await later.getVault(vaultId)).toEqual({
      vaultId,
      name: "Reise",
      kind: "share",
      deviceCount: 1,
      keyHolders: [{ deviceId, label: "Laptop", addedAt: expect.any(Number) }],
      sizeBytes: file(vaultId).length,
      maxSizeBytes: expect.any(Number),
      bundleCount: 3,
    });
    // One event for each vault or bundle that was stored. Facts, index changes and the refused
    // bundle add none.
    expect(events).toEqual(["vault-created", "bundle-added", "bundle-added", "bundle-added"]);

    const text = file(vaultId);
    // Each has a sign that base64 lacks: letters alone turn up in ciphertext by chance.
    for (const secret of ['"Reise"', "Zürich", "der Zug", '"city"', " index"]) {
      expect(text).not.toContain(secret);
    }
    // Object.keys follows the order in the text, so this fixes the order of the fields as well as
    // their names.
    expect(Object.keys(JSON.parse(text))).toEqual([
      "layoutVersion",
      "version",
      "vaultId",
      "createdAt",
      "epoch",
      "metaRev",
      "wrappedKeys",
      "meta",
      "bundles",
      "factDeltas",
      "indexBlob",
    ]);
    // Holds only if the file is compact JSON, without spaces between its parts.
    expect(JSON.stringify(JSON.parse(text))).toBe(text);
  });

  // The sizes range from 1 to 1,000,000 letters, and a large index and a fact are added between
  // the bundles, so entries of each sort must be carried over while the file is rewritten around
  // them.
  test("of many megabytes keep their place while a change streams through the file", async () => {
    const { store, file } = device();
    const { vaultId } = await store.createVault({ name: "Large" });
    const index = Buffer.alloc(2_500_000, "index");
    const text = (size: number) => "x".repeat(size);
    // Entries end before, at and behind the places where one read ends and the next begins.
    for (const [at, size] of [10, 785_000, 786_100, 1_000_000, 1, 640_000].entries()) {
      await store.addBundle(vaultId, conversation(`c${at}`, text(size)));
      if (at === 1) await store.setIndex(vaultId, index);
      if (at === 3) await store.addFactDelta(vaultId, { key: "k", value: 1, updatedAt: 1, deviceId: "a" });
      // Parsing and writing the text again must give the same text, which reveals a lost comma or
      // a doubled piece after each step.
      expect(JSON.stringify(JSON.parse(file(vaultId)))).toBe(file(vaultId));
    }
    // The new index is far shorter than the old one, so nothing of the 2.5 million bytes may be
    // left behind it.
    await store.setIndex(vaultId, Buffer.from("short"));
    // The wrapped keys stand before the bundles in the file, so another holder shifts all that
    // follows.
    await store.addHolder(vaultId, await device().asHolder());
    expect(JSON.stringify(JSON.parse(file(vaultId)))).toBe(file(vaultId));
    const bundles = await store.readBundles(vaultId);
    // The lengths differ from one another, so they prove the order as well as the completeness of
    // the texts.
    expect(bundles.map(({ messages }) => messages[0]?.content.length)).toEqual([
      10, 785_000, 786_100, 1_000_000, 1, 640_000,
    ]);
    expect(Buffer.from((await store.getIndex(vaultId)) ?? []).toString()).toBe("short");
  });

  test("stay within reach beside an index that is too large, and no such index is written", async () => {
    const { store, dir, restart, file } = device();
    const { vaultId } = await store.createVault({ name: "Notes" });
    const other = await device().asHolder();
    await store.addHolder(vaultId, other);
    await store.addBundle(vaultId, conversation("a"));
    await store.setIndex(vaultId, Buffer.alloc(5_000));

    // The index of 5,000 bytes was written under the usual limit and now exceeds the limit of this
    // store. It counts as absent, and the rest of the vault stays usable.
    const limited = restart({ maxIndexBytes: 1_000 });
    expect(await limited.getIndex(vaultId)).toBeNull();
    expect(await limited.readBundles(vaultId)).toHaveLength(1);
    await limited.exportVault(vaultId, "encrypted", join(dir, "export.json"));
    await limited.removeHolder(vaultId, other.id);
    // Removing a holder moves the vault to the next epoch. The index that is too large is dropped
    // instead of being carried over.
    expect(JSON.parse(file(vaultId))).toMatchObject({ epoch: 2, indexBlob: null });

    // Exactly at the limit is allowed; one byte more is refused below.
    await limited.setIndex(vaultId, Buffer.alloc(1_000));
    expect(await limited.getIndex(vaultId)).toHaveLength(1_000);
    await expect(limited.setIndex(vaultId, Buffer.alloc(1_001))).rejects.toEqual(refused("INDEX_TOO_LARGE"));
    // The refused call also clears the index of 1,000 bytes stored just before, so no outdated
    // index remains.
    expect(JSON.parse(file(vaultId)).indexBlob).toBeNull();
  });

  test("sub-keys follow the content key", async () => {
    const { store } = device();
    const { vaultId } = await store.createVault({ name: "Notes" });
    const key = await store.deriveSubKey(vaultId, "crvretrv");
    expect(key).toHaveLength(32);
    expect(await store.deriveSubKey(vaultId, "crvretrv")).toEqual(key);
    // Three characters, where a context needs exactly eight bytes.
    await expect(store.deriveSubKey(vaultId, "abc")).rejects.toEqual(refused("INVALID_CONTEXT"));
    // Rotation replaces the content key, so whatever was protected with a sub-key of the old one
    // needs a new sub-key.
    await store.rotateKey(vaultId);
    expect(await store.deriveSubKey(vaultId, "crvretrv")).not.toEqual(key);
  });

  test("are exported as the vault file or as readable text", async () => {
    // A fixed clock makes exportedAt predictable, and so the whole text of the export can be
    // compared.
    const { store, dir, file } = device({ clock: () => Date.UTC(2026, 0, 31) });
    const { vaultId } = await store.createVault({ name: "Notes" });
    await store.addBundle(vaultId, conversation("a"));
    await store.addFactDelta(vaultId, { key: "k", value: [1], updatedAt: 1, deviceId: "d" });
    // The folder doesn't exist yet; the export has to make it.
    const target = join(dir, "new folder", "export.json");
    expect(await store.exportVault(vaultId, "encrypted", target)).toEqual({ exportPath: target });
    expect(readFileSync(target, "utf8")).toBe(file(vaultId));
    // Goes to the same path, so it also shows that an earlier export is replaced.
    await store.exportVault(vaultId, "plaintext", target);
    expect(readFileSync(target, "utf8")).toBe(
      JSON.stringify(
        {
          vaultId,
          name: "Notes",
          kind: "team",
          exportedAt: "2026-01-31T00:00:00.000Z",
          bundles: [conversation("a")],
          facts: { k: { value: [1], updatedAt: 1, deviceId: "d" } },
        },
        null,
        2,
      ),
    );
    expect(statSync(target).mode & 0o777).toBe(0o600);
    // Stands in for asking the user for the recovery phrase. It refuses, so the restore below
    // succeeds only because a readable export needs no key.
    const noPhrase = () => Promise.reject(refused("NOT_A_KEY_HOLDER"));
    expect(await store.restoreExport(target, noPhrase)).toMatchObject([conversation("a")]);
    // Without its last nine bytes the text is no longer complete JSON.
    writeFileSync(target, readFileSync(target).subarray(0, -9));
    await expect(store.restoreExport(target, noPhrase)).rejects.toEqual(refused("VAULT_CORRUPT"));
    await expect(store.exportVault(vaultId, "csv" as never, target)).rejects.toEqual(
      refused("INVALID_FORMAT"),
    );
    await expect(store.exportVault(vaultId, "encrypted", "")).rejects.toEqual(refused("INVALID_DESTINATION"));
  });
});

describe("the list", () => {
  // The clock runs backwards by 10 for each vault, so creation times are 990, 980, 970 and 960.
  // The last vault made is therefore the oldest, and of the two personal ones it must come first.
  test("shows personal vaults first, the oldest in front, and passes over damaged ones", async () => {
    let now = 1000;
    const { store, dir } = device({ clock: () => now });
    const ids: string[] = [];
    for (const [name, kind] of [
      ["alpha", "team"],
      ["Zed", "personal"],
      ["Beta", "share"],
      ["Zed", "personal"],
    ] as const) {
      now -= 10;
      ids.push((await store.createVault({ name, kind })).vaultId);
    }
    // One file has a valid vault id for its name and the other has none. Neither may appear in the
    // list or make it fail.
    writeFileSync(join(dir, "vaults", `${MISSING}.json`), "{}");
    writeFileSync(join(dir, "vaults", "notes.json"), "{}");
    // After the personal vaults, "alpha" comes before "Beta". Ordering by age, oldest first, or
    // comparing capitals before small letters would both put "Beta" first.
    const order = [3, 1, 0, 2].map((at) => ids[at]);
    expect((await store.listVaults()).map(({ vaultId }) => vaultId)).toEqual(order);
    // An existing personal vault is reused, and of several the oldest is chosen.
    expect(await store.ensurePersonalVault()).toEqual({ vaultId: order[0], created: false });
  });

  test("overlapping calls make one personal vault", async () => {
    const { store } = device();
    const made = await Promise.all([1, 2, 3].map(() => store.ensurePersonalVault()));
    // Only the first caller makes the vault; the others wait for it and get the same one.
    expect(made.map(({ created }) => created)).toEqual([true, false, false]);
    expect(await store.listVaults()).toHaveLength(1);
  });

  test.each([
    [{ name: "" }, "INVALID_NAME"],
    [{ name: 5 }, "INVALID_NAME"],
    [{ name: "x", kind: "private" }, "INVALID_KIND"],
  ] as const)("refuses to create %j", async (input, code) => {
    await expect(device().store.createVault(input as never)).rejects.toEqual(refused(code));
  });
});

describe("damaged and foreign files", () => {
  type Json = Record<string, unknown>;
  // Each case turns a sound file into a damaged one, from its text or its parsed value, and names
  // the code expected. The damaged wrap keeps its suite byte "01" and changes one hex digit after
  // 100 others, which lies inside the KEM ciphertext. The wrap therefore still looks well formed
  // and fails only when it is opened.
  const cases: [string, (text: string, value: Json) => string | Json, VaultErrorCode][] = [
    ["empty", () => "", "VAULT_CORRUPT"],
    ["half-written", (text) => text.slice(0, text.length >> 1), "VAULT_CORRUPT"],
    ["one byte short", (text) => text.slice(0, -1), "VAULT_CORRUPT"],
    ["something else", () => "[1, 2, 3]", "VAULT_CORRUPT"],
    ["ten thousand brackets", () => "[".repeat(10_000), "VAULT_CORRUPT"],
    ["a newer layout", (_, value) => ({ ...value, layoutVersion: 2 }), "VAULT_NEWER_LAYOUT"],
    ["no layout", (_, { layoutVersion, ...rest }) => rest, "VAULT_CORRUPT"],
    ["bundles that are no list", (_, value) => ({ ...value, bundles: {} }), "VAULT_CORRUPT"],
    ["an endless epoch", (_, value) => ({ ...value, epoch: 1e300 }), "VAULT_CORRUPT"],
    ["another vault's id", (_, value) => ({ ...value, vaultId: MISSING }), "VAULT_CORRUPT"],
    ["a bad id", (_, value) => ({ ...value, vaultId: "../x" }), "INVALID_VAULT_ID"],
    ["no wrap", (_, value) => ({ ...value, wrappedKeys: [] }), "NOT_A_KEY_HOLDER"],
    [
      "a damaged wrap",
      (text) =>
        text.replace(/("wrapped":"01.{100})(.)/, (_, start, digit) => start + (digit === "0" ? "1" : "0")),
      "UNWRAP_FAILED",
    ],
    ["damaged metadata", (_, value) => ({ ...value, meta: "AAAA" }), "VAULT_CORRUPT"],
  ];

  test.each(cases)("%s", async (_, damage, code) => {
    const { store, dir, file } = device();
    const { vaultId } = await store.createVault({ name: "Notes" });
    await store.addBundle(vaultId, conversation("a"));
    // Structural cases return an object, which is written out as valid JSON, so the refusal comes
    // from the content and not from the syntax.
    const damaged = damage(file(vaultId), JSON.parse(file(vaultId)));
    const text = typeof damaged === "string" ? damaged : JSON.stringify(damaged);
    writeFileSync(join(dir, "vaults", `${vaultId}.json`), text);
    // Opening, reading and adding must all give the same code, so no path skips the check.
    await expect(store.getVault(vaultId)).rejects.toEqual(refused(code));
    await expect(store.readBundles(vaultId)).rejects.toEqual(refused(code));
    await expect(store.addBundle(vaultId, conversation("b"))).rejects.toEqual(refused(code));
    // The refused write left the file as it was, byte for byte, and so it can still be rescued or
    // opened by a newer version.
    expect(file(vaultId)).toBe(text);
    // A newer version's vault is sound, and may be the personal one.
    if (code === "VAULT_NEWER_LAYOUT")
      await expect(store.ensurePersonalVault()).rejects.toEqual(refused(code));
    else
      expect(await store.surveyVaults()).toEqual({
        vaults: [],
        damagedFiles: [join(dir, "vaults", `${vaultId}.json`)],
      });
  });

  test("a file with other fields or spacing is read, and written back in its usual form", async () => {
    const { store, dir, file, titles } = device();
    const { vaultId } = await store.createVault({ name: "Notes" });
    await store.addBundle(vaultId, conversation("a"));
    // Takes out one known field, to see that a file without it still opens.
    const { metaRev, ...rest } = JSON.parse(file(vaultId));
    expect(metaRev).toBe(0);
    // Adds an unknown field and line breaks. The "é" takes two bytes in UTF-8, so positions
    // counted in characters and in bytes differ from there on.
    writeFileSync(join(dir, "vaults", `${vaultId}.json`), JSON.stringify({ extra: "é", ...rest }, null, 2));
    expect((await store.getVault(vaultId)).bundleCount).toBe(1);
    await store.addBundle(vaultId, conversation("b"));
    expect(await titles(vaultId)).toEqual(["a", "b"]);
    // Eleven is the full set: the missing field is back and the unknown one is gone.
    expect(Object.keys(JSON.parse(file(vaultId)))).toHaveLength(11);
    expect(JSON.stringify(JSON.parse(file(vaultId)))).toBe(file(vaultId));
  });

  test("an id that is none fails before any file is touched", async () => {
    const { store } = device();
    // The second id differs from a valid one only by a capital letter, so capitals are refused
    // too. The first would lead out of the vault folder if it became part of a path.
    for (const id of ["../../etc/passwd", MISSING.replace("8", "A"), "", 5 as never]) {
      await expect(store.getVault(id)).rejects.toEqual(refused("INVALID_VAULT_ID"));
    }
    await expect(store.getVault(MISSING)).rejects.toEqual(refused("VAULT_NOT_FOUND"));
    // Thrown directly and not as a rejected promise, hence the function around the call.
    expect(() => store.serialize(MISSING)).toThrow("That vault does not exist on this device.");
  });
});

describe("a write that fails", () => {
  test("on a full disk leaves the vault as it was and nothing beside it", async () => {
    const { store, dir, file, restart, titles } = device();
    const { vaultId } = await store.createVault({ name: "Notes" });
    await store.addBundle(vaultId, conversation("a"));
    const before = file(vaultId);
    // Files opened with "wx", the flag for creating a new file, go to /dev/full, where Linux
    // answers each write with ENOSPC. Other opens reach the real path, so reading still works.
    const full = restart({
      fsImpl: {
        ...realFs,
        // The same refusal as from a disk without space left.
        open: (path, flags, mode) =>
          open(flags === "wx" ? "/dev/full" : path, flags === "wx" ? "w" : flags, mode),
      },
    });
    // Covers adding, rotating, a large index, a new vault and an export, as each has to clean up
    // after a failed write.
    for (const change of [
      () => full.addBundle(vaultId, conversation("b")),
      () => full.rotateKey(vaultId),
      () => full.setIndex(vaultId, Buffer.alloc(3_000_000)),
      () => full.createVault({ name: "More" }),
      () => full.exportVault(vaultId, "encrypted", join(dir, "export.json")),
    ]) {
      await expect(change()).rejects.toMatchObject({ code: "ENOSPC" });
    }
    expect(file(vaultId)).toBe(before);
    // Neither a temporary file nor the half-made second vault is left.
    expect(readdirSync(join(dir, "vaults"))).toEqual([`${vaultId}.json`]);
    // The first store can still write, so the failures left nothing behind that blocks the vault.
    await store.addBundle(vaultId, conversation("c"));
    expect(await titles(vaultId)).toEqual(["a", "c"]);
  });

  test("what a killed process left behind goes, a write in progress stays", async () => {
    const { store, dir, restart } = device();
    const { vaultId } = await store.createVault({ name: "Notes" });
    // The process number in the name tells whose write it was, and so whether that process is
    // still alive.
    const leftover = (pid: number) => join(dir, "vaults", `${vaultId}.json.${pid}.0123456789ab.tmp`);
    // No process has the greatest number that Linux allows.
    for (const pid of [4_194_304, process.ppid]) writeFileSync(leftover(pid), "half");
    // Listing through a restarted store is enough to trigger the clean-up. The parent process is
    // still running, so its file counts as a write in progress.
    await restart().listVaults();
    expect([4_194_304, process.ppid].map((pid) => existsSync(leftover(pid)))).toEqual([false, true]);
  });

  test("a vault that can't be read at the moment is not taken for a missing one", async () => {
    const { store, dir } = device();
    const { vaultId } = await store.ensurePersonalVault();
    const path = join(dir, "vaults", `${vaultId}.json`);
    // A folder in place of the file makes reading fail with EISDIR, although the path exists.
    rmSync(path);
    mkdirSync(path);
    await expect(store.getVault(vaultId)).rejects.toMatchObject({ code: "EISDIR" });
    // If this failure were taken for a missing vault, a second personal vault would be made beside
    // the first.
    await expect(store.ensurePersonalVault()).rejects.toMatchObject({ code: "EISDIR" });
  });
});
