/** The two stages after a vendor is known: how to get its export, and uploading it. */
import { Check } from "lucide-react";
import { pluralize } from "#common/text.ts";
import { Button, FileDrop, Meter, Notice, SvgIcon } from "#ui/index.ts";
import { ExternalLink } from "../../../components/ExternalLink.tsx";
import { PageIntro } from "../../../components/PageIntro.tsx";
import { ImportError } from "./ImportError.tsx";
import { SealedNotice } from "./SealedNotice.tsx";
import { type ImportWizard, keepsMemories, type Preview } from "./useImportWizard.ts";
import type { ImportVendor } from "./vendors.ts";

/**
 * Shared by both stages. Neither keeps state of its own: moving on, going back and dismissing all
 * go through the wizard.
 */
interface Props {
  wizard: ImportWizard;
  vendor: ImportVendor;
}

/**
 * Exactly one step is marked as the current one. At the upload, the first step's number gives way
 * to a check mark.
 */
const StepIndicator = ({ atUpload }: { atUpload: boolean }) => (
  <ol className="import-progress" aria-label="Steps">
    <li aria-current={!atUpload && "step"}>{atUpload ? <SvgIcon of={Check} small /> : "1"} Get the export</li>
    <li aria-current={atUpload && "step"}>2 Upload</li>
  </ol>
);

/**
 * For a vendor without a reader the instructions are the whole way, so both the step indicator and
 * the button to the upload are left out. The text of a step is also its key, so no two steps of
 * one vendor may read the same.
 */
export function InstructionsStage({ wizard, vendor }: Props) {
  return (
    <>
      <PageIntro title={`Get your ${vendor.label} export`} />
      {vendor.reader && <StepIndicator atUpload={false} />}
      <ol className="steps import-steps">
        {vendor.steps.map(({ text, link, command }) => (
          <li key={text}>
            {text} {link && <ExternalLink href={link.href}>{link.label}</ExternalLink>}
            {command && <code className="import-command">{command}</code>}
          </li>
        ))}
      </ol>
      <div className="row">
        {vendor.reader && (
          <Button variant="primary" onClick={() => wizard.update({ stage: "upload" })}>
            I have the file →
          </Button>
        )}
        <Button variant="quiet" onClick={wizard.startOver}>
          ← Back
        </Button>
      </div>
    </>
  );
}

/** What of an account's own export comes along besides the conversations, and what stays in the file. */
function AccountLines({ of: { memories, projects } }: { of: Pick<Preview, "memories" | "projects"> }) {
  // The first number is what could come along, the second what stays in the file in any case. With
  // 3 and 1, a service that keeps memories brings 3 and names 1 as left; one that does not brings
  // none and names all 4 as left.
  const [count, left] = [memories.memories.length, memories.left];
  const countMemories = (some: number) => pluralize(some, "memory", "memories");
  // Parts that do not apply are false and get filtered out before joining. So 2 projects and 3
  // memories read "2 projects and 3 memories", and projects alone come without a stray "and".
  const along = [
    projects.projects.length > 0 && pluralize(projects.projects.length, "project"),
    count > 0 && keepsMemories() && countMemories(count),
  ].filter(Boolean);
  // With no projects and no memories of either kind, the sentence about the account's costs and
  // settings would be out of place, so nothing is drawn. Memories that only stay in the file are
  // enough to show it.
  if (projects.projects.length + count + left === 0) return null;
  return (
    <>
      {along.length > 0 && <p>{along.join(" and ")} will come along.</p>}
      <p>
        The account's costs, sources, attached files, library, tasks, routines and settings stay in the file
        {keepsMemories() && left > 0 && `, and ${countMemories(left)} of teams or still to be decided on`}
        {!keepsMemories() &&
          count + left > 0 &&
          `, and ${countMemories(count + left)}: here, the service could read them`}
        .
      </p>
    </>
  );
}

/**
 * Goes from the drop area to the preview: as long as there is a preview the drop area is hidden,
 * and dismissing the "Found" notice clears the preview and brings it back. Adding is a separate
 * click, which stays disabled until the wizard's canAdd allows it. Each group of encrypted
 * conversations gets its own notice, keyed by its salt.
 */
export function UploadStage({ wizard, vendor }: Props) {
  const { detected, preview, error, reading, update } = wizard;
  // Back depends on how the vendor became known. After a detection it starts over, as the user did
  // not pick the vendor; otherwise it returns to the instructions. Dismissing the "Detected"
  // notice clears that flag, so Back leads to the instructions from then on.
  const goBack = () => (detected ? wizard.startOver() : update({ stage: "instructions" }));

  return (
    <>
      <PageIntro title={`Upload your ${vendor.label} history`} />
      <StepIndicator atUpload />
      {detected && (
        <Notice onDismiss={() => update({ detected: false })}>Detected: {vendor.label} export</Notice>
      )}
      {!preview && (
        <FileDrop
          title={`Drop your ${vendor.label} export here`}
          note="or click to browse — an unpacked export's files can be chosen together"
          accept={vendor.accept ?? ".json,.zip"}
          onFiles={(files) => wizard.readFiles(files)}
        />
      )}
      {reading?.percent !== undefined && (
        <Meter
          label="Reading your file"
          value={reading.percent}
          start={`Reading your file… ${reading.percent}%`}
        />
      )}
      {error && <ImportError text={error} onRetry={() => update({ error: undefined })} />}
      {preview && (
        <>
          <Notice
            kind="success"
            role="status"
            title={`Found ${pluralize(preview.summary.count, "conversation")}, ${pluralize(preview.summary.messages, "message")}`}
            onDismiss={() => update({ preview: undefined })}
          >
            {preview.summary.from && (
              <p>
                <bdi>{preview.summary.from}</bdi> → <bdi>{preview.summary.to}</bdi>
              </p>
            )}
            {preview.privateCount > 0 && (
              <p>
                {pluralize(preview.privateCount, "private chat")}{" "}
                {preview.privateCount === 1 ? "stays" : "stay"} in the file: here, the service could read what
                was said there.
              </p>
            )}
            <AccountLines of={preview} />
            {preview.extractedFrom && <p>Extracted from {preview.extractedFrom}</p>}
          </Notice>
          {preview.sealed.map((sealed) => (
            <SealedNotice key={sealed.salt} sealed={sealed} onKey={wizard.openEncrypted} />
          ))}
          <div className="row">
            <Button variant="primary" disabled={!wizard.canAdd} onClick={wizard.addToHistory}>
              Add to my history
            </Button>
            <Button variant="quiet" onClick={goBack}>
              ← Back
            </Button>
          </div>
        </>
      )}
      {!preview && !error && (
        <Button variant="quiet" onClick={goBack}>
          ← Back to instructions
        </Button>
      )}
    </>
  );
}
