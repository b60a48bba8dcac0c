/*
 * Runs the routine provider against a test client that holds prepared replies by command and
 * records in `sent` what was asked of it. The tests look at both directions: how odd replies are
 * repaired or refused, and which arguments and timeout go out. Where a command has an array of
 * replies, they are used up in order, so the order of the calls matters.
 */
import { expect, test } from "vitest";
import { createRoutineProvider } from "./routines.ts";
import { createTestClient } from "./testing/testClient.ts";

const routine = { id: "r1", name: "Report" };

// Five go in and three come out: "r0" has no name, and "a/b" has a slash in its identifier.
test("a list drops the routine that cannot be read and fills in the others", async () => {
  const { client } = createTestClient({
    LIST_ROUTINES: {
      routines: [
        { id: "r0" },
        { id: "a/b", name: "x" },
        { ...routine, budgetCentsPerRun: 12.9, lastStatus: "odd", dwpId: " ", nextRunAt: "soon", enabled: 1 },
        { ...routine, budgetCentsPerRun: 3_000_000, lastStatus: "error", lastRunAt: "2026-01-02T03:04:05Z" },
        { ...routine, budgetCentsPerRun: -5 },
      ],
    },
  });
  const { routines } = await createRoutineProvider(client).list();
  // An exact comparison, which shows that the unknown status, the blank `dwpId` and the unreadable
  // date are gone, and that an `enabled` of 1 is no yes.
  expect(routines[0]).toEqual({
    ...routine,
    description: "",
    enabled: false,
    schedule: "",
    timezone: "UTC",
    budgetCentsPerRun: 12,
  });
  expect(routines[1]).toMatchObject({ lastStatus: "error", lastRunAt: "2026-01-02T03:04:05Z" });
  // 12.9 loses its fraction, 3,000,000 is held at the upper bound and -5 at the lower.
  expect(routines.map(({ budgetCentsPerRun }) => budgetCentsPerRun)).toEqual([12, 1_000_000, 0]);
});

test("a run succeeds only when the daemon says so, and waits for the model", async () => {
  // More than the 50 steps that are kept, and sent under `tool_chain` to show that this spelling
  // is read as well.
  const steps = Array.from({ length: 70 }, () => ({ role: "boss" }));
  const { client, sent } = createTestClient({
    RUN_ROUTINE_NOW: [
      { id: "r1" },
      { id: "r1", status: "cancelled", tool_chain: steps },
      { status: "success" },
    ],
  });
  const { runNow } = createRoutineProvider(client);
  // The first reply names no status, which reads as a success; "cancelled" in the second reads as
  // an error.
  expect(await runNow({ id: "r1" })).toEqual({ id: "r1", output: "", costCents: 0, status: "success" });
  const cancelled = await runNow({ id: "r1" });
  expect(cancelled.status).toBe("error");
  expect(cancelled.toolChain).toHaveLength(50);
  // The third reply lacks an `id`, so the reply is refused although its status is "success".
  await expect(runNow({ id: "r1" })).rejects.toThrow("Routine identity is invalid.");
  // The third element is the timeout in milliseconds, longer than the client's usual one.
  expect(sent[0]).toEqual(["RUN_ROUTINE_NOW", { id: "r1" }, 610_000]);
});

test("history, documents and identities", async () => {
  const yaml = "  a: 1\n";
  const { client, sent } = createTestClient({
    GET_ROUTINE_HISTORY: {
      id: "r1",
      runs: [{ status: "success" }, { startedAt: "2026-01-02", status: "odd", costCents: "7" }],
    },
    IMPORT_ROUTINE: { routine },
    EXPORT_ROUTINE: [
      { id: "r1", yaml },
      { id: "r1", yaml: " " },
      { id: "r1", yaml: "x".repeat(200_001) },
    ],
  });
  const routines = createRoutineProvider(client);
  // Below the range, above it, with a fraction and unreadable, which give 1, 100, 3 and 10.
  const limits = [0, 250, 3.7, Number.NaN];
  const [first] = await Promise.all(limits.map((limit) => routines.history({ id: "r1", limit })));
  // The run without a start is left out, and the cost "7" is read as a number.
  expect(first?.runs).toEqual([
    { startedAt: "2026-01-02", status: "unknown", costCents: 7, outputPreview: "", errorMessage: "" },
  ]);
  expect(sent.map(([, args]) => args.limit)).toEqual([1, 100, 3, 10]);

  await routines.import({ yaml });
  // The two leading spaces must survive, on the way out here and in the export below.
  expect(sent.at(-1)).toEqual(["IMPORT_ROUTINE", { yaml }]);
  expect(await routines.export({ id: "r1" })).toEqual({ id: "r1", yaml });
  await expect(routines.export({ id: "r1" })).rejects.toThrow("Routine export was empty.");
  await expect(routines.export({ id: "r1" })).rejects.toThrow("too long");
  // Refused calls must fail before the client is reached, so the count has to stay the same.
  const before = sent.length;
  await expect(routines.import({ yaml: " \n" })).rejects.toThrow("Routine YAML is required.");
  for (const id of ["a/b", "a\\b", " "])
    await expect(routines.get({ id })).rejects.toThrow("Routine identity is invalid.");
  expect(sent).toHaveLength(before);
});
