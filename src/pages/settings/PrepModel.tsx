/** The model that the user wishes to prepare prompts, as a note in this browser. */
import { advancedAddress } from "../../lib/navigation/homes.ts";
import { LocalPanel } from "./local/LocalPanel.tsx";
import { AUTOMATIC_MODEL, VendorModelPicker } from "./local/VendorModelPicker.tsx";
import { SettingsCard, SettingsRow } from "./parts/index.ts";

/**
 * Lets the user choose a vendor and model for preparing prompts, starting from `AUTOMATIC_MODEL`.
 * `LocalPanel` keeps the choice under "prep_model" and passes it in with `change`. The choice is
 * spread straight onto the picker, so its field names must match the picker's props, and the
 * default must have the same shape.
 */
export default function PrepModel() {
  return (
    <LocalPanel
      title="Preparation model"
      subtitle="A small, fast model that prepares your prompt — adds context, redacts secrets, classifies intent — before the main answer model runs."
      storageKey="prep_model"
      working={{ label: "“Clean up my prompts before sending” in Context", path: advancedAddress("context") }}
      defaults={AUTOMATIC_MODEL}
    >
      {(choice, change) => (
        <SettingsCard
          title="Vendor & model"
          hint="Auto uses the server default. Pick a specific small model if you want predictable prep costs."
        >
          <SettingsRow label="Preparation model">
            <VendorModelPicker {...choice} onChange={change} />
          </SettingsRow>
        </SettingsCard>
      )}
    </LocalPanel>
  );
}
