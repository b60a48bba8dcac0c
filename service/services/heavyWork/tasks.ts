/** What can keep a thread busy for long. No task needs the database or the settings, so each can run in any thread. */
import { readJson } from "../../requests.ts";
import { readYamlAhead, type YamlReading } from "../artifacts/yaml.ts";
import {
  checkPatternsIn,
  createSearch,
  createTimeLimit,
  type PatternProblem,
  type Wanted,
} from "../userPatterns.ts";

export interface ReadAhead {
  readonly documents: readonly (readonly [text: string, reading: YamlReading])[];
  readonly patterns: readonly PatternProblem[];
}

export const heavyTasks = {
  /** A large body, in the pieces in which it came. */
  readJson: (pieces: readonly Uint8Array[]): unknown =>
    readJson(new TextDecoder().decode(Buffer.concat(pieces))),

  /** Reads the documents, and checks the patterns in them and in the rest of a request. */
  readAhead(texts: readonly string[], body: unknown): ReadAhead {
    const documents = texts.map((text) => [text, readYamlAhead(text)] as const);
    const values = documents.flatMap(([, reading]) => ("json" in reading ? JSON.parse(reading.json) : []));
    return { documents, patterns: checkPatternsIn([body, ...values]) };
  },

  /** Where all matches start and end, in turn, and how long that took: the limit where it was not enough. */
  findSpans(wanted: Wanted, text: string, limitMs: number): { ms: number; ends: Uint32Array } {
    const started = performance.now();
    const tooSlow = new Error("The search took too long.");
    try {
      const spans = createTimeLimit(limitMs, () => tooSlow)(() => [...createSearch(wanted)(text)]);
      return { ms: performance.now() - started, ends: Uint32Array.from(spans.flat()) };
    } catch (failure) {
      if (failure !== tooSlow) throw failure;
      return { ms: limitMs, ends: new Uint32Array() };
    }
  },
};

export type HeavyTasks = typeof heavyTasks;
