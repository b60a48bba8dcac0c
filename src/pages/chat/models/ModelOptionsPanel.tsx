/** The options that the chosen model takes, for the next turn. */
import { useState } from "react";
import { readCount } from "#common/amounts.ts";
import { capitalize } from "#common/text.ts";
import { Badge, Segments, Slider, TextField } from "#ui/index.ts";
import type { ModelOptionValues } from "../../../lib/chat/messages.ts";
import { contextLabel, priceLabel } from "../../../lib/chat/modelLabels.ts";
import type { ModelDescriptor, NumberOption } from "../../../lib/preferences/modelFilter.ts";

/**
 * Each entry pairs a key of the model's options with its badge. A model that doesn't mark the
 * feature as supported gets no badge.
 */
const FEATURES = [
  ["vision", "Vision"],
  ["tools", "Tools"],
  ["web_search", "Web"],
  ["pdf_input", "PDF"],
] as const;

/**
 * The step applies only where the model's own option names none.
 */
const SLIDERS = [
  { name: "temperature", label: "Temperature", step: 0.1 },
  { name: "top_p", label: "Top-p", step: 0.05 },
] as const;

/** The value is clamped at once, but the text stays until the field is left: else nobody could type 4096 above 256. */
function OutputLimitField({
  option,
  value,
  onChange,
}: {
  option: NumberOption;
  value?: number | undefined;
  onChange(tokens: number | undefined): void;
}) {
  // A model that gives no bounds is held to at least 1 and at most the largest exact integer.
  const { min = 1, max = Number.MAX_SAFE_INTEGER } = option;
  // The text as typed, or null while the field isn't being edited; then the stored value shows, or
  // else the model's default.
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <TextField
      label="Max output tokens"
      type="number"
      min={option.min}
      max={option.max}
      placeholder="No limit"
      value={typed ?? value ?? option.default ?? ""}
      onBlur={() => setTyped(null)}
      onChange={({ target }) => {
        setTyped(target.value);
        // With a minimum of 256, typing 4096 first gives 4: 256 is reported while the field still
        // shows "4". At "4096" the full number is reported, and leaving the field shows what was
        // stored.
        const tokens = Math.round(readCount(target.value));
        // An emptied field takes the limit back. Text that gives no finite number reports nothing,
        // so the last value stays.
        if (target.value === "") onChange(undefined);
        else if (Number.isFinite(tokens)) onChange(Math.min(max, Math.max(min, tokens)));
      }}
    />
  );
}

export function ModelOptionsPanel({
  model,
  values,
  onChange,
}: {
  model: ModelDescriptor;
  /**
   * Only what the user has set; an option without an entry shows the model's default. Each change
   * passes on a whole new object with the other values kept, because the menu stores it in place
   * of the old one.
   */
  values: ModelOptionValues;
  onChange(values: ModelOptionValues): void;
}) {
  const options = model.options ?? {};
  // The output limit is shown unless `supported` is explicitly false, while the sliders and the
  // reasoning choice need it to be truthy.
  const { temperature, max_output_tokens: outputLimit, reasoning } = options;
  const [context, price] = [contextLabel(model.context_window), priceLabel(model.pricing)];

  return (
    <div className="stack">
      <p className="row">
        {context && <Badge>{context} of context</Badge>}
        {price && (
          <span title="Price per 1M tokens (input/output)">
            <Badge>{model.pricing?.free ? price : `${price}/Mtok`}</Badge>
          </span>
        )}
        {FEATURES.map(([name, label]) => options[name]?.supported && <Badge key={name}>{label}</Badge>)}
      </p>
      {SLIDERS.map(({ name, label, step }) => {
        const option = options[name];
        if (!option?.supported) return null;
        // Without a range of its own, a slider runs from 0 to 1. Its value is the user's, then the
        // default, then the minimum; `??` keeps a chosen 0, which `||` would replace.
        const { min = 0, max = 1 } = option;
        return (
          <Slider
            key={name}
            label={label}
            min={min}
            max={max}
            step={option.step ?? step}
            value={values[name] ?? option.default ?? min}
            onChange={(value) => onChange({ ...values, [name]: value })}
          />
        );
      })}
      {outputLimit && outputLimit.supported !== false && (
        <OutputLimitField
          option={outputLimit}
          value={values.max_output_tokens}
          onChange={(max_output_tokens) => onChange({ ...values, max_output_tokens })}
        />
      )}
      {reasoning?.supported && (
        <Segments
          legend="Reasoning effort"
          value={values.reasoning ?? reasoning.default ?? ""}
          options={(reasoning.values ?? []).map((value) => ({ value, label: capitalize(value) }))}
          onPick={(effort) => onChange({ ...values, reasoning: effort })}
        />
      )}
      {!temperature?.supported && temperature?.note && <i className="note">{temperature.note}</i>}
    </div>
  );
}
