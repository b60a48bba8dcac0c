/** The vendor, model and strategy that every surface shares; a revision number guards each change. */

import { CodedError } from "#node/errors.ts";
import { SHARED_COMMAND_STATE } from "../../bridge/contract/shapes.ts";
import type { Provider } from "../../bridge/providers.ts";
import type { ProviderChoice } from "../../privatemode/choices.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";
import { readReply, readShape } from "../readReply.ts";

export const normalizeState = (value: unknown) =>
  readShape(SHARED_COMMAND_STATE, value, {
    strategy: "auto",
    revision: (given) => (Number.isInteger(given) && Number(given) >= 0 ? Number(given) : 0),
  });

const shown = (max: number) => (value: unknown) => String(value ?? "").slice(0, max);

export function createSharedCommandsProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 15_000 }),
  /** Hears that a command has chosen who answers, and whether it was given in Private mode. */
  onChosen: (choice: ProviderChoice, isForPrivateMode: boolean) => void = () => {},
): Provider<"commands", "state" | "execute"> {
  return {
    async state() {
      const { state, events } = await client.request("GET_COMMAND_STATE");
      const latest = Array.isArray(events) ? events.slice(-20) : [];
      return readReply(
        "commands.state",
        { state, events: latest },
        { state: normalizeState, events: { type: shown(64), surface: shown(16) } },
      );
    },
    async execute({ args, confirmed, expectedRevision, idempotencyKey, isForPrivateMode = false }) {
      const { result } = await client.request("EXECUTE_SHARED_COMMAND", {
        args,
        confirmed,
        expectedRevision,
        idempotencyKey: idempotencyKey || undefined,
      });
      const status = result?.status ?? "completed";
      if (status !== "conflict" && status !== "completed")
        throw new CodedError("COMMAND_NOT_COMPLETED", "The shared settings were not changed.");
      const done = readReply("commands.execute", { ...result, status }, { state: normalizeState });
      const { vendor, model } = done.state;
      if (status === "completed" && !done.replayed && (args.vendor || args.model) && vendor)
        onChosen({ vendor, ...(model && { model }) }, isForPrivateMode);
      return done;
    },
  };
}
