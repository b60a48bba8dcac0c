/**
 * Routines as people write them: a YAML document that says who it is (`meta`), when it runs (`schedule`), what it
 * reads first (`inputs`), what the model is to do (`prompt`) and what that may cost (`constraints`).
 */
import { Cron } from "croner";
import { type Document, stringify } from "yaml";
import { parseYaml } from "#common/dwp/parseYaml.ts";
import { asRecord, capList, clampNumber, cutText, isRecord, trimText } from "#common/normalise.ts";
import { capitalize } from "#common/text.ts";
import { isoDate, refuseCommand } from "../commands.ts";
import { messageOf } from "../errors.ts";
import { parseInput, type RoutineInput } from "./inputs.ts";

export interface RoutineDocument {
  /** The name that the document has wherever it is installed, such as "@me/morning-brief". */
  readonly dwpId: string;
  readonly name: string;
  readonly description: string;
  readonly prompt: string;
  /** A cron expression of five fields; empty for a routine that runs only by hand. */
  readonly schedule: string;
  readonly timezone: string;
  readonly budgetCentsPerRun: number;
  /** A run ends after that time. Zero or nothing sets no limit. */
  readonly maxWallSeconds?: number;
  /** Up to so many minutes, chosen anew for each run, are added to its time. */
  readonly jitterMinutes?: number;
  readonly inputs: readonly RoutineInput[];
  /** Where it wants its results delivered. */
  readonly deliveries: readonly string[];
  /** Of the delivery by "webhook". */
  readonly webhookUrl?: string;
  /** When delivery is held back, as written: "22:00-07:00". */
  readonly quietHours?: string;
  /** Of the mail that delivers a result. */
  readonly subject?: string;
}

/** A routine has some forty values. They are read where others wait for it. */
const MAX_PARTS = 5_000;
const DEFAULT_BUDGET_CENTS = 25;
const MAX_WALL_SECONDS = 24 * 60 * 60;
const MAX_JITTER_MINUTES = 24 * 60;
const unreadable = (reason: string) =>
  refuseCommand("ROUTINE_INVALID", `This routine cannot be read: ${reason}`);

/** The next time that a schedule names; undefined when it names none any more. */
export function nextRun(schedule: string, timezone: string, after: number): string | undefined {
  if (schedule === "") return undefined;
  const next = new Cron(schedule, { mode: "5-part", timezone, paused: true }).nextRun(new Date(after));
  return next ? isoDate(next.getTime()) : undefined;
}

/** Of the computer that this runs on. */
export const localTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";

const titleOf = (dwpId: string) => {
  const words = (dwpId.split("/").at(-1) ?? "").replace(/[-_]+/g, " ").trim();
  return capitalize(words);
};

function readYaml(yaml: string): unknown {
  let document: Document;
  try {
    document = parseYaml(yaml, MAX_PARTS);
  } catch (failure) {
    throw unreadable(messageOf(failure));
  }
  try {
    return document.toJS({ maxAliasCount: 100 });
  } catch {
    throw unreadable('an alias is unknown or used too often. Put a value that begins with "*" in quotes.');
  }
}

function readDeliveries(delivery: unknown): string[] {
  const entries = delivery ?? [];
  const types = Array.isArray(entries) ? entries.map((entry) => trimText(asRecord(entry).type, 40)) : [""];
  if (types.includes("")) throw unreadable('"delivery" must be a list, and each entry needs a "type".');
  return [...new Set(types)].slice(0, 10);
}

/** `findTimezone` gives the one of a document that names none. */
export function parseRoutine(yaml: string, findTimezone = (_dwpId: string) => "UTC"): RoutineDocument {
  const content = readYaml(yaml);
  if (!isRecord(content)) throw unreadable("it is no YAML mapping.");
  const meta = asRecord(content.meta);
  const dwpId = trimText(meta.id, 160);
  if (meta.kind !== "routine") throw unreadable('"kind" under "meta" must be "routine".');
  if (!/^@[\w-]+\/[\w-]+$/.test(dwpId))
    throw unreadable('"id" under "meta" must look like "@me/my-routine".');
  const prompt = cutText(content.prompt, 50_000);
  if (prompt.trim() === "") throw unreadable('say under "prompt" what the model is to do.');

  const plan = asRecord(content.schedule);
  const schedule = trimText(plan.cron, 120);
  const timezone = trimText(plan.timezone, 80) || findTimezone(dwpId);
  try {
    nextRun(schedule, timezone, 0);
  } catch {
    throw unreadable(`the schedule "${schedule}" in "${timezone}" is not valid.`);
  }
  const quietHours = trimText(plan.quiet_hours, 40);
  const [subject] = capList(
    content.delivery,
    10,
    (value) => trimText(asRecord(value).subject, 200) || undefined,
  );
  const [webhookUrl] = capList(content.delivery, 10, (value) => {
    const { type, url } = asRecord(value);
    return type === "webhook" ? trimText(url, 2_048) : undefined;
  });
  const { max_total_cost_cents: budget, max_wall_seconds } = asRecord(content.constraints);
  const maxWallSeconds = clampNumber(max_wall_seconds ?? 0, 0, MAX_WALL_SECONDS);
  const jitterMinutes = clampNumber(plan.jitter_mins ?? 0, 0, MAX_JITTER_MINUTES);
  return {
    dwpId,
    name: trimText(meta.name, 160) || titleOf(dwpId),
    description: trimText(meta.description, 1_000),
    prompt,
    schedule,
    timezone,
    budgetCentsPerRun:
      budget === undefined ? DEFAULT_BUDGET_CENTS : Math.trunc(clampNumber(budget, 0, 1_000_000)),
    inputs: capList(content.inputs, 10, (value) => {
      const input = parseInput(value);
      if (!input) throw unreadable('each of its "inputs" needs a type, and a "url" or a "query".');
      return input;
    }),
    deliveries: readDeliveries(content.delivery),
    ...(maxWallSeconds > 0 && { maxWallSeconds }),
    ...(jitterMinutes > 0 && { jitterMinutes }),
    ...(webhookUrl !== undefined && { webhookUrl }),
    ...(quietHours && { quietHours }),
    ...(subject && { subject }),
  };
}

/** For a routine whose original text was not kept. */
export function writeRoutine(routine: RoutineDocument): string {
  const { dwpId, name, description, subject } = routine;
  return stringify({
    meta: { tesk: "0.3.0", kind: "routine", id: dwpId, version: "0.1.0", name, description },
    schedule: {
      cron: routine.schedule,
      timezone: routine.timezone,
      jitter_mins: routine.jitterMinutes,
      quiet_hours: routine.quietHours,
    },
    inputs: routine.inputs.map(({ maxItems, ...input }) => ({ ...input, max_items: maxItems })),
    prompt: routine.prompt,
    constraints: {
      max_total_cost_cents: routine.budgetCentsPerRun,
      max_wall_seconds: routine.maxWallSeconds,
    },
    delivery: routine.deliveries.map((type) => ({
      type,
      subject,
      ...(type === "webhook" && { url: routine.webhookUrl }),
    })),
  });
}

/** A document to start from. */
export function newRoutine(dwpId: string): string {
  const yaml = stringify({
    meta: { tesk: "0.3.0", kind: "routine", id: dwpId, version: "0.1.0", name: titleOf(dwpId) },
    schedule: { cron: "0 9 * * 1-5", timezone: localTimeZone() },
    inputs: [{ type: "memory", query: "open tasks and decisions" }],
    prompt: "List what I should look at today. Keep it to five short points.\n",
    constraints: { max_total_cost_cents: DEFAULT_BUDGET_CENTS },
  });
  parseRoutine(yaml);
  return yaml;
}
