import { mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createReceivedShares } from "#core/files/receivedShares.ts";
import { createWsp3ShareEngine } from "#core/files/shareEngine.ts";
import { createSharesStore } from "#core/files/sharesStore.ts";
import { createOwnDevices } from "#core/sync/ownDevices.ts";
import { createTestIdentity } from "#core/sync/testing/testDevice.ts";
import { createTestDevice, removeTestDevice } from "#core/vault/testing/testDevice.ts";
import { createSync } from "#core/wiring/sync.ts";
import { createWsp3Loader } from "#core/wsp/loader.ts";
import { createWsp3Transport, type Wsp3Transport } from "#core/wsp/transport.ts";
import { peerEngine } from "./engine.ts";

const loadWsp3 = createWsp3Loader(async () => peerEngine);

async function start(deviceLabel = "A device") {
  const { store: vaultStore, ...device } = createTestDevice({ deviceLabel });
  onTestFinished(() => removeTestDevice({ store: vaultStore, ...device }));
  let transport: Wsp3Transport | undefined;
  let now = Date.now();
  const ownDevices = createOwnDevices({
    vaultStore,
    deviceOf: (peerId) => transport?.deviceOf(peerId),
    now: () => now,
  });
  const engine = createWsp3ShareEngine({
    getNode: () => transport?.node,
    isOwnDevice: (peerId) => ownDevices.isOwnDevice(peerId),
  });
  transport = await createWsp3Transport({
    vaultStore,
    loadWsp3,
    host: "127.0.0.1",
    extraHandlers: engine.handlers(),
  });
  const { node, close } = transport;
  onTestFinished(close);
  const later = () => {
    now += 60_000;
  };
  return { ...device, vaultStore, engine, transport, node, ownDevices, later };
}

test("a shared folder is open to the user's other devices, for as long as they hold the personal vault", async () => {
  const [desk, laptop, stranger] = [await start(), await start(), await start()];
  const folder = join(desk.dir, "docs");
  mkdirSync(folder);
  writeFileSync(join(folder, "plan.txt"), "plan ".repeat(20_000));
  const shares = createSharesStore({ filePath: join(desk.dir, "shares.json"), engine: desk.engine });
  const { shareId } = await shares.createShare({ absolutePath: folder, withHandle: "@my-devices" });
  expect(await shares.getShareStatus(shareId)).toEqual({ shareId, syncState: "offline" });

  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  const holder = await laptop.asHolder();
  await desk.vaultStore.addHolder(vaultId, holder);
  const fetchPlan = async ({ transport, node, engine }: typeof laptop) => {
    await transport.dial({ host: "127.0.0.1", port: desk.node.port });
    const session = node.session(desk.node.identityId);
    if (!session) throw new Error("Not connected.");
    return engine.downloadFromPeer({ session, node, shareId, filePath: "plan.txt" });
  };
  expect((await fetchPlan(laptop)).size).toBe(100_000);
  await expect(fetchPlan(stranger)).rejects.toThrow("E_SHARE_NOT_FOUND");

  await desk.vaultStore.removeHolder(vaultId, holder.id);
  desk.later();
  await expect(fetchPlan(laptop)).rejects.toThrow("E_SHARE_NOT_FOUND");
});

test("a device keeps copies of what another one of its user shares, and takes no file to another place", async () => {
  const [desk, laptop, tower] = [await start("desk"), await start("laptop"), await start("desk")];
  const docs = join(desk.dir, "docs");
  mkdirSync(join(docs, "barn"), { recursive: true });
  const plan = join(docs, "barn/plan.txt");
  writeFileSync(plan, "green");
  // Listed, but never given away.
  writeFileSync(join(docs, "..odd"), "x");
  const shares = createSharesStore({ filePath: join(desk.dir, "shares.json"), engine: desk.engine });
  const share = (path: string) => shares.createShare({ absolutePath: path, withHandle: "@my-devices" });
  const { shareId } = await share(docs);
  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  for (const device of [laptop, tower]) await desk.vaultStore.addHolder(vaultId, await device.asHolder());
  await laptop.vaultStore.importEnvelope(desk.vaultStore.serialize(vaultId));
  await laptop.transport.dial({ host: "127.0.0.1", port: desk.node.port });

  const store = createSharesStore({ filePath: join(laptop.dir, "shares.json"), engine: laptop.engine });
  const folder = join(laptop.dir, "received");
  let answer = (_operation: string, reply: unknown) => reply;
  const { refresh } = createReceivedShares({
    folder,
    store,
    engine: laptop.engine,
    getNode: () => ({
      ...laptop.node,
      request: async (session, operation, body) =>
        answer(operation, await laptop.node.request(session, operation, body)),
    }),
    nameOf: laptop.ownDevices.nameOf,
  });
  const copy = join(folder, "desk/docs/barn/plan.txt");
  mkdirSync(dirname(copy), { recursive: true });
  writeFileSync(copy, "put here by the user");
  await refresh();
  expect(readFileSync(copy, "utf8")).toBe("green");
  const [own = ""] = readdirSync(dirname(copy)).filter((name) => name.endsWith(".own"));
  expect(readFileSync(join(dirname(copy), own), "utf8")).toBe("put here by the user");
  expect((await store.listShares()).shares).toMatchObject([{ shareId, name: "docs", from: "desk" }]);

  await tower.transport.dial({ host: "127.0.0.1", port: laptop.node.port });
  expect(await laptop.ownDevices.nameOf(tower.node.identityId)).toMatch(/^desk \([0-9a-f]{4}\)$/);

  const alike = join(desk.dir, "barn/Docs");
  mkdirSync(alike, { recursive: true });
  writeFileSync(join(alike, "plan.txt"), "another one");
  const second = await share(alike);
  await refresh();
  const apart = join(folder, "desk", second.shareId.slice(0, 8), "Docs/plan.txt");
  expect(readFileSync(apart, "utf8")).toBe("another one");
  await shares.removeShare(second.shareId);

  writeFileSync(plan, "brown");
  utimesSync(plan, 1_900_000_000, 1_900_000_000);
  await refresh();
  expect(readFileSync(copy, "utf8")).toBe("brown");

  const file = { type: "file", size: 5, modifiedAt: 1 };
  answer = (operation, reply) =>
    operation === "share.browse"
      ? { entries: ["../../out.txt", "/out.txt", "a/../../../out.txt"].map((path) => ({ ...file, path })) }
      : reply;
  await refresh();
  expect(readdirSync(laptop.dir)).not.toContain("out.txt");
  expect(readdirSync(folder, { recursive: true })).not.toContain("out.txt");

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
  for (let at = 0; at < 210; at++) writeFileSync(join(docs, `${at}.txt`), "x");
  const storeOf = ({ dir, engine }: typeof desk) =>
    createSharesStore({ filePath: join(dir, "shares.json"), engine });
  const [shares, store] = [storeOf(desk), storeOf(laptop)];
  const { shareId } = await shares.createShare({ absolutePath: docs, withHandle: "@my-devices" });
  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  await desk.vaultStore.addHolder(vaultId, await laptop.asHolder());
  await laptop.vaultStore.importEnvelope(desk.vaultStore.serialize(vaultId));
  await laptop.transport.dial({ host: "127.0.0.1", port: desk.node.port });
  expect((await shares.getShareStatus(shareId)).syncState).toBe("syncing");

  const folder = join(laptop.dir, "received");
  let node: typeof laptop.node | undefined = laptop.node;
  const { refresh } = createReceivedShares({
    folder,
    store,
    engine: laptop.engine,
    getNode: () => node,
    nameOf: laptop.ownDevices.nameOf,
  });
  const statesAfterPass = async () => {
    await refresh();
    return Promise.all([shares, store].map(async (side) => (await side.listShares()).shares[0]?.syncState));
  };
  const names = (root: string) => readdirSync(root, { recursive: true }).sort();
  expect(await statesAfterPass()).toEqual(["synced", "synced"]);
  expect(names(join(folder, "desk/docs"))).toEqual(names(docs));

  writeFileSync(join(docs, "at 10:30.txt"), "x");
  expect(await statesAfterPass()).toEqual(["incomplete", "incomplete"]);
  rmSync(join(docs, "at 10:30.txt"));
  expect(await statesAfterPass()).toEqual(["synced", "synced"]);

  // As a device of an earlier version answers: with the beginning of the share, whatever is asked.
  node = {
    ...laptop.node,
    request: (session, operation, body) =>
      laptop.node.request(session, operation, { ...(body as object), offset: undefined }),
  };
  expect(await statesAfterPass()).toEqual(["incomplete", "incomplete"]);
  node = undefined;
  expect((await statesAfterPass())[1]).toBe("offline");
});

test("after a restart the stored shares are served again", async () => {
  const device = createTestDevice();
  onTestFinished(() => removeTestDevice(device));
  const identity = createTestIdentity();
  const laptop = await start();
  await device.store.addHolder((await device.store.ensurePersonalVault()).vaultId, await laptop.asHolder());
  const open = () => {
    const sync = createSync({
      getVaultStore: () => device.store,
      getIdentity: () => identity,
      emit: () => undefined,
      loadPeerEngine: async () => peerEngine,
      getSharesFile: () => join(device.dir, "shares.json"),
      getFiles: () => ({ isPathPicked: () => true, listIndexed: () => ({ entries: [] }) }),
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
  await expect.poll(() => restarted.getShareStatus({ shareId })).toEqual({ shareId, syncState: "syncing" });
});
