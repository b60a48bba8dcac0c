/** WebSockets. A handshake passes none of the HTTP guards, so host, origin and session are checked here. */
import { type IncomingMessage, STATUS_CODES } from "node:http";
import type { Duplex } from "node:stream";
import { setImmediate as nextTurn, setTimeout as sleep } from "node:timers/promises";
import { type WebSocket, WebSocketServer } from "ws";
import type { ServiceContext } from "../context.ts";
import { isOwnHost } from "../deployment.ts";
import type { Session } from "./auth/sessions.ts";
import { createSignIn } from "./auth/signIn.ts";
import { createDiskShares } from "./diskShares.ts";
import { createOpenConnections } from "./openConnections.ts";

export interface SocketUser {
  receive(text: string): void;
  /** Once the socket has closed, and all that came before has been received. */
  leave(): void;
}

/** Gets the rest of the path. It answers with what takes the open socket, or with nothing for a stranger. */
export type SocketEndpoint = (
  id: string,
  session: Session,
) => ((socket: WebSocket) => SocketUser | undefined) | undefined;

/** A larger frame closes its connection with the code 1009. */
const MAX_FRAME_BYTES = 2 * 1_024 * 1_024;
export const TRY_AGAIN_LATER = 1013;
/** A frame that holds the thread for longer keeps its account's sockets waiting, so that the others have the most of it. */
const SHORT_MS = 5;
const REST = 3;

interface AccountSockets {
  readonly sockets: Set<WebSocket>;
  /** What has arrived, in its order. */
  readonly waiting: (() => void)[];
  isServed: boolean;
  restsUntil: number;
}

export function createSockets({ config, log, use, onClose }: ServiceContext) {
  const [signIn, connections] = [use(createSignIn), use(createOpenConnections)];
  const diskShares = use(createDiskShares);
  const endpoints = new Map<string, SocketEndpoint>();
  /** Also of those who have left: whoever connects anew goes on resting. */
  const accountSockets = new Map<string, AccountSockets>();
  let server: WebSocketServer | undefined;
  onClose(() => {
    for (const socket of server?.clients ?? []) socket.terminate();
  });

  /** How long frames have held the thread in this turn of the event loop. */
  let heldMs = 0;
  let isCounting = false;

  function work(account: AccountSockets, receive: () => void): void {
    if (!isCounting)
      setImmediate(() => {
        [heldMs, isCounting] = [0, false];
      });
    isCounting = true;
    const started = performance.now();
    receive();
    const now = performance.now();
    heldMs += now - started;
    if (now - started >= SHORT_MS) account.restsUntil = now + (now - started) * REST;
  }

  /** The frames of several sockets arrive together. Between two that take long, everybody else has a turn. */
  async function serveWaiting(account: AccountSockets): Promise<void> {
    account.isServed = true;
    for (let next = account.waiting.shift(); next; next = account.waiting.shift()) {
      const isFree = () => heldMs < SHORT_MS && performance.now() >= account.restsUntil;
      if (!isFree()) for (const socket of account.sockets) socket.pause();
      while (!isFree()) {
        await sleep(Math.max(account.restsUntil - performance.now(), 0));
        await nextTurn();
      }
      work(account, next);
    }
    account.isServed = false;
    for (const socket of account.sockets) socket.resume();
  }

  /** What takes the socket, or the status of the refusal. */
  function admit({ url = "", headers: { host, origin = "", cookie }, socket }: IncomingMessage) {
    const own = `http://${host}`;
    if (!URL.canParse(own) || !isOwnHost(new URL(own).hostname, config.webOrigin)) return 421;
    const idStart = url.lastIndexOf("/") + 1;
    const endpoint = endpoints.get(url.slice(0, idStart));
    // Codex CLI tries a socket first. This status lets it ask without one at once, and others after many more tries.
    if (!endpoint) return 426;
    if (![own, config.webOrigin, ...config.desktopOrigins].includes(origin)) return 403;
    const session = signIn.sessionOfCookies(cookie);
    if (!session) return 401;
    if (!connections.hold(session, socket)) return 429;
    const accept = endpoint(url.slice(idStart), session);
    if (!accept) return 404;
    const { account_id } = session;
    return (opened: WebSocket) => {
      const own = accountSockets.get(account_id) ?? {
        sockets: new Set(),
        waiting: [],
        isServed: false,
        restsUntil: 0,
      };
      accountSockets.set(account_id, own);
      own.sockets.add(opened);
      if (own.isServed) opened.pause();
      const user = accept(opened);
      const enqueue = (receive: () => void) => {
        own.waiting.push(receive);
        if (!own.isServed) void serveWaiting(own);
      };
      opened.on("message", (data, isBinary) => {
        // The page keeps what it could not send.
        if (diskShares.isSpent(account_id)) opened.close(TRY_AGAIN_LATER);
        if (!isBinary) enqueue(() => user?.receive(String(data)));
      });
      opened.on("close", () => {
        own.sockets.delete(opened);
        enqueue(() => user?.leave());
      });
    };
  }

  return {
    /** `prefix` ends with the slash before the id. */
    serve: (prefix: string, endpoint: SocketEndpoint): void => void endpoints.set(prefix, endpoint),

    /** The HTTP server's listener for "upgrade". */
    upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void {
      connection.on("error", () => connection.destroy());
      const refuse = (status: number) =>
        connection.end(`HTTP/1.1 ${status} ${STATUS_CODES[status]}\r\nConnection: close\r\n\r\n`, () =>
          connection.destroy(),
        );
      try {
        const accept = admit(request);
        if (typeof accept === "number") return void refuse(accept);
        server ??= new WebSocketServer({
          noServer: true,
          maxPayload: MAX_FRAME_BYTES,
          // One frame of each socket in a turn of the event loop: a flood of small ones would hold everybody up.
          allowSynchronousEvents: false,
        });
        server.handleUpgrade(request, connection, head, (socket) => {
          // "close" follows every error.
          accept(socket.on("error", () => {}));
        });
      } catch (failure) {
        log(`Opening a socket failed: ${(failure as Error).stack}`);
        refuse(500);
      }
    },
  };
}
