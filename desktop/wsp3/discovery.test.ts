import { createSocket } from "node:dgram";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { createTestIdentity } from "#core/sync/testing/testDevice.ts";
import { beaconKeyFromIdentity, startLanDiscovery } from "#core/wsp/discovery.ts";
import { createWsp3Loader } from "#core/wsp/loader.ts";
import type { Endpoint } from "#core/wsp/node.ts";
import { peerEngine } from "./engine.ts";

const host = "127.0.0.1";

async function open(beaconKey: Uint8Array, advertised: number, targets: Endpoint[] = []) {
  const found: Endpoint[] = [];
  const discovery = await startLanDiscovery({
    loadWsp3: createWsp3Loader(async () => peerEngine),
    beaconKey,
    listenPort: 0,
    bindHost: host,
    targets,
    advertisePort: () => advertised,
    onPeer: (endpoint) => found.push(endpoint),
    intervalMs: 60_000,
  });
  onTestFinished(discovery.stop);
  return { ...discovery, found };
}

test("devices of one identity recognise each other's beacons and nobody else's", async () => {
  const identity = createTestIdentity();
  const beaconKey = await beaconKeyFromIdentity(identity);
  expect(await beaconKeyFromIdentity(identity)).toEqual(beaconKey);
  const listening = await open(beaconKey, 7_000);
  const targets = [{ host, port: listening.port }];
  await open(await beaconKeyFromIdentity(createTestIdentity()), 7_001, targets);
  await open(beaconKey, 7_000, targets);

  const socket = createSocket("udp4").bind(0, host);
  onTestFinished(() => void socket.close());
  await once(socket, "listening");
  const t = Buffer.from(peerEngine.computeRotatingLanTag({ beaconKey })).toString("hex");
  const ignored = [
    { p: 1 },
    { t, p: 0 },
    { t, p: 65_536 },
    { t, p: 1.5 },
    { t, p: "1" },
    { t: "zz", p: 1 },
    { t: 7, p: 1 },
  ];
  for (const beacon of ["", "{", "null", ...ignored.map((fields) => JSON.stringify(fields))])
    socket.send(beacon, listening.port, host);

  const other = await open(beaconKey, 7_002, targets);
  other.announce();
  await expect.poll(() => listening.found.length).toBe(2);
  expect(listening.found).toEqual([
    { host, port: 7_002 },
    { host, port: 7_002 },
  ]);
});
