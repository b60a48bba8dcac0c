/** The routines of the made-up user, and the actions that her vendors offer. */
import type { Result } from "#core/bridge/contract.ts";
import type { Answers } from "./fakeBridge.ts";

/**
 * Runs a pretend scheduler with two routines, a run history and a short list of vendor actions.
 * The routines and runs live inside routineAnswers; switching, importing, deleting and running
 * change them for later calls. No model is called and no schedule is followed: a run yields a
 * fixed text, which is both returned and added to the history. The tesk functions stand apart and
 * keep no state.
 */
type Routine = Result<"routines.list">["routines"][number];
type Run = Result<"routines.history">["runs"][number];

/**
 * The role decides the action: an executor reads the calendar, a planner or verifier writes text.
 * Every step counts as completed.
 */
const step = (stepId: string, role: "planner" | "executor" | "verifier", vendor: string, model: string) => ({
  stepId,
  role,
  vendor,
  model,
  actionName: role === "executor" ? "read_calendar" : "write_text",
  status: "completed" as const,
  summary: "",
});
const toolChain = [
  step("1", "planner", "anthropic", "claude-sonnet"),
  step("2", "executor", "mistral", "mistral-large"),
  step("3", "verifier", "openai", "gpt-mini"),
];

export function routineAnswers(): Answers {
  // Two of the functions below name these ids. History is given for site-diary alone, and
  // price-watch is the pattern for imported routines, so renaming either one means changing those
  // functions too.
  let routines: Routine[] = [
    {
      id: "site-diary",
      name: "Site diary",
      description: "Collects what was decided on site today and writes one page for the file.",
      enabled: true,
      schedule: "0 18 * * 1-5",
      timezone: "Europe/Stockholm",
      budgetCentsPerRun: 25,
      runner: "this-computer",
    },
    {
      id: "price-watch",
      name: "Timber prices",
      description: "",
      enabled: false,
      schedule: "",
      timezone: "UTC",
      budgetCentsPerRun: 250,
      runner: "service",
      reads: ["your memory", "timber.example.org"],
      sendsTo: "hooks.example.org",
    },
  ];
  // Newest first, an order that runNow keeps by adding at the front. The failed run has no
  // toolChain.
  let runs: Run[] = [
    {
      startedAt: "2026-12-17T17:00:00.000Z",
      status: "success",
      costCents: 4,
      outputPreview: "Joists in the north half are dry. Work from below begins on Monday.",
      errorMessage: "",
      toolChain,
    },
    {
      startedAt: "2026-12-16T17:00:00.000Z",
      status: "error",
      costCents: 0,
      outputPreview: "",
      errorMessage: "The model did not answer in time.",
    },
  ];
  // Returns the stored object and not a copy, so a change made to the result is a change to the
  // list.
  const routine = (id: string) => {
    const found = routines.find((one) => one.id === id);
    if (!found) throw new Error("That routine no longer exists.");
    return found;
  };

  return {
    "routines.list": () => ({ routines }),
    "routines.get": ({ id }) => ({ routine: routine(id) }),
    "routines.history": ({ id }) => ({ id, runs: id === "site-diary" ? runs : [] }),
    "routines.setEnabled": ({ id, enabled }) => {
      // Writes into the stored routine, so the next list shows the new state. An unknown id fails
      // in routine before anything is changed.
      Object.assign(routine(id), { enabled });
      return { id, enabled };
    },
    "routines.runNow": ({ id }) => {
      const output =
        "Friday, 18 December\n\nThe engineer has seen the joist ends in the north wall. They are sound.";
      const startedAt = new Date().toISOString();
      const run = { startedAt, status: "success" as const, costCents: 5, errorMessage: "", toolChain };
      // The full output also serves as the preview. A new array is made, so the earlier one is
      // left as it was.
      runs = [{ ...run, outputPreview: output }, ...runs];
      return { id, output, costCents: 5, status: "success", toolChain };
    },
    "routines.stop": ({ id }) => ({ id }),
    "routines.import": ({ yaml }) => {
      // The m flag lets the pattern match at the start of any line, so name need not come first;
      // an indented name does not count. From "id: x" followed by "name: Night watch" it takes
      // "Night watch". With no such line, exec gives null and the fallback name is used.
      const name = /^name: *(.+)$/m.exec(yaml)?.[1] ?? "Imported routine";
      // Only the name is read from the text. Schedule, budget and the rest come from price-watch
      // as it stands at that moment, which must be in the list or the call fails.
      const imported = { ...routine("price-watch"), id: `routine-${Date.now()}`, name };
      routines = [...routines, imported];
      return { routine: imported };
    },
    "routines.export": ({ id }) => ({ id, yaml: `name: ${routine(id).name}\n` }),
    "routines.delete": ({ id }) => {
      // Only the routine goes; the runs are kept in their own list and stay.
      routines = routines.filter((one) => one.id !== id);
      return { id, deleted: true };
    },
    "tesk.listActions": () => ({
      actions: [
        {
          brelVersion: "0.1",
          id: "calendar.read",
          name: "read_calendar",
          version: "1.0",
          description: "Reads the appointments of one day.",
          vendor: "mistral",
          sideEffects: ["network"],
          requiresConfirmation: false,
          descriptorSignature: "signed",
        },
        {
          brelVersion: "0.1",
          id: "file.write",
          name: "write_note",
          version: "1.0",
          description: "Writes a note into the project's folder.",
          vendor: "anthropic",
          sideEffects: ["file_write"],
          requiresConfirmation: true,
          descriptorSignature: "signed",
        },
      ],
    }),
    "tesk.executeAction": ({ actionName, vendor = "mistral" }) => ({
      actionName,
      vendor,
      status: "completed",
      outputJson: '{\n  "appointments": 2\n}',
      toolChain: [],
    }),
  };
}
