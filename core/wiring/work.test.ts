/*
 * Drives the work group with a fake shell and a client whose replies are scripted. One agent run
 * is started and never reported as finished, so each attempt to close has to ask the daemon, and
 * the four replies cover the ways that question can end.
 */
import { expect, test } from "vitest";
import { CodedError } from "#node/errors.ts";
import { createBridgeEventBus } from "../bridge/eventBus.ts";
import { createTestClient } from "../runtime/testing/testClient.ts";
import { createFakeShell } from "../shell/testing/fakeShell.ts";
import type { Core } from "./core.ts";
import { createDialogs } from "./dialogs.ts";
import { createWorkGroup } from "./work.ts";

test("the application's end waits for a yes also where a busy daemon is late to say that an agent is at work", async () => {
  const late = new CodedError("RUNTIME_TIMEOUT", "Corvane's local service did not respond in time.");
  const gone = new CodedError("RUNTIME_UNAVAILABLE", "Corvane's local service is not running.");
  const { client, subscriptions } = createTestClient({
    AGENT_DEVICE_RUN: { ok: true, runId: "r", agentId: "a" },
    AGENT_DEVICE_STATUS: [{ delegateRunning: true }, late, gone, { delegateRunning: false }],
  });
  const shell = createFakeShell();
  const core = { shell, events: createBridgeEventBus(), dialogs: createDialogs(shell) } as unknown as Core;
  const memory = { findOwner: () => undefined, onOwnerChange: () => {} };
  const work = createWorkGroup(core, memory, () => client);
  // No run has been heard of yet, so there is no promise to wait for.
  expect(work.confirmEnd()).toBeUndefined();

  await work.providers().deviceAgentsProvider?.deviceRun({ goal: "Count", egressCeiling: "local-only" });
  // This event puts "r" among the runs at work; without it `confirmEnd` would return undefined
  // each time.
  subscriptions[0]?.send({ name: "run.started", runId: "r" });
  // The user would rather keep it open.
  const mayEnd: unknown[] = [];
  for (let closes = 0; closes < 4; closes++) mayEnd.push(await work.confirmEnd());
  // Running and late both lead to the dialog, which is declined. A daemon that is gone, or that
  // reports no running agent, lets the application end without a question.
  expect(mayEnd).toEqual([false, false, true, true]);
});
