/** The model and the token counts of an answer, put together from the parts of a stream. */
import { isRecord } from "#common/normalise.ts";
import type { Json } from "./fields.ts";

/** More than any vendor has. All that are known are copied for each event of a stream, and the server may be anybody's. */
const MOST_FIELDS = 100;

/** A later count replaces an earlier one. One that is left open, with `null`, changes nothing. */
export function mergeCounts(known: Json, added: Json): Json {
  const merged = { ...known };
  let room = MOST_FIELDS - Object.keys(known).length;
  for (const [name, value] of Object.entries(added)) {
    if (value === undefined || value === null) continue;
    if (!Object.hasOwn(known, name) && room-- <= 0) continue;
    const earlier = known[name];
    merged[name] = isRecord(value) ? mergeCounts(isRecord(earlier) ? earlier : {}, value) : value;
  }
  return merged;
}
