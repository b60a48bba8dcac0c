/*
 * Plays out the exchange of vault deltas between several devices in one process, each with a store
 * of its own. Before each test three devices of one member get a new shared vault, and the helpers
 * read its id from a module variable, so a test that sets that variable turns all of them to
 * another vault. A transfer asks the receiver for its digest, has the sender make a delta against
 * it and applies the result; repeating this both ways until nothing changes is how most tests let
 * two copies settle. The tests then compare digests, titles, holders and keys, or the bytes of the
 * vault file where a refusal must leave no trace.
 */
import { cpSync } from "node:fs";
import fc from "fast-check";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { createInMemoryKeystore } from "../../identity/keystore.ts";
import { deviceKeysFromSeed } from "../crypto.ts";
import { conversation, createTestDevice, removeTestDevice, type TestDevice } from "../testing/testDevice.ts";
import type { DeltaLimit, VaultDelta, VaultErrorCode } from "../types.ts";
import { unlock } from "./access.ts";
import { DEVICE_KEY_ACCOUNT } from "./device.ts";
import { realFs } from "./files.ts";
import { rotate } from "./rotation.ts";

/**
 * Matches on the name and the code alone, so the wording of an error may change without breaking a
 * test.
 */
const refused = (code: VaultErrorCode) => expect.objectContaining({ name: "VaultError", code });
const FOREIGN = "00000000-0000-4000-8000-000000000000";

/**
 * Whatever is in this list is removed after each test, so a test that creates a further device has
 * to push it here.
 */
let devices: TestDevice[];
let a: TestDevice;
let b: TestDevice;
let c: TestDevice;
let vaultId: string;

/** Three devices of one member, all with the same vault and one conversation in it. */
async function shareVault() {
  // Sets the shared variable, not a local one. A second call therefore leaves the earlier vault on
  // the devices and points all helpers at the new one, which the test with random steps relies on.
  ({ vaultId } = await a.store.createVault({ name: "Ours", kind: "personal" }));
  await a.store.addBundle(vaultId, conversation("old"));
  await a.store.addHolder(vaultId, await b.asHolder());
  await a.store.addHolder(vaultId, await c.asHolder());
  // Has to come after both holders are added: the envelope carries a key only for those who are
  // holders when it is serialized, and importing needs one.
  for (const device of [b, c]) await device.store.importEnvelope(a.store.serialize(vaultId));
}
beforeEach(async () => {
  devices = ["a", "b", "c"].map((deviceLabel) => createTestDevice({ deviceLabel }));
  [a, b, c] = devices as [TestDevice, TestDevice, TestDevice];
  await shareVault();
});
afterEach(() => devices.forEach(removeTestDevice));

const idOf = async (device: TestDevice) => (await device.store.getDevice()).deviceId;
const epochOf = async (device: TestDevice) => (await device.store.digest(vaultId)).epoch;

/**
 * Sorted, so that a test using it says who holds the vault and nothing about the order. Tests that
 * care for the order read the holders directly.
 */
const labelsOn = async ({ store }: TestDevice) =>
  (await store.getHolders(vaultId)).map(({ label }) => label).sort();

/**
 * One direction only. The receiver's digest decides what goes into the delta; when there is
 * nothing to send the result is null and the receiver is not called at all.
 */
async function send(from: TestDevice, to: TestDevice, limit?: DeltaLimit) {
  const delta = await from.store.makeDelta(vaultId, await to.store.digest(vaultId), limit);
  // The round trip through JSON gives the receiver plain data that shares no object with the
  // sender and holds only what survives as text. Naming the sender makes the receiver judge the
  // delta by that device's role.
  return delta && to.store.applyDelta(JSON.parse(JSON.stringify(delta)), { from: await idOf(from) });
}

/** Back and forth until nothing is missing; fails when that never comes. */
async function exchange(one: TestDevice, other: TestDevice, limit?: DeltaLimit): Promise<number> {
  // Gives up after 19 rounds. The last round is the quiet one, so two copies that agree already
  // return 1, and one that needs a single transfer returns 2.
  for (let rounds = 1; rounds < 20; rounds++) {
    // The second transfer starts after the first has been applied, so its delta already builds on
    // what has just arrived.
    const results = [await send(one, other, limit), await send(other, one, limit)];
    // A null and a refusal such as "stale" both count as no change. A quiet round alone thus does
    // not prove that the copies are equal, which is why tests follow it with a comparison.
    if (!results.some((result) => result?.changed)) return rounds;
  }
  throw new Error("The two devices never agree.");
}

/**
 * Entries may lie in a different order in the two copies, so the ids are sorted before the digests
 * are compared, while everything else in them must match as it is. The titles have to be passed in
 * sorted order. The last check makes sure that equal digests also leave nothing to send.
 */
async function expectEqual(one: TestDevice, other: TestDevice, titles: string[]) {
  const digest = await one.store.digest(vaultId);
  const same = await other.store.digest(vaultId);
  expect({ ...same, bundleIds: [...same.bundleIds].sort(), factIds: [...same.factIds].sort() }).toEqual({
    ...digest,
    bundleIds: [...digest.bundleIds].sort(),
    factIds: [...digest.factIds].sort(),
  });
  expect(await one.titles(vaultId)).toEqual(titles);
  expect(await other.titles(vaultId)).toEqual(titles);
  expect(await one.store.makeDelta(vaultId, same)).toBeNull();
}

test("a copied computer is a device of its own, with all that it holds, and can join the other", async () => {
  // Stands in for what a device reads about its computer. The network part differs between "desk"
  // and "laptop" while the system part stays the same, so the difference in the network part has
  // to be enough to tell them apart.
  const on = (name: string) => ({ readComputer: async () => ({ network: [name], system: ["same"] }) });
  const first = a.restart(on("desk"));
  const { deviceId } = await first.getDevice();
  // Shares the keystore with the first device, as a copied computer would have the same secrets;
  // only the directory and the label are its own.
  const copied = createTestDevice({ keystore: a.keystore, deviceLabel: "copy" });
  devices.push(copied);
  cpSync(a.dir, copied.dir, { recursive: true });
  // Lets only renames into a path with "vaults" fail and passes the others on, so the change to a
  // new device is broken off partway. The next start on the laptop must still complete it with the
  // vault readable.
  const fullDisk = async () => Promise.reject(new Error("ENOSPC"));
  const rename: typeof realFs.rename = (from, to) =>
    String(to).includes("vaults") ? fullDisk() : realFs.rename(from, to);
  await expect(
    copied.restart({ ...on("laptop"), fsImpl: { ...realFs, rename } }).listVaults(),
  ).rejects.toThrow("ENOSPC");

  const copy = { ...copied, store: copied.restart(on("laptop")) };
  await copy.store.addBundle(vaultId, conversation("on the copy"));
  expect(await copy.store.getDevice()).toMatchObject({ copyOf: deviceId, label: "copy" });
  // On the copy the vault now names the copy as its only holder. The other three appear again only
  // after the first device has let it in and the two have exchanged.
  expect(await labelsOn(copy)).toEqual(["copy"]);
  const id = await idOf(copy);
  // A further start on the same laptop must keep the id it was given; otherwise each start would
  // make yet another device.
  expect([id === deviceId, await idOf({ ...copied, store: copied.restart(on("laptop")) })]).toEqual([
    false,
    id,
  ]);
  expect(await a.restart(on("desk")).getDevice()).toMatchObject({ deviceId });

  await a.store.addHolder(vaultId, { ...(await copy.store.getDevice()), id });
  await copy.store.importEnvelope(a.store.serialize(vaultId), { from: deviceId });
  await exchange(a, copy);
  await expectEqual(a, copy, ["old", "on the copy"]);
  expect(await labelsOn(copy)).toEqual(["a", "b", "c", "copy"]);
});

describe("equal copies", () => {
  test("what one device adds reaches the other, once", async () => {
    await a.store.addBundle(vaultId, conversation("from a"));
    await b.store.addBundle(vaultId, conversation("from b"));
    await b.store.addFactDelta(vaultId, { key: "k", value: 1, updatedAt: 1, deviceId: "b" });
    const delta = await a.store.makeDelta(vaultId, await b.store.digest(vaultId));
    // The expected list has one element, and the match requires the same length, so "old", which
    // the receiver has already, must not be sent again. The index is null because none has been
    // set yet.
    expect(delta).toMatchObject({ full: false, indexBlob: null, bundles: [{ id: expect.any(String) }] });
    expect(await b.store.applyDelta(delta as VaultDelta)).toEqual({ changed: true });
    expect(await b.store.applyDelta(delta as VaultDelta)).toEqual({ changed: false, reason: "up-to-date" });
    await a.store.setIndex(vaultId, Buffer.from("index of a"));
    await exchange(a, b);
    await expectEqual(a, b, ["from a", "from b", "old"]);
    expect(Buffer.from((await b.store.getIndex(vaultId)) ?? []).toString()).toBe("index of a");
    expect(await a.store.readFacts(vaultId)).toHaveProperty("k");
    // One event for the first delta and one for the exchange that brought the index. The repeated
    // delta and the quiet round must not raise any.
    expect(b.events.filter((type) => type === "vault-synced")).toHaveLength(2);
  });

  test("an entry that does not open counts as lacking, and a sound copy replaces it", async () => {
    await exchange(a, b);
    // From here the first device's file names the entry but cannot open it. If its digest still
    // listed the id, the other side would never send the sound copy.
    a.damage(vaultId, "ciphertext");
    await expect(a.store.readBundles(vaultId)).rejects.toEqual(refused("VAULT_CORRUPT"));
    expect((await a.store.surveyVaults()).damagedFiles).toHaveLength(1);
    await b.store.addBundle(vaultId, conversation("new"));
    await exchange(a, b);
    await expectEqual(a, b, ["new", "old"]);
    expect((await a.store.surveyVaults()).damagedFiles).toEqual([]);
  });

  test("two changes of the members at one revision settle on one, whoever hears first", async () => {
    const guests = ["x", "y"].map((deviceLabel) => createTestDevice({ deviceLabel }));
    devices.push(...guests);
    for (const [at, device] of [a, b].entries()) {
      await device.store.addHolder(vaultId, await (guests[at] as TestDevice).asHolder());
    }
    await exchange(a, b);
    // Compared without sorting: both must end with the same list in the same order, not merely
    // with the same members.
    expect(await a.store.getHolders(vaultId)).toEqual(await b.store.getHolders(vaultId));
    expect(await labelsOn(a)).toEqual(["a", "b", "c", "x", "y"]);
  });

  test("a removal reaches the others with all entries, and ends there for the removed device", async () => {
    await b.store.addBundle(vaultId, conversation("only on b"));
    await a.store.removeHolder(vaultId, await idOf(c));
    await a.store.addBundle(vaultId, conversation("after"));
    const forC = await a.store.makeDelta(vaultId, await c.store.digest(vaultId));
    // The removal changed the key, so entries sealed under the old one are of no use and the delta
    // has to carry the whole vault. The removed device gets it too, finds no key for itself and
    // must leave its file as it was.
    expect(forC?.full).toBe(true);
    const before = c.file(vaultId);
    expect(await c.store.applyDelta(forC as VaultDelta)).toEqual({
      changed: false,
      reason: "removed-from-vault",
    });
    expect(c.file(vaultId)).toBe(before);
    expect(await send(a, b)).toEqual({ changed: true, rekeyed: true });
    // The digest claims epoch 3 while this device is at 2: to someone with a later key there is
    // nothing to offer.
    expect(await b.store.makeDelta(vaultId, { ...(await b.store.digest(vaultId)), epoch: 3 })).toBeNull();
    await exchange(a, b);
    await expectEqual(a, b, ["after", "old", "only on b"]);
    expect((await b.store.holderKeys(vaultId)).has(await idOf(c))).toBe(false);
    // The removed device is still at epoch 1. Claiming the same epoch for the receiver makes it
    // produce a delta at all, which the receiver at epoch 2 then turns down as stale.
    const stale = await c.store.makeDelta(vaultId, { ...(await b.store.digest(vaultId)), epoch: 1 });
    expect(await b.store.applyDelta(stale as VaultDelta)).toEqual({ changed: false, reason: "stale" });
  });
});

describe("devices that change the key on their own", () => {
  test("lose no entry and settle on one key", async () => {
    await a.store.setIndex(vaultId, Buffer.from("index"));
    await exchange(a, b);
    for (const device of [a, b]) {
      await device.store.removeHolder(vaultId, await idOf(c));
      await device.store.addBundle(vaultId, conversation(`new on ${device === a ? "a" : "b"}`));
    }
    // The same number does not mean the same key. Both went from 1 to 2 on their own, and the
    // derived keys compared next show that they differ, so settling cannot go by the epoch alone.
    expect([await epochOf(a), await epochOf(b)]).toEqual([2, 2]);
    expect(await a.store.deriveSubKey(vaultId, "crvretrv")).not.toEqual(
      await b.store.deriveSubKey(vaultId, "crvretrv"),
    );
    await exchange(a, b);
    await expectEqual(a, b, ["new on a", "new on b", "old"]);
    expect(await a.store.deriveSubKey(vaultId, "crvretrv")).toEqual(
      await b.store.deriveSubKey(vaultId, "crvretrv"),
    );
    expect(Buffer.from((await a.store.getIndex(vaultId)) ?? []).toString()).toBe("index");
    expect(Buffer.from((await b.store.getIndex(vaultId)) ?? []).toString()).toBe("index");
  });

  // With 1 the loop below does not run and both sides stand at epoch 2, a tie. With 3 it rotates
  // twice more, so one side is at 4 against 2, and the removal made on the side that is behind has
  // to be done again on top of the other.
  test.each([1, 3])("keep each other's removals, %i change(s) against one", async (changes) => {
    const d = createTestDevice({ deviceLabel: "d" });
    devices.push(d);
    await a.store.addHolder(vaultId, await d.asHolder());
    await exchange(a, b);
    await a.store.removeHolder(vaultId, await idOf(c));
    for (let more = 1; more < changes; more++) await a.store.rotateKey(vaultId);
    await b.store.removeHolder(vaultId, await idOf(d));
    await b.store.addBundle(vaultId, conversation("b"));
    await exchange(a, b);
    await expectEqual(a, b, ["b", "old"]);
    expect((await a.store.getHolders(vaultId)).map(({ label }) => label)).toEqual(["a", "b"]);

    // Someone let in again stays in.
    await b.store.addHolder(vaultId, await d.asHolder());
    await exchange(a, b);
    // The earlier removal of this device is still on record when the key changes again. It must
    // not count against the later addition.
    await a.store.rotateKey(vaultId);
    await exchange(a, b);
    expect((await a.store.getHolders(vaultId)).map(({ label }) => label)).toEqual(["a", "b", "d"]);
  });

  test("keep a device that only the losing side added, and none that either removed", async () => {
    const [d, e] = [createTestDevice({ deviceLabel: "d" }), createTestDevice({ deviceLabel: "e" })];
    devices.push(d, e);
    for (const device of [d, e]) await a.store.addHolder(vaultId, await device.asHolder());
    // Taken before the next line removes the other new device, so this copy goes on naming it as a
    // holder.
    await d.store.importEnvelope(a.store.serialize(vaultId));
    await a.store.removeHolder(vaultId, await idOf(e));
    await b.store.removeHolder(vaultId, await idOf(c));
    // Puts this side at epoch 3 against 2. The other side loses, yet its addition of one device
    // and its removal of the other must both survive.
    await b.store.rotateKey(vaultId);
    await b.store.addBundle(vaultId, conversation("later"));
    await exchange(a, b);
    expect(await labelsOn(b)).toEqual(["a", "b", "d"]);
    // The copy of d still names e, whom the winning side never knew.
    await exchange(b, d);
    await expectEqual(b, d, ["later", "old"]);
    expect(await labelsOn(d)).toEqual(["a", "b", "d"]);
  });

  test("keep a member that only the losing side invited in its role, and no new device of a removed one", async () => {
    const [anna, phone, ben] = ["anna", "phone", "ben"].map((deviceLabel) =>
      createTestDevice({ deviceLabel }),
    ) as [TestDevice, TestDevice, TestDevice];
    devices.push(anna, phone, ben);
    await a.store.inviteMember(vaultId, { memberId: "anna", role: "share", holder: await anna.asHolder() });
    await anna.store.importEnvelope(a.store.serialize(vaultId));
    await exchange(a, b);
    // Only the inviting device hears of this addition in the next exchange. The device that
    // removes the member later has never known the phone, so no removal by the phone's id can keep
    // it out; the revocation of its member has to.
    await anna.store.addHolder(vaultId, await phone.asHolder());
    await exchange(a, anna);
    await a.store.inviteMember(vaultId, { memberId: "ben", role: "read", holder: await ben.asHolder() });
    await b.store.removeMember(vaultId, "anna");
    await exchange(a, b);
    expect(await labelsOn(b)).toEqual(["a", "b", "ben", "c"]);
    // The list must have exactly two members. The role matters as much as the presence: a member
    // carried over from the losing side comes with its own policy.
    expect(await b.store.listMembers(vaultId)).toMatchObject([
      { isYou: true },
      { memberId: "ben", role: "read" },
    ]);
  });

  test("all three at once", async () => {
    for (const device of [a, b, c]) {
      await device.store.rotateKey(vaultId);
      await device.store.addBundle(vaultId, conversation((await device.store.getDevice()).label));
    }
    // News from the last pair of a round may concern the device that was not part of it, so one
    // pass over the three pairs need not be enough.
    for (let round = 0; round < 3; round++) {
      await exchange(a, b);
      await exchange(b, c);
      await exchange(c, a);
    }
    await expectEqual(a, b, ["a", "b", "c", "old"]);
    await expectEqual(b, c, ["a", "b", "c", "old"]);
  });

  test("in any order of changes and exchanges, no entry is lost, whoever was removed stays out, and a device is cleared alone", async () => {
    const ours = { a, b, c };
    const guests = { x: createTestDevice(), y: createTestDevice() };
    devices.push(...Object.values(guests));
    // Repeated names are weights: of eight choices three are a transfer, two an addition, and a
    // new key, a removal and a clearing one each. Devices are generated by name, since the objects
    // behind the names are made anew for each test.
    const step = fc.record({
      what: fc.constantFrom("send", "send", "send", "add", "add", "new key", "remove", "clear"),
      from: fc.constantFrom("a" as const, "b" as const, "c" as const),
      to: fc.constantFrom("a" as const, "b" as const, "c" as const),
      guest: fc.constantFrom("x" as const, "y" as const),
    });
    const steps = fc.array(step, { minLength: 10, maxLength: 30 });
    const history = fc.asyncProperty(steps, async (taken) => {
      // The devices live on through all runs of the property, so each run needs a vault of its
      // own.
      await shareVault();
      for (const guest of Object.values(guests)) await a.store.addHolder(vaultId, await guest.asHolder());
      // The guests were added after the other two had imported the vault. Without this transfer
      // neither could remove a guest until a random step brought the news.
      for (const device of [b, c]) await send(a, device);
      const titles = ["old"];
      const removed = new Set<string>();
      const cleared = new Set<TestDevice>();
      for (const { what, from, to, guest } of taken) {
        const on = ours[from];
        if (what === "send" && from !== to) await send(on, ours[to]);
        if (what === "new key") await on.store.rotateKey(vaultId);
        if (what === "add") {
          // Numbered by the length of the list, which begins with "old": the first addition is
          // "t1", the next "t2", so no title occurs twice.
          titles.push(`t${titles.length}`);
          await on.store.addBundle(vaultId, conversation(titles.at(-1) ?? ""));
        }
        if (what === "clear") {
          await on.store.removeBundles(vaultId, ({ title }) => title === "old");
          cleared.add(on);
        }
        const id = await idOf(guests[guest]);
        // A device that has already heard of the removal, or never saw the guest, skips the step.
        // Nobody lets a guest in again here, so an id once noted must be absent at the end.
        if (what === "remove" && (await on.store.holderKeys(vaultId)).has(id)) {
          await on.store.removeHolder(vaultId, id);
          removed.add(id);
        }
      }
      for (let round = 0; round < 4; round++) {
        await exchange(a, b);
        await exchange(b, c);
        await exchange(c, a);
      }
      for (const device of [a, b, c]) {
        // Clearing stays with the device that did it: "old" is missing there and must still be
        // present on each device that did not clear it.
        const expected = titles.filter((title) => title !== "old" || !cleared.has(device));
        expect(await device.titles(vaultId)).toEqual(expected.sort());
        // Covers each pair, including a device with itself. For a cleared device it also means
        // that the entry it gave up is not offered to it again.
        for (const other of [a, b, c]) expect(await send(device, other)).toBeNull();
      }
      const holders = [...(await a.store.holderKeys(vaultId)).keys()];
      // Looking at one device is enough, since the transfers above found no difference left
      // between any two.
      expect(holders.filter((id) => removed.has(id))).toEqual([]);
    });
    await fc.assert(history, { numRuns: 15 });
  });
});

describe("a size limit", () => {
  test("spreads a large vault over several deltas and leaves out what can never fit", async () => {
    const limit = { maxBytes: 120_000 };
    for (let at = 0; at < 8; at++)
      await a.store.addBundle(vaultId, conversation(`t${at}`, "x".repeat(30_000)));
    // This text and the index below are each 200,000 long against a limit of 120,000, so no delta
    // under the limit can hold either, however many are made.
    await a.store.addBundle(vaultId, conversation("huge", "x".repeat(200_000)));
    await a.store.setIndex(vaultId, Buffer.alloc(200_000));
    const deltas: number[] = [];
    for (let delta: VaultDelta | null; ; ) {
      delta = await a.store.makeDelta(vaultId, await b.store.digest(vaultId), limit);
      // Null here means that nothing more fits, not that the copies are equal: the huge entry is
      // still lacking. Were it counted as pending, this loop would not end.
      if (delta === null) break;
      deltas.push(JSON.stringify(delta).length);
      await b.store.applyDelta(delta);
    }
    // Eight texts of 30,000 characters make 240,000, which is twice the limit before ids and
    // sealing are added, so two deltas cannot hold them.
    expect(deltas.length).toBeGreaterThan(2);
    expect(Math.max(...deltas)).toBeLessThanOrEqual(limit.maxBytes);
    expect(await b.titles(vaultId)).toEqual(["old", "t0", "t1", "t2", "t3", "t4", "t5", "t6", "t7"]);

    // The new key itself must always get through.
    await a.store.removeHolder(vaultId, await idOf(c));
    await exchange(a, b, limit);
    expect(await epochOf(b)).toBe(2);
    // "old" and the eight numbered ones make nine. The huge entry stays behind even though the key
    // has changed, and arrives as the tenth once the limit is gone.
    expect(await b.titles(vaultId)).toHaveLength(9);
    await exchange(a, b);
    expect(await b.titles(vaultId)).toHaveLength(10);
  });

  test("is not used up by a delta that holds enough", async () => {
    for (const title of ["x", "y"]) await a.store.addBundle(vaultId, conversation(title));
    const limit = { enoughBytes: 1 };
    const delta = await a.store.makeDelta(vaultId, await b.store.digest(vaultId), limit);
    // Two entries are lacking, but the first already passes the one byte that counts as enough.
    // Unlike the maximum, this bound lets an entry exceed it, so repeated deltas bring everything.
    expect(delta?.bundles).toHaveLength(1);
    await exchange(a, b, limit);
    await expectEqual(a, b, ["old", "x", "y"]);
  });

  test("lets a grant carry the vault without its entries", async () => {
    await a.store.addBundle(vaultId, conversation("long", "x".repeat(50_000)));
    const whole = a.store.serialize(vaultId);
    const size = JSON.stringify(whole).length;
    expect(a.store.serialize(vaultId, { maxBytes: size + 10 }).bundles).toHaveLength(2);
    // It is all or nothing: ten characters too few drop both bundles, the short one included, and
    // leave the rest of the envelope unchanged.
    expect(a.store.serialize(vaultId, { maxBytes: size - 10 })).toEqual({ ...whole, bundles: [] });
    const d = createTestDevice();
    devices.push(d);
    await a.store.addHolder(vaultId, await d.asHolder());
    // Ten bytes cannot hold even the envelope without bundles, yet it is still given out with its
    // key. The exchange afterwards fetches both entries.
    await d.store.importEnvelope(a.store.serialize(vaultId, { maxBytes: 10 }));
    await exchange(a, d);
    await expectEqual(a, d, ["long", "old"]);
  });
});

describe("what others send", () => {
  const entry = (ciphertext: string) => ({ id: FOREIGN, ciphertext });

  test("counts only as far as the sender's role reaches", async () => {
    const guest = createTestDevice({ deviceLabel: "guest" });
    devices.push(guest);
    await a.store.inviteMember(vaultId, {
      memberId: "anna",
      role: "read",
      holder: await guest.asHolder(),
    });
    const from = { from: await idOf(guest) };
    const before = a.file(vaultId);
    const genuine = { ...a.store.serialize(vaultId), full: false };
    // A higher revision claims a newer state of the members, which a reader may not bring in.
    const forged = { ...genuine, metaRev: genuine.metaRev + 1 };
    await expect(a.store.applyDelta(forged, from)).rejects.toEqual(refused("ACCESS_DENIED"));
    await expect(a.store.applyDelta({ ...forged, epoch: 9, full: true }, from)).rejects.toEqual(
      refused("ACCESS_DENIED"),
    );
    await expect(a.store.applyDelta({ ...forged, wrappedKeys: [] }, from)).rejects.toEqual(
      refused("ACCESS_DENIED"),
    );
    // A delta with no wrapped keys could look like the news of one's own removal. Coming from a
    // reader, it must not mark the vault as removed.
    expect(await a.store.getVault(vaultId)).not.toHaveProperty("removed");
    // A real ciphertext under another id. It does open, as the end of this test shows, so the
    // refusal comes from the sender's role and not from damage.
    const added = { ...genuine, bundles: [entry(genuine.bundles[0]?.ciphertext ?? "")] };
    await expect(a.store.applyDelta(added, from)).rejects.toEqual(refused("ACCESS_DENIED"));
    await expect(a.store.applyDelta(added, { from: "stranger" })).rejects.toEqual(refused("ACCESS_DENIED"));
    // The same sender with nothing new is no offence: the answer is "up-to-date" and not an error.
    expect(await a.store.applyDelta(genuine, from)).toEqual({ changed: false, reason: "up-to-date" });
    expect(a.file(vaultId)).toBe(before);

    await a.store.setMemberPolicy(vaultId, { memberId: "anna", role: "contribute" });
    const present = { ...a.store.serialize(vaultId), full: false };
    // Mixes what the new role allows, an entry, with what it does not, a later revision and older
    // wrapped keys. The entry is taken, the revision stays, and the title then appears twice
    // because the same content lies under two ids.
    const both = {
      ...present,
      bundles: added.bundles,
      metaRev: present.metaRev + 1,
      wrappedKeys: genuine.wrappedKeys,
    };
    expect(await a.store.applyDelta(both, from)).toEqual({ changed: true });
    expect((await a.store.digest(vaultId)).metaRev).toBe(present.metaRev);
    expect(await a.titles(vaultId)).toEqual(["old", "old"]);
  });

  test("entries that do not open are left out", async () => {
    const genuine = { ...a.store.serialize(vaultId), full: false };
    // Nothing here opens. The text of the fact holds quotes and braces that would read as a
    // further entry if it reached a file unescaped.
    const bad = {
      ...genuine,
      bundles: [entry("AAAA")],
      factDeltas: [entry('"},{"id":"')],
      indexBlob: "AAAA",
    };
    expect(await b.store.applyDelta(bad)).toEqual({ changed: false, reason: "up-to-date" });
    await a.store.rotateKey(vaultId);
    const next = { ...a.store.serialize(vaultId), full: true };
    // The entry that does not open stands first, so leaving it out must not stop the ones behind
    // it, nor the change of the key.
    expect(await b.store.applyDelta({ ...next, bundles: [...bad.bundles, ...next.bundles] })).toEqual({
      changed: true,
      rekeyed: true,
    });
    expect(await b.titles(vaultId)).toEqual(["old"]);
  });

  // Each row changes one thing in a good delta, or replaces it, and names the expected code. 2 **
  // 60 lies above the largest safe integer, 2 ** 53 - 1, and counts as corrupt; the largest safe
  // integer itself is well formed and is refused as not allowed.
  test.each<[string, (delta: VaultDelta) => unknown, VaultErrorCode]>([
    ["no vault", () => null, "INVALID_VAULT_ID"],
    ["a path for an id", (delta) => ({ ...delta, vaultId: "../../x" }), "INVALID_VAULT_ID"],
    ["no lists", ({ vaultId: id }) => ({ vaultId: id, epoch: 9, full: true }), "VAULT_CORRUPT"],
    ["an epoch that nothing can pass", (delta) => ({ ...delta, epoch: 2 ** 60 }), "VAULT_CORRUPT"],
    ["the last epoch", (delta) => ({ ...delta, epoch: Number.MAX_SAFE_INTEGER }), "ACCESS_DENIED"],
    ["the last revision", (delta) => ({ ...delta, metaRev: Number.MAX_SAFE_INTEGER }), "ACCESS_DENIED"],
    ["a text for a revision", (delta) => ({ ...delta, metaRev: "9" }), "VAULT_CORRUPT"],
    ["metadata that does not open", (delta) => ({ ...delta, metaRev: 99, meta: "zzzz" }), "VAULT_CORRUPT"],
    ["a new epoch without sense", (delta) => ({ ...delta, epoch: 9, meta: "zzzz" }), "VAULT_CORRUPT"],
  ])("%s changes nothing", async (_, change, code) => {
    const before = b.file(vaultId);
    const delta = { ...a.store.serialize(vaultId), full: true };
    await expect(b.store.applyDelta(change(delta) as VaultDelta)).rejects.toEqual(refused(code));
    expect(b.file(vaultId)).toBe(before);
  });

  test("no key is taken over with a policy that would keep the vaults from being listed", async () => {
    const id = await idOf(a);
    const seed = await a.keystore.getSecret(DEVICE_KEY_ACCOUNT + id);
    const vault = a.store.serialize(vaultId);
    // Opens the vault outside the store with the device's own seed, since the store offers no way
    // to write metadata as odd as this test needs.
    const opened = unlock(vault, { id, ...deviceKeysFromSeed(String(seed)) });
    const { holders, policies } = opened.meta;
    const senseless = Object.keys(policies).map((memberId) => [memberId, { memberId, role: "owner" }]);
    const meta = { ...opened.meta, policies: Object.fromEntries(senseless) };
    // Sealed properly under a new key, so the receiver can open it. Only a look at the policies
    // themselves, which have nothing but a member and a role, can turn it down.
    const delta = { ...(await rotate(vault, opened, meta, holders, Date.now())), full: true };
    await expect(b.store.applyDelta(delta)).rejects.toEqual(refused("VAULT_CORRUPT"));
    expect(await b.titles(vaultId)).toEqual(["old"]);
  });

  test("an unknown vault is taken in only whole and with a key", async () => {
    const d = createTestDevice();
    devices.push(d);
    const delta = { ...a.store.serialize(vaultId), full: true };
    // A part of a vault that is not here is answered, not thrown. The whole one without a key for
    // this device is an error, and leaves no event behind.
    expect(await d.store.applyDelta({ ...delta, full: false })).toEqual({
      changed: false,
      reason: "unknown-vault",
    });
    await expect(d.store.applyDelta(delta)).rejects.toEqual(refused("NOT_A_KEY_HOLDER"));
    await a.store.addHolder(vaultId, await d.asHolder());
    expect(await d.store.applyDelta({ ...a.store.serialize(vaultId), full: true })).toEqual({
      changed: true,
      adopted: true,
    });
    expect(d.events).toEqual(["vault-imported"]);
  });
});

describe("pairing", () => {
  test("again merges what is here with what comes", async () => {
    await b.store.addBundle(vaultId, conversation("not yet sent"));
    await a.store.addBundle(vaultId, conversation("granted"));
    await b.store.importEnvelope(a.store.serialize(vaultId));
    expect(await b.titles(vaultId)).toEqual(["granted", "not yet sent", "old"]);
    // Kept from before the key changes. Importing it later must not take the device back to epoch
    // 1.
    const older = a.store.serialize(vaultId);
    await b.store.rotateKey(vaultId);
    await b.store.importEnvelope(older);
    expect(await epochOf(b)).toBe(2);
  });

  // The numbers are rotations after the two removals, which bring both sides to epoch 2: the rows
  // stand for 4 against 2, a tie, and 2 against 4. The grant has to work even when the device that
  // gives it has the older key.
  test.each([
    [2, 0],
    [0, 0],
    [0, 2],
  ])(
    "brings devices that had removed each other together again, %i changes of the key against %i",
    async (...changes) => {
      await a.store.removeHolder(vaultId, await idOf(b));
      await b.store.removeHolder(vaultId, await idOf(a));
      for (const [at, device] of [a, b].entries()) {
        for (let change = 0; change < (changes[at] ?? 0); change++) await device.store.rotateKey(vaultId);
        await device.store.addBundle(vaultId, conversation(at === 0 ? "on a" : "on b"));
      }
      await a.store.addHolder(vaultId, await b.asHolder());
      await b.store.importEnvelope(a.store.serialize(vaultId), { from: await idOf(a) });
      await exchange(a, b);
      await expectEqual(a, b, ["old", "on a", "on b"]);
      for (const device of [a, b]) {
        const holders = await device.store.holderKeys(vaultId);
        expect([...holders.keys()].sort()).toEqual([await idOf(a), await idOf(b), await idOf(c)].sort());
      }
    },
  );

  test("again brings back what was removed meanwhile, also when news comes before the grant", async () => {
    await a.store.removeHolder(vaultId, await idOf(b));
    // Clearing alone would last, as entries given up are not offered again. Being removed and let
    // in afresh ends that, so the entry is expected back.
    await b.store.removeBundles(vaultId, () => true);
    await a.store.addHolder(vaultId, await b.asHolder());
    const granted = a.store.serialize(vaultId);
    b.events.length = 0;
    // The news overtakes the grant, which is imported only afterwards. It must count as taking the
    // vault in anew, and the late grant must do no harm.
    await send(a, b);
    // By this, what it had agreed on with the others about shared files ends.
    expect(b.events).toEqual(["vault-imported"]);
    await b.store.importEnvelope(granted, { from: await idOf(a) });
    await exchange(a, b);
    expect(await b.titles(vaultId)).toEqual(["old"]);
  });

  test("gives a vault up only after its entries are written into the other", async () => {
    const own = (await b.store.createVault({ name: "Own", kind: "personal" })).vaultId;
    await b.store.addBundle(own, conversation("mine"));
    await b.store.addFactDelta(own, { key: "k", value: 1, updatedAt: 1, deviceId: "b" });
    const failing = (step: "rename" | "rm") =>
      b.restart({ fsImpl: { ...realFs, [step]: () => Promise.reject(new Error("cut short")) } });
    // Cuts the move short at two different steps, and after either the old vault must still have
    // its entry. The full move then runs over whatever the failed ones left, and must not bring
    // the entry in twice.
    for (const step of ["rename", "rm"] as const) {
      await expect(failing(step).moveVault(own, vaultId)).rejects.toThrow("cut short");
      expect(await b.titles(own)).toEqual(["mine"]);
    }
    await b.store.moveVault(own, vaultId);
    expect(await b.titles(vaultId)).toEqual(["mine", "old"]);
    expect(await b.store.readFacts(vaultId)).toHaveProperty("k");
    await expect(b.store.getVault(own)).rejects.toEqual(refused("VAULT_NOT_FOUND"));
  });
});

test("with the keys lost, a vault that holds something is reported, and not the rest of a replaced one", async () => {
  const successor = (await a.store.createVault({ name: "New", kind: "personal" })).vaultId;
  await a.store.moveVault(vaultId, successor);
  // The same directory with an empty keystore, so neither of the two earlier vaults can be opened.
  // Only the successor holds something that would be lost; what remains of the moved one must not
  // be reported.
  const renewed = a.restart({ keystore: createInMemoryKeystore() });
  await renewed.ensurePersonalVault();
  expect((await renewed.surveyVaults()).damagedFiles).toEqual([expect.stringContaining(successor)]);
});

test("a device knows that it was removed, and that it is in again, whatever its clock says", async () => {
  const hour = 3_600_000;
  const isRemoved = async () => (await b.store.getVault(vaultId)).removed === true;
  // The first pass puts the last sync three hours into the future, before the removal; further
  // down it is set an hour into the past, after the return. A comparison of either time with the
  // clock would give the wrong answer.
  for (const ahead of [3 * hour, 0]) {
    await b.store.markSynced(vaultId, Date.now() + ahead);
    await a.store.removeHolder(vaultId, await idOf(b));
    expect(await send(a, b)).toMatchObject({ reason: "removed-from-vault" });
    expect(await isRemoved()).toBe(true);
    await a.store.addHolder(vaultId, await b.asHolder());
    await b.store.importEnvelope(a.store.serialize(vaultId), { from: await idOf(a) });
    await b.store.markSynced(vaultId, Date.now() - hour);
    expect(await isRemoved()).toBe(false);
  }
});

test("device signatures and times", async () => {
  const { deviceId, signature } = await a.store.signWithDevice("héllo");
  const key = (await b.store.holderKeys(vaultId)).get(deviceId) ?? "";
  expect(b.store.verifyDeviceSignature(key, "héllo", signature)).toBe(true);
  expect(b.store.verifyDeviceSignature(key, "hello", signature)).toBe(false);
  // A text too short for a signature, one that is not hexadecimal and a missing one must all give
  // false instead of throwing.
  for (const bad of ["abcdef1234", "zz", undefined as never]) {
    expect(b.store.verifyDeviceSignature(key, "héllo", bad)).toBe(false);
  }
  expect(b.store.peerLastSeen(deviceId)).toBeUndefined();
  // Plain objects inherit a property of this name, so a lookup that does not keep to own keys
  // would find something for a device never seen.
  expect(b.store.peerLastSeen("constructor")).toBeUndefined();
  // Zero is a valid time, though falsy, and must be stored like any other. The restarted store
  // below shows that it was written down and not just held in memory.
  await b.store.recordPeerSeen(deviceId, 0);
  await b.store.markSynced(vaultId, 1);
  expect(b.restart().peerLastSeen(deviceId)).toBe("1970-01-01T00:00:00.000Z");
  expect((await b.store.getVault(vaultId)).lastSyncAt).toBe("1970-01-01T00:00:00.001Z");
});
