/*
 * Runs the watch against real listening servers, with a check every 20 ms and a mock in place of
 * the ending. Each test first waits 70 ms, enough for several checks, to show that the daemon
 * stays, then takes away what keeps it alive.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { type AddressInfo, connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { endWithHost } from "./hostWatch.ts";

test("a daemon whose application was killed ends when nobody uses it any more", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const end = vi.fn();
  let parent = 7;
  endWithHost({ server, end, parent: () => parent, patienceMs: 20 });
  await delay(70);
  expect(end).not.toHaveBeenCalled();

  const next = connect((server.address() as AddressInfo).port, "127.0.0.1");
  await once(next, "connect");
  // A changed parent is not enough: the connection counts as a call at one check and is found open
  // at the later ones. Only its destruction brings the open count to 0.
  parent = 1;
  await delay(70);
  expect(end).not.toHaveBeenCalled();
  next.destroy();
  await vi.waitFor(() => expect(end).toHaveBeenCalled());
});

test("a daemon whose socket was cleared away ends, so that another one can be reached", async () => {
  const folder = mkdtempSync(join(tmpdir(), "host-watch-"));
  const server = createServer().listen(join(folder, "socket"));
  onTestFinished(() => {
    server.close();
    rmSync(folder, { recursive: true });
  });
  await once(server, "listening");
  const end = vi.fn();
  endWithHost({ server, end, patienceMs: 20 });
  await delay(70);
  expect(end).not.toHaveBeenCalled();
  // The parent stays the same here, so the missing socket path alone must bring the end.
  rmSync(join(folder, "socket"));
  await vi.waitFor(() => expect(end).toHaveBeenCalled());
});
