/** Takes credentials and personal details out of a text before it can leave this computer. */
import { type PlainReading, readPlainly, readWith } from "../foldText.ts";
import { DETECTORS, type Detector } from "./detectors.ts";
import { readWithoutMargins } from "./margins.ts";
import { readAcrossLines } from "./wrappedLines.ts";

export type RedactionRule = Pick<Detector, "id" | "label">;
export interface RedactionFinding extends RedactionRule {
  readonly count: number;
}
export interface Detection {
  readonly rule: RedactionRule;
  readonly start: number;
  readonly end: number;
}

/**
 * A colour or erase code of a terminal, also written as an escape; a backslash escape of JSON and source code; a
 * percent escape of white space, a quote or "=".
 */
const ESCAPE =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: a colour code begins with one
  /(?:\x1b|\\(?:u001b|x1b|033|e))\[[\d;]{0,32}[mK]|\\(?:[bfnrt]|u[0-9a-f]{4})|%(?:0[9ad]|2[02]|3d)/gi;

/** The first field of an object, or a list that begins its line, which tell JSON from code. */
const JSON_START = /\{\s{0,50}"[^"\\\n]{1,80}"\s{0,5}:|^[ \t]{0,50}\[\s{0,50}"/m;
/** What begins and ends a string of JSON, and what stands for a sign in it. */
const IN_JSON = /"|\\(?:["\\/bfnrt]|u[0-9a-f]{4})/gi;
const SIGNS: Readonly<Record<string, string>> = { b: "\n", f: "\n", n: "\n", r: "\r", t: "\t" };
/** JSON within JSON within JSON, such as a notebook in a log. */
const DEEPEST = 3;

const readInJson = (found: string) => {
  if (found === '"') return "\n";
  const sign = found.slice(1);
  return sign.length > 1
    ? String.fromCharCode(Number.parseInt(sign.slice(1), 16))
    : (SIGNS[sign.toLowerCase()] ?? sign);
};

/** The signs around bold words, but no power or argument of a program. */
const BOLD =
  /\*\*(?:(?<![\w*]\*\*)(?=[^\s*][^*\n]{0,200}\*\*(?![\w*]))|(?![\w*])(?<=(?<![\w*])\*\*[^\s*][^*\n]{0,200}\*\*))/g;

/** An answer of a model says "The gate's code is **2580**." */
function readWithoutBold(plain: PlainReading): PlainReading {
  if (!plain.text.includes("**")) return plain;
  const { text, placeOf } = readWith(plain.text, BOLD, () => "");
  return { text, placeOf: (at) => plain.placeOf(placeOf(at)) };
}

const readSigns = (text: string) => readAcrossLines(readWithoutBold(readWithoutMargins(readPlainly(text))));

/**
 * What the detectors read: digits and signs of all scripts as the patterns know them. The letter that ends an escape would
 * join the word behind it and hide where a secret begins. So the text is read with its escapes as line ends, and then as
 * it is, since a backslash may also stand before a real word. Of JSON, what its strings say is read too: a file in it has
 * its lines, and a table its columns. What tools put in front of its lines is left out.
 */
export function readForDetectors(text: string, read = readSigns, depth = 0): PlainReading[] {
  const plain = read(text);
  const unescaped = plain.text.replace(ESCAPE, (found) => "\n".repeat(found.length));
  if (unescaped === plain.text) return [plain];
  const readings = [{ ...plain, text: unescaped }, plain];
  if (depth === DEEPEST || !JSON_START.test(plain.text)) return readings;
  const said = readWith(plain.text, IN_JSON, readInJson);
  const inStrings = readForDetectors(said.text, read, depth + 1).map(({ text, placeOf }) => ({
    text,
    placeOf: (at: number) => plain.placeOf(said.placeOf(placeOf(at))),
  }));
  return [...inStrings, ...readings];
}

const ESCAPE_AT = /\\+(?:["'/bfnrt]|u[0-9a-f]{4})?/iy;

/** Where an escape begins and ends that reaches over this place. */
export function findEscapeAround(
  text: string,
  at: number,
): readonly [start: number, end: number] | undefined {
  let start = at;
  while (text[start - 1] === "\\") start--;
  if (start === at) return undefined;
  ESCAPE_AT.lastIndex = start;
  ESCAPE_AT.test(text);
  return ESCAPE_AT.lastIndex > at ? [start, ESCAPE_AT.lastIndex] : undefined;
}

/** What the detectors find, from left to right and without overlaps. What was found before comes first. */
export function detect(
  text: string,
  groups: readonly (readonly Detector[])[] = DETECTORS,
  known: readonly Detection[] = [],
): Detection[] {
  let kept = [...known];
  const readings = readForDetectors(text);
  for (const [group, { text: read, placeOf }] of groups.flatMap((group) =>
    readings.map((reading) => [group, reading] as const),
  )) {
    const found: Detection[] = [];
    for (const rule of group)
      for (const [first, last] of rule.find(read)) {
        // Half an escape would join what comes in the place of the find: the text would be no JSON any more.
        const start = findEscapeAround(text, placeOf(first))?.[1] ?? placeOf(first);
        const place = findEscapeAround(text, placeOf(last))?.[0] ?? placeOf(last);
        const end = read.charAt(last - 1) !== "*" && text.endsWith("**", place) ? place - 2 : place;
        if (start < end) found.push({ rule, start, end });
      }
    found.sort((a, b) => a.start - b.start || b.end - a.end);
    const added: Detection[] = [];
    let next = 0;
    for (const detection of found) {
      while ((kept[next]?.end ?? Number.POSITIVE_INFINITY) <= detection.start) next++;
      const isFree = detection.end <= (kept[next]?.start ?? Number.POSITIVE_INFINITY);
      if (isFree && detection.start >= (added.at(-1)?.end ?? 0)) added.push(detection);
    }
    if (added.length > 0) kept = [...kept, ...added].sort((a, b) => a.start - b.start);
  }
  return kept;
}

export const defaultPlaceholder = (ruleId: string): string => `[REDACTED:${ruleId}]`;

export interface RedactOptions {
  /**
   * Only this part of the text comes back. What it holds of a key that begins before it or ends behind it is
   * hidden like the rest of the key.
   */
  readonly part?: { readonly start: number; readonly end: number };
  readonly placeholder?: (ruleId: string, value: string) => string;
  /** Hears of each find, also outside the part. */
  readonly onFound?: ((ruleId: string, value: string) => void) | undefined;
  /** The ids of the rules to apply; all of them when absent. */
  readonly enabled?: readonly string[];
  /** In the place of the usual ones. */
  readonly detectors?: typeof DETECTORS;
}

export function redact(
  text: string,
  {
    part: given,
    placeholder = defaultPlaceholder,
    onFound,
    enabled,
    detectors = DETECTORS,
  }: RedactOptions = {},
): { redacted: string; findings: RedactionFinding[] } {
  if (typeof text !== "string" || text === "") return { redacted: text, findings: [] };
  const part = given ?? { start: 0, end: text.length };
  const groups = enabled
    ? detectors.map((group) => group.filter(({ id }) => enabled.includes(id)))
    : detectors;
  const counts = new Map<RedactionRule, number>();
  let redacted = "";
  let at = part.start;
  for (const { rule, start, end } of detect(text, groups)) {
    onFound?.(rule.id, text.slice(start, end));
    if (end <= part.start || start >= part.end) continue;
    redacted += text.slice(at, Math.max(at, start)) + placeholder(rule.id, text.slice(start, end));
    at = end;
    counts.set(rule, (counts.get(rule) ?? 0) + 1);
  }
  redacted += text.slice(at, Math.max(at, part.end));
  return { redacted, findings: [...counts].map(([{ id, label }, count]) => ({ id, label, count })) };
}

/** One list with the counts of all of them, the highest first. */
export function mergeFindings(groups: readonly (readonly RedactionFinding[])[]): RedactionFinding[] {
  const merged = new Map<string, RedactionFinding>();
  for (const { id, label, count } of groups.flat()) {
    const known = merged.get(id);
    merged.set(id, { id, label: known?.label ?? label, count: (known?.count ?? 0) + count });
  }
  return [...merged.values()].sort((a, b) => b.count - a.count);
}
