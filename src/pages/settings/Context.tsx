/** What the assistant knows about the user, how it answers, what it has learned, and where all that lies. */
import { useState } from "react";
import { AiPreferencesForm } from "./context/AiPreferencesForm.tsx";
import { GuidelinesEditor } from "./context/GuidelinesEditor.tsx";
import { KnowledgeGraphBrowser } from "./context/KnowledgeGraphBrowser.tsx";
import { LearningTab } from "./context/LearningTab.tsx";
import { SettingsPage } from "./parts/index.ts";
import { StorageModeSection } from "./storage/StorageModeSection.tsx";
import { SyncSettingsSection } from "./storage/SyncSettingsSection.tsx";

export default function Context() {
  // Serves as the `key` of `LearningTab`. When the preferences form reports that telemetry was
  // cleared, the count goes from 0 to 1, and React takes the new key for another component: the
  // old tab is unmounted with its state and a fresh one mounted. Without it the tab would keep
  // what it held before the clearing.
  const [clearings, setClearings] = useState(0);
  return (
    <SettingsPage
      title="Context and synchronization"
      subtitle="How Corvane builds your context, what it learns, and where it's stored."
    >
      <KnowledgeGraphBrowser />
      <AiPreferencesForm onTelemetryCleared={() => setClearings(clearings + 1)} />
      <GuidelinesEditor />
      <LearningTab key={clearings} />
      <SyncSettingsSection />
      <StorageModeSection />
    </SettingsPage>
  );
}
