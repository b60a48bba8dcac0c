/** Where copies of the user's conversations go, and what they have contributed to evaluations. */
import { EvalDatasetsPanel } from "./data/EvalDatasetsPanel.tsx";
import { SettingsCard, SettingsPage } from "./parts/index.ts";
import { CustomStorageSection } from "./storage/CustomStorageSection.tsx";

export default function Data() {
  return (
    <SettingsPage title="Your data" subtitle="Bring-your-own storage and model evaluation data.">
      <CustomStorageSection />
      <SettingsCard
        title="Model evaluation data"
        hint="Anonymized samples, where a service collects them in Smart mode. You can revoke consent and delete all data at any time."
      >
        <EvalDatasetsPanel />
      </SettingsCard>
    </SettingsPage>
  );
}
