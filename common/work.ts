/** The words of project work that page and service share, in the order in which they are offered. */
import { DAY_MS } from "./periods.ts";

export const WORK_STATUS_IDS = ["backlog", "ready", "in_progress", "review", "done"] as const;
export type WorkStatus = (typeof WORK_STATUS_IDS)[number];

export const WORK_PRIORITY_IDS = ["low", "medium", "high", "urgent"] as const;
export type WorkPriority = (typeof WORK_PRIORITY_IDS)[number];

const PRIORITY_RANKS = new Map([...WORK_PRIORITY_IDS].reverse().map((id, rank) => [id as string, rank]));
/** Urgent first, unknown priorities last. */
export const rankOfPriority = (priority: string): number => PRIORITY_RANKS.get(priority) ?? 9;

export const ASSIGNMENT_KINDS = ["unassigned", "human", "agent", "workflow"] as const;
export type AssignmentKind = (typeof ASSIGNMENT_KINDS)[number];

export type ExecutionStatus = "queued" | "running" | "blocked" | "failed" | "completed" | "stopped";
export const isActiveExecution = (status: string): boolean =>
  ["queued", "running", "blocked"].includes(status);

/** What a run in a team's task waits for once its answer may show what the service knows of its starter. */
export const SHARE_ANSWER = "share_answer";

/** Begins the comment in which an agent on somebody's computer hands over its result. */
export const COMPUTER_RESULT = "Result of an agent on my computer:";

/** The desktop window lists no more projects than this. */
export const MAX_LISTED_PROJECTS = 100;
/** The board lists no more tasks than this, and plan and report count no more. */
export const MAX_PLANNED_ITEMS = 2_000;
export const MAX_TITLE_LENGTH = 300;
export const MAX_WORKFLOW_STEPS = 50;
export const MAX_FORM_FIELDS = 12;
export const MAX_ANSWER_LENGTHS = { text: MAX_TITLE_LENGTH, textarea: 4_000 } as const;

/** What a model is told of a task, below its title. */
export const describeTask = (task: {
  readonly description: string | null;
  readonly acceptance_criteria: string | null;
}): string[] =>
  [
    task.description && `Description: ${task.description}`,
    task.acceptance_criteria && `A good result: ${task.acceptance_criteria}`,
  ].flatMap((text) => text || []);

/** A time of exactly midnight UTC stands for that calendar day, wherever it is read. */
export const isCalendarDay = (time: number): boolean => time % DAY_MS === 0;
