/** The pure rules of the work pages. */
import { Cron } from "croner";
import { expect, onTestFinished, test, vi } from "vitest";
import type { WorkItem } from "#common/api/work/tasks.ts";
import { AGENT_FORM_DEFAULTS, toSaveBody } from "./agents/agentForm.ts";
import { buildCampusModel } from "./agents/campus/campusModel.ts";
import { buildCron, parseCron, previewCronRuns } from "./routines/cron.ts";
import { toFields } from "./setup/intakeFields.ts";
import { timelineLayout } from "./tasks/plan/timeline.ts";
import { filterAndSortItems } from "./tasks/workItems.ts";

// A null row expects the builder to refuse the expression. The others show what is normalized:
// "1-5" becomes a list, " 5-10  08" shrinks to minute 5 and hour 8, and day 99 is held at 31.
test.each([
  ["0 9 * * 1-5", "0 9 * * 1,2,3,4,5"],
  [" 5-10  08 * * * ", "5 8 * * *"],
  ["0 9 99 * *", "0 9 31 * *"],
  ["0 9 * * 1-5,7", "0 9 * * 1"],
  ["0 * * * *", "0 * * * *"],
  ["00 * * * *", null],
  ["0 9 15 * 1", null],
  ["*/15 * * * *", null],
])("the builder reads %s as %s", (expression, built) => {
  const state = parseCron(expression);
  // A null state skips buildCron and is compared as it is, so undefined would fail the null rows.
  expect(state && buildCron(state)).toBe(built);
});

test.each(["Europe/Berlin", "America/New_York", "Australia/Sydney"])(
  "the preview agrees with the service's cron over a clock change in %s",
  (timezone) => {
    // Neither side is told a zone, so both read the local time that TZ sets here.
    vi.stubEnv("TZ", timezone);
    onTestFinished(() => void vi.unstubAllEnvs());
    const from = new Date("2031-03-01T09:00:00Z");
    // From 1 March, 45 daily runs reach the middle of April, past the clock change in all three
    // zones. Day 31 gives 31 March and then 31 May, since April has none.
    for (const [expression, count] of [
      ["0 9 * * *", 45],
      ["30 18 * * 1,5", 14],
      ["0 7 31 * *", 2],
    ] as const)
      expect(previewCronRuns(expression, count, from)).toEqual(
        new Cron(expression, { paused: true }).nextRuns(count, from),
      );
  },
);

test("questions get keys of their own", () => {
  const labels = ["Due date?", "Due date", " ", "2nd contact", "Title", "!!!", "???", "Café au lait"];
  const fields = toFields(labels.map((label) => ({ label, type: "text", required: false, choices: "" })));
  // The summary's "title" comes first and the blank label gets no key. "Title" must then step
  // aside as title_2, and "!!!" and "???" have no usable letters, so they become field and
  // field_2.
  expect(fields.map(({ key }) => key).join(" ")).toBe(
    "title due_date due_date_2 f2nd_contact title_2 field field_2 caf_au_lait",
  );
});

test("the timeline spans today and gives a bar its least width", () => {
  const entry = { id: "a", title: "A", blocked: false, overdue: true };
  const layout = timelineLayout(
    [{ ...entry, due_at: "2031-03-09T12:00:00Z" }, entry],
    Date.parse("2031-03-10T12:00:00Z"),
  );
  // The task due a day before now sits at 0 with today at 50. The entry without a due date gets no
  // bar and is handed back under undated.
  expect(layout).toMatchObject({
    todayAt: 50,
    bars: [{ left: 0, width: 1.5, overdue: true }],
    undated: [entry],
  });
});

test.each([
  [{ sort: "priority" }, "bca"],
  [{ sort: "due" }, "cab"],
  [{ text: " GATE" }, "a"],
  [{ text: "Ben@" }, "b"],
  [{ text: "winter" }, "c"],
  [{ text: "example ben" }, "b"],
  [{ assignee_kind: "unassigned" }, "ac"],
] as const)("the filter %j shows %s", (filter, titles) => {
  const items = [
    { title: "a", priority: "odd", description: "gate", labels: [] },
    {
      title: "b",
      priority: "urgent",
      labels: [],
      assignment: { kind: "human", ref: "ben@example.org" },
    },
    { title: "c", priority: "low", due_at: "2031-01-01", labels: ["milestone:Winter"] },
  ] as unknown as WorkItem[];
  expect(
    filterAndSortItems(items, filter)
      .map(({ title }) => title)
      .join(""),
  ).toBe(titles);
});

test("the campus gives every agent a room and every provider its cost", () => {
  const { rooms, providers } = buildCampusModel({
    blueprints: [{ id: "idle", name: "Idle", description: "" }],
    runs: [
      {
        runId: "1",
        status: "in_progress",
        modelsUsed: [
          { turn: 1, used: "azure:a", costUsd: 0.25 },
          { turn: 2, used: "openai:b", costUsd: 0.25 },
        ],
      },
      { runId: "2", status: "cancelled", finops: { totalTokens: 1, totalCostUsd: 0.2 } },
    ],
    pendingApprovals: [{ runId: "3", agentId: "7f3a", agentName: "Watcher" }],
  });
  expect(rooms.map(({ name, status }) => `${name} ${status}`)).toEqual([
    "Idle idle",
    "General agent running",
    "Watcher awaiting",
  ]);
  // Run 1 used two models at 0.25 under azure and openai, which count as one provider with one run
  // and 0.5. Run 2 names no model, so its total goes to "other".
  expect(providers).toMatchObject([
    { id: "openai", runCount: 1, costUsd: 0.5 },
    { id: "other", costUsd: 0.2 },
  ]);
});

test("saving an agent sends its schedule only when the choice has changed", () => {
  const stored = { ...AGENT_FORM_DEFAULTS, id: "a", scheduleCron: "0 8 * * *" };
  // The stored "0 8 * * *" already matches "morning", so nothing about the schedule is sent.
  // Clearing it must send explicit nulls.
  expect(toSaveBody({ ...stored, schedule: "morning" })).not.toHaveProperty("scheduleTz");
  expect(toSaveBody({ ...stored, schedule: "" })).toMatchObject({ scheduleCron: null, scheduleTz: null });
});
