/**
 * The application that starts the daemon also ends it. One that was killed cannot: then the daemon ends by itself,
 * once nobody else has taken to it. So does one that nobody can reach: the application starts another one.
 */
import { existsSync } from "node:fs";
import type { Server } from "node:net";

export function endWithHost(options: {
  server: Server;
  end: () => void;
  /** The process that started this one; another one takes its place when it dies. */
  parent?: () => number;
  /** An application that has lost its connection to the daemon comes again sooner than this. */
  patienceMs?: number;
}): void {
  const { server, end, parent = () => process.ppid, patienceMs = 15_000 } = options;
  const host = parent();
  let calls = 0;
  server.on("connection", () => {
    calls++;
  });
  // Whoever clears the temporary folder takes the socket along.
  const isUnreachable = () => {
    const address = server.address();
    return process.platform !== "win32" && typeof address === "string" && !existsSync(address);
  };
  const timer = setInterval(() => {
    if (isUnreachable()) {
      clearInterval(timer);
      return end();
    }
    const unused = calls === 0;
    calls = 0;
    if (parent() === host || !unused) return;
    server.getConnections((_failure, open) => {
      if (open === 0) end();
    });
  }, patienceMs).unref();
  server.on("close", () => clearInterval(timer));
}
