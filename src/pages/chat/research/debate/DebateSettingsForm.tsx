/** Who debates, for how long, and with what context. */
import { X } from "lucide-react";
import {
  AmountField,
  Checkbox,
  ChoiceList,
  Disclosure,
  IconButton,
  type Loaded,
  Segments,
  Select,
  Slider,
  SwitchRow,
  TextField,
  useLoad,
} from "#ui/index.ts";
import { QueryError } from "../../../../components/QueryError.tsx";
import type { ModelDescriptor } from "../../../../lib/preferences/modelFilter.ts";
import { listDebateRoles } from "../api.ts";
import { ModelChipPicker } from "./ModelChipPicker.tsx";
import { CONTEXT_LAYERS, type DebateSettings } from "./settings.ts";

const STRATEGIES = [
  { value: "auto", label: "Auto" },
  { value: "policy", label: "Policy" },
  { value: "manual", label: "Manual" },
] as const;

const POLICY_DOMAINS = [
  { value: "code", title: "Code" },
  { value: "legal", title: "Legal" },
  { value: "strategy", title: "Strategy" },
  { value: "general", title: "General" },
] as const;

interface Props {
  settings: DebateSettings;
  models: Loaded<ModelDescriptor[]>;
  /**
   * Takes only the fields that changed, and the owner merges them into the settings. Nested values
   * such as `maxRounds` and `roles` are sent whole, so a shallow merge is enough.
   */
  onChange(change: Partial<DebateSettings>): void;
}

/**
 * Keeps no settings itself; it reads them from the props and reports each edit through `onChange`.
 * The strategy decides which block is shown, and switching it changes only that field, so what was
 * entered under another strategy is still there on return.
 */
export function DebateSettingsForm(props: Props) {
  const { settings, onChange } = props;
  const { strategy, contextLayers, rawMode } = settings;
  // Loaded whichever strategy is picked, but the error and the roles are used only under "manual".
  // Until they arrive, or if loading fails, participants have just "No role" to choose from.
  const roles = useLoad(listDebateRoles);
  // Raw mode disables the layer checkboxes without clearing them, so the same layers are ticked
  // when it is switched off. A newly ticked layer goes to the end of the list, which makes its
  // order that of ticking and not that of the checkboxes.
  return (
    <div className="research-form">
      <Segments
        legend="Strategy"
        value={strategy}
        options={STRATEGIES}
        onPick={(picked) => onChange({ strategy: picked })}
      />
      {strategy === "auto" && <ConstraintEnvelope {...props} />}
      {strategy === "policy" && (
        <div>
          <p className="field__label">Domain</p>
          <ChoiceList
            label="Domain"
            value={settings.domain || undefined}
            options={POLICY_DOMAINS}
            onPick={(domain) => onChange({ domain })}
          />
        </div>
      )}
      {strategy === "manual" && (
        <>
          <QueryError error={roles.error} onRetry={roles.reload} what="the roles" />
          <Participants {...props} roles={roles.data?.roles ?? []} />
        </>
      )}
      {strategy !== "auto" && <MaxRounds {...props} />}
      <fieldset className="debate-layers" disabled={rawMode}>
        <legend className="field__label">Context layers</legend>
        {CONTEXT_LAYERS.map(([layer, label]) => (
          <Checkbox
            key={layer}
            checked={contextLayers.includes(layer)}
            onChange={({ target }) =>
              onChange({
                contextLayers: target.checked
                  ? [...contextLayers, layer]
                  : contextLayers.filter((id) => id !== layer),
              })
            }
          >
            {label}
          </Checkbox>
        ))}
      </fieldset>
      <SwitchRow
        title="Raw mode — disable all context layers"
        note={rawMode ? "Raw mode overrides context layer settings." : ""}
        checked={rawMode}
        onChange={(on) => onChange({ rawMode: on })}
      />
    </div>
  );
}

/**
 * Each strategy has its own number of rounds. Moving the slider from 3 to 5 under "policy"
 * replaces that entry alone, and the spread carries the others along. Under "auto" the slider sits
 * inside the constraint envelope, otherwise directly in the form.
 */
function MaxRounds({ settings: { strategy, maxRounds }, onChange }: Props) {
  return (
    <Slider
      label="Max rounds"
      min={1}
      max={10}
      value={maxRounds[strategy]}
      onChange={(rounds) => onChange({ maxRounds: { ...maxRounds, [strategy]: rounds } })}
    />
  );
}

function ConstraintEnvelope(props: Props) {
  const { settings, models, onChange } = props;
  // Models from both lists are withheld from both pickers, so a model can't be picked as required
  // and forbidden at once. It is offered again when it leaves the list it is in.
  const taken = [...settings.requiredModels, ...settings.forbiddenModels];
  // The set removes repeated model ids. While the models are not loaded it is built from
  // undefined, which gives an empty set and so nothing to offer.
  const offered = [...new Set(models.data?.map(({ model_id }) => model_id))].filter(
    (id) => !taken.includes(id),
  );
  // Builds the props that both number fields share, with `name` choosing the setting that is read
  // and written.
  const numberField = (name: "participantsMin" | "participantsMax") => ({
    type: "number",
    value: settings[name],
    // Passes on the raw string of the input, so a cleared field is stored as an empty string and
    // not as 0.
    onChange: ({ target }: { target: { value: string } }) => onChange({ [name]: target.value }),
  });
  return (
    <Disclosure summary="Constraint envelope">
      <div className="research-form debate-envelope">
        <AmountField
          label="Cost ceiling (USD)"
          range={{ min: 0 }}
          placeholder="No cap"
          value={settings.costCeiling}
          onChange={(costCeiling) => onChange({ costCeiling })}
        />
        <MaxRounds {...props} />
        <div className="debate-pair">
          <TextField label="Min participants" min={2} max={6} {...numberField("participantsMin")} />
          <TextField label="Max participants" min={2} max={6} {...numberField("participantsMax")} />
        </div>
        <ModelChipPicker
          label="Required models"
          chosen={settings.requiredModels}
          offered={offered}
          onChange={(requiredModels) => onChange({ requiredModels })}
        />
        <ModelChipPicker
          label="Forbidden models"
          chosen={settings.forbiddenModels}
          offered={offered}
          onChange={(forbiddenModels) => onChange({ forbiddenModels })}
        />
      </div>
    </Disclosure>
  );
}

function Participants({
  settings,
  models,
  roles,
  onChange,
}: Props & { roles: readonly { id: string; name: string }[] }) {
  // The ids serve as React keys and removal drops every match, so they must be unique. The picker
  // sees to that by offering only models that are not taking part yet.
  const { participants } = settings;
  // Maps each model id to its label, or to the id itself where the label is empty. It names the
  // rows and also fills the picker. A participant whose model is not in the list keeps its row,
  // under its bare id.
  const names = new Map(models.data?.map(({ model_id, label }) => [model_id, label || model_id]));
  // Removing a participant leaves its entry in `roles`, so the same model has its former role when
  // it is added again. The picker's value is fixed at the empty string, which keeps it on its
  // prompt after each addition. "Loading…" replaces it only while there is no data at all, not
  // during a reload.
  return (
    <fieldset className="stack">
      <legend className="field__label">Participants</legend>
      {participants.map((id) => (
        <div key={id} className="debate-participant">
          <span>{names.get(id) ?? id}</span>
          <Select
            aria-label="Role for this participant"
            value={settings.roles[id] ?? ""}
            options={[["", "No role"], ...roles.map((role) => [role.id, role.name] as const)]}
            onPick={(role) => onChange({ roles: { ...settings.roles, [id]: role } })}
          />
          <IconButton
            label={`Remove ${id}`}
            icon={X}
            onClick={() => onChange({ participants: participants.filter((other) => other !== id) })}
          />
        </div>
      ))}
      {models.loading && !models.data ? (
        <p className="note">Loading…</p>
      ) : (
        <Select
          aria-label="Add participant"
          value=""
          options={[["", "+ Add participant…"], ...[...names].filter(([id]) => !participants.includes(id))]}
          onPick={(id) => onChange({ participants: [...participants, id] })}
        />
      )}
    </fieldset>
  );
}
