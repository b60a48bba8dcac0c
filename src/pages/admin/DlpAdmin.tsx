/** The profile of data-loss prevention. Its form exists only after a load, so defaults can never replace a saved profile. */
import type { DlpProfile } from "#common/api/admin/dlp.ts";
import { AlertLine, Button, Notice, useLoad } from "#ui/index.ts";
import { ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { SaveConflictNotice } from "../../components/SaveConflictNotice.tsx";
import { useRecordForm } from "../../lib/drafts/useRecordForm.ts";
import { loadDlpProfile, saveDlpProfile } from "./api.ts";
import { CustomPatterns, useTypedPattern } from "./dlp/CustomPatterns.tsx";
import { DlpTiers } from "./dlp/DlpTiers.tsx";
import { RedactionTest } from "./dlp/RedactionTest.tsx";

/** The deny list's lines as they are typed become terms. */
const readTerms = (lines: readonly string[]) => lines.map((line) => line.trim()).filter(Boolean);

/**
 * `profile` is the record as it was loaded, on which the form's changes are laid. `onSaved`
 * returns a promise because a save waits for it.
 */
interface DlpFormProps {
  readonly profile: DlpProfile;
  readonly findsNames: boolean;
  onSaved(): Promise<void>;
}

/**
 * Edits a loaded profile and saves it as a whole. The values live in `useRecordForm`. The tiers,
 * the deny list and the custom patterns each pass only their own field to `form.change`, so one
 * section's edit leaves the others' fields alone.
 */
function DlpForm({ profile, findsNames, onSaved }: DlpFormProps) {
  const form = useRecordForm<DlpProfile>(
    "admin:dlp",
    profile,
    async ({ base, ...change }) => {
      // The changed fields are laid over the loaded profile, so a save sends every field even when
      // only one was edited.
      const edited = { ...profile, ...change };
      // Lines are cleaned here and not while they are typed, as trimming on each key would swallow
      // a space or a new line at once. "  Heron " followed by two empty lines is saved as the
      // single term "Heron".
      const customDenylist = readTerms(edited.customDenylist);
      // Fields that were not touched are the same in both, so another administrator's change of them stays.
      await saveDlpProfile({ ...edited, customDenylist, base: { ...profile, ...base } });
      // The page loads the profile again, so the form gets what the service now holds as its
      // `profile`.
      await onSaved();
    },
    3000,
  );
  const { save } = form;
  const { tiers, customPatterns, customDenylist } = form.values;
  // Counts the deny list after cleaning, so blank lines alone raise no warning. An emptied text
  // area yields one empty line, which counts as 0, while a single pattern with the custom tier off
  // gives 1 and shows the notice.
  const hasIdleRules =
    !tiers.includes("custom") && customPatterns.length + readTerms(customDenylist).length > 0;
  // Reads the pattern that stands in the field of `CustomPatterns` but has not been added, so that
  // `submit` can take it into account.
  const [{ pattern: typed }] = useTypedPattern();

  // Stops before anything is sent while a typed pattern is waiting, and shows the reason as the
  // save's error. Spaces alone don't count as a pattern and let the save go on.
  function submit() {
    // "Saved." would else stand below a pattern that hides nothing.
    if (typed.trim())
      save.setError(`“${typed}” is not in the list yet: choose “Add pattern”, or empty its field.`);
    else void form.submit();
  }

  return (
    <>
      <DlpTiers tiers={tiers} findsNames={findsNames} onChange={(tiers) => form.change({ tiers })} />
      <ReportSection
        title="Custom deny list"
        note="One term per line. Exact substring match, case-insensitive. Replaced with [REDACTED]."
      >
        <textarea
          className="input input--code"
          rows={6}
          aria-label="Custom deny list"
          placeholder={"ProjectX\ninternal-codename\nCEO's name"}
          spellCheck={false}
          value={customDenylist.join("\n")}
          onChange={(event) => form.change({ customDenylist: event.target.value.split("\n") })}
        />
      </ReportSection>
      <CustomPatterns
        patterns={customPatterns}
        onChange={(customPatterns) => form.change({ customPatterns })}
      />
      <RedactionTest />
      {hasIdleRules && (
        <Notice kind="warning">
          The deny list and your patterns act only while "Custom patterns" is on.
        </Notice>
      )}
      <SaveConflictNotice conflict={form.conflict} />
      {save.error && <AlertLine>Save failed. {save.error}</AlertLine>}
      <div className="row">
        <Button variant="primary" busy={save.busy && "Saving..."} onClick={submit}>
          Save settings
        </Button>
        <span className="report-tone--good" role="status">
          {save.saved && "Saved."}
        </span>
        {save.isUnsaved && !save.busy && <span className="note">Not saved yet.</span>}
      </div>
    </>
  );
}

/**
 * Until a profile has been saved, a notice says that a save will affect every account's messages.
 * `loaded.reload` goes to the form as `onSaved`, which also brings `saved` up to date and so
 * removes that notice.
 */
export default function DlpAdmin() {
  const loaded = useLoad(loadDlpProfile);
  return (
    <ReportPage
      title="Data Loss Prevention"
      lead="Configure what sensitive data the service redacts before it reaches a vendor. Pictures and PDFs are not searched, nor what Corvane Desktop sends to a vendor that is connected there."
    >
      <ReportState of={loaded}>
        {({ profile, saved, finds_names }) => (
          <>
            {!saved && <Notice>Once you save these settings, they act on every account's messages.</Notice>}
            <DlpForm profile={profile} findsNames={finds_names} onSaved={loaded.reload} />
          </>
        )}
      </ReportState>
    </ReportPage>
  );
}
