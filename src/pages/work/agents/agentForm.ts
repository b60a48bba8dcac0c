/** The values of the agent editor, and what a save makes of them. */
import { amountOf, writeAmount } from "#common/amounts.ts";
import type { AgentDefinition } from "#common/api/work/agents.ts";
import { browserTimeZone } from "../../../lib/format.ts";

export const AGENT_SCHEDULES = [
  { value: "", label: "Only when I run it", cron: null },
  { value: "morning", label: "Every morning (8:00)", cron: "0 8 * * *" },
  { value: "weekday", label: "Every weekday (8:00)", cron: "0 8 * * 1-5" },
  { value: "hourly", label: "Every hour", cron: "0 * * * *" },
] as const;

export interface AgentForm {
  readonly id?: string;
  readonly name: string;
  readonly instructions: string;
  readonly tools: readonly string[];
  readonly modelRef: string;
  /** The two numbers as they are typed. */
  readonly maxCostUsd: string;
  readonly maxSteps: string;
  /** A value of `AGENT_SCHEDULES`, or "custom". */
  readonly schedule: string;
  /** As they are stored. */
  readonly scheduleCron?: string | null;
  readonly scheduleTz?: string | null;
}

export const AGENT_FORM_DEFAULTS: AgentForm = {
  name: "",
  instructions: "",
  tools: [],
  modelRef: "",
  maxCostUsd: "0.30",
  maxSteps: "4",
  schedule: "",
};

export const findSchedule = (cron: string | null | undefined) =>
  AGENT_SCHEDULES.find((row) => row.cron === (cron || null));
export const scheduleChoiceFor = (cron: string | null | undefined): string =>
  findSchedule(cron)?.value ?? "custom";

export const formOf = (agent: AgentDefinition): AgentForm => ({
  ...agent,
  tools: agent.tools.map(({ name }) => name),
  modelRef: agent.modelRef ?? "",
  maxCostUsd: writeAmount(agent.maxCostUsd),
  maxSteps: String(agent.maxSteps),
  schedule: scheduleChoiceFor(agent.scheduleCron),
});

export function toSaveBody(form: AgentForm) {
  // An unchanged schedule is left out, so that an edit while travelling does not move it to another time zone.
  const keepsSchedule = form.id !== undefined && form.schedule === scheduleChoiceFor(form.scheduleCron);
  const cron = AGENT_SCHEDULES.find(({ value }) => value === form.schedule)?.cron ?? null;
  return {
    name: form.name,
    instructions: form.instructions,
    tools: [...form.tools],
    modelRef: form.modelRef || null,
    maxCostUsd: amountOf(form.maxCostUsd) ?? 0,
    maxSteps: Number(form.maxSteps),
    ...(!keepsSchedule && { scheduleCron: cron, scheduleTz: cron && browserTimeZone() }),
  };
}

/** The schedule's fields after a choice. The stored one, chosen again, keeps its time zone. */
export function chooseSchedule(initial: AgentForm, schedule: string): Partial<AgentForm> {
  const { scheduleCron = null, scheduleTz = null } = { ...initial, ...toSaveBody({ ...initial, schedule }) };
  return { schedule, scheduleCron, scheduleTz };
}

const NUMBERS = new Map<string, (typed: unknown) => number>([
  ["maxCostUsd", (typed) => amountOf(typed) ?? 0],
  ["maxSteps", Number],
]);

/** Some of the form's fields as the service has them. */
export const toStored = ({ schedule: _, ...fields }: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(fields).map(([name, value]) => [name, NUMBERS.get(name)?.(value) ?? (value || null)]),
  );
