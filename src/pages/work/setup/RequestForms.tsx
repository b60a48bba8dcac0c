/** A project's request forms and their links. A link is shown once and kept nowhere. */
import { useState } from "react";
import type { IntakeForm, IssuedLink } from "#common/api/work/setup.ts";
import { pluralize } from "#common/text.ts";
import { MAX_FORM_FIELDS } from "#common/work.ts";
import {
  Button,
  Checkbox,
  CopyButton,
  type Loaded,
  Notice,
  TextField,
  useAction,
  useConfirmDialog,
} from "#ui/index.ts";
import { ActionError } from "../../../components/ActionError.tsx";
import { ProblemList } from "../../../components/ProblemList.tsx";
import { useFormDraft } from "../../../lib/drafts/useDraft.ts";
import { warnOfLocalLink } from "../../../lib/thisComputer.ts";
import { workManagementApi } from "../api.ts";
import { Form, Section, SelectField } from "../parts.tsx";
import { LoadError } from "../tasks/LoadError.tsx";
import { workErrorMessage } from "../tasks/workItems.ts";
import { WritersOnly } from "../WritersOnly.tsx";
import { type Question, toFields } from "./intakeFields.ts";
import {
  changeRow,
  createRow,
  type Keyed,
  removeRow,
  type SetupSectionProps,
  useEditorSave,
} from "./setupSection.ts";

const ANSWER_TYPES = [
  ["text", "One line"],
  ["textarea", "Paragraph"],
  ["select", "Choose one"],
] as const;

const BLANK_QUESTION: Question = { label: "", type: "text", choices: "", required: false };
/**
 * Rows start empty because the summary question is not a row: toFields puts it in front when the
 * form is sent.
 */
const EMPTY_FORM = { title: "", rows: [] as readonly Keyed<Question>[] };

/**
 * Edits the title and the extra questions as one draft and turns them into fields only on sending.
 * The link that comes back is handed to onCreated and not kept here.
 */
export function FormEditor({
  projectId,
  onCreated,
}: {
  projectId: string;
  onCreated(issued: IssuedLink): void;
}) {
  // RequestForms passes the same key to WritersOnly around this editor, so the two have to change
  // together.
  const [draft, edit, removeSent] = useFormDraft(`request-form:${projectId}`, EMPTY_FORM);
  const { title, rows } = draft;
  // Replaces one question by its rowId and leaves the other rows as they are, so an edit does not
  // depend on a row's position.
  const change = (rowId: string, fields: Partial<Question>) => edit({ rows: changeRow(rows, rowId, fields) });
  const { busy, problems, save } = useEditorSave();
  // A refused form throws inside save, which lists the problems above the buttons. Nothing after
  // the failing call runs, so the questions remain for correction.
  const create = () =>
    save(async () => {
      // Questions with a blank label are dropped by toFields without a message, so the created
      // form can have fewer fields than the editor has rows.
      onCreated(
        await workManagementApi.createForm(projectId, { title: title.trim(), fields: toFields(rows) }),
      );
      removeSent(draft);
    });
  // The button for adding stops at MAX_FORM_FIELDS - 1 rows, which leaves one place for the
  // summary. Choices typed for a "select" question stay in its row when the type changes, but
  // toFields sends them only while the type is "select".
  return (
    <Form label="Create a request form" className="flow work-form" onSend={create}>
      <TextField
        label="Form name"
        hint="Every form asks for a summary. Add more questions if you need them."
        maxLength={120}
        value={title}
        onChange={(event) => edit({ title: event.target.value })}
      />
      {rows.map(({ rowId, label, type, choices, required }) => (
        <div key={rowId} className="work-fields work-step">
          <TextField
            label="Question"
            maxLength={80}
            value={label}
            onChange={(event) => change(rowId, { label: event.target.value })}
          />
          <SelectField
            label="Answer type"
            value={type}
            options={ANSWER_TYPES}
            onPick={(next) => change(rowId, { type: next })}
          />
          {type === "select" && (
            <TextField
              label="Choices, separated by commas"
              fieldClassName="work-fields__wide"
              value={choices}
              onChange={(event) => change(rowId, { choices: event.target.value })}
            />
          )}
          <Checkbox checked={required} onChange={() => change(rowId, { required: !required })}>
            Required
          </Checkbox>
          <Button variant="quiet" onClick={() => edit({ rows: removeRow(rows, rowId) })}>
            Remove question
          </Button>
        </div>
      ))}
      <ProblemList problems={problems} />
      <div className="row">
        <Button
          disabled={rows.length >= MAX_FORM_FIELDS - 1}
          onClick={() => edit({ rows: [...rows, createRow(BLANK_QUESTION)] })}
        >
          Add a question
        </Button>
        <Button type="submit" disabled={busy || title.trim() === ""}>
          Create form
        </Button>
      </div>
    </Form>
  );
}

/**
 * Shows the list that its parent loads and reloads it after each change. Creating a form and
 * replacing a link both end in show, which puts the new link on the page; turning a form off takes
 * its link away again.
 */
export function RequestForms({
  projectId,
  forms,
  onNotice,
}: SetupSectionProps & { forms: Loaded<IntakeForm[]> }) {
  // The link lives in this state alone, so leaving the page loses it, and issuing another one
  // takes its place.
  const [issued, setIssued] = useState<IssuedLink>();
  const action = useAction(workErrorMessage);
  const [confirm, question] = useConfirmDialog();

  // Displays the link first and does not wait for the list, so a slow reload cannot hold back the
  // one chance to copy it.
  function show(link: IssuedLink) {
    setIssued(link);
    void forms.reload();
  }
  /** Whoever only wants to see the link again would end it for all who have it. */
  const mayEndLink = ({ title }: IntakeForm) =>
    confirm({
      title: "Replace this form's link?",
      message: `The link to “${title}” that people have stops working at once, also where it is printed.`,
      confirmLabel: "Replace",
    });
  async function rotate(form: IntakeForm) {
    // A form that is turned off has no working link to lose, so it gets a new one without the
    // question. Declining stops here, before any request is made.
    if (!form.revoked_at && !(await mayEndLink(form))) return;
    await action.run(async () => {
      // The notice follows the reply, since the old link still counts until the server has
      // replaced it.
      show(await workManagementApi.rotateForm(form.id));
      onNotice("The old link no longer works. Share the new one.");
    });
  }
  const revoke = ({ id, title }: IntakeForm) =>
    action.run(async () => {
      await workManagementApi.revokeForm(id);
      // Hides the link only if it belongs to the form just turned off: with form A's link on show,
      // turning off B leaves it. The update reads the current state, because another link may have
      // been issued during the request.
      setIssued((shown) => (shown?.form.id === id ? undefined : shown));
      await forms.reload();
      onNotice(`Turned off "${title}". Its link no longer works.`);
    });

  // The dialog element held in question has to be rendered here, or confirm would have nowhere to
  // ask. "New link" is offered for forms that are turned off too, while "Turn off" disappears for
  // them.
  return (
    <Section
      title="Request forms"
      note="Anyone with the link can send a request. It arrives as an unassigned task in the backlog. Nothing runs and nobody is assigned automatically."
    >
      <LoadError of={forms} />
      <ActionError text={action.error} />
      {issued && (
        <Notice kind="warning" role="status" action={<CopyButton small text={issued.link} />}>
          <p>
            Copy this link now. For safety it is shown only once; make a new one if you lose it.{" "}
            {warnOfLocalLink(issued.link)}
          </p>
          <code className="work-text">{issued.link}</code>
        </Notice>
      )}
      {forms.data?.length === 0 && <p className="note">No forms yet.</p>}
      <ul className="ruled-list">
        {forms.data?.map((form) => (
          <li key={form.id}>
            <div className="ruled-list__main">
              <strong>{form.title}</strong>
              <span className="note">
                ({pluralize(form.fields.length, "field")}
                {form.revoked_at && ", turned off"})
              </span>
            </div>
            <WritersOnly>
              <Button small aria-label={`Make a new link for ${form.title}`} onClick={() => rotate(form)}>
                New link
              </Button>
              {!form.revoked_at && (
                <Button
                  small
                  variant="quiet"
                  aria-label={`Turn off ${form.title}`}
                  onClick={() => revoke(form)}
                >
                  Turn off
                </Button>
              )}
            </WritersOnly>
          </li>
        ))}
      </ul>
      <WritersOnly draft={`request-form:${projectId}`}>
        <FormEditor projectId={projectId} onCreated={show} />
      </WritersOnly>
      {question}
    </Section>
  );
}
