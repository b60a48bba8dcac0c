/** The vendor, model and strategy that the account's clients share, changed by a sentence or by hand. */
import { Hono } from "hono";
import { asRecord, cutText, oneOf } from "../../../common/normalise.ts";
import { CHAT_MODES } from "../../../common/vocabulary.ts";
import { jsonIn } from "../../models/jsonReply.ts";
import {
  createSharedSettings,
  type SettingsChange,
  type SharedState,
  understand,
} from "../../models/sharedSettings.ts";
import { isVendorId, VENDOR_IDS } from "../../models/vendors.ts";
import { type Body, bodyOf, type CreateFamily, refuse, type SignedIn, textIn } from "../family.ts";
import { choiceOf } from "../models.ts";

/**
 * Turns a sentence into a proposed change, and applies a change only once it is confirmed.
 * Resolving first tries understand; if that yields nothing, the client gets a prompt for a model
 * and calls again with the reply in provider_output. A proposal carries the commandId and args
 * that the execute route expects. That route runs args through changeIn again, since they come
 * from the client. Only executing writes, into the account's records.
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
  // Without a usable pair, the model is tried by itself, and after that the vendor alone.
  const named = choiceOf(model) ?? (isVendorId(vendor) ? { vendor } : undefined);
  // With a known vendor V and model m, "V:m" is tried first. If that is not known, named decides,
  // so an unknown model can still leave a change of vendor.
  const chosen = model && isVendorId(vendor) ? (choiceOf(`${vendor}:${model}`) ?? named) : named;
  const mode = oneOf(strategy, CHAT_MODES, undefined);
  if (!chosen && !mode) return undefined;
  // What was not recognised is left out as a key rather than set to undefined. A choice made from
  // the vendor alone has no modelId, so the change then names no model.
  return {
    ...(chosen && { vendor: chosen.vendor, ...("modelId" in chosen && { model: chosen.modelId }) }),
    ...(mode && { strategy: mode }),
  };
}

/**
 * The keys asked for here must stay the ones that changeIn reads, because the model's reply ends
 * up there.
 */
const questionFor = (request: string) => `Somebody wrote this to an application that answers with AI models:
<request>
${request}
</request>
If it asks for another vendor, model or strategy to answer from now on, reply with one JSON object and nothing else: {"vendor": one of ${VENDOR_IDS.join(", ")}, "model": "its id", "strategy": one of ${CHAT_MODES.join(", ")}}. Leave out what stays as it is. If it asks for anything else, answer it in plain text.`;

const createCommandRoutes: CreateFamily = ({ records, now }) => {
  const signedIn = new Hono<SignedIn>();
  // Built anew for each request on top of the account's records, which thereby serve as the
  // storage.
  const settingsOf = (accountId: string) =>
    createSharedSettings(
      {
        // A setting is wrapped as { value } when stored and unwrapped here; a missing record or a
        // null value gives the fallback.
        get: (name, fallback) => (records.find(accountId, name)?.value as typeof fallback) ?? fallback,
        set: (name, value) => records.put(accountId, name, { value }),
      },
      now,
    );

  signedIn.get("/v1/commands/state", (c) => {
    const settings = settingsOf(c.var.account.id);
    return c.json({ state: stateReply(settings.state()), events: settings.events() });
  });

  signedIn.post("/v1/commands/execute", async (c) => {
    const body = await bodyOf(c);
    if (body.protocolVersion !== 1 || body.commandId !== COMMAND)
      throw refuse(400, "unknown_command", "That command is not supported.");
    // Only the boolean true counts; the string "true" is refused.
    if (body.confirmed !== true)
      throw refuse(400, "confirmation_required", "The settings only change after a confirmation.");
    const change = changeIn(body.args);
    if (!change) throw refuse(400, "unknown_setting", "That vendor, model or strategy is not known.");
    const result = settingsOf(c.var.account.id).execute({
      change,
      surface: cutText(body.surface, 32) || "web",
      idempotencyKey: cutText(body.idempotencyKey, 90),
      expectedRevision: body.expectedRevision,
    });
    return c.json({ ...result, state: stateReply(result.state) });
  });

  const proposal = (args: SettingsChange) => ({
    status: "confirmation_required",
    request: { commandId: COMMAND, args },
  });

  /** What a sentence means. One that only a model can read comes back with the model's reply. */
  function resolve(body: Body) {
    // Required in the second call too, although only provider_output is read then.
    const prompt = textIn(body, "prompt", 4_000);
    // A reply without a recognisable change is taken as the model's plain answer and handed back
    // as text. An empty string also counts as a reply, so it does not ask for a model again.
    if (typeof body.provider_output === "string") {
      const change = changeIn(jsonIn(body.provider_output));
      return change ? proposal(change) : { status: "text", answer: body.provider_output };
    }
    const understood = understand(prompt);
    if (!understood)
      return {
        status: "model_required",
        model_request: { purpose: "command_resolution", prompt: questionFor(prompt) },
      };
    // The sentence was understood only in part, so the user is asked instead of getting a
    // proposal.
    if ("question" in understood) return { status: "clarification", question: understood.question };
    return proposal(understood);
  }
  signedIn.post("/v1/commands/resolve", async (c) =>
    c.json({ ...resolve(await bodyOf(c)), processing: { location: "cloud", provider: "Corvane" } }),
  );

  return { signedIn };
};
export default createCommandRoutes;
