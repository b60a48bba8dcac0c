/** The values of the agent editor, and what a save makes of them. */
import type { AgentDefinition } from "#common/api/work/agents.ts";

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
export const browserTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";

export const formOf = (agent: AgentDefinition): AgentForm => ({
  ...agent,
  tools: agent.tools.map(({ name }) => name),
  modelRef: agent.modelRef ?? "",
  maxCostUsd: String(agent.maxCostUsd),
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
    maxCostUsd: Number(form.maxCostUsd),
    maxSteps: Number(form.maxSteps),
    ...(!keepsSchedule && { scheduleCron: cron, scheduleTz: cron && browserTimeZone() }),
  };
}

/** Only what was changed, with what stood there before: another device may have changed the rest. */
export function toChangeBody(form: AgentForm, initial: AgentForm) {
  const { scheduleCron = null, scheduleTz = null } = initial;
  const before: Record<string, unknown> = { ...toSaveBody(initial), scheduleCron, scheduleTz };
  const next = Object.fromEntries(
    Object.entries(toSaveBody(form)).filter(
      ([name, value]) => JSON.stringify(value) !== JSON.stringify(before[name]),
    ),
  );
  const base = Object.fromEntries(Object.keys(next).map((name) => [name, before[name]]));
  return { ...next, base };
}
