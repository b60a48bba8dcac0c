/** Chooses a vendor and, within it, a model. An empty model is the automatic choice. */
import { Select } from "#ui/index.ts";
import { modelName } from "../../../lib/chat/modelLabels.ts";
import { useModelPreferences } from "../../../lib/preferences/useModelPreferences.ts";
import { listVendorChoices, type VendorChoice } from "./vendorChoices.ts";

/**
 * Two linked selects edit one vendor and model pair that the parent owns; nothing is kept here.
 * Picking a vendor reports it with an empty model, so a model never stays behind under another
 * vendor. Picking a model reports it together with the current vendor. The model select appears
 * only while the preferences offer that vendor at least one model that isn't secondary.
 */
export const AUTOMATIC_VENDOR: VendorChoice = ["auto", "Auto (we pick)"];

export interface VendorModel {
  vendor: string;
  model: string;
}

export const AUTOMATIC_MODEL: VendorModel = { vendor: "auto", model: "" };

export function VendorModelPicker({
  vendor,
  model,
  onChange,
}: VendorModel & { onChange(choice: VendorModel): void }) {
  const { availableModels } = useModelPreferences();
  // `available` isn't tested, so a vendor's models can be picked even while they can't answer.
  const models = availableModels.filter((offered) => offered.vendor === vendor && !offered.secondary);
  return (
    <>
      <Select
        aria-label="Vendor"
        value={vendor}
        options={[AUTOMATIC_VENDOR, ...listVendorChoices(availableModels)]}
        onPick={(picked) => onChange({ vendor: picked, model: "" })}
      />
      {models.length > 0 && (
        <Select
          aria-label="Model"
          value={model}
          options={[
            ["", "— Auto —"],
            ...models.map((offered) => [offered.model_id, modelName(offered)] as const),
          ]}
          onPick={(picked) => onChange({ vendor, model: picked })}
        />
      )}
    </>
  );
}
