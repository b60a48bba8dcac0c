/**
 * Searches texts for what users and administrators have named. It reads a text as the detectors do, with its escapes: a tool
 * answers in JSON, where a name begins behind "\n" and "ü" is "\u00fc".
 */
import { type PlainReading, readWith } from "#common/foldText.ts";
import { findEscapeAround, readForDetectors } from "#common/redaction/redaction.ts";
import type { FindSpans, Span } from "./userPatterns.ts";

const INVISIBLE = /[\u00ad\u200b-\u200d\u2060\ufeff]/g;
/** A character with all that joins it, such as the accent that file names from macOS hold apart. */
const CLUSTER = /[\s\S][\p{M}\u1160-\u11ff\u00ad\u200b-\u200d\u2060\ufeff]*/gu;

/** The one form in which texts and phrases are compared: accents joined to their letters, nothing invisible. */
export const comparable = (text: string): string => text.normalize("NFC").replace(INVISIBLE, "");

const readComparably = (text: string): PlainReading =>
  comparable(text) === text ? { text, placeOf: (at) => at } : readWith(text, CLUSTER, comparable);

/** Many patterns search the same texts, one after the other. Nothing is kept when they have done so. */
const readingsOf = new Map<string, PlainReading[]>();

/**
 * All that is searched of a text; at last the text itself, in the comparable form. Each level of JSON is read with line ends for
 * its escapes and as it is. Patterns are slow, and what stands in the strings has no such escapes left: only the innermost
 * level needs both.
 */
export function listReadings(text: string): PlainReading[] {
  const known = readingsOf.get(text);
  if (known) return known;
  const all = readForDetectors(text, readComparably);
  const readings = all.filter((_, at) => at === 0 || (all.length - 1 - at) % 2 === 0);
  if (readingsOf.size === 0) queueMicrotask(() => readingsOf.clear());
  readingsOf.set(text, readings);
  return readings;
}

/** Gives the places in the text as it is. Those of several readings may overlap. */
export const inAllReadings =
  (find: FindSpans): FindSpans =>
  (text) => {
    const readings = listReadings(text);
    const spans = readings.flatMap(({ text: read, placeOf }, at) =>
      [...find(read)].flatMap(([first, last]): Span[] => {
        if (at === readings.length - 1) return [[placeOf(first), placeOf(last)]];
        // Line ends stand there for quotes and escapes, which must stay: the text would be no JSON any more.
        const found = read.slice(first, last);
        const start = placeOf(last - found.trimStart().length);
        const end = placeOf(first + found.trimEnd().length);
        const isInOneString = found.includes('"') || !text.slice(start, end).includes('"');
        return start < end && isInOneString ? [[start, end]] : [];
      }),
    );
    if (readings.length === 1) return spans;
    const starts = new Set(spans.map(([start]) => start));
    // In the text itself, the letter of an escape belongs to the word behind it: "\ngrace@example.org".
    return spans.map(([start, end]) => {
      const [, next = start] = findEscapeAround(text, start) ?? [];
      return [starts.has(next) ? next : start, end];
    });
  };
