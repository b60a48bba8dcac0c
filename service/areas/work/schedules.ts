/** Cron schedules of routines and saved agents, as jobs of the service's scheduler. */
import { isoDate } from "#node/commands.ts";
import { nextRun } from "#node/routines/document.ts";
import type { ServiceContext } from "../../context.ts";
import { badRequest } from "../../errors.ts";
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

export function createCronJobs({ now, use }: ServiceContext, kind: string) {
  const scheduler = use(createScheduler);
  return {
    /** The next time counts from now, so that whatever was missed runs once. Without a schedule the job ends. */
    plan(accountId: string, key: string, schedule: Schedule | undefined): void {
      const dueAt = schedule && pickNextStart(schedule, now());
      if (dueAt === undefined) scheduler.cancel(kind, key);
      else scheduler.schedule({ kind, key, dueAt, accountId });
    },
    findNextRun(key: string): string | null {
      const dueAt = scheduler.findDueTime(kind, key);
      return dueAt === undefined ? null : isoDate(dueAt);
    },
    /** The handler calls `plan` before its first `await`. */
    handle: (handler: (accountId: string, key: string) => unknown) =>
      scheduler.handle(kind, ({ accountId, key }) => handler(accountId ?? "", key)),
  };
}
