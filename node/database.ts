/** The one file in which a program's data lasts, in a folder that only its owner may enter. */
import {
  closeSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  writeSync,
} from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { CodedError, NEWER_DATA } from "./errors.ts";

export type { Database } from "better-sqlite3";

/** The daemon and its command-line tool find the same data: beside the token. */
export const dataFolderOf = (tokenFile: string): string => join(dirname(tokenFile), "data");

/** For another program's write. */
const PATIENCE_MS = 5_000;

export function openDatabase(folder: string, name = "runtime.sqlite"): Database.Database {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const db = new Database(join(folder, name), { timeout: PATIENCE_MS });
  db.pragma("journal_mode = WAL");
  db.pragma("synchronous = NORMAL");
  db.pragma("foreign_keys = ON");
  db.pragma("secure_delete = ON");
  return db;
}

const HEAD_SIZE = 100;

/** That of any database which `openDatabase` has made. What a file's own head counts besides, SQLite finds anew. */
function createHead(): Buffer {
  const head = Buffer.alloc(HEAD_SIZE);
  head.write("SQLite format 3\0");
  head.writeUInt16BE(4_096, 16);
  // The write-ahead log, and three figures that are always the same.
  head.set([2, 2, 0, 64, 32, 32], 18);
  // The change counter differs from its copy near the end, so that the file's own size counts.
  head.writeUInt32BE(1, 24);
  head.writeUInt32BE(1, 40);
  head.writeUInt32BE(4, 44);
  head.writeUInt32BE(1, 56);
  return head;
}

/** Where only the head of the file is damaged, all data is still there. Answers whether that was so. */
function repairHead(folder: string): boolean {
  const [file, copy] = ["runtime.sqlite", "repaired.sqlite"].map((name) => join(folder, name)) as [
    string,
    string,
  ];
  const removeCopy = () => {
    for (const part of ["", "-wal", "-shm"]) rmSync(`${copy}${part}`, { force: true });
  };
  removeCopy();
  copyFileSync(file, copy);
  if (existsSync(`${file}-wal`)) copyFileSync(`${file}-wal`, `${copy}-wal`);
  try {
    const target = openSync(copy, "r+");
    writeSync(target, createHead(), 0, HEAD_SIZE, 0);
    closeSync(target);
    const db = new Database(copy);
    try {
      const problems = (db.pragma("integrity_check") as object[]).flatMap((row): unknown[] =>
        Object.values(row),
      );
      // Only the list of free pages stood in the head.
      const isWhole = problems.every((problem) =>
        String(problem)
          .split("\n")
          .every((line) => line === "ok" || line.startsWith("***") || / never used$/.test(line)),
      );
      if (!isWhole) return false;
      db.exec("VACUUM");
    } finally {
      db.close();
    }
    for (const part of ["-wal", "-shm"]) rmSync(`${file}${part}`, { force: true });
    renameSync(copy, file);
    return true;
  } catch {
    return false;
  } finally {
    removeCopy();
  }
}

/** One damaged file must not keep everything else from working: it is set aside, and a new one takes its place. */
export function openOrReplaceDatabase(folder: string, log: (message: string) => void): Database.Database {
  try {
    return openDatabase(folder);
  } catch (failure) {
    if (!/^SQLITE_(NOTADB|CORRUPT)/.test(String((failure as { code?: unknown }).code))) throw failure;
    if (repairHead(folder)) {
      log("The head of the stored data was damaged and was made anew. Nothing is lost.");
      return openDatabase(folder);
    }
    const damaged = join(folder, `damaged-${Date.now()}.sqlite`);
    renameSync(join(folder, "runtime.sqlite"), damaged);
    // The write-ahead log holds the latest changes, and belongs to the file that it was written for.
    const changes = join(folder, "runtime.sqlite-wal");
    if (existsSync(changes)) renameSync(changes, `${damaged}-wal`);
    rmSync(join(folder, "runtime.sqlite-shm"), { force: true });
    log(`The stored data cannot be read and was set aside as ${damaged}.`);
    return openDatabase(folder);
  }
}

/** The file that was set aside last, if any. */
export function findDamagedDatabase(folder: string): string | undefined {
  const names = readdirSync(folder).filter((name) => /^damaged-\d+\.sqlite$/.test(name));
  const latest = names.sort().at(-1);
  return latest && join(folder, latest);
}

/**
 * Held until the process ends, however it ends: two programs of a kind on one folder would each overwrite what the other
 * keeps in memory. Undefined when another one holds it, also after the time that its end may take.
 */
export function lockFolder(folder: string, name: string, waitMs = 0): Database.Database | undefined {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lock = new Database(join(folder, name), { timeout: waitMs });
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return lock;
  } catch (failure) {
    lock.close();
    if ((failure as { code?: unknown }).code === "SQLITE_BUSY") return undefined;
    throw failure;
  }
}

/** False when somebody still reads an earlier state by the end of this time. */
function writeWholeLog(db: Database.Database, mode: "TRUNCATE" | "RESTART", patienceMs: number): boolean {
  if (!db.open) return true;
  db.pragma(`busy_timeout = ${patienceMs}`);
  try {
    const [state] = db.pragma(`wal_checkpoint(${mode})`) as { busy: number }[];
    return state?.busy === 0;
  } finally {
    db.pragma(`busy_timeout = ${PATIENCE_MS}`);
  }
}

/**
 * Writes the write-ahead log into the database and empties it, so that it keeps no earlier version of a page. False when
 * somebody, such as a backup, still reads an earlier state by the end of this time, in which the thread does nothing else.
 */
export const emptyLog = (db: Database.Database, patienceMs = PATIENCE_MS): boolean =>
  writeWholeLog(db, "TRUNCATE", patienceMs);

/**
 * Writes the write-ahead log into the database, so that the next change stands at its beginning. The file stays as long as
 * it is: to cut off 100 MB takes up to 100 ms. False when somebody still reads an earlier state.
 */
export const restartLog = (db: Database.Database): boolean => writeWholeLog(db, "RESTART", 0);

/** How many pages of a search index are rewritten in one go. */
const MERGED_PAGES = 64;

/** Merges a whole full-text index: only that takes the words of deleted entries out of it. */
export async function mergeSearchIndex(
  db: Database.Database,
  index: string,
  yieldIfDue: () => Promise<void>,
): Promise<void> {
  // A negative number begins to merge everything, the next ones go on with it.
  for (let pages = -MERGED_PAGES; db.open; pages = MERGED_PAGES) {
    const changes = db.prepare<[], number>("SELECT total_changes()").pluck();
    const before = changes.get() ?? 0;
    db.prepare(`INSERT INTO ${index} (${index}, rank) VALUES ('merge', ?)`).run(pages);
    if ((changes.get() ?? 0) - before < 2) return;
    await yieldIfDue();
  }
}

/**
 * The columns of a table whose rows are written whole, for its statements. Each says whether a change of the row writes
 * it: SQLite drops a field that no statement names without a word.
 */
export function describeColumns<Row>(isChangeable: Readonly<Record<keyof Row & string, boolean>>) {
  const names = Object.keys(isChangeable) as (keyof Row & string)[];
  return {
    names: names.join(", "),
    values: names.map((name) => `$${name}`).join(", "),
    changes: names.flatMap((name) => (isChangeable[name] ? `${name} = $${name}` : [])).join(", "),
  };
}

/**
 * Runs the steps of a module that the database lacks, each in a transaction. A committed step never changes: a
 * change of the schema is one more step. A step is SQL, or a function where data must be rewritten. A database that has
 * further steps is refused: this program would misread what a later one has written.
 */
export function migrate(
  db: Database.Database,
  module: string,
  steps: readonly (string | (() => void))[],
): void {
  db.exec(
    "CREATE TABLE IF NOT EXISTS schema_versions (module TEXT PRIMARY KEY, version INTEGER NOT NULL) STRICT",
  );
  const select = db.prepare<[string], number>("SELECT version FROM schema_versions WHERE module = ?").pluck();
  const readVersion = () => select.get(module) ?? 0;
  const runNextStep = db.transaction(() => {
    // The version is read again under the lock: the daemon and its tool may start at the same moment.
    const version = readVersion();
    const step = steps[version];
    if (step === undefined) return;
    if (typeof step === "string") db.exec(step);
    else step();
    db.prepare("INSERT OR REPLACE INTO schema_versions VALUES (?, ?)").run(module, version + 1);
  });
  while (readVersion() < steps.length) runNextStep.immediate();
  if (readVersion() > steps.length)
    throw new CodedError(
      NEWER_DATA,
      `${db.name} was used by a newer version of Corvane, which this one can't read. Start the newer one, or put the file back from a backup that you made before the update.`,
    );
}
