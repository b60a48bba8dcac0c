/**
 * The vendor, model and strategy that all surfaces of the product share, and the sentences that change them.
 * A sentence only ever proposes a change; a confirmed command carries it out.
 */
import { asRecord, cutText, isRecord } from "../../../core/shared/normalise.ts";
import { listModels, type ModelRef } from "../../models/catalogue.ts";
import { MODES } from "../../models/conduct.ts";
import { isVendorId, VENDOR_IDS, vendorOf } from "../../models/vendors.ts";
import { type CreateFamily, refuse, requiredText } from "../family.ts";

/**
 * Holds one shared choice of vendor, model and strategy, and turns sentences into proposals to
 * change it. A sentence is first matched locally against known names; if it asks for no change, it
 * goes to the assistant as an ordinary question. A proposal comes back as a command, which must be
 * sent again with a confirmation to take effect. Execution checks the key of a repeated request,
 * then the expected revision, then the values, and only then writes the state and the event list
 * and selects the model.
 */
interface SharedState {
  readonly vendor?: string;
  readonly model?: string;
  readonly strategy: string;
  readonly revision: number;
  readonly updatedBy?: string;
}

interface Change {
  readonly vendor?: string;
  readonly model?: string;
  readonly strategy?: string;
}

/**
 * Events and request keys are both kept as short lists whose oldest items fall out. A repeat is
 * therefore recognised only while its key is among the last 200.
 */
const KEPT_EVENTS = 20;
const KEPT_KEYS = 200;

/**
 * Lowers the case, turns other signs into single spaces and pads both ends: "Use GPT-4o, please"
 * becomes " use gpt 4o please ". Thanks to the padding, a search for a name in this form matches
 * whole words only.
 */
const plain = (text: string) =>
  ` ${text
    .toLowerCase()
    .replace(/[^a-z0-9.]+/g, " ")
    .trim()} `;

/** The models that a sentence names in full, the longest names only: "gpt-4o mini" is not "gpt-4o". */
function modelsIn(sentence: string): ModelRef[] {
  // Each model gets the length of its longest name found in the sentence, or 0 when neither its id
  // nor its display name occurs.
  const named = listModels()
    .map((model) => ({
      model,
      length: Math.max(
        ...[model.modelId, model.displayName].map((name) =>
          sentence.includes(plain(name)) ? name.length : 0,
        ),
      ),
    }))
    .filter(({ length }) => length > 0);
  // With no named model this is minus infinity, which does no harm because the list to filter is
  // empty as well.
  const longest = Math.max(...named.map(({ length }) => length));
  return named.filter(({ length }) => length === longest).map(({ model }) => model);
}

const WANTS_CHANGE = /\b(use|switch|change|set|select|choose|pick|make|answer with|go (back )?to)\b/i;

/**
 * Returns a change, a question when several models remain, or undefined when the sentence has no
 * word of change or names nothing known. The caller treats undefined as a question for the
 * assistant.
 */
function understand(prompt: string): Change | { question: string } | undefined {
  if (!WANTS_CHANGE.test(prompt)) return undefined;
  const sentence = plain(prompt);
  const strategy = MODES.find((mode) => sentence.includes(` ${mode} `));
  const vendor = VENDOR_IDS.find((id) =>
    [id, vendorOf(id).label].some((name) => sentence.includes(plain(name))),
  );
  const named = modelsIn(sentence);
  // A named vendor narrows the models only if it offers one of them; otherwise all the named
  // models stay.
  const models =
    vendor && named.some((model) => model.vendor === vendor)
      ? named.filter((model) => model.vendor === vendor)
      : named;
  if (models.length > 1)
    return {
      question: `Several vendors offer that model: ${models.map((model) => vendorOf(model.vendor).label).join(", ")}. Which one should answer?`,
    };
  const [model] = models;
  if (!model && !vendor && !strategy) return undefined;
  // A model brings its own vendor along, so the proposal never pairs it with another one. A vendor
  // alone is proposed only when no model was named.
  return {
    ...(model ? { vendor: model.vendor, model: model.modelId } : vendor && { vendor }),
    ...(strategy && { strategy }),
  };
}

export const sharedSettings: CreateFamily = ({ documents, choices, assistant, now }) => {
  const current = () => documents.get<SharedState>("shared-settings", { strategy: "auto", revision: 0 });

  // Checks values that come from outside, since a confirmed command need not stem from a sentence.
  // It throws before anything is stored. A model without a vendor is looked up by its id among the
  // available ones to find the vendor.
  function changeIn(value: unknown): Change {
    const { vendor, model, strategy } = asRecord(value);
    if (vendor !== undefined && !isVendorId(vendor))
      throw refuse("VENDOR_UNKNOWN", "That model vendor is not supported.");
    if (strategy !== undefined && !MODES.some((mode) => mode === strategy))
      throw refuse("STRATEGY_UNKNOWN", "That strategy is not known.");
    const known = model === undefined ? undefined : choices.known(vendor ?? vendorHolding(model), model);
    return {
      ...(known
        ? { vendor: known.vendor, model: known.modelId }
        : vendor !== undefined && { vendor: String(vendor) }),
      ...(strategy !== undefined && { strategy: String(strategy) }),
    };
  }
  const vendorHolding = (modelId: unknown) =>
    choices.models().find((model) => model.modelId === modelId)?.vendor;

  return {
    commands: {
      async RESOLVE_COMMAND(args, { signal }) {
        const prompt = requiredText(args, "prompt", 4_000);
        const understood = understand(prompt);
        const local = { location: "local", provider: "" };
        // A question and a change are told apart by the presence of this field.
        if (understood && "question" in understood)
          return { result: { status: "clarification", question: understood.question, processing: local } };
        if (understood)
          return {
            result: {
              status: "confirmation_required",
              request: { commandId: "settings.update", args: understood },
              confidence: 1,
              processing: local,
            },
          };
        // The caller's model is used only if it is among the available ones; otherwise the choice
        // is left to the assistant.
        const wanted = choices.models().find(({ modelId }) => modelId === args.model);
        const answer = await assistant.ask({
          prompt,
          mode: "single",
          signal,
          ...(wanted && { model: wanted }),
        });
        if (!answer.answered)
          return {
            result: { status: "rejected", message: "No supported command was found.", processing: local },
          };
        // One answer can take several model calls, so the cost is the sum over all of them.
        const cost = answer.calls.reduce((total, call) => total + call.costUsd, 0);
        return {
          result: {
            status: "text",
            answer: answer.content,
            processing: { location: "cloud", provider: answer.vendor, model: answer.modelId, cost_usd: cost },
          },
        };
      },

      GET_COMMAND_STATE: () => ({ state: current(), events: documents.get("shared-settings-events", []) }),

      EXECUTE_SHARED_COMMAND(args) {
        if (args.confirmed !== true)
          throw refuse("CONFIRMATION_REQUIRED", "The shared settings only change after a confirmation.");
        const state = current();
        const key = cutText(args.idempotencyKey, 90);
        const done = documents.get<string[]>("shared-settings-keys", []);
        // This check comes before that of the revision. A client that repeats a request still
        // sends the old revision, and would get a conflict for a change that has already been
        // made.
        if (key && done.includes(key))
          return { result: { status: "completed", changed: false, replayed: true, state } };
        // Nothing is stored on a conflict, not even the key, so the client can send the same key
        // again with the current revision.
        if (args.expectedRevision !== undefined && args.expectedRevision !== state.revision)
          return { result: { status: "conflict", changed: false, replayed: false, state } };

        const change = changeIn(args.args);
        // Another vendor's model cannot stay.
        const { model: _, ...withoutModel } = state;
        // With vendor A and model M stored, a change to vendor B alone gives B without a model. A
        // change that names A again keeps M.
        const kept = change.vendor && change.vendor !== state.vendor ? withoutModel : state;
        const wanted = { ...kept, ...change };
        // Compares the result with the stored state, so a command that sets what is already set
        // raises no revision, adds no event and selects no model.
        const changed = ["vendor", "model", "strategy"].some(
          (field) => wanted[field as keyof Change] !== state[field as keyof Change],
        );
        const next: SharedState = changed
          ? { ...wanted, revision: state.revision + 1, updatedBy: "desktop" }
          : state;
        if (changed) {
          documents.set("shared-settings", next);
          const event = { type: "settings.update", surface: "desktop", at: new Date(now()).toISOString() };
          const events = documents.get<unknown[]>("shared-settings-events", []).filter(isRecord);
          documents.set("shared-settings-events", [...events, event].slice(-KEPT_EVENTS));
          if (next.vendor && next.model) choices.select(choices.known(next.vendor, next.model));
        }
        // The key is also kept when nothing changed, because that request too has been completed.
        if (key) documents.set("shared-settings-keys", [...done, key].slice(-KEPT_KEYS));
        return { result: { status: "completed", changed, replayed: false, state: next } };
      },
    },
  };
};
