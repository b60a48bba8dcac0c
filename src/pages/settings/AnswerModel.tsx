/** The account's default model: who answers where nothing else is picked. */
import { Link } from "react-router";
import { type AccountPreferences, parseAIPreference } from "#common/preferences.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Notice, Select, useLoad } from "#ui/index.ts";
import { modelName } from "../../lib/chat/modelLabels.ts";
import { useRecordForm } from "../../lib/drafts/useRecordForm.ts";
import { advancedAddress } from "../../lib/navigation/homes.ts";
import { loadPreferencesWithModels, type PreferenceChange, savePreferences } from "./api.ts";
import { AI_MODES } from "./context/aiPreferences.ts";
import { AUTOMATIC_VENDOR } from "./local/VendorModelPicker.tsx";
import { canAnswer, listVendorChoices } from "./local/vendorChoices.ts";
import { FormEnd, SettingsCard, SettingsPage, SettingsRow, WhenLoaded } from "./parts/index.ts";

/**
 * Edits go into the form's values, while `stored` stays as it was loaded. The vendor and model
 * lists are worked out anew from `models` on each render, so they follow the choice at once.
 */
function AnswerModelForm({ stored, models }: Awaited<ReturnType<typeof loadPreferencesWithModels>>) {
  const form = useRecordForm(
    "settings:answer-model",
    stored,
    (change: Partial<AccountPreferences>) => savePreferences(change as PreferenceChange),
    2000,
  );
  // Without a `default_model` the choice is automatic: the vendor list shows “auto”, and the model
  // list and both warnings are left out.
  const { default_model: chosen } = form.values;
  const listOf = (vendor: string) => models.filter((model) => model.vendor === vendor && !model.secondary);
  // Another page may have set one that is not offered here.
  const vendors = listVendorChoices(models, chosen ? [chosen.vendor] : []).filter(
    ([id]) => id === chosen?.vendor || listOf(id).length > 0,
  );
  const offered = chosen ? listOf(chosen.vendor) : [];
  // A chosen model may be missing from the list, for instance because it is a secondary one. Its
  // bare id is then put in front of the options, so that the select can still show what is set.
  const isOffered = offered.some(({ model_id }) => model_id === chosen?.model_id);
  // The mode comes from `stored` and not from the form's values, because this form changes nothing
  // but `default_model`.
  const { mode } = parseAIPreference(stored.ai_preference);
  /** It holds over this choice. */
  const aiMode = AI_MODES.find(({ value }) => value === mode && value !== "multi-auto");

  // A model belongs to its vendor, so a new vendor can't keep the old model and starts with the
  // first one listed. “auto” has no models of its own: `listOf` gives an empty list, `first` is
  // undefined, and null is set, which means automatic.
  function pickVendor(vendor: string) {
    const [first] = listOf(vendor);
    form.change({ default_model: first ? { vendor, model_id: first.model_id } : null });
  }

  // The two warnings are independent and can stand together. The one about a lacking key leaves
  // out “ollama”.
  return (
    <>
      <SettingsCard title="Vendor & model">
        <SettingsRow label="Answer model">
          <Select<string>
            aria-label="Vendor"
            value={chosen?.vendor ?? "auto"}
            options={[AUTOMATIC_VENDOR, ...vendors]}
            onPick={pickVendor}
          />
          {chosen && (
            <Select<string>
              aria-label="Model"
              value={chosen.model_id}
              options={[
                ...(isOffered ? [] : [[chosen.model_id, chosen.model_id] as const]),
                ...offered.map((model) => [model.model_id, modelName(model)] as const),
              ]}
              onPick={(model_id) => form.change({ default_model: { vendor: chosen.vendor, model_id } })}
            />
          )}
        </SettingsRow>
        {chosen && aiMode && (
          <Notice kind="warning">
            Your AI mode, “{aiMode.title}”, decides who gets your chats on the web, whatever you choose here.
            Set it to “Auto” under <Link to={advancedAddress("context")}>Context and synchronization</Link> to
            have this model answer.
          </Notice>
        )}
        {chosen && chosen.vendor !== "ollama" && !canAnswer(models, chosen.vendor) && (
          <Notice kind="warning">
            {vendorLabel(chosen.vendor)} has no key here, so another vendor answers. Add one under{" "}
            <Link to="/app/settings/plan?section=providers">Model vendors</Link>.
          </Notice>
        )}
      </SettingsCard>
      <FormEnd form={form} savedLabel="✓ Saved">
        Save
      </FormEnd>
    </>
  );
}

/**
 * The form is mounted only when the load has succeeded, so `stored` and `models` are there from
 * its first render and it needs no state for loading.
 */
export default function AnswerModel() {
  const choice = useLoad(loadPreferencesWithModels);
  return (
    <SettingsPage
      title="Answer model"
      subtitle="The primary model that writes your response. Auto lets Corvane pick per-prompt."
    >
      <WhenLoaded query={choice} what="your answer model">
        {(loaded) => <AnswerModelForm {...loaded} />}
      </WhenLoaded>
    </SettingsPage>
  );
}
