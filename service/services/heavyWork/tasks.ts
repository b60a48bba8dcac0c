/** What can keep a thread busy for long. No task needs the database or the settings, so each can run in any thread. */
import { readJson } from "../../requests.ts";
import { readYamlAhead, type YamlReading } from "../artifacts/yaml.ts";
import { checkPatternsIn, type PatternProblem } from "../userPatterns.ts";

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
};

export type HeavyTasks = typeof heavyTasks;
