/**
 * Work that is due at a time: one table, one timer. A job is taken out of the table before it runs, so none runs
 * twice, also when the service is killed; one that fell due meanwhile runs at the next start. A handler that repeats
 * schedules its next run before its first `await`, which commits together with the taking.
 *
 * Anybody can plan a thousand things for one minute: of each account and kind only some run at a time, and the rest stays
 * due.
 */

import { AsyncResource } from "node:async_hooks";
import { setTimeout as pause } from "node:timers/promises";
import { migrate } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import { createYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../context.ts";

/** The timer looks again this often, because the clock may jump or the computer sleep. */
const MAX_WAIT_MS = 60_000;
const MOST_OF_ACCOUNT = 5;
/** Before the next one takes the place of one that others had to wait for. */
const PAUSE_MS = 1_000;

export interface Job {
  readonly kind: string;
  /** Names the job among those of its kind, such as a routine's id. */
  readonly key: string;
  readonly dueAt: number;
  /** The job goes with this account. */
  readonly accountId?: string | null;
}

export function createScheduler({ db, now, log, onClose }: ServiceContext) {
  migrate(db, "jobs", [
    `CREATE TABLE jobs (
      kind TEXT NOT NULL, key TEXT NOT NULL, due_at INTEGER NOT NULL,
      account_id TEXT REFERENCES accounts ON DELETE CASCADE, PRIMARY KEY (kind, key)
    ) STRICT;
    CREATE INDEX jobs_by_time ON jobs (due_at)`,
  ]);
  const upsert = db.prepare("INSERT OR REPLACE INTO jobs VALUES (?, ?, ?, ?)");
  const remove = db.prepare("DELETE FROM jobs WHERE kind = ? AND key = ?");
  /** Moves it by a millisecond: SQLite writes nothing where nothing changes, and so would not notice a full disk. */
  const claim = db.prepare("UPDATE jobs SET due_at = due_at + 1 WHERE kind = ? AND key = ? AND due_at = ?");
  const removeClaimed = db.prepare("DELETE FROM jobs WHERE kind = ? AND key = ? AND due_at = ? + 1");
  const selectDue = db.prepare<[number], Job>(
    "SELECT kind, key, due_at AS dueAt, account_id AS accountId FROM jobs WHERE due_at <= ? ORDER BY due_at",
  );
  const selectFirstTime = db
    .prepare<[string], number | null>(
      `SELECT min(due_at) FROM jobs
       WHERE account_id IS NULL OR account_id || ' ' || kind NOT IN (SELECT value FROM json_each(?))`,
    )
    .pluck();
  const selectTime = db
    .prepare<[string, string], number>("SELECT due_at FROM jobs WHERE kind = ? AND key = ?")
    .pluck();

  const handlers = new Map<string, (job: Job) => unknown>();
  const running = new Map<Promise<void>, Job>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isClosed = false;

  /** Long runs of one kind hold up no notices. */
  const placeOf = ({ kind, accountId }: Job) => accountId && `${accountId} ${kind}`;
  function isBusy(job: Job): boolean {
    const place = placeOf(job);
    return (
      Boolean(place) &&
      [...running.values()].filter((one) => placeOf(one) === place).length >= MOST_OF_ACCOUNT
    );
  }

  function armTimer(): void {
    clearTimeout(timer);
    const busy = [...new Set([...running.values()].filter(isBusy).map(placeOf))];
    const dueAt = isClosed ? null : (selectFirstTime.get(JSON.stringify(busy)) ?? null);
    if (dueAt !== null) timer = setTimeout(wake, Math.min(Math.max(dueAt - now(), 0), MAX_WAIT_MS));
  }

  /**
   * When a full disk refuses to let a job begin, all that is due waits. It is bound to no request: else the calls of all jobs would
   * bear the name of the program whose request has set the timer.
   */
  const wake: () => void = AsyncResource.bind(() => {
    runDue().catch((failure) => {
      log(`What is due waits a minute: ${messageOf(failure)}`);
      // What began in vain may have set one already.
      clearTimeout(timer);
      if (!isClosed) timer = setTimeout(wake, MAX_WAIT_MS);
    });
  });

  async function runHandler(job: Job): Promise<void> {
    try {
      const handler = handlers.get(job.kind);
      if (!handler) throw new Error("Nothing handles this kind.");
      await handler(job);
    } catch (failure) {
      log(`A job of kind ${job.kind} failed: ${messageOf(failure)}`);
    }
  }

  const takeAndStart = db.transaction((job: Job) => {
    if (removeClaimed.run(job.kind, job.key, job.dueAt).changes === 0) return;
    async function runInPlace(): Promise<void> {
      await runHandler(job);
      const hasHeldUp = isBusy(job);
      if (hasHeldUp) await pause(PAUSE_MS, undefined, { ref: false });
      running.delete(run);
      if (hasHeldUp && !isClosed) wake();
    }
    const run = runInPlace();
    running.set(run, job);
  });

  /** Starts what is due, and resolves when no job runs any more. */
  async function runDue(): Promise<void> {
    const yieldIfDue = createYielder();
    for (const job of selectDue.all(now())) {
      if (isBusy(job)) continue;
      // A full disk refuses a change only when it is committed. By then the job has begun, and it would begin anew each time.
      if (claim.run(job.kind, job.key, job.dueAt).changes === 0) continue;
      takeAndStart(job);
      await yieldIfDue();
      if (isClosed) return;
    }
    armTimer();
    while (running.size > 0) await Promise.all(running.keys());
  }

  armTimer();
  onClose(() => {
    isClosed = true;
    clearTimeout(timer);
  });

  return {
    /** To be called while the service starts, once for each kind. */
    handle: (kind: string, handler: (job: Job) => unknown): void => void handlers.set(kind, handler),
    /** Replaces the job of the same kind and key. */
    schedule({ kind, key, dueAt, accountId = null }: Job): void {
      upsert.run(kind, key, Math.round(dueAt), accountId);
      armTimer();
    },
    cancel: (kind: string, key: string): void => void remove.run(kind, key),
    findDueTime: (kind: string, key: string): number | undefined => selectTime.get(kind, key),
    runDue,
  };
}
