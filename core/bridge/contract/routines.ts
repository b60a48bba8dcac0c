/** AI work that runs on a schedule. */
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";
import { toolChainStep } from "./shapes.ts";

/**
 * The outcomes of a finished run, for `lastStatus` and `runNow`. Past runs in `history` spell out
 * their own list, because there "unknown" is possible too.
 */
const runOutcome = literal("success", "error");
/**
 * Every answer that carries a whole routine uses this shape, so a field added here reaches `list`,
 * `get` and `import` together. The budget is in cents, as are the costs of runs: 250 means 2.50.
 * The times and `lastStatus` are optional, so a routine without them still fits.
 */
const routine = object({
  id: text(1, 160),
  name: text(1, 160),
  description: text(0, 1000),
  enabled: boolean(),
  schedule: text(0, 120),
  timezone: text(0, 80),
  budgetCentsPerRun: number(),
  dwpId: optional(text(0, 160)),
  nextRunAt: optional(text(0, 64)),
  lastRunAt: optional(text(0, 64)),
  lastStatus: optional(runOutcome),
  updatedAt: optional(text(0, 64)),
  running: optional(boolean()),
  /** Who keeps the schedule of an account's routine. One that lies on this computer alone has none. */
  runner: optional(literal("this-computer", "other-computer", "service")),
  runnerName: optional(text(0, 80)),
  /** What an account's routine learns before it asks: the user's own data by name, and hosts. */
  reads: optional(array(text(1, 255), { maxLength: 40 })),
  /** The host that gets each result of an account's routine. */
  sendsTo: optional(text(0, 255)),
});

/**
 * `import` and `export` share the limit of 200,000, so a document that was exported is not too
 * long to be imported again. Likewise `runNow` and `history` both allow 40,000 for an output. A
 * past run's preview holds at most 4,000: an output of 10,000 is cut there and stands whole in
 * `output`, while a short one needs the preview alone. `stop` answers with the `id` only, so it
 * does not tell whether a run was under way.
 */
export const routines = {
  summary: "AI work that runs on a schedule.",
  methods: {
    list: {
      summary: "The account's routines, and those of this computer alone.",
      params: null,
      result: object({ routines: array(routine, { maxLength: 100 }) }),
    },
    get: { summary: "One routine.", params: object({ id: text(1, 160) }), result: object({ routine }) },
    setEnabled: {
      summary: "Switches a routine's schedule on or off.",
      params: object({ id: text(1, 160), enabled: boolean() }),
      result: object({ id: text(1, 160), enabled: boolean() }),
    },
    runNow: {
      summary: "Runs a routine at once, on this computer, and answers with its output. Nothing is delivered.",
      params: object({ id: text(1, 160) }),
      result: object({
        id: text(1, 160),
        output: text(0, 40_000),
        costCents: number(),
        status: runOutcome,
        toolChain: optional(array(toolChainStep, { maxLength: 50 })),
      }),
    },
    stop: {
      summary: "Ends a routine's run, wherever it was started.",
      params: object({ id: text(1, 160) }),
      result: object({ id: text(1, 160) }),
    },
    history: {
      summary: "The latest runs of a routine.",
      params: object({ id: text(1, 160), limit: number() }),
      result: object({
        id: text(1, 160),
        runs: array(
          object({
            startedAt: text(0, 64),
            status: literal("success", "error", "unknown"),
            costCents: number(),
            outputPreview: text(0, 4000),
            /** The whole of a longer one. */
            output: optional(text(0, 40_000)),
            errorMessage: text(0, 1000),
            toolChain: optional(array(toolChainStep, { maxLength: 50 })),
          }),
          { maxLength: 100 },
        ),
      }),
    },
    import: {
      summary: "Creates a routine from a YAML document.",
      params: object({ yaml: text(1, 200_000) }),
      result: object({ routine }),
    },
    export: {
      summary: "A routine as a YAML document.",
      params: object({ id: text(1, 160) }),
      result: object({ id: text(1, 160), yaml: text(1, 200_000) }),
    },
    delete: {
      summary: "Deletes a routine.",
      params: object({ id: text(1, 160) }),
      result: object({ id: text(1, 160), deleted: boolean() }),
    },
  },
};
