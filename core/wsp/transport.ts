/**
 * Carries messages between the user's devices inside encrypted peer sessions. Devices are found at endpoints
 * given or announced, and count only once they have proved which one they are.
 */
import { WSP_DSA_SEED_CONTEXT, WSP_ED_SEED_CONTEXT } from "../shared/labels.ts";
import { unreachable } from "../sync/errors.ts";
import { keepRecent } from "../sync/recent.ts";
import type { DeviceMessage, DeviceMessageHandler, DeviceTransport } from "../sync/types.ts";
import type { VaultStore } from "../vault/types.ts";
import { createMessageJoiner, cutMessage } from "./fragments.ts";
import { type DeviceHello, knownDeviceKeys, readHello, sayHello } from "./hello.ts";
import type { LoadWsp3 } from "./loader.ts";
import { createWsp3Node, type Endpoint, type PeerHandlers, type PeerSession, type Wsp3Node } from "./node.ts";

export interface Wsp3Transport extends DeviceTransport {
  readonly node: Wsp3Node;
  port(): number;
  /** Remembers where a device was announced, until nothing answers there. */
  addPeer(endpoint: Endpoint): void;
  /** The id of the device that proved itself there. */
  dial(endpoint: Endpoint): Promise<string>;
  /** The device that proved itself to be behind this peer identity. */
  deviceOf(peerId: string): DeviceHello | undefined;
  close(): Promise<void>;
}

export interface Wsp3TransportOptions {
  readonly vaultStore: VaultStore;
  readonly loadWsp3: LoadWsp3;
  readonly host?: string;
  readonly port?: number;
  /** Endpoints that are tried for good, whether or not anything answers. */
  readonly peers?: readonly Endpoint[];
  readonly extraHandlers?: PeerHandlers;
  /** Milliseconds on a clock that is never set. */
  readonly elapsed?: () => number;
}

interface KnownDevice extends DeviceHello {
  readonly peerId: string;
  readonly session: PeerSession;
}

/** Anyone can repeat a beacon with any port, and each dial holds a socket. */
const MAX_DIALS = 16;

/** Addresses change hands, such as when a router restarts. */
const ANSWER_COUNTS_MS = 2 * 60_000;

const keyOf = ({ host, port }: Endpoint) => `${host}:${port}`;

export async function createWsp3Transport({
  vaultStore,
  loadWsp3,
  host,
  port,
  peers = [],
  extraHandlers = {},
  elapsed = () => performance.now(),
}: Wsp3TransportOptions): Promise<Wsp3Transport> {
  const devices = new Map<string, KnownDevice>();
  const endpoints = new Map<string, Endpoint>();
  const seeds = new Map(peers.map((endpoint) => [keyOf(endpoint), endpoint]));
  const announced = new Set<string>();
  /**
   * Who answered at an endpoint lately. This node does too, since its own broadcasts come back, and a device that
   * shares two networks with it is announced in both.
   */
  const answered = new Map<string, { readonly deviceId: string; readonly at: number }>();
  const dials = new Map<string, Promise<string>>();
  const listeners = new Set<DeviceMessageHandler>();
  const joinMessage = createMessageJoiner(elapsed);
  const deviceKeys = keepRecent(() => knownDeviceKeys(vaultStore), elapsed);

  const { deviceId: ownId } = await vaultStore.getDevice();

  function whoAnswered(key: string): string | undefined {
    const last = answered.get(key);
    return last && elapsed() - last.at < ANSWER_COUNTS_MS ? last.deviceId : undefined;
  }

  function sessionOf(device: KnownDevice | undefined): PeerSession | undefined {
    if (!device) return undefined;
    return device.session.mux.closed ? node.session(device.peerId) : device.session;
  }
  const isLive = (deviceId: string) => sessionOf(devices.get(deviceId)) !== undefined;
  const live = () => [...devices.keys()].filter(isLive);

  /**
   * Anyone can claim any id with a key of their own. A device that holds a vault is known by its key there;
   * another one keeps its id for as long as it is connected.
   */
  async function accept(body: unknown, session: PeerSession): Promise<string | undefined> {
    const hello = readHello(vaultStore, body, session.peerId);
    if (!hello || hello.deviceId === ownId) return undefined;
    const { deviceId, devicePublicKey, listenPort } = hello;
    const known = (await deviceKeys()).get(deviceId);
    const earlier = devices.get(deviceId);
    const expected = known ?? (sessionOf(earlier) ? earlier?.devicePublicKey : undefined);
    if (expected !== undefined && expected !== devicePublicKey) return undefined;

    // One node stands for one device.
    for (const [id, device] of devices)
      if (device.peerId === session.peerId && id !== deviceId) devices.delete(id);
    devices.set(deviceId, { ...hello, peerId: session.peerId, session });
    if (session.initiator) endpoints.set(deviceId, { host: session.address, port: session.port });
    else if (listenPort !== undefined) endpoints.set(deviceId, { host: session.address, port: listenPort });
    return deviceId;
  }

  const node = await createWsp3Node({
    loadWsp3,
    edSeed: await vaultStore.deriveSecret(WSP_ED_SEED_CONTEXT),
    dsaSeed: await vaultStore.deriveSecret(WSP_DSA_SEED_CONTEXT),
    ...(host === undefined ? {} : { host }),
    ...(port === undefined ? {} : { port }),
    handlers: {
      ...extraHandlers,
      "corvane.hello": async ({ body, session }) => {
        if (!session || !(await accept(body, session))) throw new Error("E_BAD_HELLO");
        return sayHello(vaultStore, node);
      },
      "corvane.sync": async ({ body, peerId }) => {
        const sender = deviceOf(peerId);
        if (!sender) throw new Error("E_UNKNOWN_PEER: say hello first");
        const holdsVault = (await deviceKeys()).get(sender.deviceId) === sender.devicePublicKey;
        const joined = joinMessage(peerId, body, { holdsVault });
        if (joined) deliver(joined.message as DeviceMessage, sender.deviceId);
        return { ok: true };
      },
    },
  });

  function deviceOf(peerId: string): KnownDevice | undefined {
    return [...devices.values()].find((device) => device.peerId === peerId);
  }

  function deliver(message: DeviceMessage, from: string): void {
    // One listener's trouble is neither another's nor the sender's.
    for (const listener of listeners) (async () => listener(message, from))().catch(() => undefined);
  }

  async function greet(endpoint: Endpoint): Promise<string> {
    if (dials.size >= MAX_DIALS) throw new Error("Too many devices are being dialled.");
    const session = await node.connect(endpoint);
    const isOwn = session.peerId === node.identityId;
    const deviceId = isOwn
      ? ownId
      : await accept(await node.request(session, "corvane.hello", await sayHello(vaultStore, node)), session);
    if (deviceId) answered.set(keyOf(endpoint), { deviceId, at: elapsed() });
    if (deviceId && !isOwn) return deviceId;
    session.mux.close();
    throw new Error("The other side did not prove which device it is.");
  }

  async function dial(endpoint: Endpoint): Promise<string> {
    const key = keyOf(endpoint);
    const there = live().find((id) => {
      const known = endpoints.get(id);
      return known && keyOf(known) === key;
    });
    if (there) return there;
    const last = whoAnswered(key);
    if (last === ownId) throw new Error("That endpoint is this device.");
    if (last && isLive(last)) return last;
    let dialling = dials.get(key);
    if (!dialling) {
      dialling = greet(endpoint).finally(() => dials.delete(key));
      dials.set(key, dialling);
    }
    try {
      return await dialling;
    } catch (failure) {
      if (announced.delete(key)) seeds.delete(key);
      throw failure;
    }
  }

  async function reach(deviceId: string): Promise<PeerSession> {
    const last = endpoints.get(deviceId);
    if (!isLive(deviceId) && last) await dial(last).catch(() => undefined);
    if (!isLive(deviceId)) await Promise.allSettled([...seeds.values()].map(dial));
    const session = sessionOf(devices.get(deviceId));
    if (!session) throw unreachable();
    return session;
  }

  async function deliverTo(deviceId: string, message: DeviceMessage): Promise<true> {
    const session = await reach(deviceId);
    for (const fragment of cutMessage(message)) await node.request(session, "corvane.sync", fragment);
    return true;
  }

  return {
    deviceId: ownId,
    node,
    port: () => node.port,
    kind: () => (live().length > 0 ? "direct" : "none"),
    peers: live,
    addPeer(endpoint) {
      const key = keyOf(endpoint);
      if (seeds.has(key) || whoAnswered(key) === ownId) return;
      seeds.set(key, endpoint);
      announced.add(key);
    },
    dial,
    deviceOf,
    send: deliverTo,
    /** All at once, and done with the first that has it: one device that stalls must not hold back the others. */
    async broadcast(message) {
      const sends = new Map<string, Promise<true>>();
      const sendOnce = (deviceId: string) => {
        const sending = sends.get(deviceId) ?? deliverTo(deviceId, message);
        sends.set(deviceId, sending);
        return sending;
      };
      const dialled = [...seeds.values()].map(async (endpoint) => sendOnce(await dial(endpoint)));
      await Promise.any([...live().map(sendOnce), ...dialled]).catch(() => {
        throw unreachable();
      });
    },
    onMessage(handler) {
      listeners.add(handler);
      return () => listeners.delete(handler);
    },
    async close() {
      await node.close();
      devices.clear();
      listeners.clear();
    },
  };
}
