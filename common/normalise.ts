/** What comes from the daemon, a peer or a file is made to fit before anything relies on it. */

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** The value as a record; anything else counts as an empty one. */
export function asRecord(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** The value as a text; anything else counts as an empty one. */
export const asText = (value: unknown): string => (typeof value === "string" ? value : "");

/** A text of at most `max` UTF-16 code units; anything that is no text gives an empty one. */
export function cutText(value: unknown, max: number): string {
  return typeof value === "string" ? value.slice(0, max) : "";
}

/** As `cutText`, without the white space around the text. */
export function trimText(value: unknown, max: number): string {
  return typeof value === "string" ? value.trim().slice(0, max) : "";
}

export const isEmailAddress = (text: string): boolean => /^[^\s@]+@[^\s@]+$/.test(text);

/** A date as it was written, or undefined for anything that is none. */
export function dateText(value: unknown): string | undefined {
  return typeof value === "string" && value.length <= 64 && !Number.isNaN(Date.parse(value))
    ? value
    : undefined;
}

/** A finite number between `min` and `max`; anything else gives `min`. */
export function clampNumber(value: unknown, min = 0, max = Number.MAX_SAFE_INTEGER): number {
  return typeof value === "number" && Number.isFinite(value) ? Math.min(Math.max(value, min), max) : min;
}

/** As `clampNumber`, but it also reads numbers written as text and has a fallback of its own. */
export function looseNumber(value: unknown, min: number, max: number, fallback = min): number {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return Number.isFinite(number) ? clampNumber(number, min, max) : fallback;
}

export function oneOf<const T extends string, F>(value: unknown, known: readonly T[], fallback: F): T | F {
  return known.includes(value as T) ? (value as T) : fallback;
}

/** At most `max` items, each mapped; items mapped to undefined are left out. */
export function capList<T>(value: unknown, max: number, map: (item: unknown) => T | undefined): T[] {
  if (!Array.isArray(value)) return [];
  const items: T[] = [];
  for (const item of value.slice(0, max)) {
    const mapped = map(item);
    if (mapped !== undefined) items.push(mapped);
  }
  return items;
}

/** Of the first `count` items those that are texts, each cut to `max`. */
export const textList = (value: unknown, count: number, max: number): string[] =>
  capList(value, count, (item) => cutText(item, max) || undefined);

/** The value that a JSON text holds; undefined when it is none. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
