/**
 * Long texts that move from a thread as bytes. Texts are copied there all at once, and everybody else would wait for a
 * question with 24 MB of pictures.
 */
import { setImmediate } from "node:timers/promises";
import { bufferOf } from "./movedBytes.ts";

/** A shorter one is copied within a millisecond or two. */
const LONG_TEXT = 512 * 1_024;
/** Pictures and other files in base64 always fit. */
const FITS_IN_BYTES = /^[\0-\xff]*$/;

export interface WithoutLongTexts {
  readonly value: unknown;
  readonly texts: readonly ArrayBuffer[];
  /** For each text, the objects' keys that lead to it. */
  readonly places: readonly (readonly string[])[];
}

/** Takes the long texts out of what JSON has held. */
export function takeLongTexts(value: unknown): WithoutLongTexts {
  const texts: ArrayBuffer[] = [];
  const places: string[][] = [];
  function look(parent: Record<string, unknown>, way: readonly string[]): void {
    for (const [key, part] of Object.entries(parent)) {
      if (typeof part === "object" && part !== null) look(part as Record<string, unknown>, [...way, key]);
      if (typeof part !== "string" || part.length < LONG_TEXT || !FITS_IN_BYTES.test(part)) continue;
      texts.push(bufferOf(Buffer.from(part, "latin1")));
      places.push([...way, key]);
      parent[key] = "";
    }
  }
  if (typeof value === "object" && value !== null) look(value as Record<string, unknown>, []);
  return { value, texts, places };
}

/** Puts them back, one after another. */
export async function putLongTexts({ value, texts, places }: WithoutLongTexts): Promise<unknown> {
  for (const [at, bytes] of texts.entries()) {
    const way = places[at] ?? [];
    const parent = way
      .slice(0, -1)
      .reduce((part, key) => part[key] as Record<string, unknown>, value as Record<string, unknown>);
    parent[way.at(-1) ?? ""] = Buffer.from(bytes).toString("latin1");
    await setImmediate();
  }
  return value;
}
