/** The one file in which a program's data lasts, in a folder that only its owner may enter. */
import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";

export type { Database } from "better-sqlite3";

export const tokenFileOf = (env: NodeJS.ProcessEnv): string =>
  env.DRIFTWELL_IPC_TOKEN_FILE || join(homedir(), ".driftwell", "ipc-token");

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
