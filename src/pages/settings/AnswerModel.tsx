/** The model that the user wishes to answer, as a note in this browser. */
import { settingsAddress } from "../../lib/navigation/homes.ts";
import { LocalPanel } from "./local/LocalPanel.tsx";
import { AUTOMATIC_MODEL, VendorModelPicker } from "./local/VendorModelPicker.tsx";
import { SettingsCard, SettingsRow } from "./parts/index.ts";

export default function AnswerModel() {
  return (
    <LocalPanel
      title="Answer model"
      subtitle="The primary model that writes your response. Auto lets Corvane pick per-prompt."
      storageKey="answer_model"
      working={{ label: "the default model in Chat defaults", path: settingsAddress("chat", "defaults") }}
      defaults={AUTOMATIC_MODEL}
    >
      {(choice, change) => (
        <SettingsCard title="Vendor & model">
          <SettingsRow label="Answer model">
            <VendorModelPicker {...choice} onChange={change} />
          </SettingsRow>
        </SettingsCard>
      )}
    </LocalPanel>
  );
}
