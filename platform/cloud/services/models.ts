/** Which of the vendor models a turn may ask: those whose keys the request brought, in the order the account wants. */
import { asRecord, capList, cutText, isRecord } from "../../../common/normalise.ts";
import { defaultModelOf, type VendorConnection } from "../../models/call.ts";
import { listModels } from "../../models/catalogue.ts";
import type { Member } from "../../models/questions.ts";
import { isVendorId, type VendorId } from "../../models/vendors.ts";

/**
 * Turns the keys of a request into connections, and texts that name a model into choices, then
 * joins both into one ordered list of members to ask. A choice whose vendor has no usable
 * connection adds no member. The default model of each usable connection closes the list, so it is
 * empty only when no connection is usable.
 */
type Body = Record<string, unknown>;

/** Keys as the web app sends them: `{<vendor>: {api_key, …}}`. */
export function connectionsIn(endpoints: unknown): VendorConnection[] {
  return Object.entries(asRecord(endpoints)).flatMap(([vendor, value]) => {
    const entry = asRecord(value);
    const credential = cutText(entry.api_key ?? entry.apiKey, 4_096).trim();
    if (!isVendorId(vendor) || credential === "") return [];
    // The first name with a non-empty value wins: `base_url` counts only where `endpoint` is
    // empty.
    const field = (...names: string[]) => names.map((name) => cutText(entry[name], 500)).find(Boolean);
    return [
      {
        vendor,
        credential,
        endpoint: field("endpoint", "base_url"),
        deployment: field("deployment"),
        apiVersion: field("api_version", "apiVersion"),
      },
    ];
  });
}

export interface Choice {
  readonly vendor: VendorId;
  readonly modelId?: string;
}

/**
 * "Model 4.1" and "model-4-1" both become "model-4-1", so spelling differences do not matter.
 */
const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]+/g, "-");

/** Reads "vendor:model", a vendor alone, or a model by its id or its name. */
export function choiceOf(pin: unknown): Choice | undefined {
  const text = cutText(pin, 300);
  const at = text.indexOf(":");
  const vendor = at < 0 ? text : text.slice(0, at);
  // Only the first colon splits, so a model id may hold further ones. If the part before it is no
  // vendor, the whole text is compared with the catalogue below.
  if (isVendorId(vendor)) return { vendor, ...(at > 0 && { modelId: text.slice(at + 1) }) };
  const named = listModels().find((model) =>
    [model.modelId, model.displayName].some((name) => plain(name) === plain(text)),
  );
  return text && named ? { vendor: named.vendor, modelId: named.modelId } : undefined;
}

export function membersFor(body: Body, connections: readonly VendorConnection[], preferences: Body) {
  const options = asRecord(body.prompt_options);
  const override = asRecord(body.prefs_override);
  const blocked = capList(override.blocked_vendors, 50, (vendor) => cutText(vendor, 64));
  // Blocked vendors drop out before any choice is matched, so even a pin cannot reach them.
  const usable = connections.filter(({ vendor }) => !blocked.includes(vendor));
  // An undefined choice matches no vendor and gives an empty list; a vendor alone gets its
  // connection's default model.
  const reach = (choice: Choice | undefined): Member[] =>
    usable
      .filter(({ vendor }) => vendor === choice?.vendor)
      .map((connection) => ({ connection, modelId: choice?.modelId ?? defaultModelOf(connection) }));

  const pin = choiceOf(options.model_pin ?? override.__forced_model);
  const pinned = reach(pin);
  // Without the record check, a missing preference would be read as the text
  // "undefined:undefined".
  const pinOf = (value: unknown) =>
    isRecord(value) ? choiceOf(`${value.vendor}:${value.model_id}`) : undefined;
  const wished = [
    choiceOf(options.primary_model),
    choiceOf(override.preferred_model),
    choiceOf(override.preferred_vendor),
    pinOf(preferences.default_model),
    ...capList(preferences.favorite_models, 20, pinOf),
  ].flatMap(reach);
  const others = usable.map((connection) => ({ connection, modelId: defaultModelOf(connection) }));
  const all = [...pinned, ...wished, ...others];
  // Keeps the first of equal members, and with it the better rank: in A, B, A the last A is found
  // at 0, not at 2, and goes.
  const members = all.filter(
    (member, at) =>
      all.findIndex(
        (other) => other.connection.vendor === member.connection.vendor && other.modelId === member.modelId,
      ) === at,
  );
  return {
    members,
    // Nobody stands in for a model that was named.
    fallbacks: pinned.length > 0 ? [] : members.slice(1),
    /** The vendor that was named and has no key here. */
    missing: pinned.length > 0 ? undefined : pin?.vendor,
  };
}
