/**
 * Devices of one identity meet on the local network by a small broadcast that only they can recognise. It
 * establishes no trust: who answers at the endpoint still has to prove itself.
 */
import { createHash } from "node:crypto";
import { createSocket } from "node:dgram";
import { networkInterfaces } from "node:os";
import { isRecord } from "#common/normalise.ts";
import { toHex } from "#node/sodium.ts";
import type { IdentityFacade } from "../identity/types.ts";
import { LAN_BEACON_KEY_LABEL } from "../shared/labels.ts";
import { DISCOVERY_PORT } from "../sync/errors.ts";
import type { LoadWsp3 } from "./loader.ts";
import type { Endpoint } from "./node.ts";

const BEACON_INTERVAL_MS = 5_000;
/** A tag fits for three quarters of an hour, so in these steps every clock is found that is wrong by up to a year. */
const STEP_MS = 45 * 60_000;
const WRONG_BY = Array.from({ length: 365 * 32 }, (_, at) => (at + 1) * STEP_MS).flatMap((ms) => [ms, -ms]);
/** Up to a day is looked for at each beacon; the rest of the year in turns, which takes ten minutes. */
const WRONG_BY_A_DAY = 64;
const FURTHER_AT_ONCE = 192;
/** Anybody can send a beacon that fits nothing, and the search for its time takes a while. */
const CLOCK_CHECK_MS = 1_000;
const EVERYWHERE = "255.255.255.255";

export interface LanDiscovery {
  readonly port: number;
  announce(): void;
  stop(): void;
}

export interface LanDiscoveryOptions {
  readonly loadWsp3: LoadWsp3;
  readonly beaconKey: Uint8Array;
  readonly listenPort?: number;
  readonly bindHost?: string;
  readonly targets?: readonly Endpoint[];
  readonly advertisePort: () => number;
  readonly onPeer: (endpoint: Endpoint) => void;
  /** A device of this identity is there, and its clock or this one's is wrong. It is reported to `onPeer` too. */
  readonly onWrongClock?: () => void;
  readonly intervalMs?: number;
}

function readInterfaces(): ReturnType<typeof networkInterfaces> {
  try {
    return networkInterfaces();
  } catch {
    // The system refuses while too many files are open.
    return {};
  }
}

/**
 * The general broadcast address follows the way to the internet, which a VPN takes into its tunnel. So each
 * network that this computer is in is addressed by itself too.
 */
export function listBroadcasts(interfaces = readInterfaces()): Endpoint[] {
  const networks = Object.values(interfaces)
    .flatMap((addresses = []) => addresses)
    .filter(({ family, internal, netmask }) => family === "IPv4" && !internal && netmask !== EVERYWHERE)
    .map(({ address, netmask }) => {
      const mask = netmask.split(".").map(Number);
      return address
        .split(".")
        .map((part, at) => Number(part) | (~(mask[at] ?? 255) & 255))
        .join(".");
    });
  return [...new Set([EVERYWHERE, ...networks])].map((host) => ({ host, port: DISCOVERY_PORT }));
}

/** Ed25519 signatures are the same each time, so every device that holds the identity gets the same key. */
export async function beaconKeyFromIdentity(identity: IdentityFacade): Promise<Uint8Array> {
  const { signature } = await identity.signChallenge(LAN_BEACON_KEY_LABEL);
  return createHash("sha256").update(Buffer.from(signature, "hex")).digest();
}

function readBeacon(datagram: Buffer): { tag: Buffer; port: number } | undefined {
  try {
    const beacon: unknown = JSON.parse(datagram.toString("utf8"));
    if (!isRecord(beacon) || typeof beacon.t !== "string") return undefined;
    const port = beacon.p as number;
    if (!Number.isInteger(port) || port < 1 || port > 65_535) return undefined;
    return { tag: Buffer.from(beacon.t, "hex"), port };
  } catch {
    return undefined;
  }
}

export async function startLanDiscovery({
  loadWsp3,
  beaconKey,
  listenPort = DISCOVERY_PORT,
  bindHost = "0.0.0.0",
  targets,
  advertisePort,
  onPeer,
  onWrongClock = () => undefined,
  intervalMs = BEACON_INTERVAL_MS,
}: LanDiscoveryOptions): Promise<LanDiscovery> {
  const { computeRotatingLanTag, matchRotatingLanTag } = await loadWsp3();
  const socket = createSocket({ type: "udp4", reuseAddr: true });
  await new Promise<void>((resolve, reject) => {
    socket.once("error", reject);
    socket.bind(listenPort, bindHost, () => {
      socket.off("error", reject);
      resolve();
    });
  });
  socket.on("error", () => undefined);
  try {
    socket.setBroadcast(true);
  } catch {
    // Devices that are reached one by one are still found.
  }

  let clockCheckedAt = Number.NEGATIVE_INFINITY;
  let lastWrongBy = 0;
  let further = WRONG_BY_A_DAY;
  /** Whether it is a beacon of this identity, of another time. */
  function isFromAnotherTime(tag: Buffer): boolean {
    const matchesAt = (ms: number) => matchRotatingLanTag(tag, [{ beaconKey }], Date.now() + ms);
    // Where both clocks stand within a quarter of an hour shifts what the nearest step fits.
    if ([0, STEP_MS / 3, -STEP_MS / 3].some((ms) => matchesAt(lastWrongBy + ms))) return true;
    if (performance.now() - clockCheckedAt < CLOCK_CHECK_MS) return false;
    clockCheckedAt = performance.now();
    const tried = [
      ...WRONG_BY.slice(0, WRONG_BY_A_DAY),
      ...WRONG_BY.slice(further, further + FURTHER_AT_ONCE),
    ];
    further += FURTHER_AT_ONCE;
    if (further >= WRONG_BY.length) further = WRONG_BY_A_DAY;
    const found = tried.find(matchesAt);
    lastWrongBy = found ?? lastWrongBy;
    return found !== undefined;
  }

  socket.on("message", (datagram, { address }) => {
    const beacon = readBeacon(datagram);
    if (!beacon) return;
    if (!matchRotatingLanTag(beacon.tag, [{ beaconKey }])) {
      if (!isFromAnotherTime(beacon.tag)) return;
      onWrongClock();
    }
    const isLoopback = address === "127.0.0.1" || address === "::1";
    if (isLoopback && beacon.port === advertisePort()) return;
    onPeer({ host: address, port: beacon.port });
  });

  function announce(): void {
    const beacon = JSON.stringify({ t: toHex(computeRotatingLanTag({ beaconKey })), p: advertisePort() });
    for (const { host, port } of targets ?? listBroadcasts())
      socket.send(beacon, port, host, () => undefined);
  }
  announce();
  const timer = setInterval(announce, intervalMs);
  timer.unref();

  return {
    port: socket.address().port,
    announce,
    stop() {
      clearInterval(timer);
      try {
        socket.close();
      } catch {
        // Already closed.
      }
    },
  };
}
