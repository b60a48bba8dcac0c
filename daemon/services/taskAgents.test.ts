/*
 * Feeds run events to `createTaskAgents` through faked agents and a faked account service, with
 * time under the test's control. The events open lines and start waits; the fakes record which
 * calls reach the account and which runs are stopped. The tests also play the service's part by
 * ending a line or sending over it.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Listener } from "#node/commands.ts";
import { CodedError } from "#node/errors.ts";
import { unreachable } from "./accountService.ts";
import type { RunEvent } from "./agents.ts";
import type { Approval } from "./approvals.ts";
import { createTaskAgents } from "./taskAgents.ts";

beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
});

/**
 * `waiting` and `lines` are shared with the fakes: pushing an approval makes it count as open, and
 * each `follow` that succeeds adds its listener to `lines`, while a rejected one adds nothing.
 */
function startScene() {
  const waiting: Approval[] = [];
  const lines: Listener[] = [];
  const ask = vi.fn(async () => ({}));
  const follow = vi.fn(async (_path: string, _body: object, line: Listener) => void lines.push(line));
  const stop = vi.fn(() => true);
  let tell = (_: RunEvent) => {};
  const listen = (listener: typeof tell) => {
    tell = listener;
    return undefined;
  };
  createTaskAgents({ listen, stop, approvals: { list: () => waiting } }, { ask: ask as never, follow });
  const runOf = (workItemId: string, ceiling = "cloud-ok") =>
    ({ runId: workItemId, ceiling, workRef: { projectId: "p", workItemId } }) as RunEvent["run"];
  return { waiting, lines, ask, follow, stop, runOf, tell: (event: RunEvent) => tell(event) };
}

test("the account hears of an agent that still waits after minutes, and of none that got its answer or stays here", () => {
  const { waiting, ask, runOf, tell } = startScene();
  for (const [workItemId, ceiling, isAnswered] of [
    ["waits", "cloud-ok", false],
    ["answered", "cloud-ok", true],
    ["local", "local-only", false],
  ] as const) {
    // The same object must go into the list and the event, as `includes` compares by identity.
    const approval = { runId: workItemId } as Approval;
    if (!isAnswered) waiting.push(approval);
    tell({ name: "agent.approval.required", run: runOf(workItemId, ceiling), approval });
  }
  vi.advanceTimersByTime(60_000);
  expect(ask).not.toHaveBeenCalled();
  vi.advanceTimersByTime(600_000);
  expect(ask.mock.calls).toEqual([[expect.anything(), { params: { itemId: "waits" } }]]);
});

test("a line that was cut is opened again while the agent works, and none that the account refuses", async () => {
  const { lines, follow, stop, runOf, tell } = startScene();
  const pass = () => vi.advanceTimersByTimeAsync(600_000);
  tell({ name: "run.started", run: runOf("a") });
  lines[0]?.end();
  // The first opening is already made, so this meets the second, a minute later; the third,
  // another minute on, succeeds and brings `lines` to two.
  follow.mockRejectedValueOnce(unreachable());
  await pass();
  expect(lines).toHaveLength(2);
  lines[1]?.send({ stop: true });
  expect(stop).toHaveBeenCalledWith("a");
  tell({ name: "run.finished", run: runOf("a") });
  // The run is finished, so the reopening that this schedules returns at the aborted signal and
  // the count stays at three.
  lines[1]?.end();
  await pass();
  expect(follow).toHaveBeenCalledTimes(3);

  follow.mockRejectedValueOnce(new Error("The task is gone."));
  tell({ name: "run.started", run: runOf("b") });
  await pass();
  expect(follow).toHaveBeenCalledTimes(4);
});

test("an agent ends whose task was deleted while its computer slept, and none that the account refuses otherwise", async () => {
  const { lines, follow, stop, runOf, tell } = startScene();
  for (const [workItemId, status] of [
    ["busy", 429],
    ["deleted", 404],
  ] as const) {
    tell({ name: "run.started", run: runOf(workItemId) });
    await vi.advanceTimersByTimeAsync(0);
    // Set after the first opening, which has to succeed: a 404 stops the run only once its line
    // has stood.
    follow.mockRejectedValueOnce(new CodedError("CLOUD_REFUSED", "No.", { details: { status } }));
    lines.at(-1)?.end();
    await vi.advanceTimersByTimeAsync(60_000);
  }
  expect(stop.mock.calls).toEqual([["deleted"]]);
});
