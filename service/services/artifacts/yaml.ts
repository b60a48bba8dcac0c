/** Whole YAML documents in the service. Anybody may have written them, so reading has limits. */
import { Document, isScalar, LineCounter, parseDocument, visit } from "yaml";
import { MAX_DOCUMENT_LENGTH } from "#common/api/artifacts.ts";
import { canStandInBlock, canStandPlain, escapeUnprintable } from "#common/dwp/yamlText.ts";
import { isRecord } from "#common/normalise.ts";
import { badRequest, Refusal } from "../../errors.ts";
import { createTimeLimit } from "../userPatterns.ts";

const MAX_ALIASES = 20;
const MAX_DEPTH = 32;
const TIME_LIMIT_MS = 5_000;
const TOO_LONG = "The document is too long.";
/** The library's own check of keys and its pretty errors take quadratic time. */
const READING = { uniqueKeys: false, prettyErrors: false, logLevel: "error" } as const;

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

function countAliases(document: Document): number {
  let count = 0;
  visit(document, { Alias: () => void count++ });
  return count;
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
  const lineCounter = new LineCounter();
  const document = parseDocument(text, { ...READING, lineCounter });
  const [error] = document.errors;
  if (error) {
    const { line, col } = lineCounter.linePos(error.pos[0]);
    throw new Error(`${error.message} at line ${line}, column ${col}`);
  }
  requireUniqueKeys(document);
  if (countAliases(document) > MAX_ALIASES) throw badRequest(`A document may have ${MAX_ALIASES} aliases.`);
  const value: unknown = document.toJS({ maxAliasCount: -1 });
  requireBoundedSize(value);
  return JSON.parse(JSON.stringify(value ?? null));
}

/** The mapping that a text holds, as plain JSON values. Anything else is refused with a sentence. */
export function parseYamlMapping(text: string): Record<string, unknown> {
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

/** Gives each new text a style that readers of YAML 1.1 and 1.2 agree on. */
function writeDocument(document: Document): string {
  visit(document, {
    Scalar(role, scalar) {
      const { value } = scalar;
      if (typeof value !== "string") return;
      if (role !== "key" && value.trim().includes("\n") && canStandInBlock(value))
        scalar.type = "BLOCK_LITERAL";
      else scalar.type = value !== "" && canStandPlain(value) ? "PLAIN" : "QUOTE_DOUBLE";
    },
  });
  return escapeUnprintable(document.toString({ lineWidth: 0, doubleQuotedAsJSON: true }));
}

function toDocument(value: object): Document {
  requireBoundedSize(value);
  return new Document(value, { aliasDuplicateObjects: false });
}

export const writeYaml = (value: object): string => writeDocument(toDocument(value));

/**
 * Sets values in a valid document. An undefined value removes its key. Comments stay, unless the document has aliases:
 * these are written out first, because replacing an anchored value would change what they stand for.
 */
export function updateYaml(
  text: string,
  changes: readonly (readonly [path: string[], value: unknown])[],
): string {
  const parsed = parseDocument(text, READING);
  const document = countAliases(parsed) > 0 ? toDocument(parseYamlMapping(text)) : parsed;
  for (const [path, value] of changes) {
    if (value === undefined) document.deleteIn(path);
    else document.setIn(path, document.createNode(value));
  }
  return writeDocument(document);
}
