/** Puts the service on a port. */
import type { IncomingMessage, Server } from "node:http";
import type { Duplex } from "node:stream";
import { serve } from "@hono/node-server";
import type { Cloud } from "./app.ts";

/** Java's own client offers HTTP/2 with each request over plain HTTP. It is answered as if it had not. */
const wantsSocket = ({ headers }: IncomingMessage) => /^websocket$/i.test(headers.upgrade ?? "");

/** Node.js knows this option since version 24.9, and its types don't. */
const SERVER_OPTIONS: object = { shouldUpgradeCallback: wantsSocket };

/**
 * Without that option Node.js hands over the bare connection for any offer, with the body unread. The request goes back into
 * it, without the offer.
 */
function answerWithoutUpgrade(server: Server, request: IncomingMessage, connection: Duplex, head: Buffer) {
  const { method, url, httpVersion, rawHeaders } = request;
  const lines = [`${method} ${url} HTTP/${httpVersion}`];
  for (let at = 0; at < rawHeaders.length; at += 2)
    if (!/^(?:upgrade|connection|http2-settings)$/i.test(rawHeaders[at] ?? ""))
      lines.push(`${rawHeaders[at]}: ${rawHeaders[at + 1]}`);
  connection.unshift(Buffer.concat([Buffer.from(`${lines.join("\r\n")}\r\n\r\n`, "latin1"), head]));
  server.emit("connection", connection);
}

export function listen(
  cloud: Cloud,
  port: number,
  { sharesGlobals = false, hostname = "127.0.0.1" } = {},
): Server {
  const server = serve({
    // Test files share their globals, so there the server may not put its own requests in their place.
    fetch: sharesGlobals
      ? ({ url, method, headers, body, signal }, env) =>
          cloud.fetch(new Request(url, { method, headers, body, signal, duplex: "half" }), env)
      : cloud.fetch,
    overrideGlobalObjects: !sharesGlobals,
    serverOptions: SERVER_OPTIONS,
    hostname,
    port,
  }) as Server;
  // Idle connections are the client's to close. After a long request this side would close one that was just taken again.
  server.keepAliveTimeout = 0;
  // Without this hint a daemon closes its connection after four seconds, and opens a new one for every poll.
  server.prependListener("request", (_, response) => response.setHeader("keep-alive", "timeout=60"));
  return server.on("upgrade", (request, connection, head) => {
    if (wantsSocket(request)) cloud.upgrade(request, connection, head);
    else answerWithoutUpgrade(server, request, connection, head);
  });
}
