/*
 * Runs the request layer over real UDX streams on the loopback address and checks how requests and
 * sessions end: by silence, a missing answer, an unreadable reply or disuse. The last test looks
 * at what stays in memory. Each test takes a connected pair of streams, lays channels over them
 * and, where it needs one, a mux over a channel. Short beats bring the limits within fractions of
 * a second.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import UDX from "udx-native";
import { afterEach, expect, test } from "vitest";
import { createChannel } from "./channel.ts";
import { createMux } from "./mux.ts";

const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

/** Two streams that know each other, as after a handshake. */
function streams() {
  const [left, right] = [new UDX(), new UDX()];
  const sockets = [left.createSocket(), right.createSocket()] as const;
  for (const socket of sockets) socket.bind(0, "127.0.0.1");
  // Each stream has its own number and connects to that of the other, at the other's port. The
  // ports are known only once both sockets are bound.
  const pair = [left.createStream(1), right.createStream(2)] as const;
  const portOf = (at: 0 | 1) => sockets[at].address()?.port ?? 0;
  pair[0].connect(sockets[0], 2, portOf(1), "127.0.0.1");
  pair[1].connect(sockets[1], 1, portOf(0), "127.0.0.1");
  // An error event that nobody listens to would be thrown and end the test run.
  for (const stream of pair) stream.on("error", () => undefined);
  ends.push(async () => {
    for (const stream of pair) stream.destroy();
    await Promise.all(sockets.map((socket) => socket.close()));
  });
  return pair;
}

const peerCert = { identityEdPk: new Uint8Array(32), bytes: new Uint8Array(32) };
/**
 * A limit is passed on the beat after it: silence ends a session on the 4th beat (about 80 ms), a
 * request fails on the 9th (180 ms) and an unused session ends on the 11th (220 ms).
 */
const pace = { beatMs: 20, silentBeats: 3, answerBeats: 8, idleBeats: 10 };
/**
 * By default a request is never answered, as the promise does not settle.
 */
const options = { allowUnauthenticated: true, onRequest: () => new Promise(() => {}) } as const;

test("a peer that says nothing more ends the session", async () => {
  const [stream, deaf] = streams();
  // Reads what arrives but sends nothing, not even pings.
  deaf.on("data", () => undefined);
  const mux = createMux(createChannel(stream), peerCert, options, pace);
  await expect(mux.request("any", {})).rejects.toThrow("ended");
  expect(mux.closed).toBe(true);
});

test("a request without an answer fails while the session goes on", async () => {
  const [left, right] = streams();
  const mux = createMux(createChannel(left), peerCert, options, pace);
  const other = createMux(createChannel(right), peerCert, { ...options, onRequest: () => 1 }, pace);
  // Pings go on in both directions and keep the silence count at zero, so only the request's own
  // count of beats runs out.
  await expect(other.request("hangs", {})).rejects.toThrow("did not answer");
  expect(await mux.request("works", {})).toBe(1);
  expect([mux.closed, other.closed]).toEqual([false, false]);
});

test("a reply that can't be read fails the request", async () => {
  const [left, right] = streams();
  const mux = createMux(createChannel(left), peerCert, options, pace);
  const peer = createChannel(right);
  peer.onFrame((request) => {
    // Answers a request (kind 1) with a reply (kind 2) that carries the same four id bytes and a
    // body that is no JSON. Pings are left alone.
    if (request[0] === 1) peer.send(Buffer.concat([Buffer.of(2), request.subarray(1, 5), Buffer.from("{")]));
  });
  await expect(mux.request("any", {})).rejects.toThrow("ended");
});

test("an unused session ends on both sides", async () => {
  const [left, right] = streams();
  const muxes = [left, right].map((stream) => createMux(createChannel(stream), peerCert, options, pace));
  await expect.poll(() => muxes.every((mux) => mux.closed)).toBe(true);
});

test("an answered request leaves the memory also while the peer takes no replies", async () => {
  setFlagsFromString("--expose-gc");
  const collectGarbage: () => void = runInNewContext("gc");
  const [left, right] = streams();
  // Stays pending until the clean-up, so for the mux the peer takes no replies and each request
  // goes on counting as running.
  const stalled = new Promise<void>((resolve) => ends.push(resolve));
  const bodies: WeakRef<object>[] = [];
  // Keeps weak references only, since a strong one held by the test would itself keep the bodies
  // alive.
  const onRequest = ({ body }: { body: unknown }) => void bodies.push(new WeakRef(body as object));
  createMux({ ...createChannel(left), drained: () => stalled }, peerCert, { ...options, onRequest });
  const peer = createMux(createChannel(right), peerCert, options);
  for (let at = 0; at < 3; at++) await peer.request("any", [{}]);
  collectGarbage();
  expect(bodies.map((body) => body.deref())).toEqual([undefined, undefined, undefined]);
});
