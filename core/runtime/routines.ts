/** Tasks that the daemon has a model do on a schedule. */
import { dateText, looseNumber, trimText } from "#common/normalise.ts";
import type { Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { type ProviderChoice, tellAnsweredHere } from "../privatemode/choices.ts";
import { createDriftwellIpcClient, type IpcClient, MODEL_TIMEOUT_MS } from "./driftwellIpcClient.ts";
import { readTrimmedReply, type Specials } from "./readReply.ts";
import { normalizeToolChain } from "./teskBrel.ts";

/**
 * Holds for exports; `import` has no such check here.
 */
const YAML_MAX = 200_000;

/**
 * Used in both directions. An argument that fails stops the command; in a reply, a failure drops
 * the routine from a list, and elsewhere refuses the reply as a whole.
 */
function idOf(value: unknown): string {
  const id = trimText(value, 160);
  if (id === "" || /[/\\]/.test(id)) throw new Error("Routine identity is invalid.");
  return id;
}

function nameOf(value: unknown): string {
  const name = trimText(value, 160);
  if (name === "") throw new Error("Routine response was invalid.");
  return name;
}

/**
 * Reads numbers written as text too, and holds them between 0 and 1,000,000. Fractions stay, as
 * the cost of a run may have one.
 */
const centsOf = (value: unknown) => looseNumber(value, 0, 1_000_000);

const ROUTINE: Specials<Result<"routines.get">["routine"]> = {
  id: idOf,
  name: nameOf,
  timezone: "UTC",
  // A budget is whole cents: 12.9 becomes 12.
  budgetCentsPerRun: (cents) => Math.trunc(centsOf(cents)),
  nextRunAt: dateText,
  lastRunAt: dateText,
  updatedAt: dateText,
};

/**
 * Throws so that `readList` leaves the run out of the history; the other runs stay.
 */
function startOf(value: unknown): string {
  const date = dateText(value);
  if (!date) throw new Error("A run without a start is none.");
  return date;
}

/** An envelope writes the field in its own way. */
function chainOf(chain: unknown, { tool_chain }: Readonly<Record<string, unknown>>) {
  // The contract's own name wins, and `tool_chain` is looked at only when that is null or missing.
  const given = chain ?? tool_chain;
  // Undefined removes the field from the result, so a chain that is no list looks like none at
  // all. At most 50 steps are kept.
  return Array.isArray(given) ? normalizeToolChain(given, 50) : undefined;
}

/**
 * Replies go through `readTrimmedReply`, so texts lose the white space around them unless a
 * special reads the field itself. The YAML of an export depends on that exception.
 */
export function createRoutineProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 30_000 }),
  /** Who answers in Private mode. */
  findPrivateChoice: () => ProviderChoice | undefined = () => undefined,
): Provider<"routines"> {
  return {
    list: async () =>
      readTrimmedReply("routines.list", await client.request("LIST_ROUTINES"), { routines: ROUTINE }),

    get: async ({ id }) =>
      readTrimmedReply("routines.get", await client.request("GET_ROUTINE", { id: idOf(id) }), {
        routine: ROUTINE,
      }),

    async setEnabled({ id, enabled }) {
      const wanted = {
        id: idOf(id),
        enabled: enabled !== false,
        ...tellAnsweredHere(findPrivateChoice()),
      };
      const reply = await client.request("SET_ROUTINE_ENABLED", wanted);
      return readTrimmedReply("routines.setEnabled", reply, { id: idOf });
    },

    async runNow({ id }) {
      const wanted = { id: idOf(id), ...tellAnsweredHere(findPrivateChoice()) };
      // The model works while this request is open, so the client's 30 seconds would be too short.
      const reply = await client.request("RUN_ROUTINE_NOW", wanted, MODEL_TIMEOUT_MS);
      return readTrimmedReply("routines.runNow", reply, {
        id: idOf,
        costCents: centsOf,
        // A missing status counts as success, while any other word, such as "cancelled", becomes
        // "error".
        status: (status) => ((status ?? "success") === "success" ? "success" : "error"),
        toolChain: chainOf,
      });
    },

    async stop({ id }) {
      const reply = await client.request("STOP_ROUTINE", { id: idOf(id) });
      return readTrimmedReply("routines.stop", reply, { id: idOf });
    },

    async history({ id, limit }) {
      // The range is applied before the fraction is cut: 3.7 gives 3, 0 gives 1, and an unreadable
      // limit gives 10.
      const wanted = { id: idOf(id), limit: Math.trunc(looseNumber(limit, 1, 100, 10)) };
      const reply = await client.request("GET_ROUTINE_HISTORY", wanted);
      return readTrimmedReply("routines.history", reply, {
        id: idOf,
        runs: { startedAt: startOf, status: "unknown", costCents: centsOf, toolChain: chainOf },
      });
    },

    async import({ yaml }) {
      // Trimmed for this test alone.
      if (yaml.trim() === "") throw new Error("Routine YAML is required.");
      // Unchanged: the indent of its first line is part of the document.
      const reply = await client.request("IMPORT_ROUTINE", { yaml });
      return readTrimmedReply("routines.import", reply, { routine: ROUTINE });
    },

    async export({ id }) {
      const reply = await client.request("EXPORT_ROUTINE", { id: idOf(id) });
      // Taken from the raw reply, before the reader could trim it.
      const yaml = typeof reply.yaml === "string" ? reply.yaml : "";
      if (yaml.trim() === "") throw new Error("Routine export was empty.");
      // Refused and not cut, because a shortened document would no longer describe the same
      // routine.
      if (yaml.length > YAML_MAX) throw new Error("Routine export was too long.");
      // The function hands back the text as it came, past the trimming and cutting of ordinary
      // texts: "  a: 1\n" keeps its indent and its line break.
      return readTrimmedReply("routines.export", reply, { id: idOf, yaml: () => yaml });
    },

    async delete({ id }) {
      const reply = await client.request("DELETE_ROUTINE", { id: idOf(id) });
      return readTrimmedReply("routines.delete", reply, { id: idOf });
    },
  };
}
