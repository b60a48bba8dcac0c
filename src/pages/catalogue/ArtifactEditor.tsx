/** Writes, checks and saves an artifact of any kind, as a form and as YAML side by side. */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { useNavigate, useParams } from "react-router";
import type { Artifact, EditBase, ListedArtifact } from "#common/api/artifacts.ts";
import {
  type ArtifactKind,
  isArtifactKind,
  KIND_LABELS,
  KINDS,
  TEXT_KIND,
} from "#common/dwp/artifactForm.ts";
import { copyBuiltIn, hasMetaBlock } from "#common/dwp/readArtifact.ts";
import {
  AlertLine,
  Button,
  Chip,
  cx,
  errorText,
  Notice,
  Tabs,
  TextAreaField,
  useAction,
  useConfirmDialog,
  useLoad,
} from "#ui/index.ts";
import { PageIntro } from "../../components/PageIntro.tsx";
import "../../components/dwp/dwp.css";
import { baseOf } from "../../lib/dwp/api.ts";
import { useEmbeddedPage } from "../../lib/embeddedPage.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { useDelay } from "../../lib/useDelay.ts";
import { useWindowEvent } from "../../lib/useWindowEvent.ts";
import { ArtifactFields } from "./artifacts/ArtifactFields.tsx";
import { ArtifactList } from "./artifacts/ArtifactList.tsx";
import { listArtifacts, loadArtifact } from "./artifacts/api.ts";
import { type Draft, draftOfRecord, readDraft, saveDraft, writeDraft } from "./artifacts/draft.ts";
import { TextEditor } from "./artifacts/TextEditor.tsx";
import { useDraft } from "./artifacts/useDraft.ts";
import { IconLabel } from "./IconLabel.tsx";
import { KIND_ICONS } from "./marketplace/tables.ts";
import "./artifacts/artifacts.css";

const STATUS_MS = 3_500;
const PANES = [
  { value: "visual", label: "Visual" },
  { value: "yaml", label: "YAML" },
] as const;
const ONLY_STORED: readonly ArtifactKind[] = ["memory", "redaction-pattern", "source", "theme", "trace"];

async function openArtifact(
  id: string,
): Promise<{ draft: Draft; plainText?: ListedArtifact; base?: EditBase }> {
  const record = await loadArtifact(id);
  if (record.kind === TEXT_KIND) return { draft: writeDraft("policy"), plainText: record };
  return { draft: await draftOfRecord(record), base: baseOf(record) };
}

export default function ArtifactEditor() {
  const { id } = useParams();
  const [navigate, embedded] = [useNavigate(), useEmbeddedPage()];
  const [isExpert] = useState(useUserMode().level === "expert");
  const [showsBoth, setShowsBoth] = useState(false);
  const [narrowPane, setNarrowPane] = useState<"visual" | "yaml">("visual");
  const [status, setStatus] = useState<{ kind: "success" | "error"; text: string }>();
  const [saving, statusTimer, editor] = [useAction(), useDelay(), useDraft()];
  const [hasTextChanges, setHasTextChanges] = useState(false);
  const [confirm, dialog] = useConfirmDialog();
  const { draft, validation } = editor;

  const list = useLoad(listArtifacts);
  const opened = useLoad(() => openArtifact(id ?? ""), { key: id, enabled: id !== undefined });
  const plainText = id === undefined ? undefined : opened.data?.plainText;
  const showOpened = useEffectEvent(editor.replace);
  const base = useRef<EditBase>(undefined);
  useEffect(() => {
    base.current = opened.data?.base;
    if (opened.data !== undefined) showOpened(opened.data.draft);
  }, [opened.data]);

  const canSave = !plainText && !saving.busy && validation.ok !== false && !opened.loading && !opened.error;
  async function save() {
    try {
      base.current = baseOf(await saveDraft(draft, base.current));
      editor.markSaved(draft.text);
      setStatus({
        kind: "success",
        text: ONLY_STORED.includes(draft.kind) ? "Artifact saved." : "Artifact saved and enabled.",
      });
      void list.reload();
    } catch (failure) {
      setStatus({ kind: "error", text: errorText(failure, "Save failed.") });
    }
    statusTimer.start(() => setStatus(undefined), STATUS_MS);
  }
  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    if (event.key !== "s" || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    if (canSave) void saving.run(save);
  });

  async function discardThen(next: () => unknown) {
    const question = {
      title: "Discard your changes?",
      message: "This artifact has changes that are not saved.",
      confirmLabel: "Discard",
    };
    const hasChanges = plainText ? hasTextChanges : editor.hasChanges;
    if (hasChanges && !(await confirm(question))) return;
    setHasTextChanges(false);
    await next();
  }
  function startNew() {
    editor.replace(writeDraft(draft.kind));
    void navigate("/app/artifacts");
  }
  function leaveDeleted() {
    setHasTextChanges(false);
    startNew();
    void list.reload();
  }
  async function copy(builtIn: Artifact) {
    const blank = writeDraft(isArtifactKind(builtIn.kind) ? builtIn.kind : "policy");
    const copied = await readDraft({ ...blank, text: copyBuiltIn(builtIn) });
    if (plainText) opened.setData({ draft: copied });
    else editor.replace(copied);
  }

  const hasForm = !hasMetaBlock(draft.text);
  const toggleLabel = isExpert
    ? showsBoth
      ? "Hide form"
      : "Show form"
    : showsBoth
      ? "Hide YAML"
      : "Edit YAML";
  const withList = (main: ReactNode) => (
    <div className={cx("artifact-editor", !embedded && "page")}>
      <ArtifactList
        list={list}
        openId={id}
        onNew={() => discardThen(startNew)}
        onOpen={(other) => discardThen(() => navigate(`/app/artifacts/${encodeURIComponent(other)}`))}
        onCopy={(builtIn) => discardThen(() => copy(builtIn))}
      />
      {main}
      {dialog}
    </div>
  );

  if (plainText)
    return withList(
      <TextEditor
        key={plainText.id}
        artifact={plainText}
        onEdit={setHasTextChanges}
        onSaved={list.reload}
        onDeleted={leaveDeleted}
      />,
    );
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
            onClick={() => discardThen(() => editor.replace(writeDraft(kind)))}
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
      {ONLY_STORED.includes(draft.kind) && (
        <p className="note">This service stores this kind, and applies it nowhere.</p>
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
      >
        {hasForm && (
          <div className="artifact-panes__visual flow">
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
      {status && <Notice kind={status.kind}>{status.text}</Notice>}
      <div className="row artifact-spread">
        <Button onClick={editor.validateNow}>Validate</Button>
        <span className="row">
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
