/** Requests in plain language, and the vendor, model and strategy that every surface shares. */
import { boolean, literal, number, object, optional, text } from "../schema.ts";
import { SHARED_COMMAND_STATE, SHARED_COMMAND_STATE_RESULT } from "./shapes.ts";

const commandArguments = object({
  vendor: optional(text(1, 64)),
  model: optional(text(1, 128)),
  strategy: optional(text(1, 64)),
});

export const commands = {
  summary: "Requests in plain language, and the vendor, model and strategy that every surface shares.",
  methods: {
    resolve: {
      summary: "Proposes a command for a request, without carrying it out.",
      params: object({
        prompt: text(1, 4000),
        /** The model on this computer that reads the request, and no vendor. */
        model: optional(text(1, 128)),
        /** A request that is no command is turned down, and not put to a model. */
        withoutModel: optional(boolean()),
      }),
      result: object({
        status: literal("confirmation_required", "clarification", "text", "unavailable", "rejected"),
        message: text(1, 20_000),
        commandId: optional(text(1, 64)),
        args: optional(commandArguments),
        confidence: optional(number()),
        processing: optional(
          object({
            location: literal("local", "cloud"),
            provider: text(0, 64),
            model: optional(text(0, 128)),
            cost_usd: optional(number()),
          }),
        ),
      }),
    },
    state: {
      summary: "The shared settings and their recent changes.",
      params: null,
      result: SHARED_COMMAND_STATE_RESULT,
    },
    execute: {
      summary: "Applies a confirmed change, unless somebody else changed the settings first.",
      params: object({
        args: commandArguments,
        confirmed: boolean(),
        expectedRevision: optional(number()),
        idempotencyKey: optional(text(1, 90)),
        /** The change was asked for in Private mode. */
        isForPrivateMode: optional(boolean()),
      }),
      result: object({
        status: literal("completed", "conflict"),
        changed: boolean(),
        replayed: boolean(),
        state: SHARED_COMMAND_STATE,
      }),
    },
  },
};
