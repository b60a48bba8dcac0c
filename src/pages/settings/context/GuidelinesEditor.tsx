/** The user's personal guidelines: six emphases, four free texts, and how much they weigh. */
import { formatDecimal } from "#common/figures.ts";
import {
  EMPHASIS_AXES,
  EMPHASIS_LEVELS,
  type EmphasisLevel,
  FREE_TEXTS,
  type FreeTextKey,
  hasActiveGuidelines,
  LONGEST_FREE_TEXT,
  RELIGION_LEVELS,
  type StoredGuidelines,
  withGuidelineDefaults,
} from "#common/guidelines.ts";
import { Notice, Slider, TextAreaField, useLoad } from "#ui/index.ts";
import { ImportExportButtons } from "../../../components/dwp/ImportExportButtons.tsx";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import { loadGuidelines, saveGuidelines } from "../api.ts";
import { FormEnd, SettingsCard, SettingsRow, WhenLoaded } from "../parts/index.ts";

/**
 * Loads the stored guidelines and lets the user edit them as one record. GuidelinesEditor waits
 * for the load and mounts Form with the result; Form gives that to useRecordForm, which supplies
 * the current values and `change`. What is shown comes from those values with defaults filled in,
 * while an edit goes back as a patch of one top-level field. The same form object then goes to
 * FormEnd, which holds the save button.
 */
const PLACEHOLDERS: Record<FreeTextKey, string> = {
  principles: "Core principles for how your AI should reason and respond…",
  vision: "Long-term vision or goal these guidelines serve…",
  hobbies: "Interests and hobbies to relate concepts to…",
  topics: "Topics you care about or want prioritized…",
};

function Form({ stored }: { stored: StoredGuidelines }) {
  const form = useRecordForm("settings:guidelines", stored, saveGuidelines);
  const { change } = form;
  // Display reads this filled-in copy, but the patches below are built from form.values. A default
  // that is merely shown is therefore not written into the record when a neighbouring field is
  // edited.
  const guidelines = withGuidelineDefaults(form.values);
  const { toggles, free_text, blend_weight } = guidelines;
  // The patch replaces `toggles` as a whole, so the other axes are spread in first and the
  // computed key then overrides one of them. Without the spread, setting one axis would drop the
  // rest. If no toggles are stored yet, spreading undefined adds nothing.
  const setLevel = (axis: string, level: EmphasisLevel) =>
    change({ toggles: { ...form.values.toggles, [axis]: level } });

  // The notice follows the form's values, so it reacts to edits before they are saved. Pressing
  // the level that is already pressed sends "off", which makes a button its own undo. The word
  // "specific" is a shorter caption; the value sent stays "tradition-specific".
  return (
    <>
      {hasActiveGuidelines(guidelines) && (
        <Notice>Guidelines active — your AI responses are shaped by these settings</Notice>
      )}
      <SettingsCard title="Emphasis Toggles">
        {EMPHASIS_AXES.map(({ key, label, description }) => (
          <SettingsRow key={key} label={label} hint={description}>
            <fieldset className="segments" aria-label={label}>
              {(key === "religion" ? RELIGION_LEVELS : EMPHASIS_LEVELS).map((level) => (
                <button
                  key={level}
                  type="button"
                  aria-pressed={level === toggles[key]}
                  onClick={() => setLevel(key, level === toggles[key] ? "off" : level)}
                >
                  {level === "tradition-specific" ? "specific" : level}
                </button>
              ))}
            </fieldset>
          </SettingsRow>
        ))}
      </SettingsCard>
      <SettingsCard title="Free-Text Guidelines">
        {FREE_TEXTS.map(({ key, label }) => (
          <TextAreaField
            key={key}
            label={label}
            rows={3}
            maxLength={LONGEST_FREE_TEXT}
            placeholder={PLACEHOLDERS[key]}
            hint={`${free_text[key].length}/${LONGEST_FREE_TEXT}`}
            value={free_text[key]}
            onChange={(event) =>
              change({ free_text: { ...form.values.free_text, [key]: event.target.value } })
            }
          />
        ))}
      </SettingsCard>
      <SettingsCard title="Blend Weight">
        <Slider
          label="Weight"
          min={0}
          max={2}
          step={0.1}
          value={blend_weight}
          valueText={`${formatDecimal(blend_weight)}×`}
          ends={["Subtle (0.5×)", "Dominant (2.0×)"]}
          hint="Controls how strongly these guidelines influence AI responses relative to other context."
          onChange={(weight) => change({ blend_weight: weight })}
        />
      </SettingsCard>
      <FormEnd form={form} failure="Save failed" variant="plain" busyLabel="Saving…">
        Save guidelines
      </FormEnd>
    </>
  );
}

/**
 * Form is rendered from the callback so that its hooks start with a loaded record. Called here
 * directly, useRecordForm would have to cope with a record that has not arrived.
 */
export function GuidelinesEditor() {
  const guidelines = useLoad(loadGuidelines);
  return (
    <div className="settings-stack">
      <header className="settings-row">
        <h2 className="named">Guidelines</h2>
        <div className="row">
          <ImportExportButtons kind="guideline" activeId={null} />
        </div>
      </header>
      <WhenLoaded query={guidelines} what="your guidelines" label="Loading…">
        {(stored) => <Form stored={stored} />}
      </WhenLoaded>
    </div>
  );
}
