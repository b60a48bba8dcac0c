/** Writes, checks and saves an artifact of any kind, as a form and as YAML side by side. */
import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { useNavigate, useParams } from "react-router";
import type { Artifact, ListedArtifact } from "#common/api/artifacts.ts";
import {
  type ArtifactKind,
  isArtifactKind,
  isDwpKind,
  KIND_LABELS,
  KINDS,
  TEXT_KIND,
} from "#common/dwp/artifactForm.ts";
import { copyBuiltIn, hasMetaBlock, listKeysWithoutField } from "#common/dwp/readArtifact.ts";
import { isShortcut } from "#ui/helpers/shortcutKey.ts";
import {
  AlertLine,
  Button,
  Chip,
  cx,
  errorText,
  Notice,
  SwitchRow,
  Tabs,
  TextAreaField,
  useAction,
  useConfirmDialog,
  useLatest,
  useLoad,
} from "#ui/index.ts";
import { useReplaceQuestion } from "../../components/dwp/useReplaceQuestion.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import "../../components/dwp/dwp.css";
import { readDraft as findDraft, keepDraft, whenDraftsLoaded } from "../../lib/drafts/draftStore.ts";
import { baseOf } from "../../lib/dwp/api.ts";
import { useEmbeddedPage } from "../../lib/embeddedPage.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { useDelay } from "../../lib/useDelay.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { ArtifactFields } from "./artifacts/ArtifactFields.tsx";
import { ArtifactList } from "./artifacts/ArtifactList.tsx";
import { changeArtifact, deleteArtifact, listArtifacts, loadArtifact } from "./artifacts/api.ts";
import { type Draft, draftOfRecord, readDraft, saveDraft, writeDraft } from "./artifacts/draft.ts";
import { TextEditor } from "./artifacts/TextEditor.tsx";
import { isUsedElsewhere, UseButton } from "./artifacts/UseButton.tsx";
import {
  draftNameOf,
  type KeptArtifact,
  NEW_ARTIFACT,
  type OpenedDraft,
  useArtifactDraft,
} from "./artifacts/useArtifactDraft.ts";
import { IconLabel } from "./IconLabel.tsx";
import { KIND_ICONS } from "./marketplace/tables.ts";
import { listPlaybooks } from "./playbooks/api.ts";
import { describeUses } from "./playbooks/uses.ts";
import "./artifacts/artifacts.css";

const STATUS_MS = 3_500;
const PANES = [
  { value: "visual", label: "Visual" },
  { value: "yaml", label: "YAML" },
] as const;
/**
 * Saving these does not enable them: the message after a save says only "saved", and the "Enabled"
 * switch is not shown.
 */
const ONLY_STORED: readonly ArtifactKind[] = ["memory", "source", "theme", "trace"];
/** What the question before a deletion says of these. All others stop acting at once. */
const DELETION_NOTES = new Map([
  ["pack", "Its actions stop at once. What it has installed stays."],
  ["memory", "What you have added to your memory stays there."],
  ["source", "What you have added to your sources stays there."],
  ["theme", "Where it is on, it stays on."],
  ["trace", ""],
]);

/**
 * What openArtifact finds for an address. A new artifact has neither of the two fields below, and
 * a stored one has exactly one of them.
 */
interface Opened extends OpenedDraft {
  /**
   * Set for the text kind, which has an editor of its own. The draft beside it is then a blank
   * policy that only fills the required field.
   */
  readonly plainText?: ListedArtifact;
  /**
   * The artifact as the service holds it, while the draft may carry unsaved typing over it.
   */
  readonly record?: Artifact;
}

/**
 * Compares with the text that a new artifact of this kind starts from, so a draft that was opened
 * and never changed counts as blank and can be replaced without a question.
 */
const isBlank = ({ kind, text }: KeptArtifact) => text === writeDraft(kind).text;

/** The artifact with what was typed over it and is not saved. */
async function openArtifact(id: string | undefined): Promise<Opened> {
  // Drafts are loaded asynchronously. Looking one up before they are there would find nothing and
  // show the stored text in place of what was typed.
  await whenDraftsLoaded();
  const kept = findDraft(draftNameOf(id)) as KeptArtifact | undefined;
  // A kept draft holds only kind and text, so the rest is rebuilt by reading the text over a blank
  // draft of the same kind.
  const readKept = ({ kind, text }: KeptArtifact) => readDraft({ ...writeDraft(kind), text });
  if (id === undefined)
    return kept
      ? { draft: await readKept(kept), storedText: writeDraft(kept.kind).text, base: kept.base }
      : { draft: writeDraft("policy") };
  const record = await loadArtifact(id);
  if (record.kind === TEXT_KIND) return { draft: writeDraft("policy"), plainText: record };
  const stored = await draftOfRecord(record);
  // The base that was kept with the typing goes before that of the record just loaded. A draft
  // begun on an older state is therefore saved against that older state, and a change made
  // elsewhere since is not passed over.
  return {
    draft: kept ? await readKept(kept) : stored,
    base: kept?.base ?? baseOf(record),
    storedText: stored.text,
    record,
  };
}

/**
 * Loading and editing are separate: openArtifact reads the stored artifact and any kept draft,
 * showOpened hands the result to the editor hook, and from then on the hook's draft is what both
 * panes show. record holds the stored side, for the switch, deletion and discarding. Actions that
 * write run through saving, so its busy state disables their buttons. Each action that changes the
 * open artifact after a wait takes a check from begin() first, and touches record or editor only
 * while that check holds.
 */
export default function ArtifactEditor() {
  const { id } = useParams();
  const [navigate, embedded] = [useNavigate(), useEmbeddedPage()];
  // Read once, when the page mounts, so a change of the user mode does not rearrange the panes
  // under somebody who is typing.
  const [isExpert] = useState(useUserMode().level === "expert");
  // Counts for wide windows. When false, experts see only the YAML and others only the form; when
  // true, both see both. Text that the form cannot show overrides this and leaves the YAML alone.
  const [showsBoth, setShowsBoth] = useState(false);
  // The pane picked with the tabs. It is kept apart from showsBoth, so the two layouts do not
  // disturb each other's choice.
  const [narrowPane, setNarrowPane] = useState<"visual" | "yaml">("visual");
  const [status, setStatus] = useState<{ kind: "success" | "error"; text: string }>();
  const [saving, statusTimer, editor] = [useAction(), useDelay(), useArtifactDraft()];
  const [confirm, dialog] = useConfirmDialog();
  const [saveOrAsk, replaceQuestion] = useReplaceQuestion();
  const { draft, validation } = editor;
  /** The stored artifact that is edited; undefined for a new one. */
  const [record, setRecord] = useState<Artifact>();
  /** An action that ends once another artifact is open must leave that one alone. */
  const begin = useLatest();

  const list = useLoad(listArtifacts);
  const opened = useLoad(() => openArtifact(id), { key: id ?? NEW_ARTIFACT });
  const plainText = opened.data?.plainText;
  // Reads the current id and editor without making them dependencies of the effect below.
  // Otherwise each keystroke could open the loaded artifact again, over what was typed.
  const showOpened = useEffectEvent((next: Opened) => {
    const kept = findDraft(draftNameOf(id)) as KeptArtifact | undefined;
    // What was typed while the draft was being read is newer.
    if (id === undefined && kept && kept.text !== next.draft.text) return;
    // Ends the claim of actions begun for the artifact shown before: their isStillOpen() is false
    // from here on.
    begin();
    editor.open(next, draftNameOf(id));
    setRecord(next.record);
  });
  // Runs when loaded data arrives and also after opened.setData, which is how startNew shows a new
  // draft without a change of address.
  useEffect(() => {
    if (opened.data !== undefined) showOpened(opened.data);
  }, [opened.data]);

  // A new artifact can be saved while it is still loading, a stored one cannot: until it has
  // loaded, the editor may hold the text of the one before.
  const isOpening = id !== undefined && opened.loading;
  // validation.ok has three states. Undefined means not checked yet and does not stand in the way
  // of saving; only false does.
  const canSave = !plainText && !saving.busy && validation.ok !== false && !isOpening && !opened.error;
  function report(kind: "success" | "error", text: string) {
    setStatus({ kind, text });
    statusTimer.start(() => setStatus(undefined), STATUS_MS);
  }
  async function save() {
    // A change that waits behind the warning is what the user sees in the form, so it is saved too.
    const saved = editor.continueWithForm();
    // Taken before the first wait. If the user opens another artifact while this one is being
    // saved, the save still finishes, but record is left as it is.
    const isStillOpen = begin();
    try {
      const stored = await saveOrAsk((replaces) => saveDraft(saved, { base: editor.base, replaces }));
      // No result means that nothing was saved, so there is neither a message nor an error, and
      // the draft stays as typed.
      if (!stored) return;
      // Called even when another artifact is open by now, since the kept draft of the saved one
      // has to be settled too. The last argument tells the hook whether the editor still shows it.
      editor.markSaved(saved, baseOf(stored), isStillOpen());
      if (isStillOpen()) setRecord({ ...stored, enabled: true });
      report("success", ONLY_STORED.includes(saved.kind) ? "Artifact saved." : "Artifact saved and enabled.");
      void list.reload();
    } catch (failure) {
      report("error", errorText(failure, "Save failed."));
    }
  }
  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    if (!isShortcut(event, "s")) return;
    // Comes before the check of canSave, so the browser's own save dialog stays closed even when
    // there is nothing to save.
    event.preventDefault();
    if (canSave) void saving.run(save);
  });

  /** What is typed over a stored artifact is kept for it. There is one new artifact at a time. */
  async function startNew(next: Draft) {
    const question = {
      title: "Discard your changes?",
      message: "The new artifact that you began is not saved.",
      confirmLabel: "Discard",
    };
    // Asks only when a new artifact was begun and differs from its blank text. Typing over a
    // stored artifact needs no question here, as it is kept under that artifact's own name.
    const begun = findDraft(NEW_ARTIFACT) as KeptArtifact | undefined;
    if (begun && !isBlank(begun) && !(await confirm(question))) return;
    // Has to come before both ways of showing it. After a navigation openArtifact finds the new
    // draft here, and without one showOpened compares this text with the draft and would refuse it
    // if they differed.
    keepDraft(NEW_ARTIFACT, { kind: next.kind, text: next.text } satisfies KeptArtifact);
    // Without an id the page is already at the address for new artifacts, so going there would
    // load nothing, and the data is set directly.
    if (id) await navigate("/app/artifacts");
    else opened.setData({ draft: next });
  }
  /** One that was begun before is shown as it was left. */
  const showNew = (kind: ArtifactKind) =>
    id && findDraft(NEW_ARTIFACT) ? navigate("/app/artifacts") : startNew(writeDraft(kind));
  // A built-in artifact is not edited itself: its text starts a new one. A kind that the editor
  // does not know is read as a policy.
  async function copy(builtIn: Artifact) {
    const blank = writeDraft(isArtifactKind(builtIn.kind) ? builtIn.kind : "policy");
    await startNew(await readDraft({ ...blank, text: copyBuiltIn(builtIn) }));
  }
  async function discard() {
    const isStillOpen = begin();
    // It may have been changed elsewhere since it was opened.
    const stored = record && (await loadArtifact(record.id));
    // Comes after the load, so a load that fails leaves the typed text in place.
    keepDraft(draftNameOf(stored?.id), undefined);
    // If another artifact was opened meanwhile, the draft is gone all the same, and only the
    // display is left alone.
    if (!isStillOpen()) return;
    setRecord(stored);
    if (stored)
      editor.open({ draft: await draftOfRecord(stored), base: baseOf(stored) }, draftNameOf(stored.id));
    else editor.open({ draft: writeDraft(draft.kind) }, NEW_ARTIFACT);
  }
  // Also serves the text editor after its own deletion. It shows a new artifact that was begun
  // before, or else a blank policy, and then loads the list without the deleted entry.
  async function leaveDeleted() {
    await showNew("policy");
    void list.reload();
  }
  async function remove(artifact: Artifact) {
    const { id: removed, name } = artifact;
    // The playbooks are fetched before the question, so that it can name where the artifact is
    // used. If that fails, nothing is asked or deleted. Empty parts drop out of the message: a
    // trace without uses reads just "This cannot be undone."
    const uses = describeUses(artifact, await listPlaybooks());
    const effect = DELETION_NOTES.get(artifact.kind) ?? "It stops acting at once.";
    const question = {
      title: `Delete ${name}?`,
      message: [effect, uses, "This cannot be undone."].filter(Boolean).join(" "),
      confirmLabel: "Delete",
    };
    if (!(await confirm(question))) return;
    // The draft goes only once the service has deleted the artifact. After a failure or a "no",
    // unsaved typing is still there.
    await deleteArtifact(removed);
    keepDraft(draftNameOf(removed), undefined);
    await leaveDeleted();
  }
  async function switchTo({ id: switched }: Artifact, enabled: boolean) {
    const isStillOpen = begin();
    // Fetches the revision anew, as the one in record may be out of date by the time the switch is
    // used. Only enabled is sent with it, so unsaved text in the editor is not touched.
    const { revision } = await loadArtifact(switched);
    const changed = await changeArtifact(switched, { enabled, revision });
    if (isStillOpen()) setRecord(changed);
    void list.reload();
  }
  // For actions that have no error handling of their own: a failure becomes a status message.
  // save() reports its failures itself and goes to saving.run directly.
  const attempt = (action: () => Promise<unknown>) =>
    saving.run(() => action().catch((failure) => report("error", errorText(failure))));

  // Text with a meta block is shown as YAML only: tabs, toggle and form all disappear, and the
  // panes are set to "yaml" whatever was picked.
  const hasForm = !hasMetaBlock(draft.text);
  // Names what the YAML holds and the form cannot show, for the notice above the fields. Kinds
  // that are not DWP have no such list.
  const keysWithoutField = isDwpKind(draft.kind) ? listKeysWithoutField(draft.text) : [];
  // Names the pane that is hidden by default, which is the form for experts and the YAML for
  // others.
  const toggleLabel = isExpert
    ? showsBoth
      ? "Hide form"
      : "Show form"
    : showsBoth
      ? "Hide YAML"
      : "Edit YAML";
  // The frame for both editors. The dialog and the replace question belong here because the list
  // beside a text artifact can raise them too, for example when a copy would replace a new
  // artifact that was begun.
  const withList = (main: ReactNode) => (
    <div className={cx("artifact-editor", !embedded && "page")}>
      <ArtifactList
        list={list}
        openId={id}
        onNew={() => showNew(draft.kind)}
        onOpen={(other) => navigate(`/app/artifacts/${encodeURIComponent(other)}`)}
        onCopy={copy}
      />
      {main}
      {dialog}
      {replaceQuestion}
    </div>
  );

  // The key gives each text artifact an editor of its own, so text typed in one does not show up
  // in the next.
  if (plainText)
    return withList(
      <TextEditor key={plainText.id} artifact={plainText} onSaved={list.reload} onDeleted={leaveDeleted} />,
    );
  // The title takes the first name that it finds: the one in the form, which follows the typing,
  // then the one in the list, then the id, so it is not empty while the artifact loads.
  return withList(
    <div className="flow">
      <PageIntro
        title={
          id
            ? `Edit: ${draft.form.name || list.data?.find((record) => record.id === id)?.name || id}`
            : "New artifact"
        }
        action={
          hasForm && (
            <Button small className="artifact-toggle" onClick={() => setShowsBoth(!showsBoth)}>
              {toggleLabel}
            </Button>
          )
        }
      />
      <div className="artifact-kinds">
        {KINDS.map((kind) => (
          <Chip
            key={kind}
            checked={kind === draft.kind}
            aria-label={`Switch to ${KIND_LABELS[kind]} editor`}
            onClick={() => startNew(writeDraft(kind))}
          >
            <IconLabel icon={KIND_ICONS.get(kind)}>{KIND_LABELS[kind]}</IconLabel>
          </Chip>
        ))}
      </div>
      {hasForm && (
        <Tabs
          className="tabs artifact-tabs"
          label="Pane"
          value={narrowPane}
          options={PANES}
          onPick={(pane) => setNarrowPane(pane)}
        />
      )}
      {opened.error && (
        <AlertLine onRetry={opened.reload}>
          {opened.error.message || "This artifact could not be loaded."}
        </AlertLine>
      )}
      {draft.kind === "trace" && (
        <p className="note">A trace is a record: it is stored, and changes nothing.</p>
      )}
      {isUsedElsewhere(draft.kind) && (
        <UseButton key={draft.kind} kind={draft.kind} form={editor.shownForm} text={draft.text} />
      )}
      {editor.isWarning && (
        <Notice
          kind="warning"
          role="alert"
          className="artifact-warning"
          action={
            <span className="row">
              <Button small onClick={editor.continueWithForm}>
                Continue
              </Button>
              <Button small variant="quiet" onClick={editor.dropHeldChange}>
                Cancel
              </Button>
            </span>
          }
        >
          Switching to visual editing normalizes formatting — YAML comments may move. Continue?
        </Notice>
      )}

      <div
        className="artifact-panes"
        data-narrow={hasForm ? narrowPane : "yaml"}
        data-wide={!hasForm ? "yaml" : showsBoth ? "both" : isExpert ? "yaml" : "visual"}
        inert={opened.loading && opened.data === undefined}
      >
        {hasForm && (
          <div className="artifact-panes__visual flow">
            {keysWithoutField.length > 0 && (
              <Notice>
                This {draft.kind} also holds {keysWithoutField.join(" and ")}, which only its YAML shows. A
                change here leaves that as it is.
              </Notice>
            )}
            <ArtifactFields kind={draft.kind} form={editor.shownForm} onChange={editor.changeForm} />
          </div>
        )}
        <TextAreaField
          fieldClassName="artifact-panes__yaml"
          label="YAML"
          face="code"
          spellCheck={false}
          wrap="off"
          value={draft.text}
          onChange={({ target }) => editor.type(target.value)}
        />
      </div>

      <div className="dwp-notes" role="status">
        {validation.errors.map((error) => (
          <p key={error} className="dwp-notes__error">
            {error}
          </p>
        ))}
        {validation.warnings.map((warning) => (
          <p key={warning} className="dwp-notes__warning">
            {warning}
          </p>
        ))}
      </div>
      {status && (
        // An element that was a status stays silent when it turns into an alert.
        <Notice key={status.kind} kind={status.kind} role={status.kind === "error" ? "alert" : "status"}>
          {status.text}
        </Notice>
      )}
      {record && !ONLY_STORED.includes(draft.kind) && draft.kind !== "persona" && (
        <SwitchRow
          title="Enabled"
          note={
            draft.kind === "pack"
              ? "Switched off, its actions end. What it has installed has switches of its own."
              : "Switched off, it stays in your library and changes no answer."
          }
          checked={record.enabled}
          disabled={saving.busy}
          onChange={(enabled) => attempt(() => switchTo(record, enabled))}
        />
      )}
      <div className="row artifact-spread">
        <span className="row">
          <Button onClick={editor.validateNow}>Validate</Button>
          {record && (
            <Button variant="quiet" disabled={saving.busy} onClick={() => attempt(() => remove(record))}>
              Delete
            </Button>
          )}
        </span>
        <span className="row">
          {editor.hasChanges && (
            <Button variant="quiet" disabled={saving.busy} onClick={() => attempt(discard)}>
              Discard changes
            </Button>
          )}
          {validation.ok === true && <span className="dwp-notes__valid">Valid</span>}
          {validation.ok === false && <span className="dwp-notes__error">Invalid — fix errors first</span>}
          <Button
            variant="primary"
            busy={saving.busy && "Saving…"}
            disabled={!canSave}
            onClick={() => saving.run(save)}
          >
            Save & enable
          </Button>
        </span>
      </div>
    </div>,
  );
}
