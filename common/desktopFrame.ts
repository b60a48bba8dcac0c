/** What the web app's work pages ask of the desktop window that frames them. */
import { isRecord } from "./normalise.ts";
import { isWorkId } from "./workLinks.ts";

export interface TaskToRun {
  readonly projectId: string;
  readonly workItemId: string;
  readonly title: string;
  readonly goal: string;
  /** As the user has typed its name. */
  readonly model?: string;
}

export type DesktopRequest =
  /** A page that is none of the work pages. */
  { readonly type: "open-page"; readonly path: string } | ({ readonly type: "run-task" } & TaskToRun);

/** Characters that an agent is told at most. */
export const MAX_GOAL = 20_000;

/** Anything may send a message; only what is whole counts. */
export function readDesktopRequest(message: unknown): DesktopRequest | undefined {
  const request = isRecord(message) ? message.corvaneDesktop : undefined;
  if (!isRecord(request)) return undefined;
  const { type, path, projectId, workItemId, title, goal, model } = request;
  if (type === "open-page" && typeof path === "string" && /^\/(?!\/)/.test(path)) return { type, path };
  if (type !== "run-task" || !isWorkId(projectId) || !isWorkId(workItemId)) return undefined;
  if (typeof title !== "string" || typeof goal !== "string" || goal.trim() === "") return undefined;
  const task = { type, projectId, workItemId, title, goal: goal.slice(0, MAX_GOAL) } as const;
  return typeof model === "string" && model.trim() !== "" ? { ...task, model: model.trim() } : task;
}
