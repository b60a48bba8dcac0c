/*
 * Checks that approvals reject a request whose signal has already aborted, and keep no entry.
 */
import { expect, test } from "vitest";
import { createApprovals } from "./approvals.ts";

test("a run that was stopped before its question was ready asks nothing, and ends", async () => {
  const approvals = createApprovals(Date.now);
  const action = {
    ...{ runId: "r1", agentId: "agent", actionName: "write_file" },
    ...{ arguments: {}, sideEffects: "file_write", precededBy: [] },
  };
  // Already aborted, it fires no later abort event: a listener alone would leave `ask` waiting.
  const signal = AbortSignal.abort(new Error("stopped"));
  await expect(approvals.ask(action, { signal, onAsked: () => {} })).rejects.toThrow("stopped");
  expect(approvals.list()).toEqual([]);
});
