/** "Import YAML" of a library list: a file, a template or pasted text, validated while it is typed. */
import { useState } from "react";
import type { Artifact } from "#common/api/artifacts.ts";
import { readTextFile } from "#common/decodeText.ts";
import { DWP_DOCUMENT_SCHEMA, DWP_FILE_EXTENSIONS, metaLines } from "#common/dwp/document.ts";
import { KIND_STARTER_TEMPLATES, parseGuidelineShape } from "#common/dwp/templates.ts";
import { CodeEditor } from "#ui/codeEditor/index.tsx";
import {
  Button,
  Dialog,
  Menu,
  MenuItem,
  Notice,
  PickRow,
  Popover,
  useAction,
  useFileDrop,
  useLoad,
} from "#ui/index.ts";
import { useFilePicker } from "../../../../components/dwp/useFilePicker.tsx";
import { useGivenText } from "../../../../components/dwp/useGivenText.ts";
import { useReplaceQuestion } from "../../../../components/dwp/useReplaceQuestion.ts";
import { ValidationNotes } from "../../../../components/dwp/ValidationNotes.tsx";
import { useDraft } from "../../../../lib/drafts/useDraft.ts";
import { importDocument } from "../../../../lib/dwp/api.ts";
import { useValidation } from "../../../../lib/dwp/useValidation.ts";
import { notifyToast } from "../../../../lib/toastBus.ts";
import { useWindowEvent } from "../../../../lib/useWindowEvent.ts";
import { giveFreeId } from "../api.ts";
import type { LibraryTab } from "../library/libraryTabs.ts";

/** Opens the dialog with the text in its `detail.yaml`. */
export const USE_TEMPLATE_EVENT = "dw:use-template";
/**
 * In milliseconds. An edit waits this long before its check, while text kept from an earlier
 * opening is checked with a pause of 0.
 */
const PAUSE_MS = 600;

/**
 * Lists the starters of one kind and hands back the YAML of the one picked. It neither closes
 * itself nor opens the import dialog: both are left to the callbacks, since it is shown on the
 * page as well as inside that dialog.
 */
function TemplatePicker({
  kind,
  onSelect,
  onClose,
}: {
  kind: string;
  onSelect(yaml: string): void;
  onClose(): void;
}) {
  // A kind without an entry gives an empty list, so the note appears instead of a failing map.
  const starters = KIND_STARTER_TEMPLATES[kind] ?? [];
  return (
    <Dialog open onOpenChange={onClose} size="md" title="Start from a template">
      {starters.length === 0 && <p className="note">There are no templates of this kind.</p>}
      {starters.map(({ name, yaml }) => (
        <PickRow
          key={name}
          title={name}
          note={yaml.split("\n").slice(0, 2).join(" · ")}
          current={false}
          onPick={() => onSelect(yaml)}
        />
      ))}
    </Dialog>
  );
}

/**
 * Rendered after the check has found a valid guideline, so the shape is read from text that has
 * already passed.
 */
function GuidelineEffectPreview({ yaml }: { yaml: string }) {
  const { persona, tone, instructions } = parseGuidelineShape(yaml);
  // Drops the fields the guideline leaves empty: one with just a tone gives the single line "Tone:
  // …", and one with none of the three shows no notice at all.
  const lines = Object.entries({ Persona: persona, Tone: tone, Instructions: instructions }).filter(
    ([, value]) => value,
  );
  if (lines.length === 0) return null;
  return (
    <Notice title="Preview effect — this guideline will add to your system prompt:">
      {lines.map(([label, value]) => (
        <span key={label} className="rules-line">
          {label}: {value}
        </span>
      ))}
    </Notice>
  );
}

/**
 * Text from a file, a template or the starter cards goes through useGivenText and from there to
 * changeText, which stores it and schedules its check. Typing calls changeText directly. The
 * check's result unlocks the Import button, and importText sends the stored text.
 */
export function YamlImportDialog({
  tab,
  onImported,
}: {
  tab: LibraryTab;
  onImported(artifact: Artifact): void;
}) {
  // The tab's first kind decides the skeleton and the templates on offer, so "Rules" begins with a
  // policy. The text is not held to that kind here: a guideline pasted into the same tab gets its
  // preview.
  const [kind] = tab.kinds;
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  const [isOpen, setIsOpen] = useState(false);
  const [isPicking, setIsPicking] = useState(false);
  // The tab's value is part of the name, so rules and workflows keep separate unfinished texts.
  const [text, setText] = useDraft<string>(`rules:import:${tab.value}`, "");
  // What the editor shows while there is no text. It is not stored as the text: that happens with
  // the first edit, which also starts the first check.
  const skeleton = useLoad(
    () => {
      const blank = `${metaLines(kind, `@me/my-${kind}`).join("\n")}\n`;
      // Without a free id the plain skeleton still serves, so a failed request does not leave the
      // editor empty.
      return giveFreeId(kind, blank).catch(() => blank);
    },
    { enabled: isOpen && text === "" },
  );
  const [saveOrAsk, question] = useReplaceQuestion();
  const { result, ...validation } = useValidation();
  const importing = useAction();

  // Storing and checking belong together. Calling setText alone would change the document without
  // scheduling a check, and the Import button depends on that check.
  function changeText(next: string) {
    setText(next);
    validation.checkLater(next, PAUSE_MS);
  }
  const [giveText, givenQuestion] = useGivenText(text, changeText);
  // The dialog opens before the text is given, because the question useGivenText may put is
  // rendered inside it. The picker closes first, or it would move into the dialog along with the
  // rest.
  function openWith(next: string) {
    setIsPicking(false);
    openKept();
    return giveText(next);
  }
  // The second argument answers a failed giveFreeId alone: the template then opens with the id it
  // came with.
  const openTemplate = (yaml: string) => giveFreeId(kind, yaml).then(openWith, () => openWith(yaml));
  // Opens the dialog on whatever text was kept. Empty text gets no check, as the skeleton stands
  // in for it.
  function openKept() {
    if (text !== "") validation.checkLater(text, 0);
    setIsOpen(true);
  }
  const file = useFilePicker(
    { accept: DWP_FILE_EXTENSIONS },
    ([picked]) => void (picked && readTextFile(picked).then(openWith)),
  );
  // The drop area lies inside the open dialog, so the text goes straight to giveText and nothing
  // has to be opened. Of three dropped files the first is read, and the toast names it.
  const { dropProps } = useFileDrop(([dropped, ...others]) => {
    if (dropped) void readTextFile(dropped).then(giveText);
    if (others.length > 0)
      notifyToast(`Only ${dropped?.name} was opened. Import the other files one at a time.`, "warning");
  });
  // The starter cards of the list have no reference to this dialog and reach it through the
  // window. Their YAML takes the same path as a template picked here.
  useWindowEvent<CustomEvent<{ yaml: string }>>(USE_TEMPLATE_EVENT, ({ detail }) =>
    openTemplate(detail.yaml),
  );

  // Wraps a menu action so that the menu is closed before a picker or dialog opens.
  const fromMenu = (action: () => void) => () => {
    setIsMenuOpen(false);
    action();
  };
  // saveOrAsk supplies `replaces`, so the import itself does not decide whether an existing
  // document is overwritten. A rejected import goes to validation.fail, to be shown with the notes
  // below the editor, and leaves both text and dialog in place.
  const importText = () =>
    saveOrAsk((replaces) => importDocument(text, { replaces })).then((artifact) => {
      // No artifact means that nothing was imported, so the text stays for another try.
      if (!artifact) return;
      onImported(artifact);
      setIsOpen(false);
      // Empties the kept draft as well, so the next opening begins with a skeleton instead of the
      // document just imported.
      changeText("");
    }, validation.fail);
  // Built once and placed in one of two spots: beside the menu while the dialog is closed, inside
  // the dialog while it is open. Both are never rendered together.
  const picker = isPicking && (
    <TemplatePicker kind={kind} onSelect={openTemplate} onClose={() => setIsPicking(false)} />
  );

  return (
    <>
      <Popover
        open={isMenuOpen}
        onOpenChange={setIsMenuOpen}
        label="Import YAML"
        align="end"
        trigger={
          <Button small>
            Import YAML <span aria-hidden="true">▾</span>
          </Button>
        }
      >
        <Menu label="Import YAML">
          <MenuItem title="Upload file" onPick={fromMenu(file.open)} />
          <MenuItem title="Start from template" onPick={fromMenu(() => setIsPicking(true))} />
          <MenuItem title="Paste YAML" onPick={fromMenu(openKept)} />
        </Menu>
      </Popover>
      {file.input}
      {!isOpen && picker}
      <Dialog
        open={isOpen}
        onOpenChange={setIsOpen}
        size="xl"
        title={`Import ${tab.label}`}
        description="Paste a .dwp.yml document or drop a file. Validated live as you type."
        foot={
          <>
            <Button variant="quiet" onClick={() => setIsOpen(false)}>
              Cancel
            </Button>
            <Button
              variant="primary"
              busy={importing.busy && "Importing…"}
              disabled={!result?.ok}
              onClick={() => importing.run(importText)}
            >
              Import
            </Button>
          </>
        }
      >
        <div className="flow" {...dropProps}>
          <div className="row">
            <Button small onClick={() => setIsPicking(true)}>
              Use template
            </Button>
            <Button small onClick={file.open}>
              Upload file
            </Button>
          </div>
          <CodeEditor
            label="Document"
            schema={DWP_DOCUMENT_SCHEMA}
            value={text || (skeleton.data ?? "")}
            onChange={changeText}
          />
          <ValidationNotes
            result={result}
            validText={`✓ Valid ${result?.kind} document${result?.dwp_id ? ` · ${result.dwp_id}@${result.version}` : ""}`}
          />
          {result?.ok && result.kind === "guideline" && <GuidelineEffectPreview yaml={text} />}
        </div>
        {picker}
        {question}
        {givenQuestion}
      </Dialog>
    </>
  );
}
