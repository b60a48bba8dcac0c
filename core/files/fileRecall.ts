/**
 * Finds the passages of the user's added files that bear on a question. Files are read where they lie, so that a change
 * counts from the next question on; the index of their words is kept in memory alone.
 */
import { stat } from "node:fs/promises";
import { basename, dirname, extname, relative, sep } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { isTableName } from "#common/csv.ts";
import { sumBy } from "#common/figures.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { hideNamedElsewhere } from "#common/redaction/namedElsewhere.ts";
import { sharePending } from "#node/queue.ts";
import { findSubjects } from "#node/recall/followUps.ts";
import { type Found, joinPassages, splitPassages, withTitle } from "#node/recall/passages.ts";
import { splitWords } from "#node/recall/splitWords.ts";
import { createTextRecall } from "#node/recall/textRecall.ts";
import { tellingTermsOf } from "#node/recall/words.ts";
import { relativePathWithin } from "#node/relativePathWithin.ts";
import type { Message } from "#node/vendors/messages.ts";
import { BEGINNING, bytesFor } from "./contextText.ts";
import type { IndexedPathEntry } from "./indexedPaths.ts";
import { type FileName, findNamedFiles, MOST_NAMED, readFileName } from "./namedFiles.ts";
import { MAX_FILE_BYTES, MAX_FILES, readText, textFiles } from "./textFiles.ts";
import { findWithinReach } from "./withinReach.ts";

type Entry = Pick<IndexedPathEntry, "path" | "sourceType">;

export interface FileContext {
  readonly text: string;
  /** The files that stand in it. */
  readonly paths: readonly string[];
}

export interface FilePassages {
  readonly path: string;
  /** The path from the added folder on: what lies above it names the user and others. */
  readonly name: string;
  /** The passages in their order, with "…" for what stands between them. */
  readonly text: string;
}

interface KnownFile extends FileName {
  readonly path: string;
  readonly state: string;
  readonly name: string;
  readonly title: string;
  readonly passages: readonly string[];
  /** Of a table alone: how the words of its title and of its columns' names begin. */
  readonly columns: ReadonlySet<string> | undefined;
  readonly length: number;
}

/** Of all files together. */
const CHARACTERS = 3_600;
/** Of those that the question names, which is about all that they hold. */
const NAMED_CHARACTERS = 24_000;
/** Tells the model, which would take the part for the whole, and add up a table's first rows alone. */
const CUT_MARK = "\n[The file is longer. These are parts of it.]";
/**
 * So long a question waits while many files are read for the first time; then those that are known count. A busy computer
 * takes several seconds, and an answer without the files would be wrong.
 */
const PATIENCE_MS = 10_000;
const READ_TOGETHER = 32;
/** Of one file: some fifty pages. What only the rest of a file gives away as a secret is looked for as far. */
export const LONGEST_KNOWN = 96 * 1_024;
/** Of all files together. Once there are more, only the beginning of each further one is read: each page takes time. */
const ROOM = 20_000_000;
/** Once very many are read, each question waits only so long for what has changed among them. */
const FOLLOWING_PATIENCE_MS = 2_000;
const VERY_MANY = 1_000;

const FIGURE = /(?<!\S)[.,:%€$£-]*\d[\d.,:%€$£-]*(?!\S)/g;
/**
 * "12.03.27, 14:05 - Ben: …": so begin the messages of a saved chat, and an answer may come some messages later. A picture in a
 * note is one long word, in which to look for a date from each digit on takes seconds.
 */
const SAID_AT = /^(?=\S{1,40} )\S*\d\S* \d\d?:\d\d\S{0,8}(?=[^\p{L}\w]{0,8}\p{L}[^:]{0,80}:)/u;
/** Also one that was printed into a PDF: most of its lines have several figures. */
function isTable(path: string, text: string): boolean {
  if (isTableName(path)) return true;
  const lines = text.split("\n");
  const isRow = (line: string) => (line.replace(SAID_AT, "").match(FIGURE)?.length ?? 0) > 1;
  return lines.filter(isRow).length > lines.length / 2;
}

/** So long a table's first passage is at least, as a title may stand above the names of its columns, and each further one. */
const [TABLE_HEAD, TABLE_ROW] = [200, 60];
const SHORT_TABLE_ROWS = 300;
const LONGEST_ROW = 1_000;

/**
 * Of a long table each row counts by itself: of a regular customer's bills, the last ones would have no room. Rows of a short
 * one stay together, but whole: "Fam. Arn;079 412 33 08" is no end of a sentence.
 */
function splitTable(text: string): string[] {
  const passages: string[] = [];
  const enough = text.length > CHARACTERS ? TABLE_ROW : SHORT_TABLE_ROWS;
  let passage = "";
  for (const row of text.trim().split(/\r?\n/)) {
    passage += passage ? `\n${row}` : row;
    if (passage.length < (passages.length === 0 ? Math.max(TABLE_HEAD, enough) : enough)) continue;
    passages.push(...(passage.length > LONGEST_ROW ? splitPassages([passage]) : [passage]));
    passage = "";
  }
  return passage ? [...passages, passage] : passages;
}

/** "Correct this: The customer has payed the amount." names two columns as well, but in a text that is no question. */
const GIVEN_TEXT =
  /^(\W{0,40}(?:\p{L}{1,40} ){0,2}(?:correct|proofread|translat|rewrit|rephras|improv|shorten|korrigier|übersetz|verbesser|formulier|kürz|corrig|corrij|tradu|reformul|amélior|mejor|miglior|vertaal|verbeter|popraw|przetłumacz|oprav|přelož|исправ|перевед)[^:\n]{0,80}[:\n])[\s\S]+/iu;
/** Nor is a long letter that names two of them by the way. */
const ASKED_PART = 0.1;

/** "Kunde" and "Kunden" have no other form in common. */
const beginningOf = (word: string) => word.slice(0, 4);

function readColumns(title: string, [start = ""]: readonly string[]): ReadonlySet<string> {
  const head = start.split("\n").filter((line) => !/\d/.test(line));
  return new Set(splitWords([title, ...head].join(" ")).map(beginningOf));
}

/** "Which customers haven't paid?" names two of a table's columns, and each of its rows may answer. */
function isAskedByColumns(terms: ReadonlyMap<string, number>, columns: ReadonlySet<string>): boolean {
  const asked = [...terms].filter(([term]) => columns.has(beginningOf(term)));
  const weigh = (some: Iterable<[string, number]>) => sumBy([...some], ([, telling]) => telling);
  return (
    new Set(asked.map(([term]) => beginningOf(term))).size > 1 && weigh(asked) >= ASKED_PART * weigh(terms)
  );
}

async function* filesOf({ path, sourceType }: Entry): AsyncGenerator<string> {
  if (sourceType === "folder")
    yield* textFiles(path, { most: Number.POSITIVE_INFINITY, areSizesUnchecked: true });
  else yield path;
}

/** Where the names and the titles of an entry's files begin. */
interface Place {
  readonly above: string;
  readonly folder: string;
}

/** Nothing for files on two disks: they share the root at the most, and the way from there names the user. */
function findSharedFolder(folder: string, path: string): string | undefined {
  const above = dirname(folder);
  if (above === folder) return undefined;
  return relativePathWithin(folder, path) === undefined ? findSharedFolder(above, path) : folder;
}

/** Each question asks it for all entries, of which there can be thousands. */
function createPlaceFinder(entries: readonly Entry[]) {
  const folders = entries.filter(({ sourceType }) => sourceType === "folder");
  const byName = new Map<string, string[]>();
  for (const { path } of entries) {
    const name = basename(path);
    const paths = byName.get(name);
    if (paths) paths.push(path);
    else byName.set(name, [path]);
  }
  /** Of what bears one name, such as each client's "Papers" or "Balances.csv", only the folders tell whose it is. */
  function findAbove(path: string): string {
    let folder = dirname(path);
    for (const other of byName.get(basename(path)) ?? []) folder = findSharedFolder(folder, other) ?? folder;
    return folder;
  }
  return ({ path, sourceType }: Entry): Place => {
    const holds = (folder: Entry) => relativePathWithin(folder.path, path) !== undefined;
    const added = sourceType === "folder" ? path : folders.find(holds)?.path;
    const above = findAbove(added ?? path);
    return { above, folder: added !== undefined && above === dirname(added) ? added : above };
  };
}

const nameWithin = (folder: string, path: string) => relative(folder, path).split(sep).join("/");

/**
 * A file's name says what it is about, too, and so do the folders above it: many keep one for each client, with "Notes.txt"
 * in all of them. The name of the added folder would say the same of every file.
 */
function titleWithin(folder: string, path: string): string {
  const name = nameWithin(folder, path);
  return name.slice(0, name.length - extname(name).length);
}

export function createFileRecall(listEntries: () => Promise<readonly Entry[]>, index = createTextRecall()) {
  /** Each file's passages, as of a state that its size and times tell. */
  const known = new Map<string, KnownFile>();
  let characters = 0;
  function forget(path: string): void {
    characters -= known.get(path)?.length ?? 0;
    known.delete(path);
  }

  async function follow(path: string, added: string, { above, folder }: Place): Promise<boolean> {
    const info = await stat(path).catch(() => undefined);
    if (!info?.isFile() || (path !== added && info.size > MAX_FILE_BYTES)) return false;
    const name = nameWithin(above, path);
    // What copies a file with its date leaves only the last of them different.
    const state = `${name} ${info.size} ${info.mtimeMs} ${info.ctimeMs}`;
    if (known.get(path)?.state === state) return true;
    const most = characters < ROOM ? LONGEST_KNOWN : BEGINNING;
    const text = await readText(path, bytesFor(most)).catch(() => undefined);
    if (text === undefined) return false;
    const start = text.includes("\0") ? "" : cutBeforeSecret(text, most);
    const hasRows = isTable(path, start);
    forget(path);
    characters += start.length;
    const title = titleWithin(folder, path);
    const passages = hasRows ? splitTable(start) : splitPassages([start]);
    known.set(path, {
      ...{ path, state, name, title, ...readFileName(name), passages, length: start.length },
      columns: hasRows ? readColumns(title, passages) : undefined,
    });
    index.owe(path, info.mtimeMs);
    return true;
  }

  async function listWithinReach(): Promise<readonly Entry[]> {
    const entries = await listEntries();
    const within = await findWithinReach(entries.map(({ path }) => path));
    return entries.filter(({ path }) => within.has(path));
  }

  let hasReadAll = false;
  const followFiles = sharePending(async () => {
    const present = new Set<string>();
    let group: string[] = [];
    const followGroup = async (addedPath: string, place: Place) => {
      // One goes ahead: on a network disk that was lost just now, all would wait, and no other file could be read.
      await stat(group[0] ?? addedPath).catch(() => {});
      const isThere = await Promise.all(group.map((path) => follow(path, addedPath, place)));
      for (const [at, path] of group.entries()) if (isThere[at]) present.add(path);
      group = [];
    };
    const entries = await listWithinReach();
    const findPlace = createPlaceFinder(entries);
    for (const entry of entries) {
      const place = findPlace(entry);
      for await (const path of filesOf(entry)) {
        if (present.size + group.length >= MAX_FILES) break;
        // One that lies in two added folders has its name from the first.
        if (present.has(path)) continue;
        group.push(path);
        if (group.length === READ_TOGETHER) await followGroup(entry.path, place);
      }
      await followGroup(entry.path, place);
    }
    for (const path of known.keys())
      if (!present.has(path)) {
        forget(path);
        index.owe(path);
      }
    hasReadAll = true;
  });

  const read = (path: string) => known.get(path)?.passages;
  const readWithName = (path: string) => {
    const file = known.get(path);
    return file && withTitle(file.title, file.passages);
  };

  /** Only a table's head tells what is owed from what was paid, and which column holds passwords. */
  function withHeads(found: readonly Found[]): Found[] {
    const all = found.flatMap((one) => (known.get(one.id)?.columns ? [{ id: one.id, at: 0 }, one] : [one]));
    return [...new Map(all.map((one) => [`${one.at} ${one.id}`, one])).values()];
  }

  /** Reading very many files takes a while, and what was taken out meanwhile is known until its end. */
  async function withoutRemoved(passages: readonly FilePassages[]): Promise<FilePassages[]> {
    const entries = await listEntries();
    return passages.filter(({ path }) =>
      entries.some((entry) => relativePathWithin(entry.path, path) !== undefined),
    );
  }

  /** One after another: on a disk that was lost just now, a single look waits. */
  async function followSome(paths: Iterable<string>): Promise<void> {
    const entries = await listWithinReach();
    const findPlace = createPlaceFinder(entries);
    for (const path of paths) {
      const added = entries.find((entry) => relativePathWithin(entry.path, path) !== undefined);
      if (added && (await follow(path, added.path, findPlace(added)))) continue;
      forget(path);
      index.owe(path);
    }
  }

  async function choose(question: string, earlier: readonly Message[] = []): Promise<FilePassages[]> {
    const within = (ms: number) => wait(ms, "late" as const, { ref: false });
    const patience = hasReadAll && known.size > VERY_MANY ? FOLLOWING_PATIENCE_MS : PATIENCE_MS;
    const isLate = (await Promise.race([followFiles(), within(patience)])) === "late";
    const findFor = async (asked: string, patienceMs = PATIENCE_MS) => {
      const chosen = await index.choose(asked, readWithName, patienceMs);
      const terms = tellingTermsOf(asked.replace(GIVEN_TEXT, "$1"));
      const tables = [...known.values()].filter(({ columns }) => columns && isAskedByColumns(terms, columns));
      const named = findNamedFiles(asked, known.values());
      // Of many that are alike, such as one for each client, the rows that fit tell which is meant.
      return { chosen, named: tables.length > MOST_NAMED ? named : [...new Set([...named, ...tables])] };
    };
    async function find() {
      let found = await findFor(question);
      for (const subject of findSubjects(question, earlier)) {
        if (found.chosen.length + found.named.length > 0) break;
        // The question itself has waited for files that are still entered.
        found = await findFor(subject, 0);
      }
      return found;
    }
    let { chosen, named } = await find();
    if (isLate) {
      // A slow disk takes longer for all files. Those that answer count as they are now.
      const answering = new Set([...named.map(({ path }) => path), ...chosen.map(({ id }) => id)]);
      await Promise.race([followSome(answering), within(FOLLOWING_PATIENCE_MS)]);
      ({ chosen, named } = await find());
    }
    const join = (found: readonly Found[], room: number) =>
      joinPassages(withHeads(found), (path) => read(path) ?? [], room)
        .filter(({ id, text }) => !known.get(id)?.columns || text.startsWith(read(id)?.[0] ?? ""))
        .map(({ id, text }) => ({
          path: id,
          name: known.get(id)?.name ?? basename(id),
          text: text === read(id)?.join("\n") ? text : text + CUT_MARK,
        }));
    let [room, waiting] = [NAMED_CHARACTERS, named.length];
    return withoutRemoved([
      // What bears on the question comes first where there is no room for the whole file. Short ones leave more to the others.
      ...named
        .toSorted((one, other) => one.length - other.length)
        .flatMap(({ path, passages }) => {
          const telling = chosen.flatMap(({ id, at }) => (id === path ? at : []));
          const all = new Set([...telling, ...passages.keys()]);
          const joined = join(
            [...all].map((at) => ({ id: path, at })),
            room / waiting--,
          );
          for (const { text } of joined) room -= text.length;
          return joined;
        }),
      ...join(
        chosen.filter(({ id }) => !named.some(({ path }) => path === id)),
        CHARACTERS,
      ),
    ]);
  }

  return {
    /** Reads the files ahead of the first question. */
    async prepare(): Promise<void> {
      await followFiles();
      await index.choose("", readWithName);
    },
    /** How many files of each of these folders answer questions now. Nothing while they are still read. */
    async countFiles(folders: readonly string[]): Promise<ReadonlyMap<string, number>> {
      const late = wait(FOLLOWING_PATIENCE_MS, "late" as const, { ref: false });
      const isLate = (await Promise.race([followFiles(), late])) === "late";
      const count = (folder: string) =>
        [...known.keys()].filter((path) => path.startsWith(folder + sep)).length;
      return new Map(isLate ? [] : folders.map((folder) => [folder, count(folder)]));
    },
    choose,
    /** The same for a question that leaves this computer. */
    chooseToSend: async (question: string, earlier?: readonly Message[]): Promise<FilePassages[]> =>
      (await choose(question, earlier)).map((passages) => ({
        ...passages,
        text: hideNamedElsewhere(passages.text, known.get(passages.path)?.passages.join("\n") ?? ""),
      })),
  };
}
export type FileRecall = ReturnType<typeof createFileRecall>;
