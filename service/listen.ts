/** Puts the service on a port. */
import type { Server } from "node:http";
import { serve } from "@hono/node-server";
import type { Cloud } from "./app.ts";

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
    hostname,
    port,
  }) as Server;
  // Idle connections are the client's to close. After a long request this side would close one that was just taken again.
  server.keepAliveTimeout = 0;
  // Without this hint a daemon closes its connection after four seconds, and opens a new one for every poll.
  server.prependListener("request", (_, response) => response.setHeader("keep-alive", "timeout=60"));
  return server.on("upgrade", cloud.upgrade);
}
