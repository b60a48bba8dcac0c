/**
 * The tasks that were deleted in teams' projects, for a week: somebody whom the team hardly knows may delete what all others
 * work with. Until then they are archived, and what belongs to them stays.
 */
import type { DeletedWorkItem } from "#common/api/work/tasks.ts";
import { DAY_MS } from "#common/periods.ts";
import { isoDate } from "#node/commands.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound } from "../../../errors.ts";
import { createProjects } from "../../../services/projects.ts";
import { createScheduler } from "../../../services/scheduler.ts";
import { createWorkItems, type Item } from "./items.ts";

/** The job that deletes one for good. Its time says how long the task can be brought back. */
const JOB = "delete-task";
const KEPT_MS = 7 * DAY_MS;
const LISTED = 500;

export function createRemovedItems({ db, now, use }: ServiceContext) {
  const [items, projects, scheduler] = [use(createWorkItems), use(createProjects), use(createScheduler)];
  /** Those that had stood longest: a script could hide them behind tasks that it adds and deletes itself. */
  const selectAll = db.prepare<[string], { id: string; title: string; dueAt: number }>(
    `SELECT id, title, jobs.due_at AS dueAt FROM jobs JOIN work_items ON id = jobs.key
     WHERE kind = '${JOB}' AND project_id = ?
     ORDER BY jobs.due_at - unixepoch(created_at) * 1000 DESC LIMIT ${LISTED}`,
  );
  const selectProject = db
    .prepare<[string], string>("SELECT project_id FROM work_items WHERE id = ? AND is_archived")
    .pluck();
  const archive = db.prepare("UPDATE work_items SET is_archived = 1 WHERE id = ?");
  const bringBack = db.prepare("UPDATE work_items SET is_archived = 0, changed_at = ? WHERE id = ?");

  scheduler.handle(JOB, async ({ key: id }) => {
    const project_id = selectProject.get(id);
    if (project_id) await items.remove({ id, project_id });
  });

  const keep: (item: Item) => void = db.transaction((item) => {
    archive.run(item.id);
    scheduler.schedule({ kind: JOB, key: item.id, dueAt: now() + KEPT_MS });
    items.announce(item);
  });
  /** Checks the right in the task's project. */
  const restore: (accountId: string, id: string) => void = db.transaction((accountId, id) => {
    const project_id = scheduler.findDueTime(JOB, id) && selectProject.get(id);
    if (!project_id) throw notFound("This task is no longer kept.");
    projects.admit(accountId, project_id, "write");
    items.requireRoom(project_id);
    scheduler.cancel(JOB, id);
    bringBack.run(now(), id);
    items.announce({ id, project_id });
  });

  return {
    keep,
    restore,
    /** The newest first. */
    list: (projectId: string): DeletedWorkItem[] =>
      selectAll
        .all(projectId)
        .sort((one, other) => other.dueAt - one.dueAt)
        .map(({ dueAt, ...item }) => ({ ...item, deleted_at: isoDate(dueAt - KEPT_MS) })),
  };
}
