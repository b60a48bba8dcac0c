/** The settings that all surfaces of the product share, as the desktop changes them. */
import { asRecord, cutText } from "#common/normalise.ts";
import { isLocalVendor, isVendorId } from "#common/vendors.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { refuseCommand, requiredText } from "#node/commands.ts";
import { parseSettingsRequest, type SettingsChange } from "#node/models/sharedSettings.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";
import { readerOf } from "../services/assistant.ts";

export const sharedSettings = (({ sharedSettings: settings, choices, assistant }) => {
  // Turns the untyped arguments of a command into a change that holds only the named fields. It
  // refuses an unknown vendor or strategy before settings.execute is reached.
  function changeIn(value: unknown): SettingsChange {
    const { vendor, model, strategy } = asRecord(value);
    // A missing vendor passes, as a change may name just a model or a strategy.
    if (vendor !== undefined && !isVendorId(vendor))
      throw refuseCommand("VENDOR_UNKNOWN", "That model vendor is not supported.");
    if (strategy !== undefined && !CHAT_MODES.some((mode) => mode === strategy))
      throw refuseCommand("STRATEGY_UNKNOWN", "That strategy is not known.");
    // With a model but no vendor, the vendor is looked up among the models on offer. Without a
    // model there is nothing to look up, and only the vendor can go into the change.
    const known = model === undefined ? undefined : choices.known(vendor ?? vendorHolding(model), model);
    return {
      ...(known
        ? { vendor: known.vendor, model: known.modelId }
        : vendor !== undefined && { vendor: String(vendor) }),
      ...(strategy !== undefined && { strategy: String(strategy) }),
    };
  }
  // If two vendors offer the same model id, the first in the list wins. An id that nobody offers
  // gives undefined.
  const vendorHolding = (modelId: unknown) =>
    choices.models().find((model) => model.modelId === modelId)?.vendor;

  return {
    close: settings.stopWatching,
    commands: defineCommands({
      async RESOLVE_COMMAND(args, { signal }) {
        const prompt = requiredText(args, "prompt", 4_000);
        // The sentence is first read by rules, without a model. Only when they make nothing of it
        // may a model be asked, further down.
        const understood = parseSettingsRequest(prompt, choices.models());
        const local = { location: "local", provider: "" } as const;
        if (understood && "question" in understood)
          return { result: { status: "clarification", question: understood.question, processing: local } };
        // Nothing is changed here. The client gets the change as a proposal and has to send it
        // back, confirmed, through EXECUTE_SHARED_COMMAND.
        if (understood)
          return {
            result: {
              status: "confirmation_required",
              request: { commandId: "settings.update", args: understood },
              confidence: 1,
              processing: local,
            },
          };
        const rejected = {
          status: "rejected",
          message: "No supported command was found.",
          processing: local,
        } as const;
        // The caller can rule out a model's answer; a sentence that the rules don't understand is
        // then rejected without any cost.
        if (args.withoutModel === true) return { result: rejected };
        const reader = readerOf(args.model ? { model: args.model } : undefined);
        const answer = await assistant.ask({ prompt, isTyped: true, mode: "single", ...reader, signal });
        if (!answer.answered) return { result: rejected };
        // One question may have taken several calls, so their costs are added up: two calls of
        // 0.001 and 0.002 dollars are shown as 0.003.
        const cost = answer.calls.reduce((total, call) => total + call.costUsd, 0);
        return {
          result: {
            status: "text",
            answer: answer.content,
            processing: {
              location: isLocalVendor(answer.vendor) ? "local" : "cloud",
              ...{ provider: answer.vendor, model: answer.modelId, cost_usd: cost },
            },
          },
        };
      },

      GET_COMMAND_STATE: () => settings.read(),

      async EXECUTE_SHARED_COMMAND(args) {
        // Only the boolean true confirms. A string such as "true" is refused, and nothing has been
        // read or changed by then.
        if (args.confirmed !== true)
          throw refuseCommand(
            "CONFIRMATION_REQUIRED",
            "The shared settings only change after a confirmation.",
          );
        const result = await settings.execute({
          change: changeIn(args.args),
          idempotencyKey: cutText(args.idempotencyKey, 90),
          // Whatever else stands there is no revision that the settings ever had.
          ...(args.expectedRevision !== undefined && { expectedRevision: Number(args.expectedRevision) }),
        });
        return { result };
      },
    }),
  };
}) satisfies CreateCommandGroup;
