/** Changes single values of a YAML document. Its other keys stay, also those that no form shows. */
import { Document, parseDocument, visit } from "yaml";
import { isRecord } from "../normalise.ts";
import { canStandInBlock, canStandPlain, escapeUnprintable } from "./yamlText.ts";

type Path = readonly (string | number)[];
export type YamlChange = readonly [path: Path, value: unknown];

/** The library's own check of keys and its pretty errors take quadratic time. */
export const YAML_READING = { uniqueKeys: false, prettyErrors: false, logLevel: "error" } as const;

export function countAliases(document: Document): number {
  let count = 0;
  visit(document, { Alias: () => void count++ });
  return count;
}

export const toYamlDocument = (value: unknown): Document =>
  new Document(value, { aliasDuplicateObjects: false });

/** Gives each text a style that readers of YAML 1.1 and 1.2 agree on. */
export function printYaml(document: Document): string {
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

/** An undefined value removes its key. */
export function setYamlValues(document: Document, changes: Iterable<YamlChange>): void {
  for (const [path, value] of changes) {
    if (value === undefined) document.deleteIn(path);
    // A plain value takes the place of the old one within its node, whose comment stays.
    else document.setIn(path, typeof value === "object" ? document.createNode(value) : value);
  }
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

/** Of two lists, how many entries they share at the start and at the end. */
function countShared(before: readonly unknown[], after: readonly unknown[]): [start: number, end: number] {
  const shorter = Math.min(before.length, after.length);
  let [start, end] = [0, 0];
  while (start < shorter && isSame(before[start], after[start])) start++;
  while (end < shorter - start && isSame(before.at(-1 - end), after.at(-1 - end))) end++;
  return [start, end];
}

/** What leads from `before` to `after`, where `stored` may hold more than either. */
function* listChanges(path: Path, before: unknown, after: unknown, stored: unknown): Generator<YamlChange> {
  if (isSame(before, after)) return;
  if (isRecord(before) && isRecord(after) && isRecord(stored)) {
    for (const key of new Set([...Object.keys(before), ...Object.keys(after)]))
      yield* listChanges([...path, key], before[key], after[key], stored[key]);
  } else if (
    Array.isArray(before) &&
    Array.isArray(after) &&
    Array.isArray(stored) &&
    stored.length === before.length
  ) {
    if (before.length === after.length)
      for (const [at, entry] of after.entries())
        yield* listChanges([...path, at], before[at], entry, stored[at]);
    else {
      const [start, end] = countShared(before, after);
      const own = after.slice(start, after.length - end);
      yield [path, [...stored.slice(0, start), ...own, ...stored.slice(stored.length - end)]];
    }
  } else yield [path, after];
}

function readMapping(text: string): { document: Document; stored: Record<string, unknown> } | undefined {
  const document = parseDocument(text, YAML_READING);
  if (document.errors.length > 0) return undefined;
  const stored: unknown = document.toJS();
  if (!isRecord(stored)) return undefined;
  // Replacing an anchored value would change what its aliases stand for.
  return { document: countAliases(document) > 0 ? toYamlDocument(stored) : document, stored };
}

/**
 * The text after a change of a form that shows some of its keys: `before` and `after` are the documents that the form
 * alone would write. Undefined when the text cannot be read.
 */
export function applyFormChange(text: string, before: string, after: string): string | undefined {
  const [read, from, to] = [text, before, after].map(readMapping);
  if (!read || !from || !to) return undefined;
  setYamlValues(read.document, listChanges([], from.stored, to.stored, read.stored));
  return text.trimStart().startsWith("{")
    ? `${JSON.stringify(read.document.toJS(), null, 2)}\n`
    : printYaml(read.document);
}

/** The document in the layout that `yamlToForm` reads, without its comments. What cannot be read stays as it is. */
export function toFormLayout(text: string): string {
  const read = readMapping(text);
  return read ? printYaml(toYamlDocument(read.stored)) : text;
}
