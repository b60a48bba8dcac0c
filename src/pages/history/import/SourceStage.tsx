/** The first stage of an import: drop any export, or pick the assistant that it comes from. */
import { Link } from "react-router";
import { FileDrop, LinkButton, Notice, Tile, useLoad } from "#ui/index.ts";
import { PageIntro } from "../../../components/PageIntro.tsx";
import { ImportError } from "./ImportError.tsx";
import { findStoppedImport, forgetStoppedImport } from "./importRun.ts";
import { LocalFolderImport } from "./LocalFolderImport.tsx";
import type { ImportWizard } from "./useImportWizard.ts";
import { ANY_EXPORT, IMPORT_VENDORS } from "./vendors.ts";

/**
 * Compares with undefined instead of testing for a falsy value, so a reading that has just begun
 * shows "0%" and not the text without a number.
 */
const readingTitle = ({ percent }: { percent?: number }) =>
  percent === undefined ? "Reading your file…" : `Reading your file… ${percent}%`;

/**
 * What is offered depends on the wizard's state. The drop area shows only with neither a pending
 * file nor an error; a pending file is named in a notice instead, and picking a tile then chooses
 * the app for it. Dismissing the error clears it, which brings the drop area back.
 */
export function SourceStage({ wizard }: { wizard: ImportWizard }) {
  const { pending, unrecognised, error, reading, update } = wizard;
  // The notice below needs a value here, so it stays hidden while loading and when nothing was
  // found.
  const { data: stopped, setData: setStopped } = useLoad(findStoppedImport);
  // Whether a vendor has a reader decides its group, so each one is listed exactly once. Those
  // without a reader cannot take an upload: their tile leads to instructions that end with a
  // command or a link, not with a file. The first group's note appears only while a file is
  // pending, since only then does choosing a tile read that file again.
  const groups = [
    {
      title: "Cloud AI tools",
      note: pending && "Re-parse with this app",
      vendors: IMPORT_VENDORS.filter(({ reader }) => reader),
    },
    {
      title: "Local tools (no upload needed)",
      note: "via CLI",
      vendors: IMPORT_VENDORS.filter(({ reader }) => !reader),
    },
  ];
  return (
    <>
      <PageIntro title="Bring your history to Corvane">
        Pick where your conversations live — we'll walk you through the rest.
      </PageIntro>
      {stopped && (
        <Notice
          kind="warning"
          role="status"
          title="Your last import is not complete"
          onDismiss={() => {
            // Both calls are needed: this one is for the mark that findStoppedImport looks for,
            // while setting null below takes the notice off the screen at once, without loading
            // again.
            forgetStoppedImport();
            setStopped(null);
          }}
        >
          It ended with its page after {stopped.done.toLocaleString()} of {stopped.total.toLocaleString()}{" "}
          {stopped.what} from {stopped.vendor}. Choose the same file again: what is there already is not
          doubled.
        </Notice>
      )}
      <p className="note">
        Working in a repository?{" "}
        <Link to="/app/memory/settings">
          Import the decisions in its CLAUDE.md, AGENTS.md and Cursor rules
        </Link>
        .
      </p>
      <p className="note">
        Did you use Corvane Desktop before you had an account? On its Memory page, choose Export as JSON, and
        drop that file here.
      </p>
      {!pending && !error && (
        <FileDrop
          title={reading ? readingTitle(reading) : "Drop any export file here to auto-detect"}
          note="or click to browse — we'll figure out the app"
          accept={ANY_EXPORT}
          onFiles={(files) => wizard.readFiles(files)}
        />
      )}
      {unrecognised && (
        <Notice
          kind="warning"
          role="alert"
          action={<LinkButton onClick={() => update({ unrecognised: false })}>Got it</LinkButton>}
        >
          We couldn't tell which app this export is from. Pick an app below to import it.
        </Notice>
      )}
      {error && <ImportError text={error} onRetry={() => update({ error: undefined })} />}
      {pending && <Notice onDismiss={wizard.startOver}>File ready: {pending.name}</Notice>}
      {groups.map(({ title, note, vendors }) => (
        <div key={title} className="flow import-group">
          <h2 className="heading">{title}</h2>
          <div className="card-grid">
            {vendors.map((vendor) => (
              <Tile
                key={vendor.key}
                name={vendor.label}
                note={note}
                onOpen={() => wizard.chooseVendor(vendor)}
              />
            ))}
          </div>
        </div>
      ))}
      <LocalFolderImport />
    </>
  );
}
