/** The memory sources that a conversation always uses, and those that it never uses. */
import type { ContextSource, PromptOptions } from "#common/chat/wire.ts";

export interface ContextPins {
  pinned: string[];
  excluded: string[];
}

/**
 * Pins are compared as strings, hence the conversion. Only null or undefined moves on to the next
 * id.
 */
export const contextSourceId = (source: ContextSource): string =>
  String(source.canonical_memory_id ?? source.id ?? "");

const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((entry) => typeof entry === "string") : [];

/**
 * Null, or a field that is no array, gives empty lists, and entries that are not strings are
 * dropped.
 */
export function normalizeContextPins(value: unknown): ContextPins {
  const { pinned, excluded } = (value ?? {}) as Record<string, unknown>;
  return { pinned: textsOf(pinned), excluded: textsOf(excluded) };
}

/** An id is never in both lists. */
export function toggleContextPin(pins: ContextPins, id: string, list: keyof ContextPins): ContextPins {
  // Filtering makes new arrays, so the push below never changes the pins passed in.
  const without = (ids: string[]) => ids.filter((other) => other !== id);
  const next = { pinned: without(pins.pinned), excluded: without(pins.excluded) };
  // Asks the old pins, as `next` has already lost the id. A pinned id toggled under "excluded"
  // therefore moves there; toggled under "pinned" it just goes.
  if (!pins[list].includes(id)) next[list].push(id);
  return next;
}

export const contextPinRequestFields = ({
  pinned,
  excluded,
}: ContextPins): Pick<PromptOptions, "pinned_source_ids" | "excluded_source_ids"> => ({
  ...(pinned.length > 0 && { pinned_source_ids: pinned }),
  ...(excluded.length > 0 && { excluded_source_ids: excluded }),
});
