/**
 * Google takes the names of its fields in two spellings, as "mimeType" and as "mime_type", and its package for Python
 * mixes them. Whatever reads a request knows the first one alone.
 */
import { type JsonPath, rewriteStrings } from "./jsonText.ts";

/** The user has chosen the names in these, but not those in what they hold, such as a property's schema. */
const NAMED_BY_USER = ["properties", "$defs", "defs", "labels", "headers"];
/** All that stands in these is the user's own. */
const OWN = /^(?:args|response|default|example|part_?metadata|(?:parameters|response)_?json_?schema)$/i;

export const toCamelCase = (name: string): string =>
  name.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());

function isUsersOwn(path: JsonPath): boolean {
  const isNamedByUser = (at: number): boolean =>
    NAMED_BY_USER.includes(String(path[at - 1])) && !isNamedByUser(at - 1);
  const last = path.length - 1;
  return (
    isNamedByUser(last) || path.some((step, at) => at < last && !isNamedByUser(at) && OWN.test(String(step)))
  );
}

/** The request with its names in the first spelling. */
export const spellNames = (json: string): string =>
  rewriteStrings(json, (text) => text, {
    name: (name, path) => (name.includes("_") && !isUsersOwn(path) ? toCamelCase(name) : name),
  });
