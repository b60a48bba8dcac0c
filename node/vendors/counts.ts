/** The model and the token counts of an answer, put together from the parts of a stream. */
import { isRecord } from "#common/normalise.ts";
import type { Json } from "./fields.ts";

/** A later count replaces an earlier one. One that is left open, with `null`, changes nothing. */
export function mergeCounts(known: Json, added: Json): Json {
  const merged = { ...known };
  for (const [name, value] of Object.entries(added)) {
    if (value === undefined || value === null) continue;
    const earlier = known[name];
    merged[name] = isRecord(value) ? mergeCounts(isRecord(earlier) ? earlier : {}, value) : value;
  }
  return merged;
}
