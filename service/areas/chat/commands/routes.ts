/** The vendor, model and strategy that the account's clients share, changed by a sentence or by hand. */

import { commandsApi } from "#common/api/commands.ts";
import { asRecord, cutText, oneOf } from "#common/normalise.ts";
import { isVendorId, VENDOR_IDS } from "#common/vendors.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { extractJson } from "#node/models/jsonReply.ts";
import { parseSettingsRequest, type SettingsChange, type SharedState } from "#node/models/sharedSettings.ts";
import type { CatalogueModel } from "#node/vendors/catalogue.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createKeys } from "../../../services/assistant/keys.ts";
import { parsePin } from "../../../services/assistant/models.ts";
import { createAccountSharedSettings } from "../../../services/sharedSettings.ts";

/**
 * The one command that execute accepts, and the one that every proposal names.
 */
const COMMAND = "settings.update";

/** The web app names a model together with its vendor. */
const stateReply = ({ model, ...state }: SharedState) => ({
  ...state,
  ...(model && { model: `${state.vendor}:${model}` }),
});

/** Only what is known of a change; undefined when nothing is left. */
function changeIn(value: unknown): SettingsChange | undefined {
  const { vendor, model, strategy } = asRecord(value);
  // The first reading takes the model as a pin by itself, and failing that a known vendor alone.
  const named = parsePin(cutText(model, 300)) ?? (isVendorId(vendor) ? { vendor } : undefined);
  // A model given with a known vendor is read under that vendor: "openai" and "m1" are parsed as
  // "openai:m1". If that cannot be parsed, the first reading stands.
  const chosen = model && isVendorId(vendor) ? (parsePin(`${vendor}:${model}`) ?? named) : named;
  const mode = oneOf(strategy, CHAT_MODES, undefined);
  // Either half is enough: { strategy: "council" } is a change, while { vendor: "nobody" } leaves
  // nothing and gives undefined.
  if (!chosen && !mode) return undefined;
  return {
    ...(chosen && { vendor: chosen.vendor, ...("modelId" in chosen && { model: chosen.modelId }) }),
    ...(mode && { strategy: mode }),
  };
}

/**
 * The vendors and strategies offered to the model come from the same lists that changeIn checks
 * its reply against, so an entry added there is both offered and understood.
 */
const questionFor = (request: string) => `Somebody wrote this to an application that answers with AI models:
<request>
${request}
</request>
If it asks for another vendor, model or strategy to answer from now on, reply with one JSON object and nothing else: {"vendor": one of ${VENDOR_IDS.join(", ")}, "model": "its id", "strategy": one of ${CHAT_MODES.join(", ")}}. Leave out what stays as it is. If it asks for anything else, answer it in plain text.`;

/**
 * Nothing is stored at this point. The client sends the request back to execute with `confirmed:
 * true`.
 */
const proposal = (args: SettingsChange) => ({
  status: "confirmation_required",
  request: { commandId: COMMAND, args },
});

/** What a sentence means. One that only a model can read comes back with the model's reply. */
function resolve(
  body: { prompt: string; provider_output?: string | undefined },
  offered: readonly CatalogueModel[],
) {
  const { prompt } = body;
  // The second round. The mere presence of a reply, even an empty one, decides this, and the
  // prompt is not parsed again. A reply with no usable change, such as "Hello.", is passed on as
  // the answer.
  if (typeof body.provider_output === "string") {
    const change = changeIn(extractJson(body.provider_output));
    return change ? proposal(change) : { status: "text", answer: body.provider_output };
  }
  // The first round works without a model. Its empty result must be dealt with before the `in`
  // test below, which throws on undefined.
  const understood = parseSettingsRequest(prompt, offered);
  if (!understood)
    return {
      status: "model_required",
      model_request: { purpose: "command_resolution", prompt: questionFor(prompt) },
    };
  if ("question" in understood) return { status: "clarification", question: understood.question };
  return proposal(understood);
}

export default defineRoutes(commandsApi, ({ use }) => {
  const settingsOf = use(createAccountSharedSettings).of;
  const keys = use(createKeys);

  return {
    "GET /v1/commands/state": ({ account }) => {
      const settings = settingsOf(account.id);
      return { state: stateReply(settings.state()), events: settings.events() };
    },

    "POST /v1/commands/execute": ({ account, body }) => {
      // The refusals come before anything is executed: a wrong version or command, a missing
      // confirmation, then a change of which nothing is known.
      if (body.protocolVersion !== 1 || body.commandId !== COMMAND)
        throw refuse(400, "unknown_command", "That command is not supported.");
      if (body.confirmed !== true)
        throw refuse(400, "confirmation_required", "The settings only change after a confirmation.");
      // The arguments come from the client, even if resolve once proposed them, so they are
      // reduced to known settings again.
      const change = changeIn(body.args);
      if (!change) throw refuse(400, "unknown_setting", "That vendor, model or strategy is not known.");
      const result = settingsOf(account.id).execute({
        change,
        surface: body.surface,
        idempotencyKey: cutText(body.idempotencyKey, 90),
        expectedRevision: body.expectedRevision,
      });
      // The state must follow the spread, so that it replaces the one in the result and names the
      // model with its vendor, as the state route does.
      return { ...result, state: stateReply(result.state) };
    },

    "POST /v1/commands/resolve": ({ account, body }) => ({
      ...resolve(body, keys.listModels({ accountId: account.id })),
      processing: { location: "cloud", provider: "Corvane" },
    }),
  };
});
