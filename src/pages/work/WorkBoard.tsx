/** A project's task board. The desktop window frames it too. */
import { ListTodo, Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { Link, useParams } from "react-router";
import type { WorkFilter, WorkItem } from "#common/api/work/tasks.ts";
import { pluralize } from "#common/text.ts";
import { MAX_TITLE_LENGTH, type WorkPriority, type WorkStatus } from "#common/work.ts";
import {
  AlertLine,
  announce,
  Button,
  LoadingState,
  localStore,
  Notice,
  Segments,
  SvgIcon,
  TextField,
  useLoad,
} from "#ui/index.ts";
import { EmptyPanel } from "../../components/EmptyPanel.tsx";
import { GonePage } from "../../components/GonePage.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { failureStatus } from "../../lib/api/errors.ts";
import { useOutgoingText } from "../../lib/drafts/useDraft.ts";
import { projectsStore, readersOf } from "../../lib/stores/projects.ts";
import { workManagementApi } from "./api.ts";
import { Form, NoticeLine, SelectField, useReportedAction } from "./parts.tsx";
import { Columns, ItemList } from "./tasks/board/Columns.tsx";
import { useCommentSearch } from "./tasks/board/useCommentSearch.ts";
import { WorkFilterBar } from "./tasks/board/WorkFilterBar.tsx";
import { DeletedTasks } from "./tasks/DeletedTasks.tsx";
import { useProjectChanges } from "./tasks/useProjectChanges.ts";
import {
  allowedStatusMoves,
  filterAndSortItems,
  isRevisionConflict,
  labelOf,
  WORK_PRIORITIES,
  WORK_STATUSES,
  workErrorMessage,
  workPath,
} from "./tasks/workItems.ts";
import { useMayWrite, WritersOnly } from "./WritersOnly.tsx";

const VIEW_KEY = "corvane.work_view";
const VIEWS = [
  { value: "board", label: "Board" },
  { value: "list", label: "List" },
];

function NewTaskForm({
  projectId,
  onAdded,
  onError,
}: {
  projectId: string;
  onAdded(item: WorkItem): void;
  onError(text: string): void;
}) {
  const [title, setTitle, removeSent] = useOutgoingText(`new-task:${projectId}`);
  const [priority, setPriority] = useState<WorkPriority>("medium");
  const adding = useReportedAction(onError, workErrorMessage);
  const add = () =>
    adding.run(async () => {
      onAdded((await workManagementApi.createItem(projectId, { title: title.trim(), priority })).item);
      removeSent(title);
      announce(`Task added: ${title.trim()}`);
    });
  return (
    <Form label="Add a task" onSend={add}>
      <TextField
        label="New task title"
        fieldClassName="work-fields__wide"
        maxLength={MAX_TITLE_LENGTH}
        placeholder="What needs to get done?"
        value={title}
        onChange={(event) => setTitle(event.target.value)}
      />
      <SelectField
        label="Priority"
        value={priority}
        options={WORK_PRIORITIES}
        onPick={(next) => setPriority(next)}
      />
      <Button type="submit" variant="primary" disabled={adding.busy || title.trim() === ""}>
        <SvgIcon of={Plus} small /> Add task
      </Button>
    </Form>
  );
}

/** What others have changed of the task meanwhile is no hindrance, unless they have moved it elsewhere. */
async function moveItem({ id, revision, business_status }: WorkItem, to: WorkStatus): Promise<WorkItem> {
  const send = async (seen: unknown) =>
    (await workManagementApi.updateItem(id, { business_status: to, revision: seen })).item;
  try {
    return await send(revision);
  } catch (failure) {
    if (!isRevisionConflict(failure)) throw failure;
    const { item } = await workManagementApi.getItem(id);
    if (item.business_status === to) return item;
    if (item.business_status !== business_status) throw failure;
    return send(item.revision);
  }
}

function Board({ projectId }: { projectId: string }) {
  const { projects, load: loadProjects } = projectsStore();
  useEffect(() => void loadProjects(), [loadProjects]);
  const mayWrite = useMayWrite();
  const {
    data: listed,
    error: loadError,
    loading,
    reload,
    setData,
  } = useLoad(() => workManagementApi.listItems(projectId));
  const items = listed?.items;
  const hiddenCount = listed ? listed.total - listed.items.length : 0;
  const setItems = (change: (all: WorkItem[]) => WorkItem[]) =>
    setData((current) => {
      const next = change(current.items);
      return { items: next, total: current.total + next.length - current.items.length };
    });
  useProjectChanges(projectId, reload);
  const [view, setView] = useState(() => (localStore.get(VIEW_KEY) === "list" ? "list" : "board"));
  const [filter, setFilter] = useState<WorkFilter>({});
  const { foundIds, isSearching } = useCommentSearch(projectId, filter.text);
  const [error, setError] = useState("");
  const [notice, setNotice] = useState("");
  const moving = useReportedAction(setError, workErrorMessage);

  const send = (item: WorkItem, to: WorkStatus) =>
    moving.run(async () => {
      setNotice("");
      try {
        const moved = await moveItem(item, to);
        setItems((all) => all.map((other) => (other.id === moved.id ? moved : other)));
        setNotice(`Moved "${moved.title}" to ${labelOf(WORK_STATUSES, to)}.`);
      } catch (failure) {
        if (failureStatus(failure) === 409) await reload();
        throw failure;
      }
    });
  function move(itemId: string, to: WorkStatus) {
    const item = items?.find(({ id }) => id === itemId);
    if (item && allowedStatusMoves(item).includes(to)) void send(item, to);
    else if (item && to === "done")
      setError("A task becomes done only after you review and accept it on its own page.");
  }
  function chooseView(next: string) {
    setView(next);
    localStore.set(VIEW_KEY, next);
  }
  function retry() {
    setError("");
    void reload();
  }

  const trail = <Link to="/app/projects">← All projects</Link>;
  if (failureStatus(loadError) === 404) return <GonePage what="Project" trail={trail} />;
  const project = projects.find(({ id }) => id === projectId);
  const shown = filterAndSortItems(items ?? [], filter, foundIds);
  const banner = error || (loadError && workErrorMessage(loadError));
  return (
    <div className="page flow work-board-page">
      <PageIntro
        title={project ? `${project.title}: work` : "Project work"}
        trail={trail}
        action={<Segments legend="Choose a view" value={view} options={VIEWS} onPick={chooseView} />}
      >
        {mayWrite
          ? "Plan tasks, give them to yourself or an agent, and review the results before you mark them done."
          : "You can view these tasks. Your team's members add, change and run them."}
        {project?.team_name && ` ${readersOf(project)}.`}
      </PageIntro>
      <p className="row work-links">
        <Link to={workPath(projectId, "plan")}>Plan and report</Link>
        <Link to={workPath(projectId, "setup")}>Forms, workflows and connections</Link>
      </p>
      <WritersOnly draft={`new-task:${projectId}`}>
        <NewTaskForm
          projectId={projectId}
          onError={setError}
          onAdded={(item) => {
            if (!items) return retry();
            setItems((all) => [item, ...all.filter(({ id }) => id !== item.id)]);
            const isHidden = filterAndSortItems([item], filter).length === 0;
            setNotice(isHidden ? `Added "${item.title}". Your filters hide it.` : "");
          }}
        />
      </WritersOnly>
      <WorkFilterBar projectId={projectId} filter={filter} onFilter={setFilter} onNotice={setNotice} />
      <NoticeLine text={notice} />
      {banner && <AlertLine onRetry={retry}>{banner}</AlertLine>}
      {loading && !items && <LoadingState label="Loading tasks…" />}
      {items?.length === 0 && (
        <EmptyPanel
          icon={ListTodo}
          title="No tasks in this project yet"
          text={
            mayWrite
              ? "Add the first task above. You can give it to an agent later."
              : "You can view this project. Its team's members add the tasks."
          }
        />
      )}
      {items && items.length > 0 && (
        <>
          {hiddenCount > 0 && (
            <Notice>
              {items.length} tasks are shown and searched, the open ones first.{" "}
              {pluralize(hiddenCount, "other")} {hiddenCount === 1 ? "is" : "are"} not.{" "}
              <Link to={workPath(projectId, "plan")}>Open the plan</Link>
            </Notice>
          )}
          {shown.length === 0 && !isSearching && (
            <p className="note" role="status">
              No tasks match these filters.
            </p>
          )}
          {view === "list" ? (
            <ItemList items={shown} />
          ) : (
            <Columns items={shown} isMoving={moving.busy} onMove={move} />
          )}
        </>
      )}
      <DeletedTasks projectId={projectId} board={items} onRestored={reload} />
    </div>
  );
}

export default function WorkBoard() {
  const { projectId = "" } = useParams();
  return <Board key={projectId} projectId={projectId} />;
}
