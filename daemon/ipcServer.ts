/** Serves the groups' commands to the peers that know the token: JSON lines over one local socket. */
import { timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type Socket } from "node:net";
import type { Args, Reply, Subscriber } from "#node/commands.ts";
import { diskFullError, isCodedError, isDiskFull } from "#node/errors.ts";
import { createLineReader, parseLine } from "#node/jsonLines.ts";
import type { ServedGroup } from "./commandGroup.ts";

/**
 * Must stay in ascending order: the version agreed on is the last one here that the peer offers
 * too.
 */
const VERSIONS = [1, 2];
const NEWEST = 2;
const MEBIBYTE = 1024 * 1024;
const REPLY_CAP = 4 * MEBIBYTE;
/** Answers of several models with their sources are longer; the chat's client takes them. */
const REPLY_CAPS: Record<string, number> = { ORCHESTRATE_CHAT: 8 * MEBIBYTE };
/** A whole source file may come in one line. */
const COMMAND_CAP = 256 * MEBIBYTE;
const STRANGER_CAP = 64 * 1024;
const STRANGER_TIMEOUT_MS = 10_000;
/** A subscriber that has stopped reading is let go before its events fill the memory. */
const UNREAD_CAP = 64 * MEBIBYTE;

export interface IpcServerOptions {
  readonly groups: readonly ServedGroup[];
  readonly token: string;
  readonly log: (message: string) => void;
}

/**
 * timingSafeEqual throws on buffers of different length, so the lengths are compared first.
 * Anything but a string is compared as empty text.
 */
function sameToken(expected: string, given: unknown): boolean {
  const [a, b] = [Buffer.from(expected), Buffer.from(typeof given === "string" ? given : "")];
  return a.length === b.length && timingSafeEqual(a, b);
}

/**
 * A peer that offers [1, 2, 3] gets 2, one that names only `protocolVersion: 1` gets 1, and one
 * with no version in common gets undefined, which refuses it.
 */
function agreedVersion(offer: Reply): number | undefined {
  const offered = Array.isArray(offer.supportedProtocolVersions)
    ? offer.supportedProtocolVersions
    : [offer.protocolVersion];
  return VERSIONS.findLast((version) => offered.includes(version));
}

const unknownCommand = (type: unknown): Reply => ({
  error: `Unknown message type: ${String(type).slice(0, 80)}`,
  code: "IPC_COMMAND_UNSUPPORTED",
});

export function createIpcServer({ groups, token, log }: IpcServerOptions) {
  // When two groups use the same name, the later group's handler replaces the earlier one.
  const commands = new Map(groups.flatMap((group) => Object.entries(group.commands ?? {})));
  const subscriptions = new Map(groups.flatMap((group) => Object.entries(group.subscriptions ?? {})));
  const peers = new Set<Socket>();

  // Errors with a code go to the peer with their message and details. Any other is logged with its
  // stack and answered in general terms, so paths and the like stay on this side.
  function failureReply(type: string, failure: unknown): Reply {
    const known = isDiskFull(failure) ? diskFullError() : failure;
    if (isCodedError(known)) return { error: known.message, code: known.code, details: known.details };
    log(`${type} failed: ${failure instanceof Error ? failure.stack : String(failure)}`);
    return { error: "The local service could not complete this action.", code: "INTERNAL_ERROR" };
  }

  // Holds the state of one connection, which only moves forward: a stranger, then authenticated,
  // then perhaps subscribed. `receive` cuts the input into lines, `authenticate` takes the first
  // message, and `handle` takes the later ones.
  function serve(socket: Socket): void {
    const reader = createLineReader(COMMAND_CAP);
    let authenticated = false;
    let received = 0;
    // Messages are chained here, so one peer's commands run one at a time and their replies keep
    // the order of the requests. `handle` catches what a command throws, because a rejected chain
    // would skip everything after it.
    let work = Promise.resolve();
    const closeListeners: (() => void)[] = [];
    const furtherCommands = new Map<string, (args: Args) => void>();
    let subscribed = false;
    const gone = new AbortController();

    const write = (message: Reply, cap = REPLY_CAP) => {
      let line = `${JSON.stringify(message)}\n`;
      // The newline counts too, and a line of exactly the cap is already withheld. The peer gets a
      // short error instead, so its request does not stay unanswered.
      if (Buffer.byteLength(line) >= cap) {
        log("A reply exceeded what its reader takes and was withheld.");
        line = `${JSON.stringify({ error: "The answer is too large to be delivered.", code: "REPLY_TOO_LARGE" })}\n`;
      }
      if (socket.writable) socket.write(line);
      if (socket.writableLength > UNREAD_CAP) socket.destroy();
    };

    function authenticate(offer: Reply): void {
      const version = agreedVersion(offer);
      if (offer.type !== "AUTH" || version === undefined || !sameToken(token, offer.token)) {
        write({ ok: false, authenticated: false, protocolVersion: NEWEST });
        // Stops listening but lets the remaining input drain, and ends after the refusal has been
        // written. The stranger's timeout stays in force, so a peer that neither sends nor leaves
        // is cut off.
        socket.off("data", receive).resume().end();
        return;
      }
      authenticated = true;
      // Zero switches the timeout off: a peer that is known may stay silent for as long as it
      // likes.
      socket.setTimeout(0);
      write({ ok: true, authenticated: true, protocolVersion: version });
    }

    async function open(type: string, args: Args): Promise<void> {
      // Collects events sent before the opening reply. A handler that sends FIRST and then returns
      // `{ watchId }` yields the `ok` line first and FIRST second; if it throws, the collected
      // events are dropped and only the failure is written.
      let early: Reply[] | undefined = [];
      const subscriber: Subscriber = {
        send: (event) => (early ? void early.push(event) : write(event)),
        // A peer may leave while the handler still waits. Its close listeners may have run by
        // then, so a late one is called at once.
        onClose: (listener) => (socket.destroyed ? listener() : void closeListeners.push(listener)),
        onCommand: (name, listener) => void furtherCommands.set(name, listener),
        end: () => socket.end(),
      };
      const fields = await subscriptions.get(type)?.(args, subscriber);
      // Set only after the handler has succeeded, so a refused subscription leaves the connection
      // open to ordinary commands.
      subscribed = true;
      write({ ok: true, ...fields });
      for (const event of early) write(event);
      early = undefined;
    }

    async function handle({ type, protocolVersion: _, ...args }: Reply): Promise<void> {
      const name = String(type);
      const command = commands.get(name);
      try {
        // From here on the connection carries events, not replies: a further command gets no
        // answer, and one without a listener is ignored.
        if (subscribed) furtherCommands.get(name)?.(args);
        else if (command) write(await command(args, { signal: gone.signal }), REPLY_CAPS[name]);
        else if (subscriptions.has(name)) await open(name, args);
        else write(unknownCommand(type));
      } catch (failure) {
        // Nobody is left to read the failure, and a command stopped by its signal would only fill
        // the log.
        if (gone.signal.aborted) return;
        // Called for its log entry alone; the reply it returns is not sent.
        if (subscribed) failureReply(name, failure);
        else write(failureReply(name, failure));
      }
    }

    function receive(piece: Buffer): void {
      received += piece.length;
      // The cap counts all bytes since the connection opened, so a stranger cannot get past it
      // with many small pieces.
      const lines = authenticated || received <= STRANGER_CAP ? reader.push(piece) : undefined;
      for (const line of lines ?? []) {
        const message = parseLine(line);
        if (message === "blank") continue;
        if (message === undefined) return void socket.destroy();
        // `authenticate` works synchronously, so commands that arrive in the same piece behind the
        // AUTH line already find the peer authenticated.
        if (authenticated) work = work.then(() => handle(message));
        else authenticate(message);
        if (!authenticated) return;
      }
      if (!lines) socket.destroy();
    }

    peers.add(socket);
    socket.setTimeout(STRANGER_TIMEOUT_MS, () => socket.destroy());
    socket.on("error", () => socket.destroy());
    socket.on("close", () => {
      peers.delete(socket);
      // Aborted before the listeners run, so commands still waiting for a model or the like learn
      // of the departure first.
      gone.abort();
      for (const listener of closeListeners) listener();
    });
    socket.on("data", receive);
  }

  const server = createServer(serve);
  return {
    server,
    /** Ends when every peer's departure has been dealt with. */
    async close(): Promise<void> {
      server.close();
      // `server.close()` leaves open connections alone, so each is destroyed here. The wait for
      // "close" is set up before the destruction, and `serve` registered its own listener earlier,
      // so the subscribers' close listeners have run when the promise resolves.
      const departures = [...peers].map((peer) => {
        const departed = once(peer, "close");
        peer.destroy();
        return departed;
      });
      await Promise.all(departures);
    },
  };
}
