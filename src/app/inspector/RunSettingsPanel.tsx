/** Beside the chat: the model, temperature, length, web search and instructions that go with each turn. */
import { formatDecimal } from "#common/figures.ts";
import "./inspector.css";
import type { ReactNode } from "react";
import { AlertLine, Checkbox, Select, Slider, useLoad } from "#ui/index.ts";
import { SaveConflictNotice } from "../../components/SaveConflictNotice.tsx";
import { modelOfPin, pinOf } from "../../lib/chat/models.ts";
import { filterAvailableModels } from "../../lib/preferences/modelFilter.ts";
import { listModels } from "./api.ts";
import { useRunSettings } from "./useRunSettings.ts";

/**
 * Lets the user set what goes with each chat turn, reading and writing through `useRunSettings`.
 * The model goes through `chooseModel`, the simple settings through `change` with just the altered
 * key, and the instructions through `writeInstructions`, which has its own saving state with an
 * error to retry and a conflict to settle. The controls keep no copy of a value, so what they show
 * follows the settings.
 */
const OUTPUT_TOKENS = { min: 256, max: 8192, step: 256 };
/**
 * The limit that is set when "As long as it takes" is unticked. It lies on the slider's scale, 15
 * steps of 256 above the minimum.
 */
const USUAL_LIMIT = 4096;

/**
 * Builds the list in the order of insertion: "auto" first, then the available models, then the
 * chosen one if it is still absent. The map is keyed by pin, so two models with the same pin make
 * one option, labelled by the later one.
 */
function useModelOptions(chosen: string): [value: string, label: string][] {
  const { data: models } = useLoad(listModels);
  const options = new Map([["auto", "Auto (smart routing)"]]);
  // Until the models have loaded the list holds just "auto" and the chosen model, so the select
  // has a matching option from the first render.
  for (const model of models ? filterAvailableModels(models) : []) {
    // An empty display name falls back to the model's id, so no option is left without a label.
    options.set(pinOf(model), model.display_name || model.model_id);
  }
  // A model without a key is still the one that is set; the list must not show "Auto" in its place.
  if (!options.has(chosen)) options.set(chosen, modelOfPin(chosen));
  return [...options];
}

/**
 * A `maxTokens` of 0 stands for no limit. The slider has no such position, so it is disabled at
 * 8192 with the text "no limit"; unticking the box sets 4096 and enables it. Temperature works
 * differently: its checkbox changes only the `temperatureAuto` flag, and the number is not touched
 * by it.
 */
export function RunSettingsPanel() {
  const { settings, change, chooseModel, instructions, writeInstructions } = useRunSettings();
  const { temperature, temperatureAuto, maxTokens, webSearch } = settings;
  // An empty pin means the same as "auto" and is replaced before the options are built; otherwise
  // the empty string would be added to the list as a model of its own.
  const modelPin = settings.modelPin || "auto";
  const modelOptions = useModelOptions(modelPin);
  return (
    <aside className="inspector inspector--settings" aria-label="Run settings">
      <h2 className="inspector__head heading">Run settings</h2>
      <div className="inspector__body">
        <RunSettingsRow label="Model">
          <Select aria-label="Default model" value={modelPin} options={modelOptions} onPick={chooseModel} />
        </RunSettingsRow>
        <section className="run-setting">
          <Slider
            label="Temperature"
            min={0}
            max={1}
            step={0.05}
            value={temperature}
            valueText={temperatureAuto ? "auto" : formatDecimal(Number(temperature), 2)}
            disabled={temperatureAuto}
            onChange={(value) => change({ temperature: value })}
          />
          <Checkbox
            checked={temperatureAuto}
            onChange={({ target }) => change({ temperatureAuto: target.checked })}
          >
            Let the model choose
          </Checkbox>
        </section>
        <section className="run-setting">
          <Slider
            label="Max output tokens"
            {...OUTPUT_TOKENS}
            value={maxTokens || OUTPUT_TOKENS.max}
            valueText={maxTokens ? Number(maxTokens).toLocaleString() : "no limit"}
            disabled={!maxTokens}
            onChange={(value) => change({ maxTokens: value })}
          />
          <Checkbox
            checked={!maxTokens}
            onChange={({ target }) => change({ maxTokens: target.checked ? 0 : USUAL_LIMIT })}
          >
            As long as it takes
          </Checkbox>
        </section>
        <RunSettingsRow label="Web search">
          <Checkbox
            aria-label="Web search"
            checked={webSearch}
            onChange={({ target }) => change({ webSearch: target.checked })}
          >
            {webSearch ? "On" : "Off"}
          </Checkbox>
        </RunSettingsRow>
        <RunSettingsRow label="Custom instructions">
          <textarea
            className="input"
            aria-label="Custom instructions"
            rows={5}
            maxLength={2000}
            placeholder="Set how the model should answer in every conversation"
            value={settings.systemPrompt}
            onChange={({ target }) => writeInstructions(target.value)}
          />
          {instructions.save.error && (
            <AlertLine onRetry={() => instructions.submit()}>{instructions.save.error}</AlertLine>
          )}
          <SaveConflictNotice conflict={instructions.conflict} nameOf={() => "Custom instructions"} />
        </RunSettingsRow>
      </div>
    </aside>
  );
}

/**
 * The label is a plain span that is not tied to the control, so each control placed in a row needs
 * an `aria-label` of its own.
 */
function RunSettingsRow({ label, children }: { label: string; children: ReactNode }) {
  return (
    <section className="run-setting">
      <span className="field__label">{label}</span>
      {children}
    </section>
  );
}
