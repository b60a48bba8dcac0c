/** Regular expressions that users or strangers wrote. They run in RE2, and under a time limit. */
import { createContext, Script } from "node:vm";
import { RE2JS } from "re2js";
import { refuse } from "../errors.ts";

/** RE2's time grows with the text times this size. */
const MAX_PROGRAM_SIZE = 1_000;
const MAX_PATTERN_LENGTH = 2_000;
const CHECK_LIMIT_MS = 3_000;
const TOO_SLOW = "took too long to check.";

export type FindSpans = (text: string) => Iterable<readonly [start: number, end: number]>;

const compile = (pattern: string, ignoresCase = false) =>
  RE2JS.compile(RE2JS.translateRegExp(pattern), ignoresCase ? RE2JS.CASE_INSENSITIVE : 0);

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
    if (typeof value === "string" && /pattern|regex/i.test(name)) patterns.add(value);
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

/**
 * The first search compiles, so that its time limit covers that too. Call this anew for each turn: an interrupted
 * search may leave a pattern's caches half written.
 */
export function compilePattern(pattern: string, ignoresCase = false): FindSpans {
  let compiled: RE2JS | undefined;
  return function* find(text) {
    compiled ??= compile(pattern, ignoresCase);
    for (const matcher = compiled.matcher(text); matcher.find(); )
      if (matcher.end() > matcher.start()) yield [matcher.start(), matcher.end()];
  };
}

export const escapeRegExp = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");

const watchdog = { script: new Script("work()"), context: createContext({}) };

/**
 * Gives a function that runs searches until they have taken `limitMs` together, and then throws `explain()`.
 * Finding every match can take quadratic time even in RE2, and only the engine can interrupt running code.
 */
export function createTimeLimit(limitMs: number, explain: () => Error) {
  let remainingMs = limitMs;
  return <Result>(work: () => Result): Result => {
    if (remainingMs <= 0) throw explain();
    const started = performance.now();
    watchdog.context.work = work;
    try {
      return watchdog.script.runInContext(watchdog.context, {
        timeout: Math.max(1, Math.round(remainingMs)),
      });
    } catch (failure) {
      throw (failure as { code?: string }).code === "ERR_SCRIPT_EXECUTION_TIMEOUT" ? explain() : failure;
    } finally {
      watchdog.context.work = undefined;
      remainingMs -= performance.now() - started;
    }
  };
}
