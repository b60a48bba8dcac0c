/** Whole YAML documents in the service. Anybody may have written them, so reading has limits. */
import { type Document, isScalar, parseDocument, visit } from "yaml";
import { MAX_DOCUMENT_LENGTH } from "#common/api/artifacts.ts";
import {
  countAliases,
  printYaml,
  setYamlValues,
  toYamlDocument,
  YAML_READING,
  type YamlChange,
} from "#common/dwp/changeYaml.ts";
import { parseYaml } from "#common/dwp/parseYaml.ts";
import { isRecord } from "#common/normalise.ts";
import { badRequest, Refusal } from "../../errors.ts";
import { createTimeLimit } from "../userPatterns.ts";

const MAX_ALIASES = 20;
const MAX_DEPTH = 32;
const TIME_LIMIT_MS = 5_000;
const TOO_LONG = "The document is too long.";

function requireUniqueKeys(document: Document): void {
  visit(document, {
    Map(_, { items }) {
      const seen = new Set<string>();
      for (const { key } of items) {
        if (!isScalar(key)) throw badRequest("Every key must be a plain text.");
        if (seen.has(String(key.value))) throw badRequest(`The key "${key.value}" stands twice.`);
        seen.add(String(key.value));
      }
    },
  });
}

/**
 * Stops as soon as a value is too large, so it is never written out. The library's own limit on aliases does not
 * count empty lists. An alias that contains itself is too deep.
 */
function requireBoundedSize(root: unknown): void {
  let size = 0;
  function add(value: unknown, depth: number): void {
    size += depth + (typeof value === "string" ? value.length : 1);
    if (size > 2 * MAX_DOCUMENT_LENGTH) throw badRequest(TOO_LONG);
    if (depth > MAX_DEPTH) throw badRequest("The document is nested too deeply.");
    if (typeof value !== "object" || value === null) return;
    for (const part of Array.isArray(value) ? value : Object.entries(value).flat()) add(part, depth + 1);
  }
  add(root, 0);
}

function readValue(text: string): unknown {
  const document = parseYaml(text);
  requireUniqueKeys(document);
  if (countAliases(document) > MAX_ALIASES) throw badRequest(`A document may have ${MAX_ALIASES} aliases.`);
  const value: unknown = document.toJS({ maxAliasCount: -1 });
  requireBoundedSize(value);
  return JSON.parse(JSON.stringify(value ?? null));
}

/** What a document holds, as JSON, or the sentence that refuses it. */
export type YamlReading = { readonly json: string } | { readonly problem: string };

const KEPT_READINGS = 16;
const readings = new Map<string, YamlReading>();
/** For a document that another thread has read: `parseYamlMapping` then takes no time. */
export function rememberYaml(text: string, reading: YamlReading): void {
  readings.set(text, reading);
  const [oldest = ""] = readings.keys();
  if (readings.size > KEPT_READINGS) readings.delete(oldest);
}

export function readYamlAhead(text: string): YamlReading {
  try {
    return { json: JSON.stringify(parseYamlMapping(text)) };
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure;
    return { problem: failure.message };
  }
}

/** The mapping that a text holds, as plain JSON values. Anything else is refused with a sentence. */
export function parseYamlMapping(text: string): Record<string, unknown> {
  const known = readings.get(text);
  if (known && "problem" in known) throw badRequest(known.problem);
  if (known) return JSON.parse(known.json);
  if (text.length > MAX_DOCUMENT_LENGTH) throw badRequest(TOO_LONG);
  const withinLimit = createTimeLimit(TIME_LIMIT_MS, () => badRequest("The document took too long to read."));
  try {
    const value = withinLimit(() => readValue(text));
    if (!isRecord(value)) throw badRequest("The document must be a YAML mapping.");
    return value;
  } catch (failure) {
    if (failure instanceof Refusal) throw failure;
    throw badRequest(
      `The YAML cannot be read: ${(failure as Error).message.split("\n")[0]?.replace(/[:.]$/, "")}.`,
    );
  }
}

function toDocument(value: object): Document {
  requireBoundedSize(value);
  return toYamlDocument(value);
}

export const writeYaml = (value: object): string => printYaml(toDocument(value));

/**
 * Sets values in a valid document. An undefined value removes its key. Comments stay, unless the document has aliases:
 * these are written out first, because replacing an anchored value would change what they stand for.
 */
export function updateYaml(text: string, changes: readonly YamlChange[]): string {
  const parsed = parseDocument(text, YAML_READING);
  const document = countAliases(parsed) > 0 ? toDocument(parseYamlMapping(text)) : parsed;
  setYamlValues(document, changes);
  return printYaml(document);
}
