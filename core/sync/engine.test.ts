/*
 * Runs several sync engines in one process on a network in memory and checks what their vaults,
 * statuses and device lists come to. A test joins its devices, pairs them over the first one's
 * personal vault, then writes, disconnects or revokes and polls until the devices show the
 * expected state. Network and identity are shared by the devices of a test and made anew before
 * each one. Where the order of messages or a failure matters, a test puts its own transport, clock
 * or store method in place of the usual one.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { IdentityFacade } from "../identity/types.ts";
import { conversation } from "../vault/testing/testDevice.ts";
import type { VaultStore } from "../vault/types.ts";
import { canonicalJson } from "./canonicalJson.ts";
import { createSyncEngine } from "./engine.ts";
import { createReplicator } from "./replicator.ts";
import { createMemoryNetwork, type MemoryNetwork } from "./testing/memoryNetwork.ts";
import { createDevice, createTestIdentity } from "./testing/testDevice.ts";
import {
  type DeltaBody,
  type DeviceMessage,
  type DeviceMessageHandler,
  type DeviceTransport,
  LARGEST_MESSAGE,
} from "./types.ts";
import { createUnavailableTransport } from "./unavailableTransport.ts";

let network: MemoryNetwork;
let identity: IdentityFacade;
beforeEach(() => {
  network = createMemoryNetwork();
  identity = createTestIdentity();
});

/**
 * Builds a device with a started engine and keeps hold of what a test otherwise could not reach:
 * the statuses it emitted, its message handlers and its timed pass.
 */
async function join(label: string) {
  const device = await createDevice(network, label);
  const statuses: unknown[] = [];
  const emit = (channel: string, payload: unknown) => {
    if (channel === "sync.statusChanged") statuses.push(payload);
  };
  // Passes run when a test asks for them.
  let runTimedPass = async () => {};
  // Stands in for setInterval: it keeps the callback and never runs it by itself, so no pass comes
  // between two steps of a test. If the engine sets a timer again, the newer callback counts.
  const setTimer = (run: typeof runTimedPass) => {
    runTimedPass = run;
    return 0;
  };
  const timers = { setInterval: setTimer as unknown as typeof setInterval, clearInterval: () => undefined };
  const handlers: DeviceMessageHandler[] = [];
  const transport: DeviceTransport = {
    ...device.transport,
    onMessage(handler) {
      // The handler is kept for hear and still registered with the real transport, so messages
      // from the network go on arriving.
      handlers.push(handler);
      return device.transport.onMessage(handler);
    },
  };
  // The transport stands after the spread because device brings one of its own, which would
  // otherwise win.
  const engine = createSyncEngine({ ...device, transport, identity, emit, timers });
  await engine.start();
  /** Ends when the message has been dealt with. */
  const hear = (message: DeviceMessage) => Promise.all(handlers.map((handler) => handler(message, "anyone")));
  // The arrow looks the callback up at each call; handing out the variable's value would freeze
  // the one that was set at this moment.
  return { ...device, engine, statuses, hear, runTimedPass: () => runTimedPass() };
}
const IN_STEP = { state: "synced", deviceCount: 2, transport: "direct" };
type Device = Awaited<ReturnType<typeof join>>;

/**
 * Polls until the matcher holds or the time for polling is up. The result has to be awaited, or
 * the test ends without the check.
 */
const settled = (check: () => unknown) => expect.poll(check);
/** With the passes that run every half a minute: two digests that cross leave both devices unsure until the next one. */
const settledStatus = ({ engine, runTimedPass }: Device) =>
  settled(async () => {
    await runTimedPass();
    return engine.getStatus();
  });
/**
 * A vault that can't be read counts as empty, so that a poll can begin before the vault has
 * arrived. An empty list therefore doesn't prove that the vault is there.
 */
const ids = async ({ vaultStore }: Device, vaultId: string) =>
  (await vaultStore.readBundles(vaultId).catch(() => [])).map(({ id }) => id).sort();

/**
 * Lets the others, one after another, into the personal vault of the first, and returns when each
 * holds the same entries as the first. The result is the id of that vault.
 */
async function pair(first: Device, ...others: Device[]) {
  const { vaultId } = await first.vaultStore.ensurePersonalVault();
  for (const other of others) {
    const { displayCode } = await other.engine.requestPairing();
    // The request may not have reached the first device yet, and approving then fails. The failure
    // becomes undefined, which doesn't match, so the poll tries again with the same code.
    await settled(() =>
      first.engine.approvePairing({ pairingCode: displayCode }).catch(() => undefined),
    ).toEqual({
      deviceId: other.id,
    });
    const isThere = async () =>
      (await other.vaultStore.listVaults()).some((vault) => vault.vaultId === vaultId);
    await settled(isThere).toBe(true);
    await other.engine.syncNow();
    // Sorted, because two devices may hold the same entries in a different order. The template
    // strings below then compare the lists by their text.
    const entries = async ({ vaultStore }: Device) => (await vaultStore.digest(vaultId)).bundleIds.sort();
    await settled(async () => `${await entries(other)}` === `${await entries(first)}`).toBe(true);
  }
  return vaultId;
}

/** A message as the device itself would send it, with other contents where a test wants them. */
async function say(
  from: { vaultStore: VaultStore; id: string },
  to: Device,
  type: string,
  body: object,
  changes: object = {},
) {
  // The changes go in before signing, so the signature fits them: with { to: stranger.id } the
  // message is wrongly addressed but correctly signed. To break the signature, a test alters the
  // finished message instead.
  const fields = { v: 1, from: from.id, to: to.id, type, ts: 1, body, ...changes };
  const { v, ts } = fields;
  const text = canonicalJson([v, fields.from, fields.to, fields.type, ts, fields.body]);
  // Signed with the key of the device that speaks, even when the changes put another id in the
  // from field.
  return { ...fields, sig: (await from.vaultStore.signWithDevice(text)).signature } as DeviceMessage;
}

test("what is written on either device, together or apart, is on both", async () => {
  const [desk, laptop] = [await join("Desk"), await join("Laptop")];
  const vaultId = await pair(desk, laptop);
  await desk.vaultStore.addBundle(vaultId, conversation("desk-1"));
  await laptop.vaultStore.addBundle(vaultId, conversation("laptop-1"));
  // One vault and one other device make one digest.
  expect(await desk.engine.syncNow()).toEqual({ digestsSent: 1 });
  for (const device of [desk, laptop])
    await settled(() => ids(device, vaultId)).toEqual(["desk-1", "laptop-1"]);

  // Both write while they can't reach each other, so neither side's list contains the other's: the
  // two have to be merged, not copied over.
  network.setOnline(laptop.id, false);
  expect(await desk.engine.getStatus()).toEqual({ state: "offline", deviceCount: 2, transport: "none" });
  await desk.vaultStore.addBundle(vaultId, conversation("desk-2"));
  await laptop.vaultStore.addBundle(vaultId, conversation("laptop-2"));
  network.setOnline(laptop.id, true);
  await laptop.engine.syncNow();
  const all = ["desk-1", "desk-2", "laptop-1", "laptop-2"];
  for (const device of [desk, laptop]) await settled(() => ids(device, vaultId)).toEqual(all);
  await settledStatus(desk).toEqual(IN_STEP);
  expect((await desk.engine.listDevices()).devices).toEqual([
    { deviceId: desk.id, label: "Desk (this device)", lastSeenAt: expect.any(String) },
    { deviceId: laptop.id, label: "Laptop", lastSeenAt: expect.any(String) },
  ]);
});

/**
 * Lists all vaults of the device, so a check against [vaultId] also proves that no second one is
 * left beside it.
 */
const personalIds = async ({ vaultStore }: Device) =>
  (await vaultStore.listVaults()).map(({ vaultId }) => vaultId);

/**
 * Gives the device a vault with one conversation before any pairing, so that pairing has two
 * vaults to bring together.
 */
async function joinWithTurn(label: string) {
  const device = await join(label);
  const { vaultId } = await device.vaultStore.ensurePersonalVault();
  await device.vaultStore.addBundle(vaultId, conversation(label));
  return device;
}

test.each(["older", "newer"])(
  "both keep what they held before pairing, when the %s one approves",
  async (host) => {
    const [older, newer] = [await joinWithTurn("older"), await joinWithTurn("newer")];
    // Which vault survives depends on who approves, so both directions are run; the conversations
    // must be the same in either case.
    const vaultId = await (host === "older" ? pair(older, newer) : pair(newer, older));
    for (const device of [older, newer]) {
      await settled(() => ids(device, vaultId)).toEqual(["newer", "older"]);
      await settled(() => personalIds(device)).toEqual([vaultId]);
      await settledStatus(device).toMatchObject({ state: "synced", deviceCount: 2 });
    }
  },
);

test("a device whose partner joins another is told to pair again, and loses nothing by it", async () => {
  const [desk, laptop, phone] = [
    await joinWithTurn("desk"),
    await join("laptop"),
    await joinWithTurn("phone"),
  ];
  const earlier = await pair(desk, laptop);
  network.setOnline(laptop.id, false);
  // Written while offline, into a vault that the desk is about to leave: this is the entry that
  // could get lost.
  await laptop.vaultStore.addBundle(earlier, conversation("laptop"));
  const vaultId = await pair(phone, desk);
  await settled(() => personalIds(desk)).toEqual([vaultId]);
  // Once the desk has moved to the phone's vault, a late write to the old one has to fail, since
  // it would be seen by nobody.
  await expect(desk.vaultStore.addBundle(earlier, conversation("late"))).rejects.toThrow();

  network.setOnline(laptop.id, true);
  await laptop.engine.syncNow();
  // The laptop hears of its removal when it syncs again, and keeps its entry until the second
  // pairing carries it into the new vault.
  await settled(() => laptop.statuses.at(-1)).toMatchObject({ removed: true });
  await pair(desk, laptop);
  await settled(() => ids(desk, vaultId)).toEqual(["desk", "laptop", "phone"]);
});

test("a page that opens later finds who is asking, until any device has let that one in", async () => {
  const [desk, laptop, phone] = [await join("Desk"), await join("Laptop"), await join("Phone")];
  await pair(desk, laptop);
  await phone.engine.requestPairing();
  const asking = async ({ engine }: Device) => (await engine.listDevices()).asking;
  for (const device of [desk, laptop]) await settled(() => asking(device)).toBe("Phone");
  // The desk alone approves the phone. The laptop has to learn from the sync that the question is
  // settled.
  await pair(desk, phone);
  await desk.engine.syncNow();
  for (const device of [desk, laptop]) await settled(() => asking(device)).toBeUndefined();
});

test("a device that had asked too, and then let this one in, asks no longer", async () => {
  const [desk, laptop] = [await join("Desk"), await join("Laptop")];
  await desk.vaultStore.ensurePersonalVault();
  await desk.engine.requestPairing();
  const asking = async () => (await laptop.engine.listDevices()).asking;
  await settled(asking).toBe("Desk");
  // The roles are turned round here: the desk had asked, and now approves the laptop's request.
  // Its own open request must vanish from the laptop.
  await pair(desk, laptop);
  await settled(asking).toBeUndefined();
});

test("a device that never answered is marked in time, and so is one whose computer was paired again", async () => {
  // Only Date is faked. The timers stay real, because the polls wait on them and would otherwise
  // stand still.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const desk = await join("Desk");
  const lost = await join("Laptop");
  const vaultId = await pair(desk, lost);
  // The first laptop is away when a second one of the same label is paired, which looks like one
  // computer that was set up again.
  network.setOnline(lost.id, false);
  const again = await join("Laptop");
  await pair(desk, again);
  const { publicKey, kemPublicKey } = await lost.vaultStore.getDevice();
  // Written straight into the vault, so this holder never takes part in a pairing and never sends
  // anything. It borrows the keys of the lost laptop.
  await desk.vaultStore.addHolder(vaultId, { id: "never", label: "Phone", publicKey, kemPublicKey });
  const doubts = async () =>
    (await desk.engine.listDevices()).devices.map(({ deviceId, doubt }) => [deviceId, doubt]);
  const early = [
    [desk.id, undefined],
    [lost.id, "replaced"],
    [again.id, undefined],
  ];
  expect(await doubts()).toEqual([...early, ["never", undefined]]);
  network.setOnline(lost.id, true);
  // With both laptops connected, they can't be one computer paired twice, so the doubt goes away;
  // it comes back when the first disconnects.
  expect((await doubts())[1], "another computer of this name").toEqual([lost.id, undefined]);
  network.setOnline(lost.id, false);
  // Eleven minutes are enough for silence to count. Before the jump, the same two devices had no
  // doubt against them.
  vi.setSystemTime(Date.now() + 11 * 60_000);
  // The approval alone does not say that the vaults arrived.
  expect(await doubts()).toEqual([...early.slice(0, 2), [again.id, "unanswered"], ["never", "unanswered"]]);
  await again.engine.syncNow();
  await settled(doubts).toEqual([...early, ["never", "unanswered"]]);
  await desk.engine.revokeDevice({ deviceId: lost.id });
  await desk.engine.revokeDevice({ deviceId: "never" });
  expect((await desk.engine.listDevices()).devices.map(({ label }) => label)).toEqual([
    "Desk (this device)",
    "Laptop",
  ]);
});

test("a vault that an earlier pairing left beside the shared one is taken in at the start", async () => {
  const [older, newer] = [await joinWithTurn("older"), await joinWithTurn("newer")];
  // Stopped first, so that the engine doesn't react while the test builds the state that an
  // earlier pairing would have left.
  older.engine.stop();
  const { vaultId } = await newer.vaultStore.ensurePersonalVault();
  await newer.vaultStore.addHolder(vaultId, { ...(await older.vaultStore.getDevice()), id: older.id });
  // The older device now has two vaults: its own with one conversation, and the shared one that it
  // never merged.
  await older.vaultStore.importEnvelope(newer.vaultStore.serialize(vaultId));
  await older.engine.start();
  // Checked without polling: the vaults have to be merged by the time start() resolves.
  expect(await personalIds(older)).toEqual([vaultId]);
  await settled(() => ids(newer, vaultId)).toEqual(["newer", "older"]);
});

test("a damaged vault is reported until pairing again brings it back, with what was said meanwhile", async () => {
  const [desk, laptop] = [await joinWithTurn("desk"), await join("laptop")];
  const vaultId = await pair(desk, laptop);
  laptop.damage(vaultId, "meta");
  // With the shared vault unreadable, the device gets another personal vault to write in. What is
  // put there must later move into the repaired one.
  const standIn = await laptop.vaultStore.ensurePersonalVault();
  await laptop.vaultStore.addBundle(standIn.vaultId, conversation("meanwhile"));
  // The damage is reported although the device has a working vault again, for otherwise nobody
  // would know that a pairing is needed.
  await settled(() => laptop.engine.getStatus()).toMatchObject({
    state: "offline",
    damagedFiles: [expect.stringContaining(vaultId)],
  });
  await pair(desk, laptop);
  for (const device of [desk, laptop])
    await settled(() => ids(device, vaultId)).toEqual(["desk", "meanwhile"]);
  await settledStatus(laptop).toEqual(IN_STEP);
});

test("with a locked credential store a device is not in step, and revokes nobody in silence", async () => {
  const [desk, laptop] = [await join("Desk"), await join("Laptop")];
  await pair(desk, laptop);
  desk.setLocked(true);
  // The count of devices stays at 2: a locked store must not look like a device that is alone,
  // which would be in step.
  await settled(() => desk.engine.getStatus()).toMatchObject({
    state: "offline",
    deviceCount: 2,
    locked: true,
  });
  // The revocation has to fail aloud. If it resolved, the user would take the laptop for removed
  // while it still had access.
  await expect(desk.engine.revokeDevice({ deviceId: laptop.id })).rejects.toMatchObject({
    code: "KEYCHAIN_UNAVAILABLE",
  });
});

test("a device whose partner is connected but has stopped answering is not in step", async () => {
  const [desk, laptop] = [await join("Desk"), await join("Laptop")];
  await pair(desk, laptop);
  // A second engine on the desk's data whose clock is 100 seconds ahead, so the laptop's last sign
  // of life is that old for it. This spares the test the waiting.
  const later = createSyncEngine({
    ...desk,
    identity,
    emit: () => undefined,
    now: () => Date.now() + 100_000,
  });
  // The connection still counts as direct, so being connected is not enough for being in step.
  expect(await later.getStatus()).toMatchObject({ state: "offline", transport: "direct" });
});

/**
 * ENOSPC is the code that Node gives to a write on a full disk.
 */
const diskFull = () => Promise.reject(Object.assign(new Error("no space left"), { code: "ENOSPC" }));

test("devices are in step only when neither lacks anything, and a full disk is named", async () => {
  const [desk, laptop] = [await join("Desk"), await join("Laptop")];
  // The working methods are kept here, to be put back once the disk has room again.
  const { importEnvelope, applyDelta } = laptop.vaultStore;
  laptop.vaultStore.importEnvelope = diskFull;
  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  await desk.vaultStore.addBundle(vaultId, conversation("before"));
  // The steps of pair are written out because pair waits for the vault to arrive, and with this
  // import it can't.
  const { displayCode } = await laptop.engine.requestPairing();
  await settled(() =>
    desk.engine.approvePairing({ pairingCode: displayCode }).catch(() => undefined),
  ).toEqual({ deviceId: laptop.id });
  await settled(() => laptop.statuses.at(-1)).toMatchObject({ state: "offline", diskFull: true });
  // The desk has sent all it has and still may not call itself synced, since the laptop has stored
  // none of it.
  expect(await desk.engine.getStatus()).toMatchObject({ state: "syncing" });
  // The code need not be typed again.
  laptop.vaultStore.importEnvelope = importEnvelope;
  // The approval is still good: a timed pass alone fetches the vault, without a new code.
  await laptop.runTimedPass();
  for (const device of [desk, laptop]) await settledStatus(device).toEqual(IN_STEP);

  // The first half failed while taking in a whole vault; this one fails on a delta to a vault that
  // is already there.
  laptop.vaultStore.applyDelta = diskFull;
  await desk.vaultStore.addBundle(vaultId, conversation("after"));
  await desk.engine.syncNow();
  await settled(() => laptop.engine.getStatus()).toMatchObject({ state: "offline", diskFull: true });
  await settled(() => desk.engine.getStatus()).toMatchObject({ state: "syncing" });
  laptop.vaultStore.applyDelta = applyDelta;
  await desk.engine.syncNow();
  for (const device of [desk, laptop]) await settledStatus(device).toEqual(IN_STEP);
  expect(await ids(laptop, vaultId)).toEqual(["after", "before"]);

  // What one of them removes for itself keeps nobody waiting.
  await laptop.vaultStore.removeBundles(vaultId, () => true);
  await laptop.engine.syncNow();
  for (const device of [desk, laptop]) await settledStatus(device).toEqual(IN_STEP);
  expect([await ids(desk, vaultId), await ids(laptop, vaultId)]).toEqual([["after", "before"], []]);
});

test("a vault larger than any message comes over in several", async () => {
  const [desk, laptop] = [await join("Desk"), await join("Laptop")];
  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  for (const name of ["a", "b", "c"]) {
    // Three attachments of 10,000,000 characters make 30,000,000 for the vault, and each entry has
    // to fit into a message by itself.
    const attachments = [{ id: name, mime_type: "image/png", data: "A".repeat(10_000_000) }];
    const messages = [{ role: "user" as const, content: "", attachments }];
    await desk.vaultStore.addBundle(vaultId, { ...conversation(name), messages });
  }
  // Returns only when both hold the same entries, so all three have come over before the packets
  // are measured.
  await pair(desk, laptop);
  expect(Math.max(...network.packets.map(({ length }) => length))).toBeLessThan(LARGEST_MESSAGE);
});

test("two devices at rest send each other a hash, and name their entries once one has something new", async () => {
  const [desk, laptop] = [await join("Desk"), await join("Laptop")];
  const vaultId = await pair(desk, laptop);
  // Its id stays on one of them alone.
  network.setOnline(laptop.id, false);
  // Written and removed while the laptop is away, so the desk has an id that the laptop never saw.
  // Such a difference must not keep the two sending lists for ever.
  await desk.vaultStore.addBundle(vaultId, conversation("removed"));
  const backup = `${desk.dir}/backup.json`;
  await desk.vaultStore.exportVault(vaultId, "encrypted", backup);
  await desk.vaultStore.removeBundles(vaultId, () => true);
  network.setOnline(laptop.id, true);
  await desk.vaultStore.addBundle(vaultId, conversation("first"));
  await desk.engine.syncNow();
  for (const device of [desk, laptop]) await settledStatus(device).toEqual(IN_STEP);
  // The first rounds may still have something to settle, so this repeats until one sync passes
  // without a full digest. The 50 ms leave time for answers, which would count too.
  await settled(async () => {
    const before = network.packets.length;
    await desk.engine.syncNow();
    await new Promise((resolve) => setTimeout(resolve, 50));
    return network.packets.slice(before).filter((packet) => packet.includes("sync-digest")).length;
  }).toBe(0);
  // What a backup brings back has the id that it had before.
  await desk.vaultStore.restoreExport(backup, () => Promise.reject(new Error("not needed here")));
  await desk.engine.syncNow();
  // The id was known as removed on the desk, but restoring makes it an entry again, and the laptop
  // has to receive it like a new one.
  await settled(() => ids(laptop, vaultId)).toEqual(["first", "removed"]);
  await laptop.vaultStore.addBundle(vaultId, conversation("second"));
  // The desk starts the sync although the new entry is on the laptop: the exchange must work in
  // both directions.
  await desk.engine.syncNow();
  await settled(() => ids(desk, vaultId)).toEqual(["first", "removed", "second"]);
});

test("what a device says of itself while a delta is on its way to it counts, unless it is the same", async () => {
  const [desk, laptop] = [await join("Desk"), await join("Laptop")];
  const vaultId = await pair(desk, laptop);
  for (const id of ["x", "y"]) await desk.vaultStore.addBundle(vaultId, conversation(id));
  const digest = await desk.vaultStore.digest(vaultId);
  const [x = "", y = ""] = digest.bundleIds;
  // A digest in which the laptop claims to have just the one entry given, whatever it really
  // holds.
  const having = (id: string) =>
    say(laptop, desk, "sync-digest", { vaultId, digest: { ...digest, bundleIds: [id] }, reply: false });

  // The laptop first says that it has x, so y goes out. If it says the same again meanwhile, that
  // is all: [y]. If it now says that it has y, then x is what it lacks, and a second delta
  // follows: [y, x].
  for (const [meanwhile, expected] of [
    [x, [y]],
    [y, [y, x]],
  ] as const) {
    const sent: string[] = [];
    let arrive = () => {};
    const arrived = new Promise<void>((resolve) => {
      arrive = resolve;
    });
    let hear: DeviceMessageHandler = () => undefined;
    const transport: DeviceTransport = {
      ...desk.transport,
      onMessage(handler) {
        // The handler is kept and not registered with the network, so this replicator hears just
        // what the test passes to it.
        hear = handler;
        return () => undefined;
      },
      async send(_, { body }) {
        sent.push((body as DeltaBody).delta.bundles[0]?.id ?? "");
        // Holds the delta on its way until the test calls arrive(), which opens the gap in which
        // the second digest comes in.
        await arrived;
        return true;
      },
    };
    createReplicator({ vaultStore: desk.vaultStore, transport }).start();
    // Not awaited, since it can't end before arrive() is called; waiting here would block the test
    // for good.
    const answered = hear(await having(x), laptop.id);
    await settled(() => sent).toHaveLength(1);
    // This one is awaited while the first delta still hangs, so the replicator has to take note of
    // a digest without waiting for the sending.
    await hear(await having(meanwhile), laptop.id);
    arrive();
    // Ends after any delta that follows from the second digest, so the list is complete when it is
    // compared.
    await answered;
    expect(sent).toEqual(expected);
  }
});

test("a device that is away does not keep the others apart", async () => {
  const [desk, away, laptop] = [await join("Desk"), await join("Away"), await join("Laptop")];
  const vaultId = await pair(desk, away, laptop);
  let tries = 0;
  const transport = {
    ...desk.transport,
    async send(to: string, message: DeviceMessage) {
      // Only the way to the absent device fails; messages to the laptop take the real transport.
      if (to !== away.id) return desk.transport.send(to, message);
      tries++;
      throw new Error("not here");
    },
  };
  await desk.vaultStore.createVault({ name: "Second" });
  const engine = createSyncEngine({ ...desk, transport, identity, emit: () => undefined });
  await desk.vaultStore.addBundle(vaultId, conversation("c1"));
  // The failure is still reported to the caller, but it must not stop the pass before the laptop
  // has had its turn.
  await expect(engine.syncNow()).rejects.toThrow("not here");
  await settled(() => ids(laptop, vaultId)).toEqual(["c1"]);
  // With a second vault on the desk too, the absent device is tried once in the pass.
  expect(tries).toBe(1);
});

test("a revoked device learns of it, gets nothing new and is heard no more", async () => {
  const [desk, laptop, phone] = [await join("Desk"), await join("Laptop"), await join("Phone")];
  const vaultId = await pair(desk, laptop, phone);
  await expect(desk.engine.revokeDevice({ deviceId: desk.id })).rejects.toMatchObject({
    code: "CANNOT_REVOKE_SELF",
  });
  expect(await desk.engine.revokeDevice({ deviceId: "unknown" })).toEqual({ revoked: false });
  expect(await desk.engine.revokeDevice({ deviceId: phone.id })).toEqual({ revoked: true });
  // The laptop took no part in the revocation and has to learn of it from the desk.
  await settled(async () => (await laptop.engine.getStatus()).deviceCount).toBe(2);

  const left = { state: "offline", deviceCount: 1, transport: "none", removed: true };
  await settled(() => phone.statuses.at(-1)).toEqual(left);
  expect((await phone.engine.listDevices()).devices.map(({ deviceId }) => deviceId)).toEqual([phone.id]);

  // Both sides write after the revocation, so a leak would show in either direction.
  await laptop.vaultStore.addBundle(vaultId, conversation("secret"));
  await phone.vaultStore.addBundle(vaultId, conversation("from-phone"));
  await laptop.engine.syncNow();
  await phone.engine.syncNow();
  await settled(() => ids(desk, vaultId)).toEqual(["secret"]);
  // That something does not arrive can't be polled for, as the check would hold at once. The pause
  // gives a wrong message time to come in.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect([await ids(laptop, vaultId), await ids(phone, vaultId)]).toEqual([["secret"], ["from-phone"]]);

  network.setOnline(laptop.id, false);
  await desk.engine.revokeDevice({ deviceId: laptop.id });
  network.setOnline(laptop.id, true);
  // Revoked while offline, the laptop still believes in two devices after it reconnects; its next
  // sync corrects that.
  expect(await laptop.engine.getStatus()).toMatchObject({ deviceCount: 2 });
  await laptop.engine.syncNow();
  await settled(() => laptop.statuses.at(-1)).toEqual(left);
  // Being revoked is not final: a new pairing brings the device back and clears the mark.
  await pair(desk, laptop);
  await settled(() => laptop.engine.getStatus()).toEqual({
    state: "synced",
    deviceCount: 2,
    transport: "direct",
  });
});

test("a removed device goes on with the one that it lets in, also when those that removed it are there", async () => {
  const [desk, laptop, tower] = [await join("Desk"), await join("Laptop"), await join("Tower")];
  const vaultId = await pair(desk, laptop);
  await laptop.engine.revokeDevice({ deviceId: desk.id });
  await settled(() => desk.statuses.at(-1)).toMatchObject({ removed: true });
  // The key changes put the laptop's copy of the vault ahead of the desk's, although both have the
  // same id. The desk must not fall back to that copy when it meets it again.
  for (let change = 0; change < 3; change++) await laptop.vaultStore.rotateKey(vaultId);
  await pair(desk, tower);
  await settledStatus(desk).not.toHaveProperty("removed");
  // The laptop speaks both before and after the other two, so that the order of the passes can't
  // hide a mixture.
  for (const device of [laptop, desk, tower, laptop]) await device.engine.syncNow();

  await desk.vaultStore.addBundle(vaultId, conversation("on desk"));
  await tower.vaultStore.addBundle(vaultId, conversation("on tower"));
  await laptop.vaultStore.addBundle(vaultId, conversation("on laptop"));
  for (const device of [laptop, desk, tower]) await device.runTimedPass();
  for (const device of [desk, tower])
    await settled(() => ids(device, vaultId)).toEqual(["on desk", "on tower"]);
  expect(await desk.engine.getStatus()).not.toHaveProperty("removed");
  // One vault id now stands for two groups that keep apart: desk and tower on one side, the laptop
  // on the other.
  expect(await ids(laptop, vaultId)).toEqual(["on laptop"]);

  await pair(laptop, desk);
  const all = ["on desk", "on laptop", "on tower"];
  // Pairing the laptop with the desk joins the groups, so the tower gets the laptop's entry
  // without a pairing of its own.
  for (const device of [laptop, desk, tower]) {
    await settledStatus(device).toEqual({ ...IN_STEP, deviceCount: 3 });
    expect(await ids(device, vaultId)).toEqual(all);
  }
});

test("only a present holder's own, unaltered message counts", async () => {
  const [desk, laptop, stranger] = [await join("Desk"), await join("Laptop"), await join("Stranger")];
  const vaultId = await pair(desk, laptop);
  // Only what the test says is heard from it.
  network.setOnline(laptop.id, false);
  await laptop.vaultStore.addBundle(vaultId, conversation("new"));
  // Made directly from the two stores, without the network, so the desk has not yet seen the entry
  // when the messages are tried.
  const delta = await laptop.vaultStore.makeDelta(vaultId, await desk.vaultStore.digest(vaultId));
  const other = await desk.vaultStore.createVault({ name: "Other" });
  const body = { vaultId, delta };
  const good = await say(laptop, desk, "sync-delta", body);
  // Arrays nested 10,000 deep. canonicalJson calls itself once for each level, so checking such a
  // message can exhaust the stack, and that too must end in a dropped message.
  const deep = JSON.parse("[".repeat(10_000) + "]".repeat(10_000));

  // The first four were altered after signing, so their signatures no longer fit. The others are
  // correctly signed over what they say and have to fail for another reason: the address, the
  // version, a sender who is no holder or whose key is not the right one, or a vault that doesn't
  // match. The name "constructor" is one that plain objects inherit, so a careless lookup would
  // find something under it.
  const dropped = [
    { ...good, ts: 2 },
    { ...good, body: { vaultId, delta: { ...delta, metaRev: 99 } } },
    { ...good, body: { vaultId, delta: deep } },
    { ...good, from: "constructor" },
    await say(laptop, desk, "sync-delta", body, { to: stranger.id }),
    await say(laptop, desk, "sync-delta", body, { v: 2 }),
    await say(stranger, desk, "sync-delta", body),
    await say(stranger, desk, "sync-delta", body, { from: laptop.id }),
    await say(laptop, desk, "sync-delta", { vaultId: other.vaultId, delta }),
    await say(laptop, desk, "sync-delta", { vaultId, delta: { ...delta, vaultId: other.vaultId } }),
  ];
  const before = await desk.vaultStore.digest(vaultId);
  // hear is awaited, so a handler that throws instead of dropping the message fails the test.
  for (const message of dropped) await desk.hear(message);
  expect(await desk.vaultStore.digest(vaultId)).toEqual(before);

  // Replaying what was taken once changes nothing and is not answered.
  await desk.hear(good);
  expect(await ids(desk, vaultId)).toEqual(["new"]);
  // Counted after the first hearing has ended, so a packet beyond this number can only be an
  // answer to the repetition.
  const sent = network.packets.length;
  await desk.hear(good);
  expect(network.packets.length).toBe(sent);
});

test("a device alone is in step, and a change of status is told once", async () => {
  const device = await createDevice(network, "Only");
  const statuses: unknown[] = [];
  const engine = createSyncEngine({
    ...device,
    transport: createUnavailableTransport(device.id),
    identity,
    // Takes what is emitted on any channel, so an unexpected event would show up in the list as
    // well.
    emit: (_, status) => statuses.push(status),
  });
  const alone = { state: "synced", deviceCount: 1, transport: "none" };
  // The status is asked for twice and emitted once: asking again without a change tells nobody.
  expect([await engine.getStatus(), await engine.getStatus(), statuses]).toEqual([alone, alone, [alone]]);
  expect(await engine.listDevices()).toEqual({ devices: [] });
  // Two calls at the same time show as one change to syncing and one back. The slice leaves out
  // the status that getStatus had emitted before.
  await Promise.all([engine.syncNow(), engine.syncNow()]);
  expect(statuses.slice(1)).toEqual([{ ...alone, state: "syncing" }, alone]);
  await expect(engine.requestPairing()).rejects.toMatchObject({ code: "TRANSPORT_UNAVAILABLE" });

  const { vaultId } = await device.vaultStore.ensurePersonalVault();
  const { publicKey, kemPublicKey } = await device.vaultStore.getDevice();
  // As soon as the vault has another holder, the list has to say why that one can't be reached;
  // before, there was nobody to explain.
  await device.vaultStore.addHolder(vaultId, { id: "other", label: "Phone", publicKey, kemPublicKey });
  expect((await engine.listDevices()).unreached).toContain("not available in this build");
});
