/** Brings conversations from other assistants into the history: from an export, a pasted text, or a vendor's memory. */
import { useEffect, useState } from "react";
import { useSearchParams } from "react-router";
import { oneOf } from "#common/normalise.ts";
import { Tabs } from "#ui/index.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { useVault } from "../../lib/vault/useVault.ts";
import { VaultUnlockModal } from "../../lib/vault/VaultUnlockModal.tsx";
import { FinishedScreen } from "./import/FinishedScreen.tsx";
import { clearImportResult, importStore, watchImport } from "./import/importRun.ts";
import { LiveSyncTab } from "./import/LiveSyncTab.tsx";
import { PasteTab } from "./import/PasteTab.tsx";
import { RunningImport } from "./import/RunningImport.tsx";
import { SourceStage } from "./import/SourceStage.tsx";
import { type ImportWizard, useImportWizard } from "./import/useImportWizard.ts";
import { InstructionsStage, UploadStage } from "./import/VendorStages.tsx";
import "./import/import.css";

/**
 * Offers three ways to bring conversations in, and replaces them all with the finished screen once
 * importStore holds a result. The history way leads from a source through instructions or upload
 * to a running import, whose progress also lives in that store and not in the tab. The wizard and
 * the paste tab share one unlock function, and the dialog that answers it is drawn once, outside
 * the tabs.
 */
const TABS = [
  { value: "history", label: "Import history" },
  { value: "paste", label: "Paste text" },
  { value: "live-sync", label: "Live sync" },
] as const;

/**
 * Progress is checked before the wizard's stage, so a running import is on show whichever stage
 * the wizard is at, also after a change of tabs.
 */
function HistoryTab({ wizard }: { wizard: ImportWizard }) {
  const { progress, isWaiting } = importStore();
  if (progress) return <RunningImport {...progress} isWaiting={isWaiting} />;
  const { stage, vendor } = wizard;
  // The later stages need a vendor, so without one the source is asked for whatever the stage
  // says.
  if (stage === "source" || !vendor) return <SourceStage wizard={wizard} />;
  // Needs its capital letter, as JSX takes a lowercase name for an HTML tag.
  const Stage = stage === "instructions" ? InstructionsStage : UploadStage;
  return <Stage wizard={wizard} vendor={vendor} />;
}

export default function Import() {
  const [params] = useSearchParams();
  // The address counts only at the first render: ?tab=paste opens that tab, while a missing or
  // unknown value opens the history. Picking a tab later does not change the address.
  const [tab, setTab] = useState(oneOf(params.get("tab"), ["paste", "live-sync"], "history" as const));
  const vault = useVault();
  // Reads the account when called and not when drawn. In any mode but "private", or with no user,
  // it resolves to true without touching the vault.
  const unlock = async () =>
    authStore.getState().user?.encryption_mode !== "private" || vault.ensureUnlocked();
  const wizard = useImportWizard(unlock);

  const result = importStore((state) => state.result);
  useEffect(() => {
    const stopWatching = watchImport();
    return () => {
      stopWatching();
      // Seen once is enough: the next visit starts anew.
      clearImportResult();
    };
  }, []);

  // Stands after the hooks, which must run at each render. A saved paste comes here too, as it
  // sets a result of one import.
  if (result) return <FinishedScreen result={result} onMore={wizard.startOver} />;
  return (
    <div className="page flow">
      <Tabs label="Ways to import" value={tab} options={TABS} onPick={(picked) => setTab(picked)} />
      {tab === "history" && <HistoryTab wizard={wizard} />}
      {tab === "paste" && (
        <PasteTab
          unlock={unlock}
          onSaved={() => importStore.setState({ result: { imported: 1, failed: 0 } })}
        />
      )}
      {tab === "live-sync" && <LiveSyncTab />}
      <VaultUnlockModal
        open={vault.unlockModalOpen}
        onUnlock={vault.handleUnlock}
        onCancel={vault.handleCancel}
      />
    </div>
  );
}
