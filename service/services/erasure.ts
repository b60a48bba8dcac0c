/**
 * Takes deleted data off the disk. SQLite overwrites a deleted row in its page, but the write-ahead log keeps the page's
 * earlier versions, and a full-text index keeps a deleted entry's words until it is merged.
 */

import { setTimeout as pause } from "node:timers/promises";
import { emptyLog, mergeSearchIndex } from "#node/database.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../context.ts";
import { createScheduler } from "./scheduler.ts";

const MERGE_JOB = { kind: "merge-search-indexes", key: "" };
/** A merge rewrites whole indexes, so one serves all deletions of this time. */
const MERGE_DELAY_MS = 5 * 60_000;
const [MOST_TRIES, PAUSE_MS] = [20, 50];

export function createErasure({ db, now, use, config }: ServiceContext) {
  const scheduler = use(createScheduler);
  const selectIndexes = db
    .prepare<[], string>("SELECT name FROM sqlite_master WHERE sql LIKE 'CREATE VIRTUAL TABLE % USING fts5%'")
    .pluck();

  /** A thread reads for a moment. What a backup holds up for longer is left to the next time. */
  async function eraseLog(): Promise<void> {
    await config.writeBack?.();
    for (let tries = 1; !emptyLog(db, 0) && tries < MOST_TRIES; tries++) await pause(PAUSE_MS);
  }

  scheduler.handle(MERGE_JOB.kind, async () => {
    const yieldIfDue = createYielder();
    for (const index of selectIndexes.all()) await mergeSearchIndex(db, index, yieldIfDue);
    await eraseLog();
  });

  const sweeps: (() => Promise<void>)[] = [];
  async function sweepAll(): Promise<void> {
    for (const sweep of sweeps) await sweep();
  }

  return {
    /** For what a deletion leaves to be removed bit by bit. */
    addSweep: (sweep: () => Promise<void>): void => void sweeps.push(sweep),
    sweepAll,
    async eraseDeleted(): Promise<void> {
      await sweepAll();
      if (scheduler.findDueTime(MERGE_JOB.kind, MERGE_JOB.key) === undefined)
        scheduler.schedule({ ...MERGE_JOB, dueAt: now() + MERGE_DELAY_MS });
      await eraseLog();
    },
  };
}
