/**
 * Writes the write-ahead log into the database from a thread of its own. That waits for the disk, and so would everybody
 * whose request came after the write.
 */
import { utimesSync } from "node:fs";
import { createRequire } from "node:module";
import { Worker } from "node:worker_threads";
import { type Database, restartLog } from "./database.ts";
import { sharePending } from "./queue.ts";

/** A text, so that each program has it however it was bundled. Answers how many pages the log has, and how many are written back. */
const THREAD = `
const { parentPort, workerData } = require("node:worker_threads");
const db = new (require(workerData.library))(workerData.file, { timeout: 0 });
parentPort.on("message", () => {
  let state = { log: 0, checkpointed: 0 };
  try {
    state = db.pragma("wal_checkpoint(PASSIVE)")[0];
  } catch {}
  parentPort.postMessage(state);
});
`;

interface LogState {
  readonly log: number;
  readonly checkpointed: number;
}

const INTERVAL_MS = 1_000;
/** In pages of 4 kB. Without an end the log would grow for as long as somebody writes. */
const LONGEST_LOG = 4_000;
const FEW_PAGES = 500;
const MOST_ROUNDS = 10;
/** Should the thread fail, SQLite writes the log back by itself when it is this long: twice what the largest conversations take. */
const LONGEST_WITHOUT_THREAD = 64_000;

/**
 * After a part of the log was written back: a log that is much older than its database passes for another one's, beside a
 * database that was put back from a backup.
 */
export function keepLogYoung(databaseFile: string): void {
  try {
    const now = new Date();
    utimesSync(`${databaseFile}-wal`, now, now);
  } catch {
    // All of it is written back, and the log has gone.
  }
}

export function createCheckpoints(db: Database) {
  db.pragma(`wal_autocheckpoint = ${LONGEST_WITHOUT_THREAD}`);
  const countChanges = db.prepare<[], number>("SELECT total_changes()").pluck();
  let written: number | undefined = countChanges.get();

  const thread = new Worker(THREAD, {
    eval: true,
    workerData: { library: createRequire(import.meta.url).resolve("better-sqlite3"), file: db.name },
    env: {},
  });
  thread.unref();
  let answer: ((state: LogState) => void) | undefined;
  let hasEnded = false;
  const end = () => {
    hasEnded = true;
    answer?.({ log: 0, checkpointed: 0 });
  };
  thread.on("message", (state: LogState) => answer?.(state));
  thread.once("error", end).once("exit", end);

  const ask = () =>
    new Promise<LogState>((resolve) => {
      answer = resolve;
      if (hasEnded) end();
      else thread.postMessage("write back");
    });

  /** What is written meanwhile stays in the log. */
  const writeBack = sharePending(async () => {
    for (let round = 1, before = 0; !hasEnded; round++) {
      written = countChanges.get();
      const { log, checkpointed } = await ask();
      const left = log - checkpointed;
      if (left > 0) keepLogYoung(db.name);
      if (log <= LONGEST_LOG) {
        // A long read, such as a backup's, has held it up: the next time tries again, also when nothing is written.
        if (left > 0) written = undefined;
        return;
      }
      // SQLite begins the log anew with the next change, if all of it is written back by then.
      if (left === 0 && written === countChanges.get()) return;
      if (round === MOST_ROUNDS) {
        // Somebody writes without a pause. If little is left, writing it here takes no longer than a large request.
        if (left + log - before > FEW_PAGES || !restartLog(db)) written = undefined;
        return;
      }
      before = log;
    }
  });

  const timer = setInterval(() => {
    // A full disk fails this; the next round tries again.
    if (written !== countChanges.get()) writeBack().catch(() => {});
  }, INTERVAL_MS).unref();

  return {
    writeBack,
    /** Before the database is closed. */
    async close(): Promise<void> {
      clearInterval(timer);
      await thread.terminate();
    },
  };
}
