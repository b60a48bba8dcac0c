/** The model that the user wishes to answer, as a note in this browser. */
import { LocalPanel } from "./local/LocalPanel.tsx";
import { AUTOMATIC_MODEL, VendorModelPicker } from "./local/VendorModelPicker.tsx";
import { SettingsCard, SettingsRow } from "./parts/index.ts";

export default function AnswerModel() {
  return (
    <LocalPanel
      title="Answer model"
      subtitle="The primary model that writes your response. Auto lets Corvane pick per-prompt."
      storageKey="answer_model"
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
