/** The vendor, model and strategy that every surface shares; a revision number guards each change. */

import { asRecord, cutText } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import type { Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import type { ProviderChoice } from "../../privatemode/choices.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";

export function normalizeState(value: unknown): Result<"commands.execute">["state"] {
  const state = asRecord(value);
  const { revision } = state;
  const vendor = cutText(state.vendor, 64);
  const model = cutText(state.model, 128);
  const updatedBy = cutText(state.updatedBy, 32);
  return {
    ...(vendor && { vendor }),
    ...(model && { model }),
    strategy: cutText(state.strategy, 64) || "auto",
    revision: Number.isInteger(revision) && (revision as number) >= 0 ? (revision as number) : 0,
    ...(updatedBy && { updatedBy }),
  };
}

const shownText = (value: unknown, max: number) => String(value ?? "").slice(0, max);

export function createSharedCommandsProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 15_000 }),
  /** Hears that a command has chosen who answers. */
  onChosen: (choice: ProviderChoice) => void = () => {},
): Provider<"commands", "state" | "execute"> {
  return {
    async state() {
      const { state, events } = await client.request("GET_COMMAND_STATE");
      return {
        state: normalizeState(state),
        events: (Array.isArray(events) ? events.slice(-20) : []).map((entry) => {
          const { type, surface, at } = asRecord(entry);
          return {
            type: shownText(type, 64),
            surface: shownText(surface, 16),
            ...(typeof at === "string" && { at: at.slice(0, 40) }),
          };
        }),
      };
    },
    async execute({ args, confirmed, expectedRevision, idempotencyKey }) {
      const reply = await client.request("EXECUTE_SHARED_COMMAND", {
        args,
        confirmed,
        expectedRevision,
        idempotencyKey: idempotencyKey || undefined,
      });
      const result = asRecord(reply.result);
      const status = result.status ?? "completed";
      if (status !== "conflict" && status !== "completed")
        throw new CodedError("COMMAND_NOT_COMPLETED", "The shared settings were not changed.");
      const state = normalizeState(result.state);
      if (status === "completed" && result.replayed !== true && (args.vendor || args.model) && state.vendor)
        onChosen({ vendor: state.vendor, ...(state.model && { model: state.model }) });
      return {
        status,
        changed: result.changed === true,
        replayed: result.replayed === true,
        state,
      };
    },
  };
}
