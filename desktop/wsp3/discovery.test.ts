/*
 * Runs LAN discovery over real UDP sockets on the loopback address and checks which beacons lead
 * to a peer. One instance listens on a port that the system picks, and other instances or a bare
 * socket send to that port. Beacons that must be ignored go out before one that must be found, so
 * a wrongly accepted one would show up in the list of found peers. The last test needs no socket
 * and checks only the broadcast addresses worked out from network interfaces.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestIdentity } from "#core/sync/testing/testDevice.ts";
import { beaconKeyFromIdentity, listBroadcasts, startLanDiscovery } from "#core/wsp/discovery.ts";
import { createWsp3Loader } from "#core/wsp/loader.ts";
import type { Endpoint } from "#core/wsp/node.ts";
import { peerEngine } from "./engine.ts";
import { computeRotatingLanTag } from "./lanTag.ts";

const host = "127.0.0.1";

/**
 * Starts one device that stops with its test. It sends a beacon to its targets on starting, and
 * the interval of a minute keeps repeats out of the short tests.
 */
async function open(beaconKey: Uint8Array, advertised: number, targets: Endpoint[] = []) {
  const found: Endpoint[] = [];
  const onWrongClock = vi.fn();
  const discovery = await startLanDiscovery({
    loadWsp3: createWsp3Loader(async () => peerEngine),
    beaconKey,
    listenPort: 0,
    bindHost: host,
    targets,
    advertisePort: () => advertised,
    onPeer: (endpoint) => found.push(endpoint),
    onWrongClock,
    intervalMs: 60_000,
  });
  onTestFinished(discovery.stop);
  return { ...discovery, found, onWrongClock };
}

test("devices of one identity recognise each other's beacons and nobody else's", async () => {
  const identity = createTestIdentity();
  const beaconKey = await beaconKeyFromIdentity(identity);
  expect(await beaconKeyFromIdentity(identity)).toEqual(beaconKey);
  const listening = await open(beaconKey, 7_000);
  const targets = [{ host, port: listening.port }];
  await open(await beaconKeyFromIdentity(createTestIdentity()), 7_001, targets);
  // Has the listener's own key, host and port 7,000, as if the listener heard itself; the expected
  // list has no entry for it.
  await open(beaconKey, 7_000, targets);

  const socket = createSocket("udp4").bind(0, host);
  onTestFinished(() => void socket.close());
  await once(socket, "listening");
  const t = Buffer.from(peerEngine.computeRotatingLanTag({ beaconKey })).toString("hex");
  // The tag is missing, isn't hex or isn't a string, or the port isn't a whole number from 1 to
  // 65,535.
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

  // One beacon comes from starting and one from `announce`, so the same endpoint is reported
  // twice: repeats aren't filtered out.
  const other = await open(beaconKey, 7_002, targets);
  other.announce();
  await expect.poll(() => listening.found.length).toBe(2);
  expect(listening.found).toEqual([
    { host, port: 7_002 },
    { host, port: 7_002 },
  ]);
});

test.each([
  ["half an hour ahead", 0.5, true],
  ["two hours behind", -2, true],
  ["in another time zone by its own account", 9, true],
  ["four days ahead", 96, true],
  ["somebody else's", 2, false],
])("a beacon that is %s still leads to its device, and the clock is noticed", async (_, hours, isOwn) => {
  const beaconKey = await beaconKeyFromIdentity(createTestIdentity());
  const listening = await open(beaconKey, 7_000);
  const key = isOwn ? beaconKey : await beaconKeyFromIdentity(createTestIdentity());
  // The tag depends on the time, so shifting the time by the given hours imitates a sender with a
  // wrong clock.
  const t = Buffer.from(computeRotatingLanTag({ beaconKey: key }, Date.now() + hours * 3_600_000));
  const socket = createSocket("udp4").bind(0, host);
  onTestFinished(() => void socket.close());
  await once(socket, "listening");
  socket.send(JSON.stringify({ t: t.toString("hex"), p: 1 }), listening.port, host);
  // This device's clock is right. Its beacon ends the wait even when the one before it must be
  // ignored, and it adds no second call of `onWrongClock`.
  const targets = [{ host, port: listening.port }];
  await open(beaconKey, 7_002, targets);
  await expect.poll(() => listening.found.map(({ port }) => port)).toEqual(isOwn ? [1, 7_002] : [7_002]);
  expect(listening.onWrongClock).toHaveBeenCalledTimes(isOwn ? 1 : 0);
});

test("each network of this computer is addressed, also when a VPN takes the way to the internet", () => {
  const own = (address: string, netmask: string, internal = false) =>
    ({ address, netmask, internal, family: "IPv4", mac: "", cidr: null }) as const;
  const interfaces = {
    lo: [own("127.0.0.1", "255.0.0.0", true)],
    wlan0: [own("192.168.7.4", "255.255.255.0")],
    eth0: [own("10.1.70.4", "255.255.240.0")],
    wg0: [own("10.2.0.2", "255.255.255.255")],
  };
  // Loopback and the VPN's single-address network add nothing. For eth0 the mask leaves the low
  // four bits of the third byte to hosts, so 70 becomes 64 + 15 = 79.
  expect(listBroadcasts(interfaces).map(({ host }) => host)).toEqual([
    "255.255.255.255",
    "192.168.7.255",
    "10.1.79.255",
  ]);
});
