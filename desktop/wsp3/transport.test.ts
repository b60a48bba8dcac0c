/*
 * Runs transports against each other over real loopback sockets, within one process, and checks
 * delivery, size limits, redialling and who may speak for which device. A test makes devices with
 * their own stores, opens a transport on each, and reads what arrived from the array that `heard`
 * fills. Where a well-behaved transport would not do, `stranger` connects a bare node that sends
 * chosen operations and claims. Devices, transports and nodes register their own cleanup in the
 * shared `ends`, which is run after each test.
 */
import { afterEach, expect, test } from "vitest";
import type { DeviceMessage } from "#core/sync/types.ts";
import { createTestDevice, removeTestDevice } from "#core/vault/testing/testDevice.ts";
import type { VaultDevice, VaultStore } from "#core/vault/types.ts";
import { createWsp3Loader } from "#core/wsp/loader.ts";
import { createWsp3Node, type Endpoint, type PeerHandlers } from "#core/wsp/node.ts";
import { createWsp3Transport, type Wsp3Transport } from "#core/wsp/transport.ts";
import { peerEngine } from "./engine.ts";

const loadWsp3 = createWsp3Loader(async () => peerEngine);
/**
 * `splice(0)` empties this list as it hands it over, so cleanup from one test is not run again
 * after the next. The entries run one at a time, in the order they were added.
 */
const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

type Device = VaultDevice & { readonly vaultStore: VaultStore };

async function createDevice(): Promise<Device> {
  const device = createTestDevice();
  ends.push(() => removeTestDevice(device));
  return { ...(await device.store.getDevice()), vaultStore: device.store };
}

/**
 * `extra` is spread last, so a test can replace the loopback host or put a clock of its own in
 * place of the real one.
 */
async function open(
  device: Device,
  peers: Endpoint[] = [],
  extra: { extraHandlers?: PeerHandlers; elapsed?: () => number; host?: string } = {},
) {
  const transport = await createWsp3Transport({
    vaultStore: device.vaultStore,
    loadWsp3,
    host: "127.0.0.1",
    peers,
    ...extra,
  });
  ends.push(() => transport.close());
  return transport;
}
const at = (transport: Wsp3Transport): Endpoint => ({ host: "127.0.0.1", port: transport.port() });

/**
 * The array is live: it is returned empty and grows as messages arrive. Take it before the send
 * that it should witness.
 */
function heard(transport: Wsp3Transport) {
  const messages: [DeviceMessage, string][] = [];
  transport.onMessage((message, from) => void messages.push([message, from]));
  return messages;
}

/** A node of its own that speaks the device operations by hand. */
async function stranger(number: number, transport: Wsp3Transport, handlers: PeerHandlers = {}) {
  // Number 7 becomes "07" repeated 32 times, which is 64 hex digits or 32 bytes. The same number
  // gives the same seeds again.
  const seed = number.toString(16).padStart(2, "0").repeat(32);
  const node = await createWsp3Node({
    loadWsp3,
    edSeed: seed,
    dsaSeed: seed,
    host: "127.0.0.1",
    handlers,
  });
  ends.push(() => node.close());
  const session = await node.connect(at(transport));
  const request = (operation: string, body: unknown) => node.request(session, operation, body);
  // The signature is made by `device` and covers both ids, and the public key sent is also that of
  // `device`. Passing another `deviceId` or `nodeId` therefore builds a claim that does not fit
  // its proof.
  async function hello(device: Device, deviceId = device.deviceId, nodeId = node.identityId) {
    const { signature } = await device.vaultStore.signWithDevice(`corvane-hello-v1|${nodeId}|${deviceId}`);
    return request("corvane.hello", {
      deviceId,
      devicePublicKey: device.publicKey,
      label: "x",
      sig: signature,
    });
  }
  return { node, request, hello };
}

test("a message reaches the device it names, from either side, up to the largest and no further", async () => {
  const [a, b] = [await createDevice(), await createDevice()];
  // Only a device that holds a vault may send the largest.
  for (const [{ vaultStore }, other] of [
    [a, b],
    [b, a],
  ] as const)
    await vaultStore.addHolder((await vaultStore.ensurePersonalVault()).vaultId, {
      ...other,
      id: other.deviceId,
    });
  const left = await open(a);
  const right = await open(b, [at(left)]);
  const [atLeft, atRight] = [heard(left), heard(right)];
  expect(right.kind()).toBe("none");

  // The empty message takes 24 bytes as JSON. "x" is one byte and needs no escaping, so
  // `sized(24_576)` carries 24,552 of them and comes out at exactly the size asked for.
  const bare = Buffer.byteLength(JSON.stringify({ type: "big", text: "" }));
  const sized = (bytes: number) => ({ type: "big", text: "x".repeat(bytes - bare) });
  // One size, the same plus one byte, and 1,500 times the first. The last is the largest that
  // passes: one byte more is rejected below with `MESSAGE_TOO_LARGE`.
  const sizes = [24_576, 24_577, 36_864_000];
  for (const size of sizes) expect(await right.send(a.deviceId, sized(size))).toBe(true);
  // Comparing length and sender instead of the text keeps megabytes out of a failure's output. The
  // order of arrival is checked too, and a message delivered twice would fail.
  expect(atLeft.map(([message, from]) => [JSON.stringify(message).length, from])).toEqual(
    sizes.map((size) => [size, b.deviceId]),
  );
  await expect(right.send(a.deviceId, sized(36_864_001))).rejects.toMatchObject({
    code: "MESSAGE_TOO_LARGE",
    message: "That message is too large to send.",
  });

  // `left` was opened without endpoints, so it can answer only because `right` has connected to
  // it.
  await left.send(b.deviceId, { type: "back" });
  expect(atRight).toEqual([[{ type: "back" }, a.deviceId]]);
  expect([right.kind(), right.peers(), left.peers()]).toEqual(["direct", [a.deviceId], [b.deviceId]]);
  await expect(left.send("nobody", { type: "x" })).rejects.toMatchObject({ code: "TRANSPORT_UNAVAILABLE" });
});

test("a device found again after its session ended; an announced endpoint is forgotten when nothing answers", async () => {
  const [a, b] = [await createDevice(), await createDevice()];
  const left = await open(a);
  const right = await open(b);
  right.addPeer(at(left));
  expect(await right.dial(at(left))).toBe(a.deviceId);
  // Dialling a connected device again must not open a second session, which the count on the other
  // side shows.
  await right.dial(at(left));
  expect(left.node.liveSessions()).toHaveLength(1);

  // The session is cut from the left side. Waiting until `right` has noticed makes sure that the
  // next send starts without a live session and has to bring the connection back.
  for (const session of left.node.liveSessions()) session.mux.close();
  await expect.poll(() => right.kind()).toBe("none");
  const atRight = heard(right);
  await left.send(b.deviceId, { type: "again" });
  expect(atRight).toHaveLength(1);

  await left.close();
  await expect.poll(() => right.kind()).toBe("none");
  // The first broadcast after the close may still spend time on the old endpoint. The second is
  // timed: failing within a second shows that it no longer waits for an address where nothing
  // answers.
  await expect(right.broadcast({ type: "x" })).rejects.toMatchObject({ code: "TRANSPORT_UNAVAILABLE" });
  const started = performance.now();
  await expect(right.broadcast({ type: "x" })).rejects.toMatchObject({ code: "TRANSPORT_UNAVAILABLE" });
  expect(performance.now() - started).toBeLessThan(1_000);
});

test("a flood of announced endpoints does not use up the sockets", async () => {
  const transport = await open(await createDevice());
  let refused = 0;
  // Of 100 dials started in one go, 84 are turned away, so 16 may be under way at once. Dials that
  // fail for another reason are caught as well but not counted.
  for (let port = 1; port <= 100; port++)
    transport.dial({ host: "127.0.0.1", port }).catch(({ message }) => {
      if (message.startsWith("Too many")) refused++;
    });
  await expect.poll(() => refused).toBe(84);
});

test("its own endpoint is left alone until another device may have that address", async () => {
  // The transport reads this variable as its clock, so two minutes pass without waiting.
  let now = 0;
  const only = await open(await createDevice(), [], { elapsed: () => now });
  // The two messages tell the cases apart. The first dial is really tried and fails on the proof;
  // the second is refused from what was learned. Once the clock stands at 120,000 the first
  // message returns, so the address was tried again.
  await expect(only.dial(at(only))).rejects.toThrow("did not prove");
  await expect(only.dial(at(only))).rejects.toThrow("is this device");
  expect(only.kind()).toBe("none");
  now = 120_000;
  await expect(only.dial(at(only))).rejects.toThrow("did not prove");
});

test("a device that is announced in two networks is not dialled again and again", async () => {
  const [left, right] = [
    await open(await createDevice(), [], { host: "0.0.0.0" }),
    await open(await createDevice()),
  ];
  // `left` listens on the wildcard address, so both loopback addresses lead to the same device and
  // port.
  const addresses = ["127.0.0.1", "127.0.0.2"].map((host) => ({ host, port: left.port() }));
  for (const address of addresses) await right.dial(address);
  // Taken after both addresses were dialled once. `toBe` compares the object itself, so a session
  // replaced during the second round would fail even if it led to the same device.
  const session = right.node.session(left.node.identityId);
  for (const address of addresses) expect(await right.dial(address)).toBe(left.deviceId);
  expect(right.node.session(left.node.identityId)).toBe(session);
});

test("a broadcast is not held back by a peer that stalls", async () => {
  const transport = await open(await createDevice());
  const other = await open(await createDevice());
  // This handler's promise never settles, so a broadcast that waited for each peer would hang here
  // until the test timed out. The hello is needed to make the stranger a known device that
  // broadcasts go to.
  const { hello } = await stranger(7, transport, { "corvane.sync": () => new Promise(() => undefined) });
  await hello(await createDevice());
  await transport.dial(at(other));
  const messages = heard(other);
  await transport.broadcast({ type: "pair-request" });
  expect(messages).toHaveLength(1);
});

test("nobody speaks for another device", async () => {
  const holder = await createDevice();
  const own = await createDevice();
  const { vaultId } = await own.vaultStore.ensurePersonalVault();
  await own.vaultStore.addHolder(vaultId, { ...holder, id: holder.deviceId });
  const transport = await open(own);
  const messages = heard(transport);
  const { node, hello, request } = await stranger(7, transport);
  const thief = await createDevice();
  const connected = await createDevice();
  const other = await open(connected);
  await other.dial(at(transport));

  // In the first two rows the thief's own key and signature come with someone else's id. The third
  // is genuinely signed but names the receiving device itself. The fourth is the holder's real
  // signature, made for a different node than the one that presents it.
  const refused: [string, () => Promise<unknown>][] = [
    ["a holder of a vault", () => hello(thief, holder.deviceId)],
    ["a device that is connected", () => hello(thief, connected.deviceId)],
    ["this device itself", () => hello(own)],
    ["a proof made for another node", () => hello(holder, holder.deviceId, transport.node.identityId)],
    ["no proof", () => request("corvane.hello", { deviceId: "x", devicePublicKey: "00", sig: "00" })],
  ];
  for (const [claim, say] of refused) await expect(say(), claim).rejects.toThrow("E_BAD_HELLO");
  await expect(request("corvane.sync", {})).rejects.toThrow("E_UNKNOWN_PEER: say hello first");
  // The first two are names that a plain object inherits, so a handler lookup must not find them
  // through the prototype.
  for (const name of ["toString", "__proto__", "share.list"])
    await expect(request(name, {})).rejects.toThrow(`E_WSP3_UNSUPPORTED_OP: ${name}`);

  // With a matching proof the same node is accepted as the holder. Its next hello replaces that,
  // so the thief is listed afterwards and the holder is not.
  await hello(holder);
  expect(transport.deviceOf(node.identityId)?.deviceId).toBe(holder.deviceId);
  await hello(thief);
  expect(transport.peers().sort()).toEqual([connected.deviceId, thief.deviceId].sort());
  // A whole message in one piece: index 0 of 1, with the JSON in base64. The sender reported is
  // the device of the latest hello, not anything in the body.
  await request("corvane.sync", { id: "m", i: 0, n: 1, d: Buffer.from('{"type":"t"}').toString("base64") });
  expect(messages).toEqual([[{ type: "t" }, thief.deviceId]]);
});

test("without an engine the node says so and a later load tries again", async () => {
  // The first load fails and must not be remembered. The two that follow run together and share
  // one attempt, so the counter ends at 2 and not 3.
  let loads = 0;
  const load = createWsp3Loader(async () => {
    if (loads++ === 0) throw new Error("no binary for this system");
    return peerEngine;
  });
  await expect(load()).rejects.toMatchObject({
    code: "WSP_UNAVAILABLE",
    message: "The WSP/3 engine is not installed in this build.",
    cause: { message: "no binary for this system" },
  });
  expect(await Promise.all([load(), load()])).toEqual([peerEngine, peerEngine]);
  expect(loads).toBe(2);
});

test("a device that holds no vault gets no room for a large message", async () => {
  const left = await open(await createDevice());
  const right = await open(await createDevice(), [at(left)]);
  // 26,000,000 characters are below the 36,864,000 bytes that a send accepts, so the refusal comes
  // from the lack of room and not from `MESSAGE_TOO_LARGE`.
  await expect(right.send(left.deviceId, { type: "large", text: "x".repeat(26_000_000) })).rejects.toThrow(
    "E_TOO_MANY_PENDING",
  );
});
