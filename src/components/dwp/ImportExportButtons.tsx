/** "Import YAML" with its dialog, and "Export YAML" for one artifact or for the account's guidelines. */
import { useState } from "react";
import type { Artifact } from "#common/api/artifacts.ts";
import { readTextFile } from "#common/decodeText.ts";
import { DWP_FILE_EXTENSIONS, metaLines } from "#common/dwp/document.ts";
import { Button, type ButtonVariant, Dialog, FileDrop, TextAreaField, useAction } from "#ui/index.ts";
import { useDraft } from "../../lib/drafts/useDraft.ts";
import { downloadDocument, importDocument } from "../../lib/dwp/api.ts";
import { useValidation } from "../../lib/dwp/useValidation.ts";
import { ActionError } from "../ActionError.tsx";
import { useGivenText } from "./useGivenText.ts";
import { useReplaceQuestion } from "./useReplaceQuestion.ts";
import { ValidationNotes } from "./ValidationNotes.tsx";

/**
 * Has its own action state, so a failed download is reported beside this button and doesn't touch
 * the import dialog.
 */
export function ExportButton({
  kind,
  id,
  variant = "plain",
}: {
  kind: string;
  id: string | null;
  variant?: ButtonVariant;
}) {
  const download = useAction();
  return (
    <>
      <Button small variant={variant} onClick={() => download.run(() => downloadDocument(kind, id))}>
        Export YAML
      </Button>
      <ActionError text={download.error} />
    </>
  );
}

export interface ImportExportButtonsProps {
  kind: string;
  /** The artifact to export. Null with the kind "guideline" stands for the account's guidelines. */
  activeId?: string | null;
  onImported?(artifact: Artifact): void;
  variant?: ButtonVariant;
}

/**
 * The text goes through a fixed path: typed or dropped, then validated, then imported. "Import" is
 * enabled only while the last result is ok. "Export YAML" is missing when `activeId` is undefined,
 * and also when it is null, unless the kind is "guideline".
 */
export function ImportExportButtons({
  kind,
  activeId,
  onImported,
  variant = "plain",
}: ImportExportButtonsProps) {
  const [open, setOpen] = useState(false);
  // The draft's name includes the kind, so text begun for one kind doesn't turn up in the import
  // dialog of another.
  const [text, setText] = useDraft<string>(`dwp:import:${kind}`, "");
  const [saveOrAsk, question] = useReplaceQuestion();
  const { result, ...validation } = useValidation();
  // Shared by "Validate" and "Import", so neither an import nor a check can be overtaken by a
  // second import.
  const request = useAction();

  // Every change of the text has to come through here. Clearing the result disables "Import"
  // again, so a document edited after its check must be checked anew.
  function changeText(next: string) {
    setText(next);
    validation.clear();
  }
  // A dropped file ends in `changeText` as well, so it drops the old result like typing does. It
  // may first ask, when the editor holds text that the user typed.
  const [giveText, givenQuestion] = useGivenText(text, changeText);

  // `importDocument` runs with `replaces` false, and a second time with true if the id is taken
  // and the user agrees to replace. `validation.fail` is the second argument of `then`, so it gets
  // failures of the import but not an error thrown by `onImported`; that one goes on to
  // `request.run`.
  const importText = () =>
    saveOrAsk((replaces) => importDocument(text, { replaces })).then((artifact) => {
      // The user chose to keep the stored document. The dialog stays open with the text, so that
      // its id can be changed.
      if (!artifact) return;
      onImported?.(artifact);
      setOpen(false);
      // Empties the draft too, but only after success; closing the dialog by hand keeps the text
      // for the next time.
      changeText("");
    }, validation.fail);

  return (
    <>
      <Button small variant={variant} onClick={() => setOpen(true)}>
        Import YAML
      </Button>
      {activeId !== undefined && (activeId !== null || kind === "guideline") && (
        <ExportButton kind={kind} id={activeId} variant={variant} />
      )}
      <Dialog
        open={open}
        onOpenChange={setOpen}
        size="xl"
        title={`Import ${kind}`}
        description={
          <>
            Paste a <code>.dwp.yml</code>/<code>.dwg.yml</code> document or drop a file. Validated before
            save; unsigned imports produce a warning.
          </>
        }
        foot={
          <>
            <Button
              busy={request.busy && "Checking…"}
              disabled={text.trim() === ""}
              onClick={() => request.run(() => validation.check(text))}
            >
              Validate
            </Button>
            <Button
              variant="primary"
              disabled={request.busy || !result?.ok}
              onClick={() => request.run(importText)}
            >
              Import
            </Button>
          </>
        }
      >
        <div className="stack">
          <FileDrop
            title="Choose a file"
            accept={DWP_FILE_EXTENSIONS}
            onFile={(file) => void readTextFile(file).then(giveText)}
          />
          <TextAreaField
            label="Document"
            face="code"
            rows={14}
            spellCheck={false}
            placeholder={[...metaLines(kind, `@me/my-${kind}`), "..."].join("\n")}
            value={text}
            onChange={(event) => changeText(event.target.value)}
          />
          <ValidationNotes
            result={result}
            validText={`Valid · ${result?.kind} ${result?.dwp_id}@${result?.version}`}
          />
        </div>
        {question}
        {givenQuestion}
      </Dialog>
    </>
  );
}
