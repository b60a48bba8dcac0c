/** Names of project work: the ids, the deep link that the system opens, and the window's route for it. */

export interface WorkRef {
  projectId: string;
  workItemId: string;
  runId?: string;
}

const MAX_LINK_LENGTH = 600;
const LINK = /^corvane:\/\/work\/([^/?#]+)\/([^/?#]+)(?:\/runs\/([^/?#]+))?$/;

export const WORK_ROUTE =
  /^projects\/[A-Za-z0-9_.:-]{1,128}\/work\/[A-Za-z0-9_.:-]{1,128}(?:\/runs\/[A-Za-z0-9_.:-]{1,128})?$/;

export const isWorkId = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_.:-]{1,128}$/.test(value) && value !== "." && value !== "..";

function workRefOf(projectId: unknown, workItemId: unknown, runId: unknown): WorkRef | undefined {
  if (!isWorkId(projectId) || !isWorkId(workItemId)) return undefined;
  if (runId === undefined) return { projectId, workItemId };
  return isWorkId(runId) ? { projectId, workItemId, runId } : undefined;
}

export function workDeepLink(target: { projectId: unknown; workItemId: unknown; runId?: unknown }) {
  const ref = workRefOf(target.projectId, target.workItemId, target.runId);
  if (!ref) return undefined;
  const item = `corvane://work/${encodeURIComponent(ref.projectId)}/${encodeURIComponent(ref.workItemId)}`;
  return ref.runId === undefined ? item : `${item}/runs/${encodeURIComponent(ref.runId)}`;
}

export function parseWorkDeepLink(raw: unknown): WorkRef | undefined {
  if (typeof raw !== "string" || raw.length > MAX_LINK_LENGTH) return undefined;
  const parts = LINK.exec(raw)?.slice(1);
  if (!parts) return undefined;
  try {
    const [projectId, workItemId, runId] = parts.map((part) => part && decodeURIComponent(part));
    return workRefOf(projectId, workItemId, runId);
  } catch {
    return undefined; // a malformed escape
  }
}

export function workRouteFor(ref: WorkRef | undefined): string | undefined {
  if (!ref) return undefined;
  const item = `projects/${ref.projectId}/work/${ref.workItemId}`;
  return ref.runId === undefined ? item : `${item}/runs/${ref.runId}`;
}
