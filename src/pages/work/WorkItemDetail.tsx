/** One task: its details, its runs, the acceptance of its result, its links and comments. */
import { useEffect, useRef, useState } from "react";
import { Link, useNavigate, useParams } from "react-router";
import type { WorkItem, WorkItemDetails } from "#common/api/work/tasks.ts";
import {
  AlertLine,
  Button,
  type Loaded,
  LoadingState,
  Notice,
  useConfirmDialog,
  useLoad,
} from "#ui/index.ts";
import { GonePage } from "../../components/GonePage.tsx";
import { PageIntro } from "../../components/PageIntro.tsx";
import { SaveConflictNotice } from "../../components/SaveConflictNotice.tsx";
import { UnsentText } from "../../components/UnsentText.tsx";
import { failureStatus } from "../../lib/api/errors.ts";
import { workManagementApi } from "./api.ts";
import { NoticeLine, useReportedAction } from "./parts.tsx";
import { Comments } from "./tasks/item/Comments.tsx";
import { Details } from "./tasks/item/Details.tsx";
import { DetailsForm, FIELD_LABELS } from "./tasks/item/DetailsForm.tsx";
import { useItemDraft } from "./tasks/item/useItemDraft.ts";
import { WorkAttachmentsPanel } from "./tasks/item/WorkAttachmentsPanel.tsx";
import { WorkRunPanel } from "./tasks/item/WorkRunPanel.tsx";
import { LoadError } from "./tasks/LoadError.tsx";
import { useProjectChanges } from "./tasks/useProjectChanges.ts";
import {
  isRevisionConflict,
  labelOf,
  personOf,
  WORK_STATUSES,
  workErrorMessage,
  workPath,
} from "./tasks/workItems.ts";
import { useMayWrite } from "./WritersOnly.tsx";

/**
 * Shows a loaded task and carries out what the user does to it. Saving, accepting and reopening go
 * through one helper, which sends the request, merges the answer into the loaded details and sets
 * the notice, while a failure sets the error for the banner. A revision conflict also raises a
 * flag, and that flag together with the draft's own conflicts decides which banner appears. The
 * page component below loads the task, follows project changes and mounts this part afresh for
 * each task id.
 */
function Task({ details, task }: { details: WorkItemDetails; task: Loaded<WorkItemDetails> }) {
  const { item, open_blockers: blockers, executions } = details;
  const comments = useLoad(() => workManagementApi.listComments(item.id));
  useProjectChanges(item.project_id, comments.reload);
  const draft = useItemDraft(item);
  const mayWrite = useMayWrite();
  const [error, setError] = useState("");
  const [hasConflict, setConflict] = useState(false);
  const [notice, setNotice] = useState("");
  // Turns a failure into the text of the banner and, on the way, notes whether it was a revision
  // conflict. Save, accept and reopen share this action, so each of them can raise the flag, and
  // its busy state covers all three.
  const changing = useReportedAction(setError, (failure) => {
    if (isRevisionConflict(failure)) setConflict(true);
    return workErrorMessage(failure);
  });
  // The buttons that fail stand far below the banner.
  const banner = useRef<HTMLDivElement>(null);
  // React takes what an effect returns for its cleanup, so void makes sure that nothing is
  // returned. It runs when the error text changes, and does nothing while the text is empty.
  useEffect(() => void (error && banner.current?.scrollIntoView?.({ block: "nearest" })), [error]);

  const navigate = useNavigate();
  const [confirm, question] = useConfirmDialog();
  // Deleting has an action of its own, so its button alone shows "Deleting…", and its failures do
  // not touch the conflict flag.
  const deleting = useReportedAction(setError, workErrorMessage);
  async function remove() {
    const lasting = details.is_team_task ? " For seven days, your team can bring it back there." : "";
    const message = `“${item.title}” goes from the board, with its comments and results.${lasting}`;
    if (!(await confirm({ title: "Delete this task?", message, confirmLabel: "Delete" }))) return;
    // A failed request ends the function here, so the typed edits and the page both stay.
    if (!(await deleting.run(() => workManagementApi.archiveItem(item.id)))) return;
    // The draft goes only once the task is archived, and before the page is left.
    draft.discard();
    await navigate(workPath(item.project_id));
  }

  // The comments are fetched after the task has been reloaded, and the returned promise settles
  // when both are done.
  const reload = () => task.reload().then(comments.reload);
  // The common path of save, accept and reopen. The old notice goes before the request, while the
  // conflict flag falls only after a success. When send throws, the lines after it are skipped, so
  // the loaded details stay as they were and no success is announced.
  const change = (send: () => Promise<{ item: WorkItem }>, done: string) =>
    changing.run(async () => {
      setNotice("");
      const changed = await send();
      // The merge is shallow: an answer of just { item } replaces the item and leaves the blockers
      // and executions that were loaded earlier.
      task.setData((current) => ({ ...current, ...changed }));
      setConflict(false);
      setNotice(done);
    });
  /** Answers the saved task, or undefined when it could not be saved. */
  async function save(overwrites = false): Promise<WorkItem | undefined> {
    // The result leaves the callback through this variable. It stays undefined when the request
    // throws, which is how a caller learns that nothing was saved.
    let saved: WorkItem | undefined;
    await change(async () => {
      // Read before the request goes out, so that markSaved is given the edits belonging to this
      // request along with the task that came back.
      const sent = draft.edits;
      const changed = await workManagementApi.updateItem(item.id, draft.toChange(overwrites));
      draft.markSaved(sent, changed.item);
      saved = changed.item;
      return changed;
    }, "Saved.");
    return saved;
  }
  // Sends the revision the user is looking at, so the acceptance is tied to that state of the task
  // and not to whatever is newest.
  const accept = () =>
    change(() => workManagementApi.accept(item.id, item.revision), "Accepted. This task is done.");
  const reopen = () =>
    change(
      () => workManagementApi.updateItem(item.id, { business_status: "ready", revision: item.revision }),
      "Reopened. It stands under Ready.",
    );
  // Both must be cleared together. The banner hangs on the error text and its contents on the
  // flag, so clearing the flag alone would leave the message standing without its button for
  // loading the latest version.
  function endConflict() {
    setError("");
    setConflict(false);
  }
  /** The edits stay: over another's change of the same field the next save asks. */
  function loadLatest() {
    // The banner goes at once, without waiting for the reload, and the draft is not touched.
    endConflict();
    void reload();
  }
  // False unless a conflict was reported and the draft itself has conflicting fields. An
  // acceptance refused for its revision while nothing was edited therefore gets the plain alert
  // with "Load the latest version", not the choice between two values.
  const conflict = hasConflict &&
    draft.conflicts.length > 0 && {
      conflicts: draft.conflicts,
      // Passes true on to draft.toChange, which sets this save apart from the ordinary one of the
      // form.
      keepMine: () => save(true),
      async takeTheirs() {
        endConflict();
        draft.takeTheirs();
        return true;
      },
    };

  return (
    <>
      <NoticeLine text={notice} />
      {error && (
        <div ref={banner}>
          {conflict ? (
            <SaveConflictNotice
              conflict={conflict}
              nameOf={([field = ""]) => new Map(Object.entries(FIELD_LABELS)).get(field)}
            />
          ) : (
            <AlertLine onRetry={hasConflict ? loadLatest : undefined} retryLabel="Load the latest version">
              {error}
            </AlertLine>
          )}
        </div>
      )}
      {blockers.length > 0 && (
        <Notice kind="warning" title="Waiting on these tasks">
          <ul className="work-bullets">
            {blockers.map(({ id, title }) => (
              <li key={id}>
                <bdi>{title}</bdi>
              </li>
            ))}
          </ul>
        </Notice>
      )}
      {mayWrite && details.is_person_unknown && (
        <Notice kind="warning" role="status">
          {details.is_team_task ? (
            `“${personOf(item)}” is nobody's address or @handle in your team, so nobody hears of this task.`
          ) : (
            <>
              “{personOf(item)}” can't see this task: only you see this project. One for several people is
              made on the <Link to="/app/team">Team page</Link>, under Projects.
            </>
          )}
        </Notice>
      )}
      {mayWrite ? (
        <DetailsForm
          draft={draft}
          isOfTeam={details.is_team_task === true}
          isSaving={changing.busy}
          onSave={() => save()}
          onDiscard={() => {
            // The banner may speak of the very edits that are about to be dropped, so it goes with
            // them.
            endConflict();
            draft.discard();
          }}
        />
      ) : (
        <>
          <UnsentText draft={`task:${item.id}`} />
          <Details item={item} />
        </>
      )}
      <WorkRunPanel
        details={details}
        comments={comments.data ?? []}
        isSaving={changing.busy}
        saveEdits={async () => (draft.edits.length > 0 ? save() : item)}
        onError={setError}
        onNotice={setNotice}
        onReload={reload}
        onAccept={accept}
        onReopen={reopen}
      />
      <WorkAttachmentsPanel projectId={item.project_id} itemId={item.id} />
      <Comments itemId={item.id} comments={comments} executions={executions} />
      {question}
      {mayWrite && (
        <div>
          <Button variant="danger" busy={deleting.busy && "Deleting…"} onClick={remove}>
            Delete task
          </Button>
        </div>
      )}
    </>
  );
}

/**
 * Loads the task by the id in the address and decides between the page for a missing task, the
 * loading state and the task itself. Task is keyed by the item's id, so moving to another task
 * starts with fresh notice, error and conflict state instead of carrying over those of the last
 * one.
 */
export default function WorkItemDetail() {
  const { projectId = "", itemId = "" } = useParams();
  // The load is handed down whole, because Task writes the answers of its own requests back
  // through setData.
  const task = useLoad(() => workManagementApi.getItem(itemId), { key: itemId });
  const item = task.data?.item;
  useProjectChanges(projectId, task.reload);
  const trail = <Link to={workPath(projectId)}>← Back to the task board</Link>;
  // Checked after the hooks, whose order must not vary between renders. Other failures fall
  // through to the error line on the page.
  if (failureStatus(task.error) === 404) return <GonePage what="Task" trail={trail} />;
  return (
    <div className="page flow">
      <PageIntro title={item?.title ?? "Task"} trail={trail}>
        {item && `Status: ${labelOf(WORK_STATUSES, item.business_status) ?? ""}`}
      </PageIntro>
      <LoadError of={task} />
      {task.loading && !item && <LoadingState label="Loading task…" />}
      {task.data && item && <Task key={item.id} details={task.data} task={task} />}
    </div>
  );
}
