/** Opens the service's files, or says in a sentence which one keeps it from starting, and what to do. */
import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { type Database, openDatabase } from "#node/database.ts";
import { CodedError } from "#node/errors.ts";

const DATABASE = "cloud.sqlite";

/** Trying again doesn't help: somebody has to look at the files first. */
export class UnusableFile extends CodedError {
  constructor(message: string, cause?: unknown) {
    super("UNUSABLE_FILE", message, { cause });
  }
}

const REASONS: readonly [code: RegExp, explain: (folder: string) => string][] = [
  [
    /^SQLITE_(NOTADB|CORRUPT)/,
    (folder) => `${join(folder, DATABASE)} is damaged. Put it back from a backup.`,
  ],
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
  const reason = REASONS.find(([codes]) => codes.test(code));
  return reason && new UnusableFile(reason[1](folder), failure);
}

/** Without a database beside its key, the first visitor would become the administrator of what looks like a new service. */
export function openServiceDatabase(folder: string): Database {
  const [file, keyFile] = [join(folder, DATABASE), join(folder, "master.key")];
  const refuseEmpty = () => {
    throw new UnusableFile(
      `${file} is missing or empty, though the key to its data is there. Put the database back from a backup. To begin anew without any account, move ${keyFile} away.`,
    );
  };
  const hasKey = existsSync(keyFile);
  if (hasKey && !statSync(file, { throwIfNoEntry: false })?.size) refuseEmpty();
  const db = openDatabase(folder, DATABASE);
  // A conversation can be larger than the usual 2 MB, and would be fetched from the disk twice.
  db.pragma("cache_size = -16000");
  if (hasKey && !db.prepare("SELECT 1 FROM sqlite_master").get()) {
    db.close();
    refuseEmpty();
  }
  return db;
}
