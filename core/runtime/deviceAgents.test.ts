/*
 * Runs the device agents provider against a test client with prepared replies and checks what gets
 * through to the caller. Answers are reduced to known fields or refused as a whole, failures are
 * turned into a code and a message, and limits are brought into range. The last test sends events
 * through a subscription by hand and follows it until it closes.
 */
import { expect, test } from "vitest";
import { CodedError } from "#node/errors.ts";
import { createDeviceAgentsProvider } from "./deviceAgents.ts";
import { DaemonCommandError } from "./driftwellIpcClient.ts";
import { createTestClient } from "./testing/testClient.ts";

const status = { enabled: true, transport: "local", delegateRunning: false, peers: [], servedTools: [] };
const peer = { idShort: "p", online: true, tools: [] };

/**
 * Replies are keyed by command, and an error as a reply makes that command fail. The result also
 * carries what the client recorded, such as `sent` and `subscriptions`.
 */
function build(replies = {}, onEvent: (event: object) => void = () => {}) {
  const daemon = createTestClient(replies);
  return { ...daemon, agents: createDeviceAgentsProvider({ client: daemon.client, onEvent }) };
}

test("only what the contract names reaches the window", async () => {
  // `ok`, `home` and `key` have to disappear, and so does the null name: toEqual overlooks an
  // undefined field but not a null one.
  const { agents } = build({
    AGENT_DEVICE_STATUS: { ...status, ok: true, home: "/root", peers: [{ ...peer, name: null, key: "k" }] },
  });
  expect(await agents.deviceStatus()).toEqual({ ...status, peers: [peer] });
});

const approval = { runId: "r", agentId: "a", actionName: "x", createdAt: "", expiresAt: "" };
test.each([
  ["deviceStatus", { ...status, peers: Array(51).fill(peer) }],
  ["deviceStatus", { ...status, transport: 7 }],
  ["deviceApprovals", { approvals: [approval, { ...approval, arguments: { text: "x".repeat(65_536) } }] }],
] as const)("%s fails as a whole when its answer is out of bounds", async (method, reply) => {
  // One reply stands under both commands, though each row calls a single method. In the last row
  // the small approval is not saved either: the oversized one beside it fails the answer.
  const { agents } = build({ AGENT_DEVICE_STATUS: reply, AGENT_DEVICE_APPROVALS: reply });
  await expect(agents[method]()).rejects.toMatchObject({
    code: "COMMAND_FAILED",
    message: "The device returned an unexpected answer.",
  });
});

// A code is kept only in the expected form: "1_BAD" starts with a digit and "no-hyphen" has small
// letters and a hyphen, so both lose code and message. A kept message is cut, here from 600
// characters to 500.
test.each([
  [new CodedError("RUNTIME_TIMEOUT", "x"), "DAEMON_NOT_RUNNING", "Corvane's local service is not running."],
  [new DaemonCommandError("m".repeat(600), "EGRESS_FORBIDDEN"), "EGRESS_FORBIDDEN", "m".repeat(500)],
  [new DaemonCommandError("x", "1_BAD"), "COMMAND_FAILED", "The device could not complete that request."],
  [new DaemonCommandError("x", "no-hyphen"), "COMMAND_FAILED", "The device could not complete that request."],
  [new CodedError("RUNTIME_VERSION_MISMATCH", "Old."), "RUNTIME_VERSION_MISMATCH", "Old."],
])("%s becomes %s", async (failure, code, message) => {
  // The same failure is given to a plain request and to the opening of a subscription, which must
  // report it alike.
  const { agents } = build({ AGENT_DEVICE_RUN: failure, AGENT_DEVICE_RUNS: failure });
  await expect(agents.deviceRuns({})).rejects.toMatchObject({ code, message });
  await expect(agents.deviceRun({ goal: "g", egressCeiling: "cloud-ok" })).rejects.toMatchObject({
    code,
    message,
  });
});

test("limits are whole numbers in their bounds", async () => {
  const { agents, sent } = build({ AGENT_DEVICE_RUNS: { runs: [] } });
  // 500 comes down to 200 and 0 goes up to 1, but 2.5 is not rounded: like a missing limit it
  // becomes 50.
  for (const limit of [500, 0, 2.5, undefined]) await agents.deviceRuns({ limit });
  expect(sent.map(([, args]) => args.limit)).toEqual([200, 1, 50, 50]);
});

test("a run's events are handed on until it has finished, also when that comes first of all", async () => {
  const events: object[] = [];
  const { agents, subscriptions } = build(
    { AGENT_DEVICE_RUN: { ok: true, runId: "r", agentId: "a" } },
    (event) => events.push(event),
  );
  const run = { goal: "g", egressCeiling: "local-only" } as const;
  expect(await agents.deviceRun(run)).toEqual({ runId: "r", agentId: "a" });
  const [first] = subscriptions;
  // Neither this event, whose name is not handed on, nor the next, which lacks a run id, may
  // appear. The third arrives without its goal and its null error.
  first?.send({ name: "run.paused", runId: "r" });
  first?.send({ name: "run.started" });
  first?.send({ name: "run.started", runId: "r", goal: "secret", error: null });
  first?.send({ name: "run.finished", runId: "r", status: "completed" });
  expect(events).toEqual([
    { name: "run.started", runId: "r" },
    { name: "run.finished", runId: "r", status: "completed" },
  ]);
  expect(first?.closed).toBe(true);

  // Not awaited yet, so the finish arrives before deviceRun has returned. This needs the
  // subscription to be opened at once; otherwise the event would reach nobody and the subscription
  // would stay open.
  const starting = agents.deviceRun(run);
  subscriptions[1]?.send({ name: "run.finished", runId: "r" });
  await starting;
  expect(subscriptions[1]?.closed).toBe(true);
});
