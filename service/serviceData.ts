/** Opens the service's files, or says in a sentence which one keeps it from starting, and what to do. */
import { existsSync, type Stats, statSync } from "node:fs";
import { join } from "node:path";
import { type Database, lockFolder, openDatabase } from "#node/database.ts";
import { CodedError, messageOf, NEWER_DATA } from "#node/errors.ts";
import { isWrittenBack } from "./databaseLog.ts";

const DATABASE = "cloud.sqlite";

/** Trying again doesn't help: somebody has to look at the files first. */
export class UnusableFile extends CodedError {
  constructor(message: string, cause?: unknown) {
    super("UNUSABLE_FILE", message, { cause });
  }
}

/** SQLite would write what is left in these files into the copy. */
export const describeDamage = (file: string): string =>
  `${file} is damaged. Move it away together with ${file}-wal and ${file}-shm, and put it back from a backup.`;

const REASONS: readonly [code: RegExp, explain: (folder: string) => string][] = [
  [/^SQLITE_(NOTADB|CORRUPT)/, (folder) => describeDamage(join(folder, DATABASE))],
  [
    // With a database that is there already, a full disk has no room for the file in which its readers meet.
    /^(SQLITE_FULL|SQLITE_IOERR_SHMSIZE|ENOSPC)/,
    (folder) => `The disk that holds ${folder} is full. Make room on it, and start again.`,
  ],
  [
    /^(SQLITE_IOERR|EIO)/,
    (folder) =>
      `${join(folder, DATABASE)} can't be read or written: the disk reports an error. Check the disk.`,
  ],
  [
    /^(SQLITE_(CANTOPEN|READONLY|PERM|AUTH)|EACCES|EPERM|EROFS|ENOTDIR|EEXIST)/,
    (folder) => `${folder} and the files in it must be writable for the user who runs the service.`,
  ],
];

/** What went wrong while the service started, as far as its files are to blame. */
export function explainFileFailure(failure: unknown, folder: string): UnusableFile | undefined {
  if (failure instanceof UnusableFile) return failure;
  const code = String((failure as { code?: unknown } | undefined)?.code);
  if (code === NEWER_DATA) return new UnusableFile(messageOf(failure), failure);
  const reason = REASONS.find(([codes]) => codes.test(code));
  if (reason) return new UnusableFile(reason[1](folder), failure);
  const [, table] =
    (code === "SQLITE_ERROR" && /^no such table: (?:main\.)?(\w+)/.exec(messageOf(failure))) || [];
  if (!table) return undefined;
  const file = join(folder, DATABASE);
  return new UnusableFile(`${file} has lost its table "${table}". Put the file back from a backup.`, failure);
}

/** Few rows, without which nobody gets in and nothing opens. */
const CHECKED_WHOLE = ["accounts", "account_keys"];

/**
 * Nobody is served before this is done, and the calls, turns and files of years would take minutes. So only the beginning of
 * most tables is read. What is damaged further in is found when somebody needs it.
 */
function checkTables(db: Database): void {
  const tables = db
    .prepare<[], string>("SELECT name FROM sqlite_schema WHERE type = 'table' AND rootpage > 0")
    .pluck()
    .all();
  // An index is smaller, and would be read in the table's place.
  for (const name of tables) db.prepare(`SELECT 1 FROM "${name}" NOT INDEXED LIMIT 1`).get();
  const isWhole = (name: string) => db.pragma(`quick_check("${name}")`, { simple: true }) === "ok";
  if (!tables.filter((name) => CHECKED_WHOLE.includes(name)).every(isWhole))
    throw new UnusableFile(describeDamage(db.name));
  if (tables.length > 0 && !tables.includes("schema_versions"))
    throw new UnusableFile(`${db.name} does not hold this service's data. Put the file back from a backup.`);
}

/** The log is written back within seconds: a much newer database has all of it, or is another one. */
const NEWER_THAN_LOG_MS = 20_000;

/** SQLite writes any log that it finds into the database beside it, which ruins one that was put back from a backup. */
function refuseStrangeLog(file: string): void {
  const [database, log] = [file, `${file}-wal`].map((name) => statSync(name, { throwIfNoEntry: false }));
  const changedAt = (stats: Stats) => Math.max(stats.ctimeMs, stats.mtimeMs);
  if (!database || !log?.size || changedAt(database) - changedAt(log) < NEWER_THAN_LOG_MS) return;
  if (isWrittenBack(file, `${file}-wal`)) return;
  throw new UnusableFile(
    `${file}-wal is older than ${file} and may belong to an earlier one. If you have put the database back from a backup, move ${file}-wal and ${file}-shm away. If not, run "touch ${file}-wal".`,
  );
}

function refuseFolder(path: string): void {
  if (statSync(path, { throwIfNoEntry: false })?.isDirectory())
    throw new UnusableFile(
      `${path} is a folder, but must be a file. Move it away, and put the file back from a backup.`,
    );
}

/** A service that is started anew may find the earlier one still writing. */
const WAIT_MS = 10_000;

/** Two services on one folder would not see each other's whiteboards, and each save would replace the other's words. */
export function lockServiceFolder(folder: string, waitMs = WAIT_MS): Database {
  const lock = lockFolder(folder, "service.lock", waitMs);
  if (lock) return lock;
  throw new UnusableFile(
    `Another Corvane service runs on the data in ${folder}. End that one first, or give this one a folder of its own: CORVANE_CLOUD_DATA=/another/folder`,
  );
}

/** Without a database beside its key, the first visitor would become the administrator of what looks like a new service. */
export function openServiceDatabase(folder: string): Database {
  const [file, keyFile] = [join(folder, DATABASE), join(folder, "master.key")];
  const refuseEmpty = () => {
    throw new UnusableFile(
      `${file} is missing or empty, though the key to its data is there. Put the database back from a backup. To begin anew without any account, move ${keyFile} away.`,
    );
  };
  for (const path of [file, keyFile]) refuseFolder(path);
  const hasKey = existsSync(keyFile);
  if (hasKey && !statSync(file, { throwIfNoEntry: false })?.size) refuseEmpty();
  refuseStrangeLog(file);
  const db = openDatabase(folder, DATABASE);
  // A conversation can be larger than the usual 2 MB, and would be fetched from the disk twice.
  db.pragma("cache_size = -16000");
  if (hasKey && !db.prepare("SELECT 1 FROM sqlite_master").get()) {
    db.close();
    refuseEmpty();
  }
  try {
    checkTables(db);
  } catch (failure) {
    db.close();
    throw failure;
  }
  return db;
}
