/** The profile of data-loss prevention. Its form exists only after a load, so defaults can never replace a saved profile. */
import { useState } from "react";
import type { DlpProfile } from "#common/api/admin/dlp.ts";
import { AlertLine, Button, Notice, useLoad, useSave } from "#ui/index.ts";
import { ReportPage, ReportSection, ReportState } from "../../components/report/index.ts";
import { loadDlpProfile, saveDlpProfile } from "./api.ts";
import { CustomPatterns } from "./dlp/CustomPatterns.tsx";
import { DlpTiers } from "./dlp/DlpTiers.tsx";
import { RedactionTest } from "./dlp/RedactionTest.tsx";

const readTerms = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

interface DlpFormProps {
  readonly profile: DlpProfile;
  readonly findsNames: boolean;
  onSaved(profile: DlpProfile): void;
}

function DlpForm({ profile, findsNames, onSaved }: DlpFormProps) {
  const [tiers, setTiers] = useState(profile.tiers);
  const [customPatterns, setPatterns] = useState(profile.customPatterns);
  const [denyText, setDenyText] = useState(profile.customDenylist.join("\n"));
  const save = useSave(3000);
  const edited = { tiers, customPatterns, customDenylist: readTerms(denyText) };
  const hasIdleRules = !tiers.includes("custom") && customPatterns.length + edited.customDenylist.length > 0;

  return (
    <>
      <DlpTiers tiers={tiers} findsNames={findsNames} onChange={setTiers} />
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
          value={denyText}
          onChange={(event) => setDenyText(event.target.value)}
        />
      </ReportSection>
      <CustomPatterns patterns={customPatterns} onChange={setPatterns} />
      <RedactionTest />
      {hasIdleRules && (
        <Notice kind="warning">
          The deny list and your patterns act only while "Custom patterns" is on.
        </Notice>
      )}
      {save.error && <AlertLine>Save failed. {save.error}</AlertLine>}
      <div className="row">
        <Button
          variant="primary"
          busy={save.busy && "Saving..."}
          onClick={() => save.run(() => saveDlpProfile(edited).then(() => onSaved(edited)))}
        >
          Save settings
        </Button>
        <span className="report-tone--good" role="status">
          {save.saved && "Saved."}
        </span>
      </div>
    </>
  );
}

export default function DlpAdmin() {
  const loaded = useLoad(loadDlpProfile);
  return (
    <ReportPage
      title="Data Loss Prevention"
      lead="Configure what sensitive data the service redacts before it reaches a vendor. Pictures and PDFs are not searched."
    >
      <ReportState of={loaded}>
        {({ profile, saved, finds_names }) => (
          <>
            {!saved && <Notice>Once you save these settings, they act on every account's messages.</Notice>}
            <DlpForm
              profile={profile}
              findsNames={finds_names}
              onSaved={(next) => loaded.setData({ profile: next, saved: true, finds_names })}
            />
          </>
        )}
      </ReportState>
    </ReportPage>
  );
}
