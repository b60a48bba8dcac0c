/** Converts a rule file of another tool, shows the documents for review, and saves them together. */
import { useState } from "react";
import type { Conversion, ConvertedArtifact } from "#common/api/artifacts.ts";
import { pluralize } from "#common/text.ts";
import {
  Badge,
  Button,
  Checkbox,
  cx,
  Dialog,
  Notice,
  TextAreaField,
  TextField,
  useAction,
  useConfirmDialog,
  useFileDrop,
} from "#ui/index.ts";
import { ActionError } from "../../../../components/ActionError.tsx";
import { useFilePicker } from "../../../../components/dwp/useFilePicker.tsx";
import { useUnsavedChanges } from "../../../../lib/drafts/unsaved.ts";
import { useDraft } from "../../../../lib/drafts/useDraft.ts";
import { notifyToast } from "../../../../lib/toastBus.ts";
import { saveBatch } from "../api.ts";
import { convertFiles, IMPORT_SOURCES, type ImportSource } from "./importSources.ts";

/** More than this in every message is nothing to switch on unasked. */
const MANY_TOKENS = 4_000;
/**
 * A rough rate for an estimate. With it, MANY_TOKENS is reached at 16,000 characters of
 * guidelines.
 */
const CHARACTERS_PER_TOKEN = 4;
/** Dozens of long texts, all shown whole, would stop the browser. */
const SHOWN_LENGTH = 5_000;

/** What the guidelines among them add to every message. */
const countStandingTokens = (artifacts: readonly ConvertedArtifact[]) =>
  Math.ceil(
    artifacts.reduce(
      (sum, { kind, content_yaml }) => sum + (kind === "guideline" ? content_yaml.length : 0),
      0,
    ) / CHARACTERS_PER_TOKEN,
  );

/**
 * Asks only for a length, so save can pass a sum of counts where there is no array.
 */
const countArtifacts = ({ length }: { readonly length: number }) => pluralize(length, "artifact");

/**
 * One card per source. What it reports is handled by the dialog, which holds the choice and the
 * result.
 */
interface SourceCardProps {
  source: ImportSource;
  isChosen: boolean;
  onChoose(): void;
  /**
   * Gets picked and dropped files alike, and starts the conversion at once.
   */
  onFiles(files: readonly File[]): void;
}

/**
 * The picker and the drop area share onFiles. A drop converts with this card's source without
 * choosing it, while both buttons choose the source, which opens the field for pasting.
 */
function SourceCard({ source, isChosen, onChoose, onFiles }: SourceCardProps) {
  const file = useFilePicker({ accept: source.accept, multiple: true }, onFiles);
  const { isOver, dropProps } = useFileDrop(onFiles);
  return (
    <article
      className={cx("rules-card", (isChosen || isOver) && "rules-card--chosen")}
      aria-label={source.label}
      {...dropProps}
    >
      <strong>{source.label}</strong>
      <p className="note">{source.description}</p>
      <div className="row rules-card__foot">
        <Button
          small
          onClick={() => {
            // Chosen before the picker opens, so that a user who cancels the picker still finds
            // the field for pasting.
            onChoose();
            file.open();
          }}
        >
          Choose files
        </Button>
        <Button small onClick={onChoose}>
          Paste
        </Button>
      </div>
      {file.input}
    </article>
  );
}

/**
 * Shows one document, read-only until Edit is pressed. Changes to the name and the text go
 * straight up to the dialog's result, so Done only locks the fields again and has nothing to
 * store.
 */
function ConvertedCard({
  artifact,
  problem,
  onChange,
}: {
  artifact: ConvertedArtifact;
  /** Why it was not saved. */
  problem: string | undefined;
  onChange(artifact: ConvertedArtifact): void;
}) {
  const [isEditing, setIsEditing] = useState(false);
  const { kind, suggested_name, content_yaml } = artifact;
  // The text is cut only while it is read-only. Were it cut during editing, the first key press
  // would replace the document with its first 5,000 characters. A text of 12,000 shows 5,000 of
  // them, and all 12,000 after Edit.
  const isCut = !isEditing && content_yaml.length > SHOWN_LENGTH;
  return (
    <li className="rules-card">
      <div className="row rules-spread">
        {isEditing ? (
          <TextField
            label="Name"
            value={suggested_name}
            onChange={({ target }) => onChange({ ...artifact, suggested_name: target.value })}
          />
        ) : (
          <strong>{suggested_name}</strong>
        )}
        <span className="row">
          <Badge>{kind.toUpperCase()}</Badge>
          <Button small onClick={() => setIsEditing(!isEditing)}>
            {isEditing ? "Done" : "Edit"}
          </Button>
        </span>
      </div>
      <ActionError text={problem ?? ""} />
      <TextAreaField
        label="Document"
        face="code"
        rows={6}
        spellCheck={false}
        readOnly={!isEditing}
        value={isCut ? content_yaml.slice(0, SHOWN_LENGTH) : content_yaml}
        onChange={({ target }) => onChange({ ...artifact, content_yaml: target.value })}
      />
      {isCut && (
        <p className="note">
          The beginning of {content_yaml.length.toLocaleString()} characters.
          {!problem && " All of them are saved."}
        </p>
      )}
    </li>
  );
}

/**
 * The dialog has two stages, told apart by result. Without one it offers the sources and the field
 * for pasting; with one it lists the converted documents for review. Converting and saving share
 * one action, and so one busy state and one error line.
 */
export function ImportFromToolDialog({ onClose, onImported }: { onClose(): void; onImported(): void }) {
  // The draft holds the label, as a source carries a convert function that could not be stored as
  // text.
  const [chosenLabel, setChosenLabel] = useDraft<string>("rules:import-tool:source", "");
  // Undefined for the empty label, or for one that no source has, and then the field for pasting
  // stays hidden.
  const chosen = IMPORT_SOURCES.find(({ label }) => label === chosenLabel);
  const [pasted, setPasted] = useDraft<string>("rules:import-tool:text", "");
  // The source is kept along with its conversion, because the messages name it and a dropped file
  // never sets chosenLabel.
  const [result, setResult] = useState<Conversion & { source: ImportSource }>();
  /** Why each of the artifacts was not saved; empty before the first try. */
  const [problems, setProblems] = useState<readonly string[]>([]);
  // Undefined until the user touches the checkbox. From then on the user's choice counts, whatever
  // the number of tokens.
  const [isOn, setIsOn] = useState<boolean>();
  // Set by the first change to a document and cleared only by startOver. Typing the old text back
  // does not reset it.
  const [isEdited, setIsEdited] = useState(false);
  const [confirm, question] = useConfirmDialog();
  const action = useAction();
  useUnsavedChanges(isEdited, "The documents that you changed are not imported.");
  // Counted anew in each render, so the figure follows edits to the guidelines.
  const tokens = countStandingTokens(result?.artifacts ?? []);
  // With 16,000 characters of guidelines the count is 4,000 and the default is on; one more
  // character rounds up to 4,001 and turns it off. The ?? lets an explicit false stand, where ||
  // would fall back to the default.
  const switchesOn = isOn ?? tokens <= MANY_TOKENS;

  // The result is set only after the conversion has succeeded. If it fails, the dialog stays at
  // the sources with the pasted text in place.
  const convert = (source: ImportSource, text: string) =>
    action.run(async () => setResult({ ...(await source.convert(text)), source }), "Import failed");
  const convertAll = (source: ImportSource, files: readonly File[]) =>
    action.run(async () => setResult({ ...(await convertFiles(source, files)), source }), "Import failed");

  /** What could not be saved stays here, to be mended. */
  async function save(converted: NonNullable<typeof result>) {
    // A conversion can yield warnings and no documents, and then there is nothing to send.
    if (converted.artifacts.length === 0) return;
    const { saved, total, failed, skipped, unsaved } = await saveBatch(converted.artifacts, switchesOn);
    // Comes before the check for failures, because some documents may be stored even if others
    // were refused, and the library has to show them.
    onImported();
    if (failed > 0) {
      // Only the refused documents remain, so the next save does not send the stored ones again.
      // If 2 of 10 fail, the list shrinks to those 2.
      setResult({ ...converted, artifacts: unsaved.map(({ artifact }) => artifact) });
      // Built from the same list as the artifacts above, since a reason finds its card by index
      // alone.
      setProblems(unsaved.map(({ reason }) => reason));
      // Throwing hands the message to the action, which shows it, and keeps the lines below from
      // clearing the drafts and closing the dialog.
      throw new Error(
        `Saved ${saved}/${total}, ${failed} failed${skipped > 0 ? `, ${skipped} skipped` : ""}.`,
      );
    }
    forgetPasted();
    // Calls onClose and not close, which would ask whether to discard edits that have just been
    // saved.
    onClose();
    // With no failures, a saved count of 0 means that everything was skipped. Otherwise saved and
    // skipped are added up, so 3 and 2 are reported as 5, and "switched off" is left out as soon
    // as one was skipped.
    notifyToast(
      saved === 0
        ? "All of this was in your library already."
        : `${countArtifacts({ length: saved + skipped })} stored under Rules, My library${switchesOn || skipped > 0 ? "" : ", switched off"}.`,
      "success",
    );
  }

  // Runs after a complete save and when starting over, but not in close, so closing the dialog
  // leaves both drafts alone.
  function forgetPasted() {
    setChosenLabel(undefined);
    setPasted(undefined);
  }
  // True at once if nothing was edited; otherwise the user's answer decides. Leaving the dialog
  // and going back to the sources both ask here first.
  const mayDiscard = async () =>
    !isEdited ||
    confirm({
      title: "Discard your changes?",
      message: "The documents that you changed are not imported.",
      confirmLabel: "Discard",
    });
  async function close() {
    if (await mayDiscard()) onClose();
  }
  // Returns the dialog to its first stage. The question comes first, because none of the resets
  // below can be undone.
  async function startOver() {
    if (!(await mayDiscard())) return;
    setResult(undefined);
    // Reasons are matched by index, so old ones would show up on the documents of the next
    // conversion.
    setProblems([]);
    // Lets the next conversion get its own default from its own number of tokens.
    setIsOn(undefined);
    setIsEdited(false);
    forgetPasted();
    // Otherwise the message of a failed save would still stand below the sources.
    action.clearError();
  }

  // There is no footer before a conversion, as that stage has its buttons in the cards and below
  // the field for pasting.
  const foot = result && (
    <>
      <Button variant="quiet" onClick={startOver}>
        ← Import another
      </Button>
      <Button
        variant="primary"
        busy={action.busy && "Saving…"}
        onClick={() => action.run(() => save(result), "Bulk save failed")}
      >
        Save {countArtifacts(result.artifacts)}
      </Button>
    </>
  );
  return (
    <Dialog open onOpenChange={close} size="xl" title="Import from another tool" foot={foot}>
      <div className="flow">
        {result ? (
          <>
            <p role="status">
              {problems.length > 0
                ? `Not saved: ${countArtifacts(result.artifacts)} from ${result.source.label}.`
                : `Converted ${countArtifacts(result.artifacts)} from ${result.source.label}.`}
            </p>
            {result.warnings.length > 0 && (
              <Notice kind="warning">
                {result.warnings.map((warning) => (
                  <span key={warning} className="rules-line">
                    {warning}
                  </span>
                ))}
              </Notice>
            )}
            {tokens > 0 && (
              <>
                <Checkbox checked={switchesOn} onChange={({ target }) => setIsOn(target.checked)}>
                  Switch them on
                </Checkbox>
                <p className="note">
                  Guidelines that are on go along with every message: these add about{" "}
                  {tokens.toLocaleString()} tokens to each. You can switch every one on and off in My library.
                </p>
              </>
            )}
            <ul className="flow">
              {[...result.artifacts.entries()].map(([at, artifact]) => (
                <ConvertedCard
                  key={at}
                  artifact={artifact}
                  problem={problems[at]}
                  onChange={(changed) => {
                    // From here on, closing or starting over asks for confirmation.
                    setIsEdited(true);
                    // Replaces one document in a copy of the list. Its index stays the same, so
                    // the reason for an earlier failure remains on the card while the user mends
                    // it.
                    setResult({ ...result, artifacts: result.artifacts.with(at, changed) });
                  }}
                />
              ))}
            </ul>
          </>
        ) : (
          <div className="rules-grid rules-grid--wide">
            {IMPORT_SOURCES.map((source) => (
              <SourceCard
                key={source.label}
                source={source}
                isChosen={source === chosen}
                onChoose={() => setChosenLabel(source.label)}
                onFiles={(files) => convertAll(source, files)}
              />
            ))}
          </div>
        )}
        {chosen && !result && (
          <>
            <TextAreaField
              label={`Or paste ${chosen.label} content:`}
              face="code"
              rows={8}
              spellCheck={false}
              value={pasted}
              onChange={({ target }) => setPasted(target.value)}
            />
            <Button
              variant="primary"
              busy={action.busy && "Converting…"}
              disabled={pasted.trim() === ""}
              onClick={() => convert(chosen, pasted)}
            >
              Convert to playbooks
            </Button>
          </>
        )}
        <ActionError text={action.error} />
      </div>
      {question}
    </Dialog>
  );
}
