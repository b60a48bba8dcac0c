/** What was deleted from a team's board in the last days. Whoever may write there can bring it back. */
import type { DeletedWorkItem } from "#common/api/work/tasks.ts";
import { Button, useAction, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { workManagementApi } from "../api.ts";
import { formatDateTime, Section } from "../parts.tsx";
import { useShortened } from "../useShortened.tsx";
import { LoadError } from "./LoadError.tsx";
import { workErrorMessage } from "./workItems.ts";

/**
 * Lists the deleted tasks of one project and brings back one of them or all. The project in the
 * store decides whether the list is asked for, and a changed `board` value makes the load run
 * again. Both buttons go through the same `restore`, whose shared `busy` state disables them
 * together, and afterwards `onRestored` lets the page catch up. With no tasks to show, nothing is
 * drawn except a load error.
 */
interface DeletedTasksProps {
  projectId: string;
  /** Another list of tasks is a reason to look again. */
  board: unknown;
  /**
   * Runs once for a whole restore, after the last request, and not once for each task.
   */
  onRestored(): Promise<void>;
}

export function DeletedTasks({ projectId, board, onRestored }: DeletedTasksProps) {
  const project = projectsStore(({ projects }) => projects.find(({ id }) => id === projectId));
  // Nothing is asked until the store knows the project and it has a team. A missing `may_write`
  // counts as permission; just an explicit false stops the request.
  const deleted = useLoad(() => workManagementApi.listDeleted(projectId), {
    key: projectId,
    revision: board,
    enabled: Boolean(project?.team_id) && project?.may_write !== false,
  });
  const { busy, error, run } = useAction(workErrorMessage);
  const restore = (items: readonly DeletedWorkItem[]) =>
    run(async () => {
      // One request at a time, in list order. A failure ends the loop, so tasks before it are back
      // and those after it were not asked for.
      for (const { id } of items) await workManagementApi.restoreItem(id);
    }).then(onRestored);
  const tasks = deleted.data ?? [];
  const { shown, more } = useShortened(tasks);

  // Covers a list still loading, a load that is not enabled and a failed one alike: `LoadError`
  // draws something just for the last.
  if (tasks.length === 0) return <LoadError of={deleted} />;
  return (
    <Section
      title="Deleted tasks"
      note="For seven days, you can bring them back with their comments and results."
      actions={
        tasks.length > 1 && (
          <Button small disabled={busy} onClick={() => restore(tasks)}>
            Bring all back
          </Button>
        )
      }
    >
      <ActionError text={error} />
      <ul className="ruled-list">
        {shown.map((task) => (
          <li key={task.id}>
            <p className="ruled-list__main" dir="auto">
              {task.title}
            </p>
            <span className="note">Deleted {formatDateTime(task.deleted_at)}</span>
            <Button
              small
              variant="quiet"
              disabled={busy}
              aria-label={`Bring back ${task.title}`}
              onClick={() => restore([task])}
            >
              Bring back
            </Button>
          </li>
        ))}
      </ul>
      {more}
    </Section>
  );
}
