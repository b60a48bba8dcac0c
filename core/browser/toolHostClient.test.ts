/*
 * Runs the tool host client against a pretended daemon connection and browser host, with fake
 * timers in place of the waits between attempts. The setup records each connection and each call,
 * and the tests decide when the daemon accepts, when a connection is lost and when the browser
 * answers. What the client sent and which connections it closed then show how it treats repeated
 * calls, losses and stops.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DaemonReply } from "../runtime/driftwellIpcClient.ts";
import { type UntypedClient, withTypes } from "../runtime/testing/testClient.ts";
import { createToolHostClient } from "./toolHostClient.ts";
import type { BrowserToolCall, BrowserToolResult } from "./types.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A daemon that accepts when told to, and a browser that answers when told to. */
function setUp({ running = true } = {}) {
  const connections: { closed: boolean; sent: unknown[]; call(line: DaemonReply): void; lose(): void }[] = [];
  const calls: (BrowserToolCall & { answer(result: BrowserToolResult): void })[] = [];
  // Read anew at each attempt to subscribe, so a test can change how the next attempt goes.
  const state = { running, accept: Promise.resolve(), early: [] as DaemonReply[] };
  const subscribe: UntypedClient["subscribe"] = async (
    _command,
    _args,
    onEvent = () => {},
    { onClose } = {},
  ) => {
    if (!state.running) throw new Error("No daemon.");
    const connection = {
      closed: false,
      sent: [] as unknown[],
      call: onEvent,
      lose: () => onClose?.(),
    };
    // Recorded before the wait for the yes, so a test also sees a connection that is still
    // opening.
    connections.push(connection);
    await state.accept;
    // These lines arrive before the client has its subscription, so it has to hold them back.
    // Taking them out of the list keeps a later connection from getting them again.
    for (const line of state.early.splice(0)) onEvent(line);
    return {
      close: () => {
        connection.closed = true;
      },
      // `push` gives the new length, so this records the fields and returns true.
      send: (_type, fields) => connection.sent.push(fields) > 0,
    };
  };
  const client = createToolHostClient({
    client: withTypes({ subscribe }),
    host: {
      execute: (call) => new Promise((answer) => calls.push({ ...call, answer })),
      runStopped: () => {},
    },
    hostId: "test",
  });
  return { client, connections, calls, state };
}

/**
 * `flagged` is a text on purpose: anything but true itself has to reach the browser as false.
 */
const call = (callId: string) => ({
  event: "agent.tool.call",
  callId,
  runId: "r1",
  agentId: "a",
  command: { action: "read" },
  flagged: "yes",
});
const result = { ok: false, error: "target_not_found" } as const;
/**
 * Even a step of 0 ms lets waiting promise callbacks run, which an answer needs before it is sent.
 */
const step = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

test("carries out calls once each, also one that comes together with the daemon's yes", async () => {
  const { client, connections, calls, state } = setUp();
  state.early = [call("1")];
  await client.start();
  const [connection] = connections;
  // Dropped, because call 1 is still being carried out. The next two are dropped for their unknown
  // event and for an id that is a number.
  connection?.call(call("1"));
  connection?.call({ event: "something else", callId: "2" });
  connection?.call({ ...call("3"), callId: 3 });
  expect(calls).toMatchObject([{ runId: "r1", command: { action: "read" }, flagged: false }]);
  calls[0]?.answer(result);
  await step();
  expect(connection?.sent).toEqual([{ callId: "1", result }]);
  // The answer has freed the id, so the same id now counts as a new call, the second in all.
  connection?.call(call("1"));
  expect(calls).toHaveLength(2);
});

test("registers again after a loss, and keeps an answer that nobody waits for", async () => {
  const { client, connections, calls, state } = setUp({ running: false });
  await client.start();
  // The attempt at 5 seconds fails as the first did. The one at 10 seconds succeeds and is the
  // first to be recorded.
  await step(5_000);
  state.running = true;
  await step(5_000);
  expect(connections).toHaveLength(1);
  connections[0]?.call(call("1"));
  connections[0]?.lose();
  await step(5_000);
  // The call came over the first connection, which is no longer the current one, so neither
  // connection gets the result.
  calls[0]?.answer(result);
  await step();
  expect(connections.map(({ sent }) => sent)).toEqual([[], []]);
  client.stop();
  await step(60_000);
  // The first was lost, not closed by the client. The stop closes the second, and no third follows
  // in the next minute.
  expect(connections.map(({ closed }) => closed)).toEqual([false, true]);
});

test("a stop while the connection opens closes it for good", async () => {
  const { client, connections, state } = setUp();
  let accept = () => {};
  state.accept = new Promise((resolve) => {
    accept = resolve;
  });
  // Not awaited, so that the stop falls between the request to subscribe and the daemon's yes.
  const started = client.start();
  client.stop();
  accept();
  await started;
  await step(60_000);
  expect(connections.map(({ closed }) => closed)).toEqual([true]);
});
