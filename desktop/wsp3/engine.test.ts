/*
 * Runs the peer engine over real UDP sockets on the loopback address and checks what a caller sees
 * of it: both sides prove who they are, requests go in both directions, a false identity is
 * refused, a dial ends in time, and stray datagrams get no answer. Servers, sessions and plain
 * sockets put their own clean-up into one shared list, which is emptied after each test. The
 * system picks the ports, so a test has to listen before it can dial.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { afterEach, expect, test } from "vitest";
import type { AcceptedPeer, MuxOptions, PeerMux } from "#core/wsp/engineTypes.ts";
import { peerEngine } from "./engine.ts";

const { generateHybridSigningIdentity, issueDeviceCertificate, Wsp3UdpServer, wsp3UdpConnect } = peerEngine;

const ends: (() => unknown)[] = [];
afterEach(async () => {
  // splice(0) empties the list before the first clean-up runs, so one that throws is not tried
  // again after the next test.
  for (const end of ends.splice(0)) await end();
});

/**
 * Fixed seeds give the same keys on each call, so a test can work out the expected public key by
 * calling this again. One identity uses up seed and seed + 1, which is why the seeds here lie at
 * least two apart.
 */
function handshakeOf(seed: number) {
  const deviceKeys = generateHybridSigningIdentity({
    edSeed: new Uint8Array(32).fill(seed),
    dsaSeed: new Uint8Array(32).fill(seed + 1),
  });
  return { deviceKeys, deviceCert: issueDeviceCertificate(deviceKeys, new Uint8Array(16)) };
}

const served = (onRequest: MuxOptions["onRequest"]): MuxOptions => ({
  allowUnauthenticated: true,
  onRequest,
});

async function listen(
  onRequest: MuxOptions["onRequest"],
  onSession = (_mux: PeerMux, _peer: AcceptedPeer) => {},
) {
  const server = new Wsp3UdpServer({ handshake: handshakeOf(1), muxOptions: served(onRequest), onSession });
  ends.push(() => server.close());
  return server.listen(0, "127.0.0.1");
}

async function connect(
  port: number,
  onRequest: MuxOptions["onRequest"] = () => null,
  handshake = handshakeOf(5),
) {
  const session = await wsp3UdpConnect({
    host: "127.0.0.1",
    port,
    handshake,
    muxOptions: served(onRequest),
    timeoutMs: 5_000,
  });
  ends.push(() => session.mux.close());
  return session;
}

test("both sides learn the proven identity of the other and answer each other's requests", async () => {
  const accepted: [PeerMux, AcceptedPeer][] = [];
  const port = await listen(
    ({ operation, body, peerCert }) => ({
      operation,
      body,
      from: Buffer.from(peerCert.identityEdPk).toString("hex"),
    }),
    (...session) => accepted.push(session),
  );
  const { mux, peerCert } = await connect(port, async ({ operation }) => {
    // The thrown message travels back as the failure of the request, where the accepting side
    // finds it below.
    throw new Error(`E_NOT_HERE: ${operation}`);
  });
  const caller = handshakeOf(5).deviceKeys.edPublicKey;
  expect(Buffer.from(peerCert.identityEdPk)).toEqual(Buffer.from(handshakeOf(1).deviceKeys.edPublicKey));

  // The three characters take 2, 3 and 4 bytes, so the text has 9 × 9,000 = 81,000 bytes. That is
  // more than one datagram holds, and a cut between packets may fall inside a character.
  const bodies = [{ text: "ä€😀".repeat(9_000) }, [], null, 7];
  // All four are under way together, and Promise.all keeps their order, so a reply given to the
  // wrong request would show.
  const replies = await Promise.all(bodies.map((body) => mux.request("echo", body)));
  expect(replies).toEqual(
    bodies.map((body) => ({ operation: "echo", body, from: Buffer.from(caller).toString("hex") })),
  );
  const [back, info] = accepted[0] as [PeerMux, AcceptedPeer];
  expect(accepted).toHaveLength(1);
  expect(info.address).toBe("127.0.0.1");
  await expect(back.request("other", {})).rejects.toThrow("E_NOT_HERE: other");

  // Not awaited: the session is closed in the same turn, while this request is still open, and it
  // has to fail instead of hanging.
  const waiting = back.request("never", {});
  mux.close();
  await expect(waiting).rejects.toThrow();
  // The end reaches the other side over the network, hence the polling.
  await expect.poll(() => back.closed).toBe(true);
  await expect(mux.request("echo", 1)).rejects.toThrow("ended");
});

test("an identity whose keys the caller does not hold is refused", async () => {
  let sessions = 0;
  const port = await listen(
    () => null,
    () => sessions++,
  );
  // The certificate names the keys of seed 9 while the signatures come from those of seed 11, so
  // checking the proof against the certificate fails, and onSession must not have been called by
  // then.
  const stolen = handshakeOf(9);
  const thief = { deviceKeys: handshakeOf(11).deviceKeys, deviceCert: stolen.deviceCert };
  await expect(connect(port, () => null, thief)).rejects.toThrow();
  expect(sessions).toBe(0);
});

test("a dial that nobody answers ends in time, a port that is taken fails", async () => {
  // A bound socket takes the datagrams and never replies, so nothing but the dial's own limit can
  // end it. It also keeps the port taken for the second half of the test.
  const silent = createSocket("udp4").bind(0, "127.0.0.1");
  ends.push(() => silent.close());
  await once(silent, "listening");
  const { port } = silent.address();
  const dial = { host: "127.0.0.1", port, handshake: handshakeOf(5), muxOptions: served(() => null) };
  const started = performance.now();
  await expect(wsp3UdpConnect({ ...dial, timeoutMs: 300 })).rejects.toThrow("in time");
  expect(performance.now() - started).toBeLessThan(2_000);
  const server = new Wsp3UdpServer({ ...dial, onSession: () => undefined });
  ends.push(() => server.close());
  await expect(server.listen(port, "127.0.0.1")).rejects.toThrow();
});

test("an address that has not shown that it receives gets no answer longer than its question", async () => {
  const port = await listen(() => null);
  const socket = createSocket("udp4").bind(0, "127.0.0.1");
  ends.push(() => socket.close());
  await once(socket, "listening");
  const answers: Buffer[] = [];
  socket.on("message", (bytes) => answers.push(bytes));
  // 52 bytes, zero after the six of the text, which leaves 1 in byte 5.
  const knock = Buffer.alloc(52);
  knock.write("cwsp3\u0001");
  socket.send(knock, port, "127.0.0.1");
  await expect.poll(() => answers.length).toBe(1);
  expect(answers[0]?.length).toBeLessThanOrEqual(knock.length);

  // A ticket brought from another address, or altered, opens nothing; nor does noise.
  const ticket = Buffer.from(answers[0] as Buffer);
  ticket[5] = 3;
  const other = createSocket("udp4").bind(0, "127.0.0.1");
  ends.push(() => other.close());
  await once(other, "listening");
  other.on("message", (bytes) => answers.push(bytes));
  other.send(ticket, port, "127.0.0.1");
  // A single bit differs, and it comes from the address that was given the ticket, so the change
  // alone must be enough for a refusal.
  const altered = Buffer.from(ticket);
  altered[12] = (altered[12] ?? 0) ^ 1;
  socket.send(altered, port, "127.0.0.1");
  // Lengths 0, 7, 14 and so on up to 77, thus both shorter and longer than the knock.
  for (let length = 0; length < 80; length += 7) socket.send(Buffer.alloc(length, 0xff), port, "127.0.0.1");
  // Silence can't be awaited, so the test gives a wrong answer time to arrive. The connection
  // afterwards shows that the server still works.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(answers).toHaveLength(1);
  await connect(port);
});
