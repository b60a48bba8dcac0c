/** The labels of project work, and the rules by which the board groups, moves, filters and sorts tasks. */

import type { WorkExecution, WorkFilter, WorkItem } from "#common/api/work/tasks.ts";
import { createTextFilter } from "#common/foldText.ts";
import { pathSegment } from "#common/pathSegment.ts";
import { type ExecutionStatus, rankOfPriority, type WorkPriority, type WorkStatus } from "#common/work.ts";
import { failureCode, failureStatus, failureText } from "../../../lib/api/errors.ts";
import { formatDollars } from "../parts.tsx";

export type Labels<Id extends string = string> = readonly (readonly [id: Id, label: string])[];
export const labelOf = (labels: Labels, wanted: string | undefined) =>
  labels.find(([id]) => id === wanted)?.[1];

/** One for each, or a board would leave out the tasks of a new status. */
const labelsFor = <Id extends string>(labels: Readonly<Record<Id, string>>) =>
  Object.entries(labels) as unknown as Labels<Id>;

export const WORK_STATUSES = labelsFor<WorkStatus>({
  backlog: "Backlog",
  ready: "Ready",
  in_progress: "In progress",
  review: "Needs review",
  done: "Done",
});

export const WORK_PRIORITIES = labelsFor<WorkPriority>({
  low: "Low",
  medium: "Medium",
  high: "High",
  urgent: "Urgent",
});

export const EXECUTION_STATUS_LABELS = labelsFor<ExecutionStatus>({
  queued: "Waiting to start",
  running: "Running",
  blocked: "Waiting for approval",
  failed: "Failed",
  completed: "Finished running",
  stopped: "Stopped",
});

export const ASSIGNEE_GROUPS = [
  ["unassigned", "Not assigned"],
  ["human", "People"],
  ["agent", "Agents"],
  ["workflow", "Workflows"],
] as const;

/** A task reaches "done" only by acceptance. */
const OPEN_STATUSES = WORK_STATUSES.map(([id]) => id).filter((id): boolean => id !== "done");

/** The board's address, or that of a page below it. */
export const workPath = (projectId: string, page?: string) =>
  `/app/projects/${pathSegment(projectId)}/work${page ? `/${pathSegment(page)}` : ""}`;

export function groupItemsByStatus(items: readonly WorkItem[]): Record<WorkStatus, WorkItem[]> {
  const groups: Record<WorkStatus, WorkItem[]> = {
    backlog: [],
    ready: [],
    in_progress: [],
    review: [],
    done: [],
  };
  for (const item of items)
    groups[Object.hasOwn(groups, item.business_status) ? item.business_status : "backlog"].push(item);
  return groups;
}

export const allowedStatusMoves = ({ business_status }: WorkItem): WorkStatus[] =>
  business_status === "done" ? [] : OPEN_STATUSES.filter((id) => id !== business_status);

export const adjacentStatus = (status: WorkStatus, step: 1 | -1): WorkStatus | null =>
  OPEN_STATUSES.includes(status) ? (OPEN_STATUSES[OPEN_STATUSES.indexOf(status) + step] ?? null) : null;

/** A person is named by whoever gave them the task, mostly by address. An agent's own name is its owner's matter. */
export const personOf = ({ assignment }: Pick<WorkItem, "assignment">): string =>
  (assignment?.kind === "human" && assignment.ref) || "";

/** `foundIds` names those that hold the filter's words elsewhere. */
export function filterAndSortItems(
  items: readonly WorkItem[],
  filter: WorkFilter,
  foundIds: readonly string[] = [],
): WorkItem[] {
  const { status, assignee_kind, label, sort } = filter;
  const wanted = (filter.text ?? "").split(/\s+/).map((word) => createTextFilter(word));
  const found = new Set(foundIds);
  const holdsWords = (item: WorkItem) => {
    if (found.has(item.id)) return true;
    const text = [item.title, item.description, personOf(item), ...item.labels].join(" ");
    return wanted.every((holdsWord) => holdsWord(text));
  };
  const kept = items.filter(
    (item) =>
      (!status || item.business_status === status) &&
      (!assignee_kind || (item.assignment?.kind ?? "unassigned") === assignee_kind) &&
      (!label || item.labels.includes(label)) &&
      holdsWords(item),
  );
  if (sort === "priority")
    return kept.sort((a, b) => rankOfPriority(a.priority) - rankOfPriority(b.priority));
  if (sort === "due") return kept.sort((a, b) => (a.due_at ?? "9999").localeCompare(b.due_at ?? "9999"));
  return kept;
}

const NO_REASON = "Something went wrong. Try again.";

export const isRevisionConflict = (error: unknown) =>
  failureStatus(error) === 409 && failureCode(error) === "revision_conflict";

export function workErrorMessage(error: unknown): string {
  const status = failureStatus(error);
  if (isRevisionConflict(error))
    return "Someone changed this item while you were editing. Your changes were not saved.";
  if (status === 409 && failureCode(error) === "blocked") return "Finish the items blocking this one first.";
  if (status === 503)
    return "The execution service is not reachable right now. Your item is saved. Try again shortly.";
  if (status === 403) return "You do not have permission to do that.";
  if (status === 404) return "This item or project could not be found.";
  return failureText(error, NO_REASON);
}

/** These refuse the task. Whatever else an estimate is refused for is a matter of its model. */
const REFUSES_TASK = /^(forbidden|not_found|NON_JSON_RESPONSE|refresh_transient_failure)$/i;

/** A blocked vendor is no missing right, and a local model that is off no service out of reach. */
export const explainNoEstimate = (error: unknown): string =>
  REFUSES_TASK.test(failureCode(error) ?? "") ? workErrorMessage(error) : failureText(error, NO_REASON);

/** For a form that has a sentence of its own for one status. */
export const explainStatus = (status: number, text: string) => (error: unknown) =>
  failureStatus(error) === status ? text : workErrorMessage(error);

export function formatExecutionCost(execution: Pick<WorkExecution, "cost_usd"> | undefined): string {
  const cost = execution?.cost_usd ?? null;
  return cost === null ? "Cost not reported yet" : formatDollars(cost);
}
