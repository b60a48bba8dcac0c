/** Regular expressions that users or strangers wrote. They run in RE2, and under a time limit. */

import { createContext, Script } from "node:vm";
import { RE2JS } from "re2js";
import { listMatches } from "#common/listMatches.ts";
import { CERTAIN_SECRETS } from "#common/redaction/certainSecrets.ts";
import { DETECTORS, type Detector, SECRETS } from "#common/redaction/detectors.ts";
import { joinSpans } from "#common/redaction/pseudonyms.ts";
import { detect } from "#common/redaction/redaction.ts";
import { escapeRegExp } from "#common/text.ts";
import { refuse } from "../errors.ts";
import type { Finds } from "./heavyWork/finds.ts";
import { unbind, widenLetters } from "./patternLetters.ts";

/** RE2's time grows with the text times this size. */
const MAX_PROGRAM_SIZE = 1_000;
const MAX_PATTERN_LENGTH = 2_000;
const CHECK_LIMIT_MS = 3_000;
const TOO_SLOW = "took too long to check.";

export type Span = readonly [start: number, end: number];
export type FindSpans = (text: string) => Iterable<Span>;

const compile = (pattern: string, ignoresCase = false) =>
  RE2JS.compile(widenLetters(RE2JS.translateRegExp(pattern)), ignoresCase ? RE2JS.CASE_INSENSITIVE : 0);

function* findAll(pattern: RE2JS, text: string): Generator<Span> {
  for (const matcher = pattern.matcher(text); matcher.find(); )
    if (matcher.end() > matcher.start()) yield [matcher.start(), matcher.end()];
}

/** What was found out about a pattern: nothing when it can run. */
export type PatternProblem = readonly [pattern: string, ignoresCase: boolean, problem: string | undefined];

const KEPT_CHECKS = 2_000;
const checks = new Map<string, string | undefined>();
const checkNameOf = (pattern: string, ignoresCase: boolean) => `${ignoresCase ? "i" : " "}${pattern}`;
/** For patterns that another thread has checked: `createPatternCheck` then takes no time. */
export function rememberPatterns(known: readonly PatternProblem[]): void {
  for (const [pattern, ignoresCase, problem] of known) checks.set(checkNameOf(pattern, ignoresCase), problem);
  for (const name of checks.keys()) if (checks.size > KEPT_CHECKS) checks.delete(name);
}

/**
 * Checks whatever stands in the values under a name such as "regex". Without the time for all of them it refuses: a
 * pattern that only came after slow ones must not be remembered as one that can't run.
 */
export function checkPatternsIn(values: readonly unknown[]): PatternProblem[] {
  const patterns = new Set<string>();
  function look(value: unknown, name = ""): void {
    if (typeof value === "string" && /pattern|regex/i.test(name)) patterns.add(value).add(value.trim());
    if (typeof value === "object" && value !== null)
      for (const [key, part] of Object.entries(value)) look(part, Array.isArray(value) ? name : key);
  }
  for (const value of values) look(value);
  const findProblem = createPatternCheck();
  return [...patterns].flatMap((pattern) =>
    [false, true].map((ignoresCase) => {
      const problem = findProblem(pattern, ignoresCase);
      if (problem === TOO_SLOW)
        throw refuse(
          422,
          "too_slow",
          `The patterns took too long to check, up to "${pattern.slice(0, 60)}". Put fewer or shorter ones into one document.`,
        );
      return [pattern, ignoresCase, problem] as const;
    }),
  );
}

/**
 * Gives a check for the patterns of one document, which share its time limit: compiling a short pattern can take a
 * second. The check completes the sentence 'The pattern "…" ', and gives undefined for a pattern that can run.
 */
export function createPatternCheck() {
  const tooSlow = new Error("The patterns took too long to compile.");
  const withinLimit = createTimeLimit(CHECK_LIMIT_MS, () => tooSlow);
  return (pattern: string, ignoresCase = false): string | undefined => {
    const name = checkNameOf(pattern, ignoresCase);
    if (checks.has(name)) return checks.get(name);
    try {
      const isTooComplex =
        pattern.length > MAX_PATTERN_LENGTH ||
        withinLimit(() => compile(pattern, ignoresCase)).programSize() > MAX_PROGRAM_SIZE;
      return isTooComplex ? "is too complex." : undefined;
    } catch (failure) {
      return failure === tooSlow
        ? TOO_SLOW
        : "cannot be used: look-arounds and back-references are not supported.";
    }
  };
}

/** What to search for, in a form that another thread understands. */
export interface Wanted {
  readonly source: string;
  readonly flags: string;
  /** Made of escaped words by the service itself, so that the engine's own search is safe. */
  readonly isOwn?: boolean;
  /** `source` names the pseudonymiser's detectors by their ids. */
  readonly isOfDetectors?: boolean;
}

export interface Search {
  readonly wanted: Wanted;
  readonly text: string;
}

const DETECTORS_BY_ID = new Map<string, Detector>(
  [...DETECTORS.flat(), ...SECRETS, ...CERTAIN_SECRETS].map((detector) => [detector.id, detector]),
);

function compileSearch({ source, flags, isOwn, isOfDetectors }: Wanted): FindSpans {
  if (isOfDetectors) {
    const detectors = source.split(" ").flatMap((id) => DETECTORS_BY_ID.get(id) ?? []);
    return (text) => detect(text, [detectors]).map(({ start, end }) => [start, end] as const);
  }
  if (isOwn) {
    const pattern = new RegExp(source, flags);
    return (text) =>
      [...listMatches(text, pattern)].map(({ 0: match, index }) => [index, index + match.length]);
  }
  const ignoresCase = flags.includes("i");
  const pattern = compile(source, ignoresCase);
  const unbound = unbind(source);
  if (!unbound) return (text) => findAll(pattern, text);
  const unboundPattern = compile(unbound.pattern, ignoresCase);
  return function find(text) {
    const free = [...findAll(unboundPattern, text)].filter((span) => unbound.isFree(text, ...span));
    const spans = [...findAll(pattern, text), ...free].map(([start, end]) => ({ start, end }));
    return joinSpans(spans, ({ start }, { end }) => ({ start, end })).map(({ start, end }) => [start, end]);
  };
}

/** The first search compiles, within its time limit. */
export function createSearch(wanted: Wanted): FindSpans {
  let compiled: FindSpans | undefined;
  return function find(text) {
    const known = attempt?.finds.find(nameOfSearch(wanted), text);
    if (known) return readSpans(known);
    if (attempt?.isLookingUp) throw NOT_KNOWN;
    if (attempt) attempt.current = { wanted, text };
    const search = compiled ?? compileSearch(wanted);
    // An interrupted search may leave a pattern's caches half written, so only one that has ended is used again.
    compiled = undefined;
    const spans = [...search(text)];
    compiled = search;
    attempt?.finds.add(nameOfSearch(wanted), text, packSpans(spans));
    if (attempt) attempt.current = undefined;
    return spans;
  };
}

export const compilePattern = (source: string, ignoresCase = false) =>
  createSearch({ source, flags: ignoresCase ? "i" : "" });

export const nameOfSearch = ({ source, flags, isOwn, isOfDetectors }: Wanted): string =>
  `${isOfDetectors ? "detectors" : isOwn ? "own" : "pattern"} ${flags} ${source}`;

/** Where all matches start and end, in turn: a thread can't send more. */
export const packSpans = (spans: readonly Span[]): Uint32Array => Uint32Array.from(spans.flat());
const readSpans = (ends: Uint32Array): Span[] =>
  Array.from({ length: ends.length / 2 }, (_, at) => [ends[2 * at] ?? 0, ends[2 * at + 1] ?? 0]);

/** How long the searches of one function may hold up everybody else. */
const PATIENCE_MS = 50;
let attempt:
  | { readonly finds: Finds; readonly endsAt: number; current?: Search | undefined; isLookingUp?: boolean }
  | undefined;

const NOT_KNOWN = Symbol("not known");

/** The result of a function whose searches all have run before, which takes no time; undefined for any other. */
export function lookUp<Result>(work: () => Result): { result: Result } | undefined {
  if (!attempt) return undefined;
  attempt.isLookingUp = true;
  try {
    return { result: work() };
  } catch (failure) {
    if (failure !== NOT_KNOWN) throw failure;
    return undefined;
  } finally {
    attempt.isLookingUp = false;
  }
}

/** Thrown where a search must go on in another thread. */
export class LongSearch {
  readonly wanted: Wanted;
  readonly text: string;
  readonly limitMs: number;
  /** Counts the time that the other thread has taken. Throws when there is none left. */
  readonly spend: (ms: number) => void;

  constructor({ wanted, text }: Search, limitMs: number, spend: LongSearch["spend"]) {
    [this.wanted, this.text, this.limitMs, this.spend] = [wanted, text, limitMs, spend];
  }
}

/** Runs a function that searches. It throws a `LongSearch` for whatever is not known and takes longer than `patienceMs`. */
export function attemptSearches<Result>(finds: Finds, work: () => Result, patienceMs = PATIENCE_MS): Result {
  attempt = { finds, endsAt: performance.now() + patienceMs };
  try {
    return work();
  } finally {
    attempt = undefined;
  }
}

/**
 * "izmir" is "İzmir", "STRASSE" is "Straße", phones write "D’Ávila" for "D'Ávila", and models and word processors hyphens
 * at which no line breaks: ignoring case alone tells these apart.
 */
export const writeLetters = (text: string): string =>
  escapeRegExp(text)
    .replace(/[iıİ]/gi, "[iıİ]\\u0307?")
    .replace(/ss|[ßẞ]/gi, "(?:ss|[ßẞ])")
    .replace(/['‘’ʻʼ]/g, "['‘’ʻʼ]")
    .replace(/[-\u2010\u2011]/g, "[\\-\\u2010\\u2011]");

const watchdog = { script: new Script("work()"), context: createContext({}) };

/**
 * Gives a function that runs searches until they have taken `limitMs` together, and then throws `explain()`.
 * Finding every match can take quadratic time even in RE2, and only the engine can interrupt running code.
 */
export function createTimeLimit(limitMs: number, explain: () => Error) {
  let remainingMs = limitMs;
  function spend(ms: number): void {
    remainingMs -= ms;
    if (remainingMs <= 0) throw explain();
  }
  /** Undefined when the time was not enough. */
  function runFor<Result>(ms: number, work: () => Result): { result: Result } | undefined {
    const started = performance.now();
    watchdog.context.work = work;
    try {
      return {
        result: watchdog.script.runInContext(watchdog.context, { timeout: Math.max(1, Math.round(ms)) }),
      };
    } catch (failure) {
      if ((failure as { code?: string }).code !== "ERR_SCRIPT_EXECUTION_TIMEOUT") throw failure;
      return undefined;
    } finally {
      watchdog.context.work = undefined;
      remainingMs -= performance.now() - started;
    }
  }
  return <Result>(work: () => Result): Result => {
    spend(0);
    const before = remainingMs;
    let patienceMs = attempt ? attempt.endsAt - performance.now() : remainingMs;
    let done = runFor(Math.min(patienceMs, remainingMs), work);
    while (!done && remainingMs > 0) {
      if (attempt?.current && Number.isFinite(attempt.endsAt)) {
        // The thread begins anew, and its time is counted.
        remainingMs = before;
        throw new LongSearch(attempt.current, remainingMs, spend);
      }
      // No search had begun that another thread could go on with, as on a busy machine. It gets a little longer.
      patienceMs = Math.max(PATIENCE_MS, 2 * patienceMs);
      done = runFor(Math.min(patienceMs, remainingMs), work);
    }
    if (!done) throw explain();
    return done.result;
  };
}
