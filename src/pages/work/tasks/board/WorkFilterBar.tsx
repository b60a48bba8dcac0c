/** The board's filters, and the views under which a project keeps them. */
import { useState } from "react";
import type { WorkFilter, WorkView } from "#common/api/work/tasks.ts";
import { Button, TextField, useConfirmDialog, useLoad } from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { useOutgoingText } from "../../../../lib/drafts/useDraft.ts";
import { workManagementApi } from "../../api.ts";
import { Form, SelectField, useReportedAction } from "../../parts.tsx";
import { WritersOnly } from "../../WritersOnly.tsx";
import { ASSIGNEE_GROUPS, explainStatus, WORK_STATUSES, workErrorMessage } from "../workItems.ts";

/**
 * Draws the controls that change the board's filter, and lets a project's writers save and delete
 * named views of it. The filter belongs to the parent: each field sends a complete new one through
 * `onFilter`, and choosing a view sends the filter stored in it. Held here are the loaded views,
 * the id of the chosen one and the name being typed. Saving and deleting ask the service first and
 * then adjust the loaded views in place, and both report into the same error text.
 */
const SORTS = [
  ["updated", "Recently changed"],
  ["priority", "Priority"],
  ["due", "Due date"],
] as const;

interface WorkFilterBarProps {
  projectId: string;
  filter: WorkFilter;
  onFilter(filter: WorkFilter): void;
  onNotice(text: string): void;
}

export function WorkFilterBar({ projectId, filter, onFilter, onNotice }: WorkFilterBarProps) {
  const {
    data: views = [],
    error: loadError,
    setData: setViews,
  } = useLoad(() => workManagementApi.listViews(projectId));
  // An empty string stands for no choice. Changing a single field leaves this as it is, so the
  // view stays chosen while the filter moves on from it.
  const [selectedId, setSelectedId] = useState("");
  const [name, setName, removeSent] = useOutgoingText(`view-name:${projectId}`);
  const [confirm, question] = useConfirmDialog();
  const [error, setError] = useState("");
  // A 409 is explained as the limit of views; `deleting` has its own action with the general
  // texts.
  const saving = useReportedAction(
    setError,
    explainStatus(409, "You have reached the limit of saved views for this project."),
  );
  const deleting = useReportedAction(setError, workErrorMessage);
  // Looked up on each render instead of stored. After a deletion the old id finds nothing, so the
  // picker returns to its placeholder and the delete button goes, without resetting `selectedId`.
  const selected = views.find(({ id }) => id === selectedId);

  // Takes the key first and the value later, so that it can be handed to a field as its handler.
  // An empty value becomes undefined: `change("status")("")` keeps the other filters and lifts the
  // one on status.
  const change = (key: keyof WorkFilter) => (value: string) =>
    onFilter({ ...filter, [key]: value || undefined });
  function select(id: string) {
    setSelectedId(id);
    const view = views.find((known) => known.id === id);
    // The placeholder entry has an empty id and finds no view; the current filter then stays.
    if (view) onFilter(view.filter);
  }
  function clear() {
    // With an empty filter the fields fall back to their defaults, and the sort field shows
    // "updated".
    onFilter({});
    setSelectedId("");
  }
  // Gives a promise of the user's answer, which `save` waits for before it writes anything.
  const mayReplace = (taken: string) =>
    confirm({
      title: `Replace the view "${taken}"?`,
      message: "Its filters are lost, for everybody in this project.",
      confirmLabel: "Replace",
    });
  const save = () =>
    saving.run(async () => {
      // The trimmed name is compared and stored, while `removeSent` below gets the text as it
      // stands in the field.
      const wanted = name.trim();
      // Another member of the project may have saved one since this page was opened.
      const existing = await workManagementApi.listViews(projectId);
      // Names must match exactly, so "Mine" and "mine" are two views. A no ends the run here:
      // nothing is saved, and the typed name stays.
      if (existing.some((view) => view.name === wanted) && !(await mayReplace(wanted))) return;
      const { view } = await workManagementApi.saveView(projectId, { name: wanted, filter });
      // Drops the old entry by its name, since a replaced view may come back under another id.
      // Sorting then puts the new one in its place: "A" and "C" with a new "B" become A, B, C.
      setViews(
        [...views.filter((other) => other.name !== view.name), view].sort((a, b) =>
          a.name.localeCompare(b.name),
        ),
      );
      // Chosen by the id from the service's reply, as a new view has none before.
      setSelectedId(view.id);
      removeSent(name);
      onNotice(`Saved the view "${view.name}".`);
    });
  const remove = (view: WorkView) =>
    deleting.run(async () => {
      await workManagementApi.deleteView(view.id);
      // Reached just when the service has deleted it. A failure leaves the list as it was.
      setViews((all) => all.filter(({ id }) => id !== view.id));
      onNotice(`Deleted the view "${view.name}".`);
    });

  return (
    <search className="flow work-filters" aria-label="Filter tasks">
      <div className="work-fields">
        <TextField
          label="Search"
          maxLength={100}
          value={filter.text ?? ""}
          onChange={(event) => change("text")(event.target.value)}
        />
        <SelectField
          label="Status"
          value={filter.status ?? ""}
          options={[["", "Any status"], ...WORK_STATUSES]}
          onPick={change("status")}
        />
        <SelectField
          label="Assigned to"
          value={filter.assignee_kind ?? ""}
          options={[["", "Anyone"], ...ASSIGNEE_GROUPS]}
          onPick={change("assignee_kind")}
        />
        <SelectField
          label="Sort by"
          value={filter.sort ?? "updated"}
          options={SORTS}
          onPick={change("sort")}
        />
        <Button variant="quiet" onClick={clear}>
          Clear filters
        </Button>
      </div>
      <div className="work-fields">
        <SelectField
          label="Saved views"
          value={selected?.id ?? ""}
          options={[
            ["", views.length > 0 ? "Choose a saved view" : "No saved views yet"],
            ...views.map((view) => [view.id, view.name] as const),
          ]}
          onPick={select}
        />
        <WritersOnly>
          {selected && (
            <Button variant="quiet" onClick={() => remove(selected)}>
              Delete this view
            </Button>
          )}
          <Form label="Save the current filters" className="work-fields work-fields__wide" onSend={save}>
            <TextField
              label="Name for these filters"
              maxLength={80}
              value={name}
              onChange={(event) => setName(event.target.value)}
            />
            <Button type="submit" disabled={name.trim() === ""}>
              Save view
            </Button>
          </Form>
        </WritersOnly>
      </div>
      {loadError && <p className="note">Saved views are not available right now. Filters still work.</p>}
      <ActionError text={error} />
      {question}
    </search>
  );
}
