/**
 * Sessions over UDP. A caller first shows that it receives at the address it writes from: the server answers
 * a knock with a ticket no longer than the knock, keeps nothing, and does the costly handshake only for who
 * brings the ticket back.
 */
import { createHmac, randomBytes, randomInt, timingSafeEqual } from "node:crypto";
import UDX, { type UdxAddress, type UdxStream } from "udx-native";
import type {
  DeviceCertificate,
  PeerDial,
  PeerMux,
  PeerServer,
  PeerServerOptions,
} from "#core/wsp/engineTypes.ts";
import { createChannel } from "./channel.ts";
import { answer, greet } from "./handshake.ts";
import { createMux } from "./mux.ts";

/**
 * Five bytes, so the kind stands at offset 5 and the fields begin at 6.
 */
const MAGIC = Buffer.from("cwsp3");
const KNOCK = 1;
const TICKET = 2;
const ENTER = 3;

/** After the magic and the kind: the caller's stream id, the server's, the time and a seal over all of it. */
const AT = { caller: 6, server: 10, time: 14, seal: 20, end: 52 };
const TICKET_MS = 10_000;
const RESEND_MS = 250;
const HANDSHAKE_MS = 10_000;
/** Handshakes that may be under way at once, in all and from one address. */
const MAX_ENTERING = 64;
/**
 * Four addresses that each use their full share reach the limit of 64 for all.
 */
const MAX_ENTERING_PER_ADDRESS = 16;
/**
 * Counts streams that are still in the handshake as well as running sessions.
 */
const MAX_STREAMS = 1_024;

/**
 * The upper bound is exclusive and zero is left out; the result fits the four bytes it gets in a
 * datagram.
 */
const randomId = () => randomInt(1, 2 ** 32 - 1);

/**
 * Every kind has the same length: 5 + 1 + 4 + 4 + 6 + 32 = 52 bytes. Fields that are not filled in
 * stay zero, as in a knock, which sets only the caller's id.
 */
function datagram(kind: number): Buffer {
  const bytes = Buffer.alloc(AT.end);
  MAGIC.copy(bytes);
  bytes[MAGIC.length] = kind;
  return bytes;
}

/**
 * The exact length is checked first, so the reads at fixed offsets that follow cannot run past the
 * end.
 */
const isKind = (bytes: Buffer, kind: number) =>
  bytes.length === AT.end && bytes.subarray(0, MAGIC.length).equals(MAGIC) && bytes[MAGIC.length] === kind;

function createTickets() {
  // Made anew for each server and held only in memory, so a ticket from before a restart is not
  // accepted.
  const secret = randomBytes(32);
  // Covers the sender's address and bytes 6 to 19, but not the kind. That is why the caller can
  // turn a ticket into an `ENTER` by changing one byte and the seal still fits.
  const seal = (ticket: Buffer, { host, port }: UdxAddress) =>
    createHmac("sha256", secret)
      .update(`${host}|${port}|`)
      .update(ticket.subarray(AT.caller, AT.seal))
      .digest();
  return {
    issue(knock: Buffer, from: UdxAddress): Buffer {
      const ticket = datagram(TICKET);
      // The caller's id is echoed so that it can recognise the ticket as the answer to its own
      // knock.
      knock.copy(ticket, AT.caller, AT.caller, AT.server);
      ticket.writeUInt32LE(randomId(), AT.server);
      ticket.writeUIntLE(Date.now(), AT.time, 6);
      seal(ticket, from).copy(ticket, AT.seal);
      return ticket;
    },
    isGood(ticket: Buffer, from: UdxAddress): boolean {
      // A ticket is good up to and including 10,000 ms of age. A negative age, as after the clock
      // was set back, is refused. `timingSafeEqual` throws on unequal lengths, but `isKind` has
      // already ensured 32 bytes here.
      const age = Date.now() - ticket.readUIntLE(AT.time, 6);
      return age >= 0 && age <= TICKET_MS && timingSafeEqual(seal(ticket, from), ticket.subarray(AT.seal));
    },
  };
}

export class Wsp3UdpServer implements PeerServer {
  readonly #options: PeerServerOptions;
  readonly #udx = new UDX();
  readonly #socket = this.#udx.createSocket();
  readonly #tickets = createTickets();
  readonly #streams = new Map<number, UdxStream>();
  /**
   * Handshakes under way by host. An entry is deleted when it reaches zero, so the map does not
   * grow with each address seen.
   */
  readonly #entering = new Map<string, number>();

  constructor(options: PeerServerOptions) {
    this.#options = options;
    this.#socket.on("message", (bytes, from) => {
      if (isKind(bytes, KNOCK)) this.#socket.trySend(this.#tickets.issue(bytes, from), from.port, from.host);
      else if (isKind(bytes, ENTER) && this.#tickets.isGood(bytes, from)) void this.#enter(bytes, from);
    });
  }

  async listen(port: number, host: string): Promise<number> {
    this.#socket.bind(port, host);
    return this.#socket.address()?.port ?? port;
  }

  async close(): Promise<void> {
    for (const stream of this.#streams.values()) stream.destroy();
    await this.#socket.close();
  }

  async #enter(ticket: Buffer, { host, port }: UdxAddress): Promise<void> {
    // The id was chosen by this server and is covered by the seal. A caller repeats its `ENTER`,
    // and the repeats carry the same id, so they end at the `has` check while that stream lives.
    const id = ticket.readUInt32LE(AT.server);
    const fromHere = this.#entering.get(host) ?? 0;
    const all = [...this.#entering.values()].reduce((sum, count) => sum + count, 0);
    if (this.#streams.has(id) || this.#streams.size >= MAX_STREAMS) return;
    if (fromHere >= MAX_ENTERING_PER_ADDRESS || all >= MAX_ENTERING) return;
    // Nothing is awaited between the counting and this line, so two datagrams cannot both take the
    // last place.
    this.#entering.set(host, fromHere + 1);

    const stream = this.#udx.createStream(id);
    this.#streams.set(id, stream);
    // Without a listener, an error event on a stream would be thrown and could end the process.
    stream.on("error", () => undefined);
    stream.on("close", () => this.#streams.delete(id));
    const late = setTimeout(() => stream.destroy(), HANDSHAKE_MS);
    try {
      stream.connect(this.#socket, ticket.readUInt32LE(AT.caller), port, host);
      const channel = createChannel(stream);
      const peerCert = await answer(channel, this.#options.handshake);
      const mux = createMux(channel, peerCert, this.#options.muxOptions);
      this.#options.onSession(mux, { peerCert, address: host, port });
    } catch {
      stream.destroy();
    } finally {
      // Runs on success as well: the place among the handshakes is given back, while the stream
      // stays in `#streams` until it closes.
      clearTimeout(late);
      const left = (this.#entering.get(host) ?? 1) - 1;
      if (left > 0) this.#entering.set(host, left);
      else this.#entering.delete(host);
    }
  }
}

const callers = new UDX();

export async function wsp3UdpConnect(dial: PeerDial): Promise<{ mux: PeerMux; peerCert: DeviceCertificate }> {
  const { host, port, handshake, muxOptions, timeoutMs } = dial;
  const socket = callers.createSocket();
  socket.bind(0, "0.0.0.0");
  const id = randomId();
  const stream = callers.createStream(id);
  stream.on("error", () => undefined);
  stream.on("close", () => void socket.close());

  // The timer sends whatever this holds: the knock at first, then the `ENTER` once a ticket has
  // come. It stops with the first data from the server, which shows that the server let the caller
  // in.
  let saying = datagram(KNOCK);
  saying.writeUInt32LE(id, AT.caller);
  const say = () => socket.trySend(saying, port, host);
  const resend = setInterval(say, RESEND_MS);
  stream.once("data", () => clearInterval(resend));
  let timedOut = false;
  const late = setTimeout(() => {
    timedOut = true;
    stream.destroy();
  }, timeoutMs);

  try {
    say();
    await new Promise<void>((resolve, reject) => {
      stream.once("close", () => reject(new Error("The peer did not answer.")));
      socket.on("message", (bytes, from) => {
        const expected = isKind(bytes, TICKET) && bytes.readUInt32LE(AT.caller) === id && from.port === port;
        // Repeated knocks can bring several tickets. Only the first is used, since by then
        // `saying` is already an `ENTER`.
        if (!expected || isKind(saying, ENTER) || stream.destroyed) return;
        saying = Buffer.from(bytes);
        saying[MAGIC.length] = ENTER;
        say();
        stream.connect(socket, bytes.readUInt32LE(AT.server), port, host);
        resolve();
      });
    });
    const channel = createChannel(stream);
    const peerCert = await greet(channel, handshake);
    return { mux: createMux(channel, peerCert, muxOptions), peerCert };
  } catch (failure) {
    // Destroying the stream also closes the socket, through the close listener above. `timedOut`
    // then tells whether the deadline was the cause, so that the error says so.
    stream.destroy();
    throw timedOut ? new Error("The peer did not answer in time.") : failure;
  } finally {
    clearInterval(resend);
    clearTimeout(late);
  }
}
