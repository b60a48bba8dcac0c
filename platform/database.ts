/** The one file in which a program's data lasts, in a folder that only its owner may enter. */
import { mkdirSync, renameSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";

export type { Database } from "better-sqlite3";

/** The daemon and its command-line tool find the same data: beside the token. */
export const dataFolderOf = (tokenFile: string): string => join(dirname(tokenFile), "data");

export function openDatabase(folder: string, name = "runtime.sqlite"): Database.Database {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const db = new Database(join(folder, name), { timeout: 5_000 });
  db.pragma("journal_mode = WAL");
  db.pragma("synchronous = NORMAL");
  db.pragma("foreign_keys = ON");
  db.pragma("secure_delete = ON");
  return db;
}

/** One damaged file must not keep everything else from working: it is set aside, and a new one takes its place. */
export function openOrReplaceDatabase(folder: string, log: (message: string) => void): Database.Database {
  try {
    return openDatabase(folder);
  } catch (failure) {
    if (!/^SQLITE_(NOTADB|CORRUPT)/.test(String((failure as { code?: unknown }).code))) throw failure;
    const damaged = join(folder, `damaged-${Date.now()}.sqlite`);
    renameSync(join(folder, "runtime.sqlite"), damaged);
    for (const part of ["-wal", "-shm"]) rmSync(join(folder, `runtime.sqlite${part}`), { force: true });
    log(`The stored data cannot be read and was set aside as ${damaged}.`);
    return openDatabase(folder);
  }
}

/**
 * Held until the process ends, however it ends: two daemons on one folder would each overwrite the other's
 * token. Throws when another daemon holds it.
 */
export function lockFolder(folder: string): Database.Database {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lock = new Database(join(folder, "daemon.lock"), { timeout: 0 });
  try {
    lock.exec("BEGIN EXCLUSIVE");
  } catch (failure) {
    lock.close();
    throw new Error("Another runtime already runs on the same data.", { cause: failure });
  }
  return lock;
}
