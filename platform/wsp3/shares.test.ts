import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createWsp3ShareEngine } from "../../core/files/shareEngine.ts";
import { createSharesStore } from "../../core/files/sharesStore.ts";
import { createOwnDeviceCheck } from "../../core/sync/ownDevices.ts";
import { createTestIdentity } from "../../core/sync/testDevice.ts";
import { createTestDevice, removeTestDevice } from "../../core/vault/testDevice.ts";
import { createSync } from "../../core/wiring/sync.ts";
import { createWsp3Loader } from "../../core/wsp/loader.ts";
import { createWsp3Transport, type Wsp3Transport } from "../../core/wsp/transport.ts";
import { peerEngine } from "./engine.ts";

const loadWsp3 = createWsp3Loader(async () => peerEngine);

async function start() {
  const { store: vaultStore, ...device } = createTestDevice();
  onTestFinished(() => removeTestDevice({ store: vaultStore, ...device }));
  // Engine and transport need each other: the transport is created with the engine's handlers,
  // while the engine looks up the node through these callbacks. Until the transport exists they
  // give undefined.
  let transport: Wsp3Transport | undefined;
  // The own-device check sees this clock, which stands still until `later` moves it on by a
  // minute.
  let now = Date.now();
  const engine = createWsp3ShareEngine({
    getNode: () => transport?.node,
    isOwnDevice: createOwnDeviceCheck({
      vaultStore,
      deviceOf: (peerId) => transport?.deviceOf(peerId),
      now: () => now,
    }),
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
  return { ...device, vaultStore, engine, transport, node, later };
}

test("a shared folder is open to the user's other devices, for as long as they hold the personal vault", async () => {
  const [desk, laptop, stranger] = [await start(), await start(), await start()];
  const folder = join(desk.dir, "docs");
  mkdirSync(folder);
  // Five bytes 20,000 times make the 100,000 expected as the download's size.
  writeFileSync(join(folder, "plan.txt"), "plan ".repeat(20_000));
  const shares = createSharesStore({ filePath: join(desk.dir, "shares.json"), engine: desk.engine });
  const { shareId } = await shares.createShare({ absolutePath: folder, withHandle: "@my-devices" });
  expect(await shares.getShareStatus(shareId)).toEqual({ shareId, syncState: "synced" });

  const { vaultId } = await desk.vaultStore.ensurePersonalVault();
  const holder = await laptop.asHolder();
  await desk.vaultStore.addHolder(vaultId, holder);
  const fetchPlan = async ({ transport, node, engine }: typeof laptop) => {
    await transport.dial({ host: "127.0.0.1", port: desk.node.port });
    const session = node.session(desk.node.identityId);
    // A failed connection gets its own error, so it cannot pass for the refusal that the test
    // expects from the stranger.
    if (!session) throw new Error("Not connected.");
    return engine.downloadFromPeer({ session, node, shareId, filePath: "plan.txt" });
  };
  expect((await fetchPlan(laptop)).size).toBe(100_000);
  await expect(fetchPlan(stranger)).rejects.toThrow("E_SHARE_NOT_FOUND");

  // The laptop could download a moment ago; only the removal and the minute that passes on the
  // check's clock lie between that and the refusal.
  await desk.vaultStore.removeHolder(vaultId, holder.id);
  desk.later();
  await expect(fetchPlan(laptop)).rejects.toThrow("E_SHARE_NOT_FOUND");
});

test("after a restart the stored shares are served again", async () => {
  const device = createTestDevice();
  onTestFinished(() => removeTestDevice(device));
  const identity = createTestIdentity();
  const open = () => {
    const sync = createSync({
      getVaultStore: () => device.store,
      getIdentity: () => identity,
      emit: () => undefined,
      loadPeerEngine: async () => peerEngine,
      getSharesFile: () => join(device.dir, "shares.json"),
      getFiles: () => ({ isPathPicked: () => true, listIndexed: () => ({ entries: [] }) }),
      network: { host: "127.0.0.1", discovery: { bindHost: "127.0.0.1", listenPort: 0, targets: [] } },
    });
    onTestFinished(sync.stop);
    return sync.getSharesProvider();
  };
  const { shareId } = await open().createShare({ path: device.dir, withHandle: "@my-devices" });
  const restarted = open();
  // Polled because the reopened sync may need a moment before it reports the stored share as
  // synced.
  await expect.poll(() => restarted.getShareStatus({ shareId })).toEqual({ shareId, syncState: "synced" });
});
