/*
 * Drives the server through the real client over a socket in a temporary folder. One group of
 * made-up handlers serves both tests: some fail in a chosen way, and a subscription records what
 * reaches it, so that replies, log and closing can be compared. Server, client and mocks are
 * shared, so the second test relies on `closed` not having been called before it.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createDriftwellIpcClient } from "#core/runtime/driftwellIpcClient.ts";
import { withoutTypes } from "#core/runtime/testing/testClient.ts";
import { refuseCommand } from "#node/commands.ts";
import type { ServedGroup } from "./commandGroup.ts";
import { createIpcServer } from "./ipcServer.ts";

const folder = mkdtempSync(join(tmpdir(), "ipc-server-"));
const endpoint = join(folder, "socket");
const client = withoutTypes(createDriftwellIpcClient({ endpoint, readToken: () => "token" }));
const log = vi.fn();
const closed = vi.fn();
const results: unknown[] = [];

const group: ServedGroup = {
  commands: {
    FAIL: () => {
      throw new Error("/secret/path is missing");
    },
    REFUSE: async () => {
      throw refuseCommand("NOT_NOW", "Not now.");
    },
    // 5,000,000 characters exceed the 4 MiB (4,194,304 bytes) that an ordinary reply may take.
    HUGE: () => ({ text: "x".repeat(5_000_000) }),
  },
  subscriptions: {
    async WATCH({ topic }, subscriber) {
      subscriber.onClose(closed);
      subscriber.onCommand("RESULT", (args) => {
        results.push(args);
        subscriber.send({ event: "TAKEN" });
      });
      // Sent while the handler is still running, so the server has to hold it back until the
      // opening reply is out.
      subscriber.send({ event: "FIRST" });
      // Gives the event loop a turn, so that the opening or the refusal below comes in a later
      // step than the event.
      await new Promise(setImmediate);
      if (topic === "none") throw refuseCommand("NO_TOPIC", "There is no such topic.");
      return { watchId: "w" };
    },
  },
};

let ipc: ReturnType<typeof createIpcServer>;
beforeAll(async () => {
  ipc = createIpcServer({ groups: [group], token: "token", log });
  await new Promise<void>((resolve) => ipc.server.listen(endpoint, resolve));
});
afterAll(async () => {
  // Connections end first; the folder that holds the socket goes after them.
  await ipc.close();
  rmSync(folder, { recursive: true, force: true });
});

test("refusals reach the peer as written, faults only the log, and no reply is longer than its reader takes", async () => {
  await expect(client.request("REFUSE")).rejects.toMatchObject({
    message: "Not now.",
    daemonCode: "NOT_NOW",
  });
  // Caught as a value, since the test looks at what its text leaves out.
  const fault = await client.request("FAIL").catch((thrown) => thrown);
  expect(fault.message).not.toContain("secret");
  expect(log).toHaveBeenCalledWith(expect.stringContaining("/secret/path"));
  await expect(client.request("HUGE")).rejects.toMatchObject({ daemonCode: "REPLY_TOO_LARGE" });
});

test("a subscription opens before its events, takes commands, and learns that its peer has gone", async () => {
  const events: unknown[] = [];
  const subscription = await client.subscribe("WATCH", { topic: "a" }, ({ event }) => events.push(event));
  expect(subscription.watchId).toBe("w");
  subscription.send("RESULT", { callId: 1 });
  await vi.waitFor(() => expect(events).toEqual(["FIRST", "TAKEN"]));
  expect(results).toEqual([{ callId: 1 }]);
  expect(closed).not.toHaveBeenCalled();
  subscription.close();
  await vi.waitFor(() => expect(closed).toHaveBeenCalledTimes(1));
  await expect(client.subscribe("WATCH", { topic: "none" })).rejects.toMatchObject({
    daemonCode: "NO_TOPIC",
  });
});
