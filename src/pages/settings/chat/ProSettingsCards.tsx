/** The cards of the generation settings, which are kept in this browser and read by nothing else. */
import { Link } from "react-router";
import { readCount } from "#common/amounts.ts";
import { Checkbox, Notice, SvgIcon, SwitchRow } from "#ui/index.ts";
import { advancedAddress } from "../../../lib/navigation/homes.ts";
import { SegmentedControl, SettingsCard, SettingsRow, SettingsSlider } from "../parts/index.ts";
import { LOCAL_ONLY_NOTE } from "../parts/texts.ts";
import { CHAT_PRESETS, findActivePreset, type ProSettings } from "./proSettings.ts";

/**
 * Draws the generation settings as cards and holds no state of its own. Every value comes from the
 * settings prop, and each control reports its edit through change as an object with just the
 * fields it touches. Only a preset tile hands over a whole set at once. The two row helpers inside
 * the component build the rows that differ only in label, field and options, while temperature,
 * top-p and the token limit are written out because each has its own range or its own empty state.
 */
const AUTO_TEMPERATURE = 0.7;

/**
 * The fields whose value is one string out of a short list. A field named here can be passed to
 * choiceRow, which reads and writes it under the same key.
 */
type ChoiceField = "routing" | "webSearch" | "format" | "piiDetection" | "auditLevel";

export function ProSettingsCards({
  settings,
  change,
}: {
  settings: ProSettings;
  /**
   * Takes a partial set, so the owner has to merge it over the current settings; replacing them
   * with it would lose the other fields.
   */
  change(fields: Partial<ProSettings>): void;
}) {
  // Found anew on each render and compared by identity below, so a tile stays pressed only while
  // the settings match its preset. With no match this is undefined and no tile is pressed.
  const active = findActivePreset(settings);

  // Picking "json" in the Format row calls change({ format: "json" }). The settings type these
  // fields as plain strings, so the compiler does not notice an option that is spelled differently
  // from the value a preset uses, such as "council".
  const choiceRow = (label: string, field: ChoiceField, options: string[]) => (
    <SettingsRow label={label}>
      <SegmentedControl
        ariaLabel={label}
        options={options}
        value={settings[field]}
        onChange={(value) => change({ [field]: value })}
      />
    </SettingsRow>
  );
  // A missing value shows as on. This matters for codeExec, which has no default and stays
  // undefined until the user flips its switch.
  const switchRow = (label: string, field: "codeExec" | "stream" | "citations") => (
    <SwitchRow title={label} checked={settings[field] ?? true} onChange={(on) => change({ [field]: on })} />
  );

  // While Auto is on, the slider is locked and shows 0.7, but the chosen temperature stays in the
  // settings and comes back when Auto is switched off. An emptied token field is kept as null and
  // drawn as an empty string, so the input stays controlled; other entries are rounded to a whole
  // number.
  return (
    <>
      <SettingsCard title="Presets">
        <Notice title="The presets and everything below them">
          {LOCAL_ONLY_NOTE} The settings that do are{" "}
          <Link to={advancedAddress("context")}>
            the AI mode and “Default behavior for every prompt” in Context
          </Link>
          .
        </Notice>
        <div className="settings-tiles">
          {CHAT_PRESETS.map((preset) => (
            <button
              key={preset.id}
              type="button"
              className="settings-tile"
              aria-pressed={preset === active}
              onClick={() => change(preset.settings)}
            >
              <strong className="row">
                <SvgIcon of={preset.icon} small /> {preset.label}
              </strong>
              <span className="note">{preset.sub}</span>
            </button>
          ))}
        </div>
      </SettingsCard>
      <SettingsCard title="Generation">
        <SettingsRow label="Temperature">
          <Checkbox
            checked={settings.temperatureAuto}
            onChange={(event) => change({ temperatureAuto: event.target.checked })}
          >
            Auto
          </Checkbox>
          <SettingsSlider
            ariaLabel="Temperature"
            min={0}
            max={2}
            step={0.01}
            disabled={settings.temperatureAuto}
            value={settings.temperatureAuto ? AUTO_TEMPERATURE : settings.temperature}
            onChange={(temperature) => change({ temperature })}
          />
        </SettingsRow>
        <SettingsRow label="Top-p">
          <SettingsSlider
            ariaLabel="Top-p"
            min={0}
            max={1}
            step={0.01}
            value={settings.topP}
            onChange={(topP) => change({ topP })}
          />
        </SettingsRow>
        <SettingsRow label="Max tokens">
          <input
            className="input settings-number"
            type="number"
            aria-label="Max tokens"
            min={100}
            max={32_000}
            step={100}
            value={settings.maxTokens ?? ""}
            onChange={({ target }) =>
              change({ maxTokens: target.value === "" ? null : Math.round(readCount(target.value)) })
            }
          />
        </SettingsRow>
      </SettingsCard>
      <SettingsCard title="Routing">
        {choiceRow("Strategy", "routing", ["single", "council", "debate"])}
      </SettingsCard>
      <SettingsCard title="Tools">
        {choiceRow("Web search", "webSearch", ["off", "auto", "always"])}
        {switchRow("Code execution", "codeExec")}
      </SettingsCard>
      <SettingsCard title="Output">
        {choiceRow("Format", "format", ["text", "markdown", "json"])}
        {switchRow("Stream", "stream")}
        {switchRow("Citations", "citations")}
      </SettingsCard>
      <SettingsCard title="Privacy">
        {choiceRow("Personal information detection", "piiDetection", ["off", "flag", "redact"])}
        {choiceRow("Audit level", "auditLevel", ["off", "basic", "full"])}
      </SettingsCard>
    </>
  );
}
