/** What the commands of the tool have in common. */
import { readFile } from "node:fs/promises";
import { resolve } from "node:path";
import { text as readAll } from "node:stream/consumers";
import { parseJson } from "#common/normalise.ts";
import { DEFAULT_TOKEN_FILE } from "#node/daemonAddress.ts";
import { type Database, dataFolderOf, openDatabase } from "#node/database.ts";
import { createHistory, type History } from "#node/history/history.ts";

export interface Invocation {
  /** What stands on the command line besides options, without the command's own name. */
  readonly words: readonly string[];
  /** `--name value`, `--name=value` or `--name`; the last reads true. */
  readonly options: Readonly<Record<string, string | true>>;
  readonly print: (text: string) => void;
}

export interface Command {
  readonly usage: string;
  /** How many words it understands. The rest of a longer list must not be left out without a word. */
  readonly mostWords: number;
  /** A thrown failure's message is shown to the user, and the tool ends with code 1. */
  run(invocation: Invocation): Promise<void>;
}

const FLAGS = ["json", "all", "list", "local", "stdin", "help"];
const WITH_VALUE = ["vendor", "key", "format", "output"];

export function parseArguments(args: readonly string[]): Pick<Invocation, "words" | "options"> {
  const words: string[] = [];
  const options: Record<string, string | true> = {};
  for (let at = 0; at < args.length; at++) {
    const word = args[at] ?? "";
    if (!word.startsWith("--")) {
      words.push(word);
      continue;
    }
    const [name = "", ...assigned] = word.slice(2).split("=");
    if (!FLAGS.includes(name) && !WITH_VALUE.includes(name))
      throw new Error(`There is no option --${name}. dw --help lists them.`);
    const value = assigned.length > 0 ? assigned.join("=") : FLAGS.includes(name) ? undefined : args[++at];
    if (!FLAGS.includes(name) && value === undefined) throw new Error(`The option --${name} needs a value.`);
    options[name] = value ?? true;
  }
  return { words, options };
}

/** The text of a file that was named on the command line. */
export const readNamed = (path: string): Promise<string> =>
  readFile(resolve(path), "utf8").catch((failure) => {
    if (failure.code === "ENOENT") throw new Error(`There is no file ${path}.`);
    throw failure;
  });

/** From the standard input, a JSON list of conversations' ids. */
export async function readIds(): Promise<ReadonlySet<unknown>> {
  const ids = parseJson(await readAll(process.stdin));
  if (!Array.isArray(ids)) throw new Error("The conversations' ids are no JSON list.");
  return new Set(ids);
}

/** The data that the daemon keeps. Both may have it open at the same time. */
export async function withDatabase<T>(use: (db: Database) => T | Promise<T>): Promise<T> {
  const db = openDatabase(dataFolderOf(DEFAULT_TOKEN_FILE));
  try {
    return await use(db);
  } finally {
    db.close();
  }
}

export const withHistory = <T>(use: (history: History) => T | Promise<T>): Promise<T> =>
  withDatabase((db) => use(createHistory(db)));
