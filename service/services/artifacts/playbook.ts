/** What a playbook document says: a prompt with its trigger, a goal with written steps, or steps that name other artifacts. */
import { type PlaybookStep, playbookSteps } from "#common/api/rules.ts";
import { asRecord, oneOf, textList } from "#common/normalise.ts";
import type { Report } from "./report.ts";

export interface PlaybookDefinition {
  /** Without one, only "/capability <name>" starts the playbook. */
  readonly trigger:
    | { readonly mode: "keyword" | "intent" | "always"; readonly patterns: readonly string[] }
    | undefined;
  /** The playbook's own words. */
  readonly instruction: string;
  readonly steps: readonly PlaybookStep[];
  readonly writtenSteps: readonly string[];
  /** The names of the actions that its written steps may use. */
  readonly actions: readonly string[];
}

export const PLAYBOOK_KEYS = ["trigger", "prompt", "goal", "body", "steps"];

function readTrigger(value: unknown, report: Report): PlaybookDefinition["trigger"] {
  // A playbook without a trigger is allowed and gives no error. An unknown mode also gives
  // undefined, but with an error in the report.
  if (value === undefined || value === null) return undefined;
  const trigger = report.mapping(value, "trigger", ["mode", "patterns"]);
  const mode = oneOf(trigger.mode, ["keyword", "intent", "always"], undefined);
  if (!mode) return void report.error('"mode" under "trigger" must be keyword, intent or always.');
  return {
    mode,
    patterns: report.texts(trigger.patterns, "patterns").map((pattern) => pattern.slice(0, 500)),
  };
}

/**
 * Gives one line for a step: the name "Draft", the role "editor" and the prompt "Write it" become
 * "Draft (as editor): Write it". A step with a role but neither name nor prompt gives an empty
 * text.
 */
function describeWrittenStep(entry: unknown, report: Report): string {
  const step = report.mapping(entry, "steps", [
    "name",
    "role",
    "prompt",
    "allowed_actions",
    "on_side_effect",
  ]);
  const role = report.text(step.role, "role");
  const [name, prompt] = [report.text(step.name, "name"), report.text(step.prompt, "prompt").trim()];
  if (name === "" && prompt === "") return "";
  return [[name, role && `(as ${role})`].filter(Boolean).join(" "), prompt].filter(Boolean).join(": ");
}

export function readPlaybook(document: Record<string, unknown>, report: Report): PlaybookDefinition {
  const goal = report.text(document.goal, "goal");
  // The steps under `body` are written out in words; the top-level `steps` read below refer to
  // other artifacts. The two lists stay apart in the result.
  const entries = report.list(report.mapping(document.body, "body", ["steps"]).steps, "steps");
  // Empty descriptions are dropped before numbering, so the "Step 1.", "Step 2." of the
  // instruction have no gaps.
  const written = entries.flatMap((entry) => describeWrittenStep(entry, report) || []);
  // If parsing fails, `data` is undefined and `steps` falls back to an empty list, so the rest of
  // the document is still read and its errors are reported too.
  const { data: steps = [], success } = playbookSteps.safeParse(document.steps ?? []);
  if (!success)
    report.error('"steps" must be a list of at most 50 entries, each with "kind", "ref_id" and "order".');
  // The steps are sorted in a copy, and those with an equal `order` keep their order in the
  // document. The actions come from the raw entries, so a step without words still adds its own.
  return {
    trigger: readTrigger(document.trigger, report),
    instruction: [
      goal && `Goal: ${goal}`,
      report.text(document.prompt, "prompt").trim(),
      ...written.map((step, at) => `Step ${at + 1}. ${step}`),
    ]
      .filter(Boolean)
      .join("\n"),
    steps: steps.toSorted((a, b) => a.order - b.order),
    writtenSteps: written,
    actions: entries.flatMap((entry) => textList(asRecord(entry).allowed_actions, 20, 80)),
  };
}
