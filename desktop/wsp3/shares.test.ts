/*
 * Runs whole devices against each other, each with its own directory, vault, transport and folder
 * sync, and compares the files that end up on their disks. One function builds a device; another
 * joins a desk and a laptop of one user over a shared folder and brings them in step. A pass runs
 * when a test calls it, so the test decides which side looks first and what happens in between.
 * Large files may go on after a pass has returned, which is why such tests poll. The last test
 * opens the application's own sync twice over one stored list.
 */
import { spawnSync } from "node:child_process";
import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { asRecord } from "#common/normalise.ts";
import { createFolderSync } from "#core/files/folderSync.ts";
import { createReceivedShares } from "#core/files/receivedShares.ts";
import { createWsp3ShareEngine } from "#core/files/shareEngine.ts";
import { createSharesStore } from "#core/files/sharesStore.ts";
import { createSyncAgreements } from "#core/files/syncAgreements.ts";
import { createTrash } from "#core/files/trash.ts";
import { createOwnDevices } from "#core/sync/ownDevices.ts";
import { createTestIdentity } from "#core/sync/testing/testDevice.ts";
import { createTestDevice, removeTestDevice } from "#core/vault/testing/testDevice.ts";
import { createSync } from "#core/wiring/sync.ts";
import { createWsp3Loader } from "#core/wsp/loader.ts";
import { createWsp3Transport, type Wsp3Transport } from "#core/wsp/transport.ts";
import { readFreeBytes } from "#node/diskRoom.ts";
import { peerEngine } from "./engine.ts";

const loadWsp3 = createWsp3Loader(async () => peerEngine);

/**
 * The parts need each other: the engine asks for the node of the transport, and the transport is
 * built with the engine's handlers. The engine is therefore given functions that read `transport`
 * at the time of the call, when it has been set.
 */
async function start(deviceLabel = "A device") {
  const { store: vaultStore, ...device } = createTestDevice({
    deviceLabel,
    // `agreements` is declared further down. That works as long as no vault is imported before
    // start() has got there.
    onChange({ type }) {
      if (type === "vault-imported") void agreements.forgetAll();
    },
  });
  // Vitest runs these hooks in reverse order, so the transport, registered later, is closed before
  // the directory is removed.
  onTestFinished(() => removeTestDevice({ store: vaultStore, ...device }));
  let transport: Wsp3Transport | undefined;
  let now = 0;
  const ownDevices = createOwnDevices({
    vaultStore,
    deviceOf: (peerId) => transport?.deviceOf(peerId),
    elapsed: () => now,
  });
  const agreements = createSyncAgreements(join(device.dir, "folder-sync"));
  const engine = createWsp3ShareEngine({
    getNode: () => transport?.node,
    isOwnDevice: (peerId) => ownDevices.isOwnDevice(peerId),
    replicaOf: (shareId) => agreements.replicaOf(shareId),
    noteTaken: (...taken) => agreements.noteTaken(...taken),
  });
  transport = await createWsp3Transport({
    vaultStore,
    loadWsp3,
    host: "127.0.0.1",
    extraHandlers: engine.handlers(),
  });
  const { node, close } = transport;
  onTestFinished(close);
  // Moves the only clock that ownDevices is given. Tests call it after a device was let into the
  // vault or removed from it, so that the answer from before no longer holds.
  const later = () => {
    now += 60_000;
  };
  const store = createSharesStore({
    filePath: join(device.dir, "shares.json"),
    engine,
    forgetAgreements: (shareId) => agreements.forget(shareId),
  });
  const folder = join(device.dir, "received");
  const disk: { free?: number | undefined } = {};
  /** Knows of the others only what it has written down. */
  const restart = () => void Object.assign(agreements, createSyncAgreements(join(device.dir, "folder-sync")));
  /** Puts its files back, and all that it knows of the others. Many backups keep a file's time to the second alone. */
  const backUp = (docs: string) => {
    const places = [docs, join(device.dir, "folder-sync")].map((from) => [from, `${from}.backup`] as const);
    const options = { recursive: true, preserveTimestamps: true };
    for (const [from, to] of places) cpSync(from, to, options);
    return () => {
      for (const [from, to] of places) {
        // Copying merges into a directory that exists, so without this, files made after the
        // backup would survive the restoring.
        rmSync(from, { recursive: true });
        cpSync(to, from, options);
      }
      for (const name of readdirSync(docs)) {
        // Drops the fraction: 1,234.9 s becomes 1,234 s.
        const seconds = Math.floor(statSync(join(docs, name)).mtimeMs / 1_000);
        utimesSync(join(docs, name), seconds, seconds);
      }
      // The notes on disk are now the old ones, but memory still holds the newer ones until they
      // are read again.
      restart();
    };
  };
  const folderSync = createFolderSync({
    engine,
    agreements,
    ownName: async () => deviceLabel,
    ask: store.setMissing,
    trash: createTrash(() => join(device.dir, "Trash")),
    onRemoved: store.noteRemoved,
    // Uses the real free space unless a test has set a figure.
    readFree: (place) => disk.free ?? readFreeBytes(place),
  });
  // Returns a function that runs one pass. A test can hand in a node whose requests it holds back,
  // alters or fails; getNode is a function so that this can also change between passes.
  const follow = (getNode: () => typeof node | undefined = () => node) =>
    createReceivedShares({ folder, store, engine, folderSync, getNode, nameOf: ownDevices.nameOf }).refresh;
  return {
    ...device,
    vaultStore,
    engine,
    transport,
    node,
    ownDevices,
    later,
    store,
    folder,
    folderSync,
    follow,
    backUp,
    restart,
    disk,
  };
}

test("a shared folder is open to the user's other devices, for as long as they hold the personal vault", async () => {
  const [desk, laptop, stranger] = [await start(), await start(), await start()];
  const folder = join(desk.dir, "docs");
  mkdirSync(folder);
  // 5 × 20,000 = 100,000 bytes, the size expected of the download below.
  writeFileSync(join(folder, "plan.txt"), "plan ".repeat(20_000));
  const shares = createSharesStore({ filePath: join(desk.dir, "shares.json"), engine: desk.engine });
  const { shareId } = await shares.createShare({ absolutePath: folder, withHandle: "@my-devices" });
  expect(await shares.getShareStatus(shareId)).toEqual({ shareId, syncState: "offline" });

  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  const holder = await laptop.asHolder();
  await desk.vaultStore.addHolder(vaultId, holder);
  // Dials anew on each call, so the same function serves before and after the laptop's removal.
  // The stranger gets a connection as well; it is the share that is denied, with the same error as
  // for one that does not exist.
  const fetchPlan = async ({ transport, node, engine }: typeof laptop) => {
    await transport.dial({ host: "127.0.0.1", port: desk.node.port });
    const session = node.session(desk.node.identityId);
    if (!session) throw new Error("Not connected.");
    return engine.downloadFromPeer({ session, node, shareId, filePath: "plan.txt" });
  };
  expect((await fetchPlan(laptop)).size).toBe(100_000);
  await expect(fetchPlan(stranger)).rejects.toThrow("E_SHARE_NOT_FOUND");

  await desk.vaultStore.removeHolder(vaultId, holder.id);
  // The computer's own clock may be set back at any time.
  vi.setSystemTime(Date.now() - 3_600_000);
  onTestFinished(() => void vi.useRealTimers());
  // One minute passes by the elapsed time while the system clock stands an hour back. A membership
  // remembered by the system clock would still look fresh here.
  desk.later();
  await expect(fetchPlan(laptop)).rejects.toThrow("E_SHARE_NOT_FOUND");
});

test("a device keeps copies of what another one of its user shares, and takes no file to another place", async () => {
  // Two of the three have the same name on purpose: the laptop has to tell them apart below.
  const [desk, laptop, tower] = [await start("desk"), await start("laptop"), await start("desk")];
  const docs = join(desk.dir, "docs");
  mkdirSync(join(docs, "barn"), { recursive: true });
  const plan = join(docs, "barn/plan.txt");
  writeFileSync(plan, "green");
  // Listed, but never given away.
  writeFileSync(join(docs, "..odd"), "x");
  const { store: shares } = desk;
  const share = (path: string) => shares.createShare({ absolutePath: path, withHandle: "@my-devices" });
  const { shareId } = await share(docs);
  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  for (const device of [laptop, tower]) await desk.vaultStore.addHolder(vaultId, await device.asHolder());
  await laptop.vaultStore.importEnvelope(desk.vaultStore.serialize(vaultId));
  await laptop.transport.dial({ host: "127.0.0.1", port: desk.node.port });

  const { store, folder } = laptop;
  // Lets the replies through for now. It is read on each request, so assigning another function
  // later changes what the laptop is told without building a new pass.
  let answer = (_operation: string, reply: unknown) => reply;
  const refresh = laptop.follow(() => ({
    ...laptop.node,
    request: async (session, operation, body) =>
      answer(operation, await laptop.node.request(session, operation, body)),
  }));
  const copy = join(folder, "desk/docs/barn/plan.txt");
  mkdirSync(dirname(copy), { recursive: true });
  // Lies exactly where the copy will go. It must be set aside under the laptop's name, not
  // overwritten.
  writeFileSync(copy, "put here by the user");
  await refresh();
  expect(readFileSync(copy, "utf8")).toBe("green");
  expect(readFileSync(join(dirname(copy), "plan (laptop).txt"), "utf8")).toBe("put here by the user");
  expect((await store.listShares()).shares).toMatchObject([{ shareId, name: "docs", from: "desk" }]);

  await tower.transport.dial({ host: "127.0.0.1", port: laptop.node.port });
  expect(await laptop.ownDevices.nameOf(tower.node.identityId)).toMatch(/^desk \([0-9a-f]{4}\)$/);

  // Differs from the first share's name in one capital alone, which would be the same directory on
  // a file system that ignores case. The second copy therefore goes below the first eight
  // characters of its share id.
  const alike = join(desk.dir, "barn/Docs");
  mkdirSync(alike, { recursive: true });
  writeFileSync(join(alike, "plan.txt"), "another one");
  const second = await share(alike);
  await refresh();
  const apart = join(folder, "desk", second.shareId.slice(0, 8), "Docs/plan.txt");
  expect(readFileSync(apart, "utf8")).toBe("another one");
  await shares.removeShare(second.shareId);

  writeFileSync(plan, "brown");
  // Both words have five letters, so the size does not give the change away; the time has to.
  utimesSync(plan, 1_900_000_000, 1_900_000_000);
  await refresh();
  expect(readFileSync(copy, "utf8")).toBe("brown");

  const file = { type: "file", size: 5, modifiedAt: 1 };
  // From received/desk/docs, the first and the third path lead up to received/out.txt, and the
  // second is absolute. The laptop must take none of them, though the list comes from a device of
  // the same user.
  answer = (operation, reply) =>
    operation === "share.browse"
      ? { entries: ["../../out.txt", "/out.txt", "a/../../../out.txt"].map((path) => ({ ...file, path })) }
      : reply;
  await refresh();
  expect(readdirSync(laptop.dir)).not.toContain("out.txt");
  expect(readdirSync(folder, { recursive: true })).not.toContain("out.txt");

  // Ending the share takes it off the laptop's list but leaves the copied files where they are.
  await shares.removeShare(shareId);
  await refresh();
  expect((await store.listShares()).shares).toEqual([]);
  expect(readFileSync(copy, "utf8")).toBe("brown");
});

test("a large and deep folder is copied whole, and both devices say when something was left out", async () => {
  const [desk, laptop] = [await start("desk"), await start("laptop")];
  const docs = join(desk.dir, "docs");
  mkdirSync(join(docs, "a/b/c/d/e"), { recursive: true });
  writeFileSync(join(docs, "a/b/c/d/e/deep.txt"), "deep");
  // Too many for one answer to a listing: further down, where the offset is taken out of the
  // requests, the copy no longer counts as whole.
  for (let at = 0; at < 210; at++) writeFileSync(join(docs, `${at}.txt`), "x");
  const [shares, store] = [desk.store, laptop.store];
  const { shareId } = await shares.createShare({ absolutePath: docs, withHandle: "@my-devices" });
  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  await desk.vaultStore.addHolder(vaultId, await laptop.asHolder());
  await laptop.vaultStore.importEnvelope(desk.vaultStore.serialize(vaultId));
  await laptop.transport.dial({ host: "127.0.0.1", port: desk.node.port });
  // The devices are connected, but no pass has run yet.
  expect((await shares.getShareStatus(shareId)).syncState).toBe("syncing");

  let node: typeof laptop.node | undefined = laptop.node;
  const refresh = laptop.follow(() => node);
  const statesAfterPass = async () => {
    await refresh();
    // The desk's state comes first, then the laptop's, both for the same share.
    return Promise.all([shares, store].map(async (side) => (await side.listShares()).shares[0]?.syncState));
  };
  const names = (root: string) => readdirSync(root, { recursive: true }).sort();
  expect(await statesAfterPass()).toEqual(["synced", "synced"]);
  expect(names(join(laptop.folder, "desk/docs"))).toEqual(names(docs));

  // Listed, but never given away.
  writeFileSync(join(docs, "..odd"), "x");
  expect(await statesAfterPass()).toEqual(["incomplete", "incomplete"]);
  rmSync(join(docs, "..odd"));
  expect(await statesAfterPass()).toEqual(["synced", "synced"]);

  // As a device of an earlier version answers: with the beginning of the share, whatever is asked.
  node = {
    ...laptop.node,
    request: (session, operation, body) =>
      laptop.node.request(session, operation, { ...(body as object), offset: undefined }),
  };
  expect(await statesAfterPass()).toEqual(["incomplete", "incomplete"]);
  // Without a node the laptop can't reach anybody, so its own view turns to offline.
  node = undefined;
  expect((await statesAfterPass())[1]).toBe("offline");
});

/**
 * Gives a desk that shares its docs and a laptop that holds the copy, both in step when this
 * returns. Tests can thus take any later difference for the result of their own steps.
 */
async function shareDocs(files: Record<string, string>) {
  const [desk, laptop] = [await start("desk"), await start("laptop")];
  const [docs, copy] = [join(desk.dir, "docs"), join(laptop.folder, "desk/docs")];
  const write = (root: string, changes: Record<string, string>) => {
    for (const [name, text] of Object.entries(changes)) {
      mkdirSync(dirname(join(root, name)), { recursive: true });
      writeFileSync(join(root, name), text);
    }
  };
  write(docs, files);
  // The process named in the file has already ended when its number is used, so the file is
  // recognisable as a leftover. The comparison at the end of this function fails if it is still
  // there.
  write(copy, { [`.corvane.${spawnSync("true").pid}.0123456789ab.tmp`]: "left by a killed process" });
  const { shareId } = await desk.store.createShare({ absolutePath: docs, withHandle: "@my-devices" });
  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  await desk.vaultStore.addHolder(vaultId, await laptop.asHolder());
  await laptop.vaultStore.importEnvelope(desk.vaultStore.serialize(vaultId));
  await laptop.transport.dial({ host: "127.0.0.1", port: desk.node.port });
  const passes = [desk.follow(), laptop.follow()];
  /** So often that what was deleted on one side is deleted on the other, too. */
  const sync = async () => {
    // Eight passes, the desk's before the laptop's in each round.
    for (let round = 0; round < 4; round++) for (const pass of passes) await pass();
  };
  // Maps each path below the root to its text. Directories do not appear, so a test that cares
  // about empty ones has to look at the names itself.
  const read = (root: string) =>
    Object.fromEntries(
      readdirSync(root, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ parentPath, name }) => join(parentPath, name))
        .map((path) => [path.slice(root.length + 1), readFileSync(path, "utf8")]),
    );
  const expectBoth = async (expected: Record<string, string>) => {
    await sync();
    expect([read(docs), read(copy)]).toEqual([expected, expected]);
  };
  await expectBoth(files);
  return { desk, laptop, docs, copy, write, read, sync, expectBoth, shareId };
}

test("a removed device no longer says that its folders are in step with the others", async () => {
  const { desk, laptop, sync } = await shareDocs({ "plan.txt": "green" });
  const photos = join(laptop.dir, "photos");
  mkdirSync(photos);
  await laptop.store.createShare({ absolutePath: photos, withHandle: "@my-devices" });
  await sync();
  const listed = async () =>
    (await laptop.store.listShares()).shares.map(({ name, syncState }) => [name, syncState]);
  expect(await listed()).toEqual(expect.arrayContaining([["photos", "synced"]]));

  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  await desk.vaultStore.removeHolder(vaultId, (await laptop.vaultStore.getDevice()).deviceId);
  // The desk alone knows of the removal so far; the delta carries it to the laptop, which must
  // learn that it is no longer a member.
  const delta = await desk.vaultStore.makeDelta(vaultId, await laptop.vaultStore.digest(vaultId));
  if (delta) await laptop.vaultStore.applyDelta(delta);
  for (const device of [desk, laptop]) device.later();
  await sync();
  // The desk's folder is gone from the list, and the laptop's own stays, without a claim to be in
  // step with anybody.
  expect(await listed()).toEqual([["photos", "offline"]]);
});

test("what is done to a copy after it was taken off the list changes nothing on the computer that it came from", async () => {
  const files = { "plan.txt": "green", "list.txt": "1" };
  const { laptop, docs, copy, write, read, sync, shareId } = await shareDocs(files);
  await laptop.store.removeShare(shareId);
  rmSync(join(copy, "list.txt"));
  write(copy, { "plan.txt": "brown, for me alone" });
  await sync();
  // The removed share is offered again by the passes, and the laptop meets it as if for the first
  // time: list.txt comes back, plan.txt is the desk's again, and the laptop's text survives under
  // another name.
  expect(read(docs)).toMatchObject(files);
  expect(read(copy)).toMatchObject(files);
  expect(Object.values(read(copy))).toContain("brown, for me alone");
});

test("changes, new files, renames and deletions reach the other side, whichever they were made on", async () => {
  const { docs, copy, write, expectBoth, desk, laptop } = await shareDocs({
    "plan.txt": "green",
    "old/a.txt": "a",
    "old/b.txt": "b",
    "list.txt": "1",
    "offer.txt": "2",
  });
  // Colons and question marks are not allowed in file names everywhere, so this also checks that
  // the name arrives unchanged.
  renameSync(join(copy, "offer.txt"), join(copy, "at 10:30, why?.txt"));
  write(copy, { "plan.txt": "brown", "new/from laptop.txt": "x" });
  write(docs, { "from desk.txt": "y" });
  rmSync(join(copy, "list.txt"));
  renameSync(join(docs, "old"), join(docs, "kept"));
  await expectBoth({
    "plan.txt": "brown",
    "new/from laptop.txt": "x",
    "from desk.txt": "y",
    "at 10:30, why?.txt": "2",
    "kept/a.txt": "a",
    "kept/b.txt": "b",
  });
  // Compares directories as well, since read() leaves them out: the emptied `old` must be gone on
  // both sides.
  expect([readdirSync(docs).sort(), readdirSync(copy).sort()]).toEqual(
    [docs, copy].map(() => ["at 10:30, why?.txt", "from desk.txt", "kept", "new", "plan.txt"]),
  );
  const states = [desk, laptop].map(async ({ store }) => (await store.listShares()).shares[0]?.syncState);
  expect(await Promise.all(states)).toEqual(["synced", "synced"]);
});

test("a file that only gets a name that is not shared stays on the other side, and both say that something is left out", async () => {
  const { docs, copy, read, write, sync, desk, laptop } = await shareDocs({
    "Pass.jpg": "scan",
    "talk.txt": "talk",
    "old.txt": "x",
  });
  const states = () =>
    Promise.all([desk, laptop].map(async ({ store }) => (await store.listShares()).shares[0]?.syncState));
  // For the other side, a file renamed to a name that is not shared looks like a deleted one, as
  // old.txt really is. Only old.txt may disappear there.
  renameSync(join(docs, "Pass.jpg"), join(docs, "ID_Pass.jpg"));
  renameSync(join(copy, "talk.txt"), join(copy, "talk.key"));
  rmSync(join(docs, "old.txt"));
  await sync();
  const expected = [
    { "ID_Pass.jpg": "scan", "talk.txt": "talk" },
    { "Pass.jpg": "scan", "talk.key": "talk" },
  ];
  expect([read(docs), read(copy)]).toEqual(expected);
  expect(await states()).toEqual(["incomplete", "incomplete"]);

  // Neither a later change nor a restart makes it a deleted one.
  write(docs, { "ID_Pass.jpg": "a better scan" });
  // From here on both know only what they have on disk, so the reason why the file was missing
  // must have been written down.
  for (const { restart } of [desk, laptop]) restart();
  await sync();
  expect(read(copy)).toEqual(expected[1]);

  // With its old name back, the file is shared again, and the scan improved in the meantime
  // reaches the copy.
  renameSync(join(docs, "ID_Pass.jpg"), join(docs, "Pass.jpg"));
  renameSync(join(copy, "talk.key"), join(copy, "talk.txt"));
  await sync();
  expect([read(docs), read(copy)]).toEqual(
    [docs, copy].map(() => ({ "Pass.jpg": "a better scan", "talk.txt": "talk" })),
  );
  expect(await states()).toEqual(["synced", "synced"]);
});

test("a file that is shared by itself stays in step under any name that this system allows", async () => {
  const { desk, laptop, sync } = await shareDocs({ "a.txt": "a" });
  // 7 × 30 = 210 bytes and another 14 for the rest, in which each curly quote takes three: 224 of
  // the 255 bytes that common file systems allow. Little can be appended to such a name, for
  // instance for a temporary file.
  const name = `${"Where: ".repeat(30)}“May”?.txt`;
  const [file, copy] = [join(desk.dir, name), join(laptop.folder, "desk", name)];
  writeFileSync(file, "green");
  await desk.store.createShare({ absolutePath: file, withHandle: "@my-devices" });
  await sync();
  // First from the original to the copy, then back. Each text differs in length from the one
  // before, so the size shows the change even when the times are close.
  for (const [from, to, text] of [
    [file, copy, "brown, nearly"],
    [copy, file, "black"],
  ] as const) {
    writeFileSync(from, text);
    await sync();
    expect(readFileSync(to, "utf8")).toBe(text);
  }
});

test("a copy stays in its place when its computer gets another name, and no other share comes into it", async () => {
  const { desk, laptop, docs, copy, write, read, shareId } = await shareDocs({ "plan.txt": "green" });
  const nameOf = vi.spyOn(laptop.ownDevices, "nameOf").mockResolvedValue("office");
  write(copy, { "plan.txt": "brown" });
  // follow() picks up nameOf when it is called, so the passes made before the spy would still use
  // the old name. Hence new ones here.
  for (const device of [laptop, desk, laptop]) await device.follow()();
  // Reads all that the laptop has received: a second directory named after `office` would show up
  // here.
  expect([read(docs), read(laptop.folder)]).toEqual([
    { "plan.txt": "brown" },
    { "desk/docs/plan.txt": "brown" },
  ]);
  const [share] = (await laptop.store.listShares()).shares;
  expect(share?.from).toBe("office");

  // Claims the very path at which the first copy lies, and must be sent to its `apart` path
  // instead.
  const offer = { id: "another", name: "docs", kind: "folder", path: copy, apart: `${copy} apart` } as const;
  const [received] = await laptop.store.receive({ from: "desk", origin: "new desk" }, [offer]);
  expect(received?.path).toBe(offer.apart);

  await desk.store.removeShare(shareId);
  await desk.store.createShare({ absolutePath: docs, withHandle: "@my-devices" });
  nameOf.mockResolvedValue("desk");
  await laptop.follow()();
  // One is the invented offer from above, the other the folder shared anew. The latter takes the
  // old copy's place again, so there is still just one file.
  expect((await laptop.store.listShares()).shares.map(({ name }) => name)).toEqual(["docs", "docs"]);
  expect(Object.keys(read(laptop.folder)), "shared anew").toEqual(["desk/docs/plan.txt"]);
});

test("what one side deletes lies in the other's trash, with the place where it was", async () => {
  const { desk, laptop, docs, copy, expectBoth, shareId } = await shareDocs({
    "old barn/a.txt": "a",
    "old barn/in/b.txt": "b",
    "plan.txt": "green",
    "new.txt": "n",
  });
  // A rename among the deletions: new.txt must neither land in the trash nor be counted.
  renameSync(join(copy, "new.txt"), join(copy, "newer.txt"));
  rmSync(join(copy, "old barn"), { recursive: true });
  rmSync(join(copy, "plan.txt"));
  await expectBoth({ "newer.txt": "n" });
  const trash = join(desk.dir, "Trash");
  const lying = readdirSync(join(trash, "files"), { recursive: true }).sort();
  // The directory lies there as a whole, with its tree, not as single files.
  expect(lying).toEqual(["old barn", "old barn/a.txt", "old barn/in", "old barn/in/b.txt", "plan.txt"]);
  // The note that desktop file managers read to put something back. The path is percent-encoded,
  // so the space becomes %20.
  const note = readFileSync(join(trash, "info/old barn.trashinfo"), "utf8");
  expect(note).toMatch(
    /^\[Trash Info\]\nPath=\S+\/docs\/old%20barn\nDeletionDate=\d{4}-\d\d-\d\dT[\d:]{8}\n$/,
  );
  // a.txt, b.txt and plan.txt; the renamed file is not among them.
  expect((await desk.store.getShare(shareId)).activity[0]?.text).toBe(
    "Deleted on laptop: 3 files, now in this computer's trash",
  );
  // The laptop's user deleted the files there, so only the desk had something to keep.
  expect(readdirSync(laptop.dir)).not.toContain("Trash");

  // As the file manager puts it back.
  renameSync(join(trash, "files/old barn"), join(docs, "old barn"));
  // The restored files have to count as new. If the earlier deletion were still held against them,
  // they would vanish again.
  await expectBoth({ "newer.txt": "n", "old barn/a.txt": "a", "old barn/in/b.txt": "b" });
});

test("a file that is taken over and deleted or changed at once is deleted or changed on the other side", async () => {
  const { desk, laptop, docs, copy, write, expectBoth } = await shareDocs({ "a.txt": "a" });
  write(docs, { "short.txt": "s", "list.txt": "1" });
  // Only the laptop has had a pass, so its copy is deleted before the desk has looked again. The
  // desk must not send short.txt once more.
  await laptop.follow()();
  rmSync(join(copy, "short.txt"));
  await expectBoth({ "a.txt": "a", "list.txt": "1" });

  // Somebody types on the laptop, and each pause saves the file.
  for (const text of ["12", "123", "1234"]) {
    write(copy, { "list.txt": text });
    // Only the desk makes passes while the file keeps changing, so it takes over several versions
    // before the laptop looks again. None of them may turn into a conflict.
    await desk.follow()();
  }
  write(copy, { "list.txt": "12345" });
  await expectBoth({ "a.txt": "a", "list.txt": "12345" });
});

test("photos that are deleted or edited as they arrive stay so, though the other side still names their old versions", async () => {
  const { desk, laptop, docs, copy, write, expectBoth } = await shareDocs({ "a.jpg": "a", "b.jpg": "b" });
  write(docs, { "a.jpg": "a, brighter", "b.jpg": "b, brighter" });
  const late: (() => Promise<unknown>)[] = [];
  const deskPass = desk.follow(() => ({
    ...desk.node,
    request: async (session, operation, body) => {
      const send = () => desk.node.request(session, operation, body);
      // Holds back what the desk reports as taken and answers with nothing; everything else goes
      // through at once.
      return operation === "share.taken" ? void late.push(send) : send();
    },
  }));
  await deskPass();
  await laptop.follow()();
  expect(late).toHaveLength(2);
  // The reports, one for each photo, arrive when the laptop already has the brighter versions.
  // They must not make it believe that the desk lacks a file or has changed it, when the laptop
  // deletes one photo and edits the other.
  for (const send of late) await send();
  rmSync(join(copy, "a.jpg"));
  write(copy, { "b.jpg": "b, brighter and cropped" });
  await expectBoth({ "b.jpg": "b, brighter and cropped" });
});

test("what one side took over just before the other was switched off is changed and deleted there, too", async () => {
  const { desk, laptop, docs, copy, write, expectBoth } = await shareDocs({ "a.txt": "a" });
  // Once with the original's side switched off and once with the copy's, since either may be the
  // one that gave the files.
  for (const [owner, folder, other, replica] of [
    [desk, docs, laptop, copy],
    [laptop, copy, desk, docs],
  ] as const) {
    write(folder, { "plan.txt": "green", "list.txt": "1" });
    await other.follow()();
    const noted = join(owner.dir, "folder-sync");
    const readNoted = () =>
      readdirSync(noted).map((name) => name.endsWith("l") && readFileSync(join(noted, name), "utf8"));
    // The notes may reach the disk after the pass has returned, and in either order, so the test
    // waits until both files are named, on separate lines. Only then does a restart stand for a
    // computer that was switched off.
    await expect.poll(() => readNoted().join()).toMatch(/list.*\n.*plan|plan.*\n.*list/);
    owner.restart();
    write(replica, { "plan.txt": "brown, nearly" });
    rmSync(join(replica, "list.txt"));
    await expectBoth({ "a.txt": "a", "plan.txt": "brown, nearly" });
    // Clears the file from both sides, so that the second round starts like the first.
    rmSync(join(docs, "plan.txt"));
    await expectBoth({ "a.txt": "a" });
  }
});

test("what is changed in a copy reaches its original, though the line was cut before that heard of the copy", async () => {
  const { laptop, docs, copy, write, expectBoth } = await shareDocs({ "a.txt": "a" });
  write(docs, { "plan.txt": "green" });
  // The laptop believes that its report was received, while the desk never hears that plan.txt was
  // taken.
  const request: typeof laptop.node.request = async (session, operation, body) =>
    operation === "share.taken" ? {} : laptop.node.request(session, operation, body);
  await laptop.follow(() => ({ ...laptop.node, request }))();
  write(copy, { "plan.txt": "brown, nearly" });
  // The desk has to see that the laptop's text follows from its own version. Otherwise it would
  // keep both, and a file named after the laptop would appear.
  await expectBoth({ "a.txt": "a", "plan.txt": "brown, nearly" });
});

test("where both sides have changed a file, both versions stay, and a change outlives a deletion", async () => {
  // Each pair of characters takes 6 bytes in UTF-8, so the long name has 41 × 6 + 4 = 250. With `
  // (laptop)` it would have 259, more than the 255 that common file systems allow. Leaving out one
  // character gives 256, still too many; leaving out two gives 253.
  const [long, shortened] = [`${"計画".repeat(41)}.txt`, `${"計画".repeat(40)} (laptop).txt`];
  const before = { "plan.txt": "green", a: "a", b: "b", c: "c", [long]: "" };
  const { docs, copy, write, expectBoth } = await shareDocs(before);
  write(docs, { "plan.txt": "brown", a: "changed on desk", [long]: "1" });
  write(copy, { "plan.txt": "nearly black", b: "changed on laptop", c: "the same", [long]: "two" });
  // Both sides now have the same new text in c, which is no conflict and must not leave a second
  // file.
  write(docs, { c: "the same" });
  rmSync(join(copy, "a"));
  rmSync(join(docs, "b"));
  await expectBoth({
    "plan.txt": "brown",
    "plan (laptop).txt": "nearly black",
    [long]: "1",
    [shortened]: "two",
    a: "changed on desk",
    b: "changed on laptop",
    c: "the same",
  });
});

test("what was done to a copy while its folder was not shared changes no original once it is shared again", async () => {
  const { desk, laptop, docs, copy, write, expectBoth, shareId } = await shareDocs({
    "plan.txt": "green",
    "list.txt": "1",
  });
  await desk.store.removeMember({ shareId, memberId: "own-devices" });
  // Lets the laptop notice that the share is gone before its copy is changed.
  await laptop.follow()();
  write(copy, { "plan.txt": "brown, shorter" });
  rmSync(join(copy, "list.txt"));
  await desk.store.createShare({ absolutePath: docs, withHandle: "@my-devices" });
  // Handled like a first meeting: the missing file comes again, and the laptop's differing text is
  // kept beside the original. Neither the deletion nor the edit is carried over.
  await expectBoth({ "plan.txt": "green", "plan (laptop).txt": "brown, shorter", "list.txt": "1" });
});

test("what a removed device did to its copies changes no original once it is let in again", async () => {
  const files = { "plan.txt": "green", "list.txt": "1", "offer.txt": "2" };
  const { desk, laptop, docs, copy, write, read, sync, expectBoth } = await shareDocs(files);
  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  const holder = await laptop.asHolder();
  await desk.vaultStore.removeHolder(vaultId, holder.id);
  const delta = await desk.vaultStore.makeDelta(vaultId, await laptop.vaultStore.digest(vaultId));
  if (delta) await laptop.vaultStore.applyDelta(delta);
  // Without this, both might still go by the membership from before the removal.
  for (const device of [desk, laptop]) device.later();
  await sync();
  rmSync(join(copy, "list.txt"));
  write(copy, { "plan.txt": "brown, shorter" });
  await sync();
  expect(read(docs)).toEqual(files);

  await desk.vaultStore.addHolder(vaultId, holder);
  // Raises `vault-imported` on the laptop, on which start() has all agreements forgotten. What was
  // deleted during the absence is thus not taken for a deletion that the desk should follow.
  await laptop.vaultStore.importEnvelope(desk.vaultStore.serialize(vaultId));
  for (const device of [desk, laptop]) device.later();
  await expectBoth({ ...files, "plan (laptop).txt": "brown, shorter" });
});

test("a computer that is put back from a backup gets what was done since, and gives no other one its old files", async () => {
  const old = { "plan.txt": "green", "list.txt": "1", "a.txt": "a" };
  const { desk, laptop, docs, copy, write, expectBoth } = await shareDocs(old);
  const since = { "plan.txt": "nearly black", "list.txt": "12", "a.txt": "a", "new.txt": "new" };
  for (const [restored, folder, other] of [
    [desk, docs, laptop],
    [laptop, copy, desk],
  ] as const) {
    write(copy, old);
    // In the second round new.txt is still there from the first, so only the old files are
    // compared.
    await expectBoth(expect.objectContaining(old));
    const putBack = restored.backUp(folder);
    // Written in the copy in both rounds: once the other computer makes the changes, once the one
    // that is put back later.
    write(copy, since);
    await expectBoth(since);
    putBack();
    // The other one may look first.
    await other.follow()();
    await expectBoth(since);
    // The restored folder lacks new.txt, which looks like a deletion but must not be carried out
    // as one.
    expect(readdirSync(other.dir)).not.toContain("Trash");
  }
});

test("an older file that its user puts in a newer one's place reaches the other side, whose trash keeps the newer", async () => {
  const { desk, docs, copy, write, sync, expectBoth } = await shareDocs({ "cover.txt": "new" });
  const date = (seconds: number) => utimesSync(join(copy, "cover.txt"), seconds, seconds);
  // As photo programs do with a picture.
  date(1_600_000_000);
  await sync();
  await sync();
  // The desk has taken over the date, to the second at least. As the contents are the same,
  // nothing was replaced and there is no trash.
  expect(statSync(join(docs, "cover.txt")).mtimeMs).toBeLessThan(1_600_000_001_000);
  expect(readdirSync(desk.dir)).not.toContain("Trash");
  write(copy, { "cover.txt": "old one" });
  // Older than the version that both sides hold. If the later date simply won, the user's choice
  // would be undone.
  date(1_500_000_000);
  await sync();
  await expectBoth({ "cover.txt": "old one" });
  expect(readFileSync(join(desk.dir, "Trash/files/cover.txt"), "utf8")).toBe("new");
  // No second file beside it: the laptop replaced a version that both had, so this is no conflict.
  expect(readdirSync(docs)).toEqual(["cover.txt"]);
});

test("small files do not wait for a large one, which begins again after an interruption", async () => {
  const { laptop, docs, copy, write, expectBoth } = await shareDocs({ "a.txt": "a" });
  // 5,000,000 bytes, enough to need many chunks.
  const large = "0123456789".repeat(500_000);
  write(docs, { "large.bin": large, "small.txt": "s" });
  let chunks = 0;
  let cut = (_: Error) => {};
  const cable = new Promise<never>((_, reject) => {
    cut = reject;
  });
  const request: typeof laptop.node.request = (session, operation, body) => {
    const isLarge = operation === "share.readChunk" && asRecord(body).filePath === "large.bin";
    // Nine chunks of the large file come through; the tenth waits for a reply that arrives only as
    // an error, when the cable is cut. Requests for other files are not counted or held up.
    return isLarge && ++chunks > 9 ? cable : laptop.node.request(session, operation, body);
  };
  // Returns although the large file is still stuck, which shows that the pass does not wait for
  // it.
  await laptop.follow(() => ({ ...laptop.node, request }))();
  expect(readFileSync(join(copy, "small.txt"), "utf8")).toBe("s");
  const underWay = async () =>
    (await laptop.store.listTransfers()).transfers.filter(({ name }) => name === "large.bin");
  await expect.poll(underWay).toMatchObject([{ direction: "download", bytesTotal: large.length }]);
  await expect.poll(() => chunks).toBe(10);
  cut(new Error("The cable is cut."));
  // Once cut, the transfer leaves the list, and the next pass with a working line may begin again.
  await expect.poll(underWay).toEqual([]);
  const files = { "a.txt": "a", "large.bin": large, "small.txt": "s" };
  // expectBoth throws until the file has arrived, and poll then calls it again, each time with
  // another eight passes.
  await expect.poll(() => expectBoth(files).then(() => "both")).toBe("both");
});

test("a large file that was only moved stays in its old place until it has come to the new one", async () => {
  const { desk, docs, copy, write, read, sync, expectBoth } = await shareDocs({ "a.txt": "a" });
  const film = "0123456789".repeat(500_000);
  const settle = (files: Record<string, string>) =>
    expect.poll(() => expectBoth(files).then(() => "both")).toBe("both");
  write(docs, { "film.bin": film });
  await settle({ "a.txt": "a", "film.bin": film });
  await sync();

  mkdirSync(join(copy, "2025"));
  renameSync(join(copy, "film.bin"), join(copy, "2025/film.bin"));
  const request: typeof desk.node.request = async (session, operation, body) => {
    // The desk can still ask for lists and so learns of the move, but it can't fetch the contents
    // for the new place.
    if (operation === "share.readChunk") throw new Error("The line is too slow.");
    return desk.node.request(session, operation, body);
  };
  const pass = desk.follow(() => ({ ...desk.node, request }));
  for (let round = 0; round < 4; round++) await pass();
  // Removing the old file first would leave the desk without any copy of the film while the line
  // is slow.
  expect(read(docs)).toEqual({ "a.txt": "a", "film.bin": film });

  await settle({ "a.txt": "a", "2025/film.bin": film });
  // The old place was given up because of a move, so the film is not treated as deleted.
  expect(readdirSync(desk.dir)).not.toContain("Trash");
});

test("photos whose move is undone stay, though the other side has carried out the move and is slow to undo it", async () => {
  const { desk, laptop, docs, copy, write, read, expectBoth } = await shareDocs({ "a.txt": "a" });
  const files = { "a.txt": "a", "trip/1.jpg": "0123456789".repeat(500_000) };
  const settle = () => expect.poll(() => expectBoth(files).then(() => "both")).toBe("both");
  write(docs, files);
  await settle();

  let isSlow = false;
  const request: typeof laptop.node.request = async (session, operation, body) => {
    if (isSlow && operation === "share.readChunk") throw new Error("The line is too slow.");
    return laptop.node.request(session, operation, body);
  };
  const [passHere, passThere] = [desk.follow(), laptop.follow(() => ({ ...laptop.node, request }))];
  renameSync(join(docs, "trip"), join(docs, "old"));
  await passThere();
  await passHere();
  // One more pass on the laptop and a look at its files, repeated until the move has been carried
  // out there.
  const carryOut = () => passThere().then(() => Object.keys(read(copy)));
  await expect.poll(carryOut).toEqual(["a.txt", "old/1.jpg"]);
  renameSync(join(docs, "old"), join(docs, "trip"));
  isSlow = true;
  // The desk has `trip` again, while the laptop still has `old` and can't fetch anything. The
  // desk's last pass sees a device without trip/1.jpg and must not follow it.
  for (const pass of [passHere, passThere, passHere]) await pass();
  expect(read(docs)).toEqual(files);
  isSlow = false;
  await settle();
});

test("a shared folder that is larger than another computer's disk leaves that one room to work", async () => {
  const { desk, laptop, docs, copy, write, read, sync, expectBoth } = await shareDocs({ "a.txt": "a" });
  const states = async () =>
    Promise.all([desk, laptop].map(async ({ store }) => (await store.listShares()).shares[0]?.syncState));
  const files = { "a.txt": "ab", "film.bin": "0123456789".repeat(20_000) };
  // The film has only 200,000 bytes and would fit easily. It is left out because of the room that
  // has to remain free, while the tiny a.txt still comes.
  laptop.disk.free = 10_000_000;
  write(docs, files);
  await sync();
  expect(read(copy)).toEqual({ "a.txt": "ab" });
  expect(await states()).toEqual(["incomplete", "incomplete"]);
  expect((await laptop.store.listTransfers()).transfers.map(({ name }) => name)).not.toContain("film.bin");
  // The other side goes on asking for weeks. None of that may fill the disk further.
  write(docs, { "a.txt": files["film.bin"] });
  const noted = join(laptop.dir, "folder-sync");
  const sizes = () => readdirSync(noted).map((name) => statSync(join(noted, name)).size);
  await sync();
  const before = sizes();
  await sync();
  // Two rounds with the same outcome must not make the laptop's notes grow, as these would
  // otherwise fill the disk bit by bit.
  expect(sizes()).toEqual(before);
  // Back to the real free space, after which the files left out arrive without any further step.
  laptop.disk.free = undefined;
  await expectBoth({ ...files, "a.txt": files["film.bin"] });
  expect(await states()).toEqual(["synced", "synced"]);
});

test("a folder that is empty all of a sudden asks before anything is deleted elsewhere", async () => {
  const files = { "a.txt": "a", "b/c.txt": "c" };
  const { docs, copy, sync, read, expectBoth, desk, laptop, shareId } = await shareDocs(files);
  const missing = async () => (await laptop.store.getShare(shareId)).missing;
  // Empties the folder but leaves the directory itself, as when all its files were deleted or its
  // disk is not there.
  for (const name of readdirSync(docs)) rmSync(join(docs, name), { recursive: true });
  await sync();
  expect(read(copy)).toEqual(files);
  // The laptop asks, as its files are the ones that would be deleted.
  expect(await missing()).toEqual({ count: 2, device: "desk" });
  // Answering no brings the files back to the emptied side.
  laptop.folderSync.answerMissing(shareId, false);
  await expectBoth(files);
  expect(await missing()).toBe(undefined);

  // A copy that was thrown away as a whole, or a folder that has moved, is no deletion of its files.
  rmSync(copy, { recursive: true });
  await expectBoth(files);
  renameSync(docs, `${docs} elsewhere`);
  await sync();
  expect(read(copy)).toEqual(files);
  renameSync(`${docs} elsewhere`, docs);

  for (const name of readdirSync(copy)) rmSync(join(copy, name), { recursive: true });
  await sync();
  expect(read(docs)).toEqual(files);
  // Now the copy was emptied, so the question stands on the desk, and yes deletes the originals.
  desk.folderSync.answerMissing(shareId, true);
  await expectBoth({});
});

test("a copy that a slow disk takes several passes to delete as a whole deletes nothing elsewhere", async () => {
  const names = Array.from({ length: 60 }, (_, at) => `${at}.jpg`);
  const files = Object.fromEntries(names.map((name) => [name, name]));
  const { desk, docs, copy, read, expectBoth } = await shareDocs(files);
  // A pass of the desk falls in the middle of the deleting, first with 12 of 60 files gone, then
  // with 24. It must not act on either at once, since it can't know yet that the whole copy is
  // going.
  for (const some of [names.slice(0, 12), names.slice(12, 24)]) {
    for (const name of some) rmSync(join(copy, name));
    await desk.follow()();
  }
  expect(read(docs)).toEqual(files);
  rmSync(copy, { recursive: true });
  await expectBoth(files);
});

test("what is done elsewhere while a folder's disk is away is there once the disk is back", async () => {
  const { docs, copy, write, sync, expectBoth, laptop } = await shareDocs({ "a.txt": "a", "b.txt": "b" });
  renameSync(docs, `${docs} on its disk`);
  // An empty directory in its place, as a mount point looks without its disk.
  mkdirSync(docs);
  await sync();
  write(copy, { "a.txt": "edited", "new.txt": "new" });
  await sync();
  // The disk returns with its old state. b.txt was never deleted, and the laptop's changes from
  // the meantime have to be added to it.
  rmSync(docs, { recursive: true });
  renameSync(`${docs} on its disk`, docs);
  await expectBoth({ "a.txt": "edited", "b.txt": "b", "new.txt": "new" });
  expect(readdirSync(laptop.dir)).not.toContain("Trash");
});

test("a folder whose last file was taken out gets the next one that is put in on the other side", async () => {
  const { docs, copy, write, sync } = await shareDocs({ "a.txt": "a" });
  // Leaves the copy empty by an ordinary deletion. The folder must stay in use, and a.txt must not
  // come back along with the next file.
  rmSync(join(copy, "a.txt"));
  await sync();
  write(docs, { "next.txt": "next" });
  await sync();
  expect(readdirSync(copy)).toEqual(["next.txt"]);
});

test("another disk's files in the place of a folder's own delete nothing unasked, and a rename needs no question", async () => {
  const names = Array.from({ length: 12 }, (_, at) => `${at}.txt`);
  const files = Object.fromEntries(names.map((name) => [`a/${name}`, name]));
  const { docs, copy, write, sync, read, expectBoth, laptop, shareId } = await shareDocs(files);
  // All 12 old paths vanish here, too, but the same files turn up under new ones, so no question
  // may hold this up.
  renameSync(join(docs, "a"), join(docs, "b"));
  const moved = Object.fromEntries(names.map((name) => [`b/${name}`, name]));
  await expectBoth(moved);
  rmSync(join(docs, "b"), { recursive: true });
  // The folder is not empty this time, so what must raise the question is that all its former
  // files are missing together.
  write(
    docs,
    Object.fromEntries(Array.from({ length: 30 }, (_, at) => [`other ${at}.txt`, "another disk's"])),
  );
  await sync();
  expect(read(copy)).toMatchObject(moved);
  expect((await laptop.store.getShare(shareId)).missing).toEqual({ count: 12, device: "desk" });
});

test("after a restart the stored shares are served again", async () => {
  const device = createTestDevice();
  onTestFinished(() => removeTestDevice(device));
  const identity = createTestIdentity();
  const laptop = await start();
  await device.store.addHolder((await device.store.ensurePersonalVault()).vaultId, await laptop.asHolder());
  // Opens the application's sync over the same vault and the same shares.json each time. Discovery
  // has no targets; the laptop is reached through the fixed peer.
  const open = () => {
    const sync = createSync({
      getVaultStore: () => device.store,
      getIdentity: () => identity,
      emit: () => undefined,
      loadPeerEngine: async () => peerEngine,
      getSharesFile: () => join(device.dir, "shares.json"),
      getFiles: () => ({ isPathPicked: () => true, isAdded: async () => false }),
      network: {
        host: "127.0.0.1",
        peers: [{ host: "127.0.0.1", port: laptop.node.port }],
        discovery: { bindHost: "127.0.0.1", listenPort: 0, targets: [] },
      },
    });
    onTestFinished(sync.stop);
    return sync.getSharesProvider();
  };
  const { shareId } = await open().createShare({ path: device.dir, withHandle: "@my-devices" });
  const restarted = open();
  // The second instance was never told of the share, so it must have read it from the file.
  // `syncing` also needs the connection to the laptop, which takes a moment.
  await expect.poll(() => restarted.getShareStatus({ shareId })).toEqual({ shareId, syncState: "syncing" });
});
