/**
 * The vendor, model and strategy that all surfaces of the product share, and the sentences that change them.
 * A sentence only ever proposes a change; a confirmed command carries it out.
 */
import type { SettingsEvent } from "#common/api/commands.ts";
import { isRecord } from "#common/normalise.ts";
import { VENDOR_IDS } from "#common/vendors.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { type CatalogueModel, listModels, type ModelRef } from "../vendors/catalogue.ts";
import { vendorOf } from "../vendors/chatModels.ts";

export interface SharedState {
  readonly vendor?: string | undefined;
  readonly model?: string | undefined;
  readonly strategy: string;
  readonly revision: number;
  readonly updatedBy?: string;
}

/** A missing field stays as it is; a vendor or model that is given as undefined is cleared. */
export interface SettingsChange {
  readonly vendor?: string | undefined;
  readonly model?: string | undefined;
  readonly strategy?: string;
}

const KEPT_EVENTS = 20;
const KEPT_KEYS = 200;

const plain = (text: string) =>
  ` ${text
    .toLowerCase()
    .replace(/[^a-z0-9.]+/g, " ")
    .trim()} `;

/** The models that a sentence names in full, the longest names only: "gpt-4o mini" is not "gpt-4o". */
function modelsIn(sentence: string, offered: readonly CatalogueModel[]): ModelRef[] {
  const named = offered
    .map((model) => ({
      model,
      length: Math.max(
        ...[model.modelId, model.displayName].map((name) =>
          sentence.includes(plain(name)) ? name.length : 0,
        ),
      ),
    }))
    .filter(({ length }) => length > 0);
  const longest = Math.max(...named.map(({ length }) => length));
  return named.filter(({ length }) => length === longest).map(({ model }) => model);
}

const WANTS_CHANGE = /\b(use|switch|change|set|select|choose|pick|make|answer with|go (back )?to)\b/i;

/** What a sentence wants changed, or the question that it leaves open. */
export function parseSettingsRequest(
  prompt: string,
  offered: readonly CatalogueModel[] = listModels(),
): SettingsChange | { question: string } | undefined {
  if (!WANTS_CHANGE.test(prompt)) return undefined;
  const sentence = plain(prompt);
  const strategy = CHAT_MODES.find((mode) => sentence.includes(` ${mode} `));
  const vendor = VENDOR_IDS.find((id) =>
    [id, vendorOf(id).label].some((name) => sentence.includes(plain(name))),
  );
  const named = modelsIn(sentence, offered);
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
  return {
    ...(model ? { vendor: model.vendor, model: model.modelId } : vendor && { vendor }),
    ...(strategy && { strategy }),
  };
}

/** Where the settings last; a value under each name. */
export interface SettingsStore {
  get<T>(name: string, fallback: T): T;
  set(name: string, value: unknown): void;
}

export interface SettingsCommand {
  readonly change: SettingsChange;
  readonly surface: string;
  /** A command that arrives twice under one key counts once. */
  readonly idempotencyKey?: string;
  /** The settings as the sender knew them; others have changed them when this is no longer theirs. */
  readonly expectedRevision?: number | undefined;
}

export interface SettingsResult {
  readonly status: "completed" | "conflict";
  readonly changed: boolean;
  readonly replayed: boolean;
  readonly state: SharedState;
}

export function createSharedSettings(store: SettingsStore, now: () => number) {
  const state = () => store.get<SharedState>("shared-settings", { strategy: "auto", revision: 0 });
  return {
    state,
    events: () => store.get<SettingsEvent[]>("shared-settings-events", []).filter(isRecord),

    execute({ change, surface, idempotencyKey: key, expectedRevision }: SettingsCommand): SettingsResult {
      const current = state();
      const done = store.get<string[]>("shared-settings-keys", []);
      if (key && done.includes(key))
        return { status: "completed", changed: false, replayed: true, state: current };
      if (expectedRevision !== undefined && expectedRevision !== current.revision)
        return { status: "conflict", changed: false, replayed: false, state: current };

      // Another vendor's model cannot stay.
      const { model: _, ...withoutModel } = current;
      const kept = change.vendor && change.vendor !== current.vendor ? withoutModel : current;
      const wanted = { ...kept, ...change };
      const changed = (["vendor", "model", "strategy"] as const).some(
        (field) => wanted[field] !== current[field],
      );
      const next: SharedState = changed
        ? { ...wanted, revision: current.revision + 1, updatedBy: surface }
        : current;
      if (changed) {
        store.set("shared-settings", next);
        const event = { type: "settings.update", surface, at: new Date(now()).toISOString() };
        store.set("shared-settings-events", [...this.events(), event].slice(-KEPT_EVENTS));
      }
      if (key) store.set("shared-settings-keys", [...done, key].slice(-KEPT_KEYS));
      return { status: "completed", changed, replayed: false, state: next };
    },
  };
}
