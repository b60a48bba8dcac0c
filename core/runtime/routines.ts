/** Tasks that the daemon has a model do on a schedule. */

import { asRecord, capList, dateText, looseNumber, oneOf, trimText } from "#common/normalise.ts";
import type { Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "./driftwellIpcClient.ts";
import { normalizeToolChain } from "./teskBrel.ts";

type Routine = Result<"routines.get">["routine"];
type Run = Result<"routines.history">["runs"][number];

const YAML_MAX = 200_000;
/** The daemon waits for a model here. Who gives up earlier starts the routine again and pays twice. */
const RUN_TIMEOUT_MS = 120_000;

function idOf(value: unknown): string {
  const id = trimText(value, 160);
  if (id === "" || /[/\\]/.test(id)) throw new Error("Routine identity is invalid.");
  return id;
}

const centsOf = (value: unknown) => looseNumber(value, 0, 1_000_000);

function routineOf(value: unknown): Routine {
  const routine = asRecord(value);
  const id = idOf(routine.id);
  const name = trimText(routine.name, 160);
  if (name === "") throw new Error("Routine response was invalid.");
  const dwpId = trimText(routine.dwpId, 160);
  const lastStatus = oneOf(routine.lastStatus, ["success", "error"], undefined);
  const runner = oneOf(routine.runner, ["this-computer", "other-computer", "service"], undefined);
  const runnerName = trimText(routine.runnerName, 80);
  const date = (field: "nextRunAt" | "lastRunAt" | "updatedAt") => {
    const given = dateText(routine[field]);
    return given && { [field]: given };
  };
  return {
    id,
    name,
    description: trimText(routine.description, 1_000),
    enabled: routine.enabled === true,
    schedule: trimText(routine.schedule, 120),
    timezone: trimText(routine.timezone, 80) || "UTC",
    budgetCentsPerRun: Math.trunc(centsOf(routine.budgetCentsPerRun)),
    ...(dwpId && { dwpId }),
    ...date("nextRunAt"),
    ...date("lastRunAt"),
    ...(lastStatus && { lastStatus }),
    ...date("updatedAt"),
    ...(runner && { runner }),
    ...(runnerName && { runnerName }),
  };
}

/** One routine that cannot be read must not hide the others. */
function listedRoutine(value: unknown): Routine | undefined {
  try {
    return routineOf(value);
  } catch {
    return undefined;
  }
}

function chainOf({ toolChain, tool_chain }: Record<string, unknown>) {
  const chain = toolChain ?? tool_chain;
  return Array.isArray(chain) && { toolChain: normalizeToolChain(chain, 50) };
}

function runOf(value: unknown): Run | undefined {
  const run = asRecord(value);
  const startedAt = dateText(run.startedAt);
  if (!startedAt) return undefined;
  return {
    startedAt,
    status: oneOf(run.status, ["success", "error"], "unknown"),
    costCents: centsOf(run.costCents),
    outputPreview: trimText(run.outputPreview, 4_000),
    errorMessage: trimText(run.errorMessage, 1_000),
    ...chainOf(run),
  };
}

export function createRoutineProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 30_000 }),
): Provider<"routines"> {
  return {
    async list() {
      const { routines } = await client.request("LIST_ROUTINES");
      return { routines: capList(routines, 100, listedRoutine) };
    },
    async get({ id }) {
      const { routine } = await client.request("GET_ROUTINE", { id: idOf(id) });
      return { routine: routineOf(routine) };
    },
    async setEnabled({ id, enabled }) {
      const wanted = { id: idOf(id), enabled: enabled !== false };
      const reply = await client.request("SET_ROUTINE_ENABLED", wanted);
      return { id: idOf(reply.id), enabled: reply.enabled === true };
    },
    async runNow({ id }) {
      const reply = await client.request("RUN_ROUTINE_NOW", { id: idOf(id) }, RUN_TIMEOUT_MS);
      return {
        id: idOf(reply.id),
        output: trimText(reply.output, 40_000),
        costCents: centsOf(reply.costCents),
        status: (reply.status ?? "success") === "success" ? "success" : "error",
        ...chainOf(reply),
      };
    },
    async history({ id, limit }) {
      const wanted = { id: idOf(id), limit: Math.trunc(looseNumber(limit, 1, 100, 10)) };
      const reply = await client.request("GET_ROUTINE_HISTORY", wanted);
      return { id: idOf(reply.id), runs: capList(reply.runs, 100, runOf) };
    },
    async import({ yaml }) {
      if (yaml.trim() === "") throw new Error("Routine YAML is required.");
      // Unchanged: the indent of its first line is part of the document.
      const { routine } = await client.request("IMPORT_ROUTINE", { yaml });
      return { routine: routineOf(routine) };
    },
    async export({ id }) {
      const reply = await client.request("EXPORT_ROUTINE", { id: idOf(id) });
      const yaml = typeof reply.yaml === "string" ? reply.yaml : "";
      if (yaml.trim() === "") throw new Error("Routine export was empty.");
      if (yaml.length > YAML_MAX) throw new Error("Routine export was too long.");
      return { id: idOf(reply.id), yaml };
    },
    async delete({ id }) {
      const reply = await client.request("DELETE_ROUTINE", { id: idOf(id) });
      return { id: idOf(reply.id), deleted: reply.deleted === true };
    },
  };
}
