/** Cron schedules of routines and saved agents, as jobs of the service's scheduler. */
import { HOUR_MS } from "#common/periods.ts";
import { pluralize } from "#common/text.ts";
import { isoDate } from "#node/commands.ts";
import { nextRun } from "#node/routines/document.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest } from "../../errors.ts";
import { createNotifications } from "../../services/notifications/notifications.ts";
import { createScheduler } from "../../services/scheduler.ts";

export interface Schedule {
  readonly cron: string;
  readonly timezone: string;
  /** Spreads runs that many people plan for the same minute. */
  readonly jitterMinutes?: number | undefined;
}

/** Undefined when the schedule names no time any more. */
export function findNextTime({ cron, timezone }: Schedule, after: number): number | undefined {
  const next = nextRun(cron, timezone, after);
  return next === undefined ? undefined : Date.parse(next);
}

/** When the next run begins. */
export function pickNextStart(schedule: Schedule, after: number): number | undefined {
  const next = findNextTime(schedule, after);
  return next && next + Math.round(Math.random() * (schedule.jitterMinutes ?? 0) * 60_000);
}

export function requireValidSchedule(schedule: Schedule): void {
  try {
    findNextTime(schedule, 0);
  } catch {
    throw badRequest(`The schedule "${schedule.cron}" in "${schedule.timezone}" is not valid.`);
  }
}

/** Nobody waits for each result of what runs more often. */
const AWAITED_MS = 12 * HOUR_MS;
const MOST_COUNTED = 99;

/** The times that have passed since a job fell due. */
function countPassed(schedule: Schedule, dueAt: number, now: number): number {
  let next = findNextTime(schedule, dueAt);
  if (next && next - dueAt < AWAITED_MS) return 0;
  let count = 0;
  for (; next && next <= now && count < MOST_COUNTED; next = findNextTime(schedule, next)) count++;
  return count;
}

export function createCronJobs({ now, use }: ServiceContext, kind: string) {
  const [scheduler, notifications] = [use(createScheduler), use(createNotifications)];
  return {
    /** One notice for all that a service that was off has left out. The last of them is made up for. */
    tellMissed(
      accountId: string,
      dueAt: number,
      schedule: Schedule,
      about: { name: string; path: string },
      tell = ({ text: body, ...notice }: { title: string; text: string; path: string }) =>
        notifications.notify(accountId, { kind: "run_result", ...notice, body }),
    ): void {
      const count = countPassed(schedule, dueAt, now());
      if (count === 0) return;
      const missed =
        count === 1 ? `A run of ${about.name} was` : `${pluralize(count, "run")} of ${about.name} were`;
      tell({
        title: `${missed} left out`,
        text: "The service was off then. The latest one runs now.",
        path: about.path,
      });
    },
    /**
     * The next time counts from now, so that whatever was missed runs once. Without a schedule the job ends. `isDue` takes
     * over a run that has waited elsewhere.
     */
    plan(accountId: string, key: string, schedule: Schedule | undefined, isDue = false): void {
      // A run that is due already, and waits for others, is not lost to an edit.
      if (schedule && (scheduler.findDueTime(kind, key) ?? Infinity) <= now()) return;
      const dueAt = schedule && (isDue ? now() : pickNextStart(schedule, now()));
      if (dueAt === undefined) scheduler.cancel(kind, key);
      else scheduler.schedule({ kind, key, dueAt, accountId });
    },
    findNextRun(key: string): string | null {
      const dueAt = scheduler.findDueTime(kind, key);
      return dueAt === undefined ? null : isoDate(dueAt);
    },
    /** The handler calls `plan` before its first `await`. */
    handle: (handler: (accountId: string, key: string, dueAt: number) => unknown) =>
      scheduler.handle(kind, ({ accountId, key, dueAt }) => handler(accountId ?? "", key, dueAt)),
  };
}
