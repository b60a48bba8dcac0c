/**
 * Tells the user about work that runs on this computer. The texts are fixed: an event could carry what a model
 * wrote, and none of that may reach the system's notification centre.
 */

import { asRecord } from "#common/normalise.ts";
import { isWorkId, workDeepLink } from "#common/workLinks.ts";
import { dropOldest } from "../../shared/dropOldest.ts";

/**
 * A Map finds only its own keys, so a type such as "toString" has no template, as it could have in
 * a plain object. A type without an entry here is ignored.
 */
export const WORK_NOTIFICATION_TEMPLATES: ReadonlyMap<
  unknown,
  { readonly title: string; readonly body: string }
> = new Map([
  ["approval.requested", { title: "Approval needed", body: "A task is waiting for your approval." }],
  ["output.ready", { title: "Ready for review", body: "A task finished and is waiting for your review." }],
  ["run.failed", { title: "Task failed", body: "A task stopped with an error." }],
  ["run.recovered", { title: "Task recovered", body: "A task resumed after the local runner reconnected." }],
]);

export type NotifyOutcome =
  | { readonly shown: true }
  | { readonly shown: false; readonly reason: "ignored" | "invalid" | "duplicate" | "stale" };

export function createWorkNotifier({
  show,
  maxRuns = 500,
}: {
  show: (notification: { title: string; body: string; link: string }) => unknown;
  maxRuns?: number;
}) {
  // Holds the highest sequence shown for each run. Sequences start at 1, so 0 stands for a run
  // with no cursor.
  const cursors = new Map<string, number>();
  const seen = new Set<string>();
  const refuse = (reason: "ignored" | "invalid" | "duplicate" | "stale") =>
    ({ shown: false, reason }) as const;
  const cursor = (runId: string) => cursors.get(runId) ?? 0;

  return {
    cursor,
    handle(event: unknown): NotifyOutcome {
      const { type, eventId, sequence, workRef } = asRecord(event);
      const template = WORK_NOTIFICATION_TEMPLATES.get(type);
      if (!template) return refuse("ignored");
      const { projectId, workItemId, runId } = asRecord(workRef);
      if (!isWorkId(eventId) || !isWorkId(runId)) return refuse("invalid");
      if (!Number.isInteger(sequence) || (sequence as number) < 1) return refuse("invalid");
      // This comes before the sequence check, because a repeated event would otherwise be reported
      // as stale.
      if (seen.has(eventId)) return refuse("duplicate");
      if ((sequence as number) <= cursor(runId)) return refuse("stale");
      // The link is built before anything is recorded, so an event refused here leaves its id and
      // sequence free.
      const link = workDeepLink({ projectId, workItemId, runId });
      if (!link) return refuse("invalid");
      seen.add(eventId);
      cursors.set(runId, sequence as number);
      dropOldest(cursors, maxRuns);
      // Ten event ids are kept for each run allowed: 5,000 with the default of 500.
      dropOldest(seen, maxRuns * 10);
      // Only the template and the link are passed on, no text from the event. The event is already
      // recorded, so if show throws, a repeat counts as a duplicate.
      show({ ...template, link });
      return { shown: true };
    },
  };
}
