/**
 * The one way out of the agent browser: a proxy on this machine that connects only to what a request was
 * allowed for, and to the very addresses that were judged. Only the browser knows its password.
 */
import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, request } from "node:http";
import { type AddressInfo, connect as connectSocket, type Socket } from "node:net";
import type { Duplex } from "node:stream";

export interface WayOut {
  readonly port: number;
  readonly login: { username: string; password: string };
  close(): void;
}

export interface ProxyOptions {
  addressesOf: (origin: string) => string[] | undefined;
  connect?: (port: number, address: string) => Socket;
}

/**
 * In lower case because Node lowercases incoming header names. Left in, the first would hand the
 * proxy's password to the site.
 */
const OWN_HEADERS = ["proxy-authorization", "proxy-connection"];

export async function startProxy({ addressesOf, connect = connectSocket }: ProxyOptions): Promise<WayOut> {
  const login = { username: "corvane", password: randomBytes(24).toString("base64url") };
  const wanted = Buffer.from(
    `Basic ${Buffer.from(`${login.username}:${login.password}`).toString("base64")}`,
  );
  const isBrowser = ({ headers }: IncomingMessage) => {
    const given = Buffer.from(headers["proxy-authorization"] ?? "");
    // `timingSafeEqual` throws on buffers of different lengths, so the length is compared first. A
    // missing header becomes an empty buffer and fails there.
    return given.length === wanted.length && timingSafeEqual(given, wanted);
  };

  const server = createServer((incoming, answer) => {
    if (!isBrowser(incoming)) {
      answer.writeHead(407, { "proxy-authenticate": 'Basic realm="Corvane"' }).end();
      return;
    }
    // Once headers are out the status can no longer change, so the connection is cut instead of
    // ending as if complete.
    const refuse = () => {
      if (answer.headersSent) answer.destroy();
      else answer.writeHead(502).end();
    };
    const url = URL.canParse(incoming.url ?? "") ? new URL(incoming.url ?? "") : undefined;
    const address = url && addressesOf(url.origin)?.[0];
    if (!address) return refuse();
    const headers = Object.fromEntries(
      Object.entries(incoming.headers).filter(([name]) => !OWN_HEADERS.includes(name)),
    );
    const outgoing = request({
      method: incoming.method,
      path: url.pathname + url.search,
      headers,
      // Connecting to the judged address leaves no second name lookup that could give another one.
      // A default port reads as "", `Number("")` is 0, and 80 steps in.
      createConnection: () => connect(Number(url.port) || 80, address),
    });
    outgoing.on("error", refuse);
    outgoing.on("response", (response) => {
      answer.writeHead(response.statusCode ?? 502, response.headers);
      response.pipe(answer);
      response.on("error", refuse);
    });
    answer.on("close", () => outgoing.destroy());
    incoming.pipe(outgoing);
  });

  // `closeAllConnections` does not reach sockets handed over by CONNECT, so `close` needs its own
  // list of them.
  const tunnels = new Set<Duplex>();
  server.on("connect", (incoming: IncomingMessage, client: Duplex, head: Buffer) => {
    client.on("error", () => client.destroy());
    const deny = (status: string, ...headers: string[]) =>
      client.end([`HTTP/1.1 ${status}`, "Content-Length: 0", ...headers, "", ""].join("\r\n"));
    if (!isBrowser(incoming))
      return deny("407 Proxy Authentication Required", 'Proxy-Authenticate: Basic realm="Corvane"');
    // CONNECT names only `host:port`; the scheme is added so that it parses and is judged as an
    // https origin.
    const target = `https://${incoming.url}`;
    const url = URL.canParse(target) ? new URL(target) : undefined;
    const address = url && addressesOf(url.origin)?.[0];
    if (!address) return deny("403 Forbidden");
    const remote = connect(Number(url.port) || 443, address);
    tunnels.add(client);
    // The browser hears 200 only once the remote side is connected. `head` holds tunnel bytes that
    // arrived with the request and must go out before the piped rest.
    remote.once("connect", () => {
      client.write("HTTP/1.1 200 OK\r\n\r\n");
      remote.write(head);
      remote.pipe(client);
      client.pipe(remote);
    });
    remote.on("error", () => client.destroy());
    client.on("close", () => {
      tunnels.delete(client);
      remote.destroy();
    });
  });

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
