/** How a model is chosen and how it answers, for every conversation of the account. */

import { useState } from "react";
import { Link } from "react-router";
import { formatAIPreference, PROMPT_DEFAULT_KEYS } from "#common/preferences.ts";
import { Button, ChoiceList, Select, SwitchRow, useAction, useLoad } from "#ui/index.ts";
import { loadLockedPrefs } from "../../../lib/chat/teamLocks.ts";
import { useRecordForm } from "../../../lib/drafts/useRecordForm.ts";
import {
  clearRoutingTelemetry,
  loadAppPrefs,
  loadPreferencesWithModels,
  type PreferenceChange,
  savePreferences,
} from "../api.ts";
import { FavoritesManager } from "../chat/FavoritesManager.tsx";
import { canAnswer, listVendorChoices } from "../local/vendorChoices.ts";
import { ErrorLine, FormEnd, SettingsCard, SettingsRow, WhenLoaded } from "../parts/index.ts";
import {
  AI_MODES,
  POLICY_NOTE,
  PROMPT_DEFAULT_LABELS,
  QUALITY_SWITCHES,
  RESPONSE_STYLE_CHOICES,
  toFormValues,
} from "./aiPreferences.ts";

/**
 * Loads the account's preferences together with the known models and edits them in one form with a
 * shared save bar. The stored record passes through toFormValues for display, while edits go back
 * into the form in the stored shape, so that saving sends what the server expects. Team locks and
 * the plan approval are loaded separately and only shown. Clearing the routing telemetry stands
 * apart from the form: it takes effect at once, needs no saving, and tells the parent through the
 * callback that all these components pass along.
 */
interface Props {
  onTelemetryCleared(): void;
}

function CrowdWisdomPanel({ onTelemetryCleared }: Props) {
  // Stays true until the panel is mounted again, which keeps the button disabled after a success.
  const [cleared, setCleared] = useState(false);
  const { busy, error, run } = useAction();
  const clear = async () => {
    // A falsy result means that the clearing failed. Returning here keeps the button usable for
    // another try and spares the parent a notice about something that did not happen; the message
    // appears in the error line.
    if (!(await run(clearRoutingTelemetry, "Failed to clear telemetry. Try again."))) return;
    setCleared(true);
    onTelemetryCleared();
  };
  return (
    <SettingsCard
      title="Routing signals"
      hint={
        <>
          Corvane keeps routing signals for a quality estimator. On this service they steer your own routing
          alone, and count without your name on the Evaluations page. This is default-on and essential to how
          the router works.
          <strong> Your conversations, prompts, and answers are never shared.</strong>
        </>
      }
    >
      <div className="note">
        <p>✓ Kept: which AI was used, latency, cost, your satisfaction signal (accept/reject/re-ask)</p>
        <p>✗ Never shared: your prompts, AI responses, or any conversation content</p>
      </div>
      <ErrorLine text={error} />
      <div className="row">
        <Button variant="danger" disabled={cleared} busy={busy && "Clearing..."} onClick={clear}>
          {cleared ? "✓ Cleared" : "Clear my routing telemetry"}
        </Button>
        <span className="note">
          GDPR Art. 17 — deletes stored routing events for your account. Your calls and what they cost stay
          under Usage.
        </span>
      </div>
    </SettingsCard>
  );
}

/**
 * Keyed by the stored policy values, so a new policy needs an entry here to have a label.
 */
const PLAN_EXECUTIONS = { never: "Auto-approve", risky: "Risky steps only", always: "Approve every plan" };

/** The plan approval that the chat obeys. */
function PlanExecution() {
  const { data } = useLoad(loadAppPrefs);
  // An account that never chose a policy reads as "Risky steps only". The ellipsis stands for as
  // long as there is no data.
  return data ? PLAN_EXECUTIONS[data.prefs.plan_approval_policy ?? "risky"] : "…";
}

function Form({
  stored,
  models,
  onTelemetryCleared,
}: Props & Awaited<ReturnType<typeof loadPreferencesWithModels>>) {
  // Collects the edits and hands them to savePreferences. The cast is needed because the form's
  // type for a change is not the one that the call takes.
  const form = useRecordForm(
    "settings:ai-preferences",
    stored,
    (change) => savePreferences(change as PreferenceChange),
    2500,
  );
  // Empty until the locks have arrived, so the lookup with "in" below works from the first render
  // and simply finds no lock.
  const { data: locked = {} } = useLoad(() => loadLockedPrefs());
  const { change } = form;
  // For display only. What is written goes through change in the stored shape: mode and vendor,
  // two values here, are joined again into the single ai_preference.
  const values = toFormValues(form.values);
  const { mode, vendor } = values;
  // Whoever turns to one AI should get an answer from it.
  const answering = models.find((model) => model.available)?.vendor ?? vendor;
  // The vendor that goes along when a mode is picked. Suppose the mode is not a solo one, the
  // stored vendor can't answer, and the first available model belongs to another vendor: that
  // other vendor is proposed. In a solo mode the vendor was the user's own choice and is kept even
  // if it can't answer now. With no model available, the stored vendor remains.
  const proposed = mode.startsWith("solo") || canAnswer(models, vendor) ? vendor : answering;

  // Each prompt default is saved as part of one object, so a switch copies the form's current set
  // before changing its key; sending the key alone would drop the others, including edits not
  // saved yet. A lock changes just the note: the switch still shows and edits the user's own
  // choice. The lock's note is spread after the policy note and therefore replaces it when both
  // apply. The vendor row exists only in solo modes, and picking there keeps the mode.
  return (
    <div className="settings-stack">
      <SettingsCard title="AI mode" hint="How should Corvane choose which AI to use?">
        <ChoiceList
          label="AI mode"
          value={mode}
          options={AI_MODES}
          onPick={(picked) => change({ ai_preference: formatAIPreference(picked, proposed) })}
        />
        {mode.startsWith("solo") && (
          <SettingsRow label="Preferred vendor">
            <Select<string>
              aria-label="Preferred vendor"
              value={vendor}
              options={listVendorChoices(models, [vendor])}
              onPick={(picked) => change({ ai_preference: formatAIPreference(mode, picked) })}
            />
          </SettingsRow>
        )}
      </SettingsCard>
      <SettingsCard title="Response style" hint="How detailed should AI responses be by default?">
        <ChoiceList
          label="Response style"
          value={values.response_style}
          options={RESPONSE_STYLE_CHOICES}
          onPick={(response_style) => change({ response_style })}
        />
      </SettingsCard>
      <SettingsCard title="Preview & prompt quality">
        {QUALITY_SWITCHES.map(({ field, ...texts }) => (
          <SwitchRow
            key={field}
            {...texts}
            checked={values[field]}
            onChange={(on) => change({ [field]: on })}
          />
        ))}
      </SettingsCard>
      <FavoritesManager />
      <SettingsCard
        title="Custom instructions"
        hint="Corvane will include these instructions in every conversation. Use this to set your preferred style, language, role, or any context you always want the AI to have."
      >
        <textarea
          className="input"
          aria-label="Custom instructions"
          rows={4}
          placeholder="e.g. I am a nurse in Lyon. Answer in plain English and use metric units."
          value={values.system_prompt}
          onChange={(event) => change({ system_prompt: event.target.value })}
        />
      </SettingsCard>
      <SettingsCard
        title="Default behavior for every prompt"
        hint="Corvane will apply these on every prompt unless you override them in the Chat toolbar. A family, team or org admin can lock some of these. Without context from history, a chat here also goes without its own earlier messages and files. Corvane Desktop saves its chats as the “Save” box beside them says."
      >
        {PROMPT_DEFAULT_KEYS.map((key) => (
          <SwitchRow
            key={key}
            title={PROMPT_DEFAULT_LABELS[key]}
            {...(key === "applyPolicy" && { note: POLICY_NOTE })}
            {...(key in locked && { note: "Your team has locked this on, whatever you choose here." })}
            checked={values.prompt_defaults[key]}
            onChange={(on) => change({ prompt_defaults: { ...form.values.prompt_defaults, [key]: on } })}
          />
        ))}
        <p className="settings-row note">
          Plan execution: <PlanExecution />
          <Link to="/app/settings/chat?section=defaults">Manage in Chat defaults →</Link>
        </p>
      </SettingsCard>
      <CrowdWisdomPanel onTelemetryCleared={onTelemetryCleared} />
      <div className="stack settings-save-bar">
        <FormEnd form={form}>Save preferences</FormEnd>
      </div>
    </div>
  );
}

/**
 * Keeps loading apart from editing. The inner form is rendered from the loaded result, so its
 * hooks start with a stored record and need no case for missing data.
 */
export function AiPreferencesForm(props: Props) {
  const preferences = useLoad(loadPreferencesWithModels);
  return (
    <WhenLoaded query={preferences} what="your AI preferences">
      {(loaded) => <Form {...loaded} {...props} />}
    </WhenLoaded>
  );
}
