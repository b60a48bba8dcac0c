/** Bug reports that could not be sent wait in this browser, each user's apart, newest first. */
import type { BugReport } from "#common/api/help.ts";
import { localStore } from "#ui/index.ts";
import { isSignedIn } from "../../lib/stores/auth.ts";
import { postBugReport } from "./api.ts";

const KEPT_REPORTS = 5;

const keyOf = (userId: string) => `corvane.bug-reports.${userId}`;

export function readBugQueue(userId: string): BugReport[] {
  try {
    const stored: unknown = JSON.parse(localStore.get(keyOf(userId)) ?? "[]");
    return Array.isArray(stored) ? stored.slice(0, KEPT_REPORTS) : [];
  } catch {
    return [];
  }
}

const writeBugQueue = (userId: string, reports: BugReport[]) =>
  localStore.set(keyOf(userId), JSON.stringify(reports.slice(0, KEPT_REPORTS)));

export const dequeueBugReport = (userId: string, { client_id }: BugReport) =>
  writeBugQueue(
    userId,
    readBugQueue(userId).filter((queued) => queued.client_id !== client_id),
  );

export function queueBugReport(userId: string, report: BugReport): void {
  dequeueBugReport(userId, report);
  writeBugQueue(userId, [report, ...readBugQueue(userId)]);
}

export async function flushBugQueue(userId: string): Promise<void> {
  for (const report of readBugQueue(userId)) {
    // The session decides whose report it becomes, so none is sent for somebody who has signed out meanwhile.
    if (!isSignedIn(userId)) return;
    await postBugReport(report).then(
      () => dequeueBugReport(userId, report),
      () => {},
    );
  }
}
