/** Tells which protocol a JSON document speaks, and whether it does so correctly. */
import { fieldsOf, validateTeskEnvelope } from "./validateTeskEnvelope.ts";

/** The inspector prints it as it is, so the order of the fields counts. */
export interface EnvelopeInspection {
  /**
   * A family and version such as `Tesk/0.6.0`, or `unknown` when the input cannot be read or
   * matches no family.
   */
  protocol: string;
  valid: boolean;
  errors: string[];
  [detail: string]: unknown;
}

/**
 * Passed to the validator as its limit; with the closing line that counts the rest, a Tesk
 * inspection holds at most 1001 entries.
 */
const MOST_ERRORS = 1000;

const unreadable = (error: string): EnvelopeInspection => ({
  valid: false,
  protocol: "unknown",
  errors: [error],
});

/** An object in a version's place may have a `toString` that is no function. */
const versionText = (version: unknown) => (typeof version === "object" ? JSON.stringify(version) : version);

export function detectEnvelope(input: unknown): EnvelopeInspection {
  let value = input;
  try {
    if (typeof input === "string") value = JSON.parse(input);
  } catch (error) {
    return unreadable(`JSON parse error: ${(error as Error).message}`);
  }
  // A list passes as an object here, so `[]` reaches the last result as an unrecognized envelope,
  // while `3` and `null` stop at the next line.
  const fields = fieldsOf(value);
  if (!fields) return unreadable("Payload must be a JSON object");

  // The first matching family wins, so a document with both `messages` and `side_effects` is
  // judged as Tesk. `in` asks for the key and not its value: `{ messages: [] }` is shown as
  // Tesk/0.6.0 by default, yet is invalid because `tesk` itself is absent.
  if ("tesk" in fields || "messages" in fields) {
    const { valid, errors } = validateTeskEnvelope(fields, MOST_ERRORS);
    return {
      protocol: `Tesk/${versionText(fields.tesk || "0.6.0")}`,
      valid,
      id: fields.id || null,
      tool: fields.tool || null,
      messageCount: Array.isArray(fields.messages) ? fields.messages.length : 0,
      errors,
    };
  }

  if ("brel_version" in fields || "side_effects" in fields) {
    // Empty strings count as missing, whereas an empty `side_effects` list is enough.
    const valid =
      Boolean(fields.brel_version && fields.id && fields.name) && Array.isArray(fields.side_effects);
    return {
      protocol: `Brel/${versionText(fields.brel_version || "0.1")}`,
      valid,
      id: fields.id || null,
      name: fields.name || null,
      execution_plane: fields.execution_plane || "local",
      errors: valid ? [] : ["Missing required Brel fields (brel_version, id, name, side_effects)"],
    };
  }

  const meta = fieldsOf(fields.meta);
  // `meta` takes precedence over the root, separately for the kind and the id, so the two may come
  // from different places.
  const kind = meta?.kind || fields.kind;
  if (kind) {
    const id = meta?.id || fields.id || null;
    return { protocol: "DWP/1.0", valid: id !== null, kind, id, errors: id ? [] : ["Missing primitive id"] };
  }

  return {
    protocol: "unknown",
    valid: false,
    errors: ["Unrecognized protocol envelope (expected Tesk, Brel, or DWP JSON)"],
  };
}
