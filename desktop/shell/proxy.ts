/**
 * The one way out of the agent browser: a proxy on this machine that connects only to what a request was
 * allowed for, and to the very addresses that were judged. Only the browser knows its password.
 */
import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, request } from "node:http";
import { type AddressInfo, connect as connectSocket, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { connectToAny } from "./connectToAny.ts";

export interface WayOut {
  readonly port: number;
  readonly login: { username: string; password: string };
  close(): void;
}

export interface ProxyOptions {
  /**
   * Asked once for each request or tunnel, with scheme, host and port; undefined refuses it.
   */
  addressesOf: (origin: string) => string[] | undefined;
  connect?: (port: number, address: string) => Socket;
}

/**
 * Meant for this proxy alone; passed on, the first would show the password to the remote server.
 */
const OWN_HEADERS = ["proxy-authorization", "proxy-connection"];
/** As much as Chromium itself takes. */
const maxHeaderSize = 256 * 1_024;

/**
 * Plain requests are read and sent on by the request handler; CONNECT requests become tunnels
 * whose bytes pass unread. Both check the password first, then get their socket from `connectTo`.
 */
export async function startProxy({ addressesOf, connect = connectSocket }: ProxyOptions): Promise<WayOut> {
  const login = { username: "corvane", password: randomBytes(24).toString("base64url") };
  const wanted = Buffer.from(
    `Basic ${Buffer.from(`${login.username}:${login.password}`).toString("base64")}`,
  );
  const isBrowser = ({ headers }: IncomingMessage) => {
    const given = Buffer.from(headers["proxy-authorization"] ?? "");
    // `timingSafeEqual` throws on unequal lengths, so the length is compared first.
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  };

  /** Undefined when no request to the origin was allowed. */
  function connectTo(url: URL | null, defaultPort: number): Promise<Socket> | undefined {
    const addresses = url && addressesOf(url.origin);
    if (!addresses) return undefined;
    return connectToAny(addresses, (address) => connect(Number(url.port) || defaultPort, address));
  }

  const server = createServer({ maxHeaderSize }, (incoming, answer) => {
    if (!isBrowser(incoming)) {
      answer.writeHead(407, { "proxy-authenticate": 'Basic realm="Corvane"' }).end();
      return;
    }
    // Once headers are out no status can follow, so breaking the connection is the only way left
    // to show the failure.
    const refuse = () => {
      if (answer.headersSent) answer.destroy();
      else answer.writeHead(502).end();
    };
    const url = URL.parse(incoming.url ?? "");
    const connecting = connectTo(url, 80);
    if (!url || !connecting) return refuse();
    const headers = Object.fromEntries(
      Object.entries(incoming.headers).filter(([name]) => !OWN_HEADERS.includes(name)),
    );
    connecting
      .then((remote) => {
        // The browser may give up while the connection is being made. Its "close" has then passed,
        // and the listener below would never free the socket.
        if (answer.destroyed) return void remote.destroy();
        answer.on("close", () => remote.destroy());
        const path = url.pathname + url.search;
        const outgoing = request({
          method: incoming.method,
          path,
          headers,
          maxHeaderSize,
          // Uses the socket already connected to a judged address, so the host name is not looked
          // up again.
          createConnection: () => remote,
        });
        outgoing.on("error", refuse);
        outgoing.on("response", (response) => {
          response.on("error", refuse);
          try {
            answer.writeHead(response.statusCode ?? 502, response.headers);
          } catch {
            // Node.js reads statuses and headers that it refuses to write.
            return refuse();
          }
          response.pipe(answer);
        });
        incoming.pipe(outgoing);
      })
      .catch(refuse);
  });

  // `closeAllConnections` does not reach sockets handed over by CONNECT, so `close` needs its own
  // list.
  const tunnels = new Set<Duplex>();
  server.on("connect", (incoming: IncomingMessage, client: Duplex, head: Buffer) => {
    // Node.js throws an "error" event that nobody listens to, which would end the process.
    client.on("error", () => client.destroy());
    // There is no response object here, only the raw socket. The two empty strings make the blank
    // line that ends the headers.
    const deny = (status: string, ...headers: string[]) =>
      client.end([`HTTP/1.1 ${status}`, "Content-Length: 0", ...headers, "", ""].join("\r\n"));
    if (!isBrowser(incoming))
      return deny("407 Proxy Authentication Required", 'Proxy-Authenticate: Basic realm="Corvane"');
    const connecting = connectTo(URL.parse(`https://${incoming.url}`), 443);
    if (!connecting) return deny("403 Forbidden");
    tunnels.add(client);
    client.on("close", () => tunnels.delete(client));
    connecting.then(
      (remote) => {
        if (client.destroyed) return void remote.destroy();
        remote.on("error", () => client.destroy());
        client.on("close", () => remote.destroy());
        client.write("HTTP/1.1 200 OK\r\n\r\n");
        // `head` holds bytes that arrived together with the request; they must go out before the
        // piped ones.
        remote.write(head);
        remote.pipe(client);
        client.pipe(remote);
      },
      () => client.destroy(),
    );
  });

  // Port 0 lets the system pick a free one, known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    port: (server.address() as AddressInfo).port,
    login,
    close() {
      server.close();
      server.closeAllConnections();
      for (const tunnel of tunnels) tunnel.destroy();
    },
  };
}
