/** Which models take part in a comparison, and which one plays each role of a pipeline. */
import { Plus, X } from "lucide-react";
import { useId } from "react";
import type { PipelineRole } from "#common/chat/research.ts";
import type { ModelPin } from "#common/chat/wire.ts";
import { capitalize } from "#common/text.ts";
import { Button, IconButton, SvgIcon, TextField } from "#ui/index.ts";
import { ModelPicker } from "../../../../components/ModelPicker.tsx";
import { pinOf } from "../../../../lib/chat/models.ts";
import type { ModelDescriptor } from "../../../../lib/preferences/modelFilter.ts";

/**
 * Both bounds work by leaving a button out: at two slots no slot has a remove button, and at five
 * the add button is gone. Nothing here pads or trims the list, so one that arrives shorter or
 * longer is shown as it is.
 */
const MIN_ENGINES = 2;
const MAX_ENGINES = 5;

/**
 * Holds no state of its own: each pick, removal or addition hands a whole new list to `onChange`.
 * Slots are keyed by position because the same model, or null, can stand in several of them.
 */
export function EngineSlots({
  engines,
  models,
  disabled,
  onChange,
}: {
  /** Null lets the service choose. */
  engines: readonly (ModelPin | null)[];
  models: readonly ModelDescriptor[];
  disabled: boolean;
  /**
   * Gets a fresh copy, since `with`, `toSpliced` and the spread leave the given list untouched. An
   * added slot starts as null.
   */
  onChange(engines: (ModelPin | null)[]): void;
}) {
  return (
    <fieldset disabled={disabled}>
      <legend className="field__label">Models</legend>
      <div className="row">
        {Array.from(engines.entries(), ([slot, engine]) => (
          <span key={slot} className="compare-slot">
            <ModelPicker
              dropUp
              description={`${slot + 1} of ${engines.length}`}
              value={engine}
              offered={models}
              onChange={(pin) => onChange(engines.with(slot, pin))}
            />
            {engines.length > MIN_ENGINES && (
              <IconButton
                label="Remove model"
                aria-description={`${slot + 1} of ${engines.length}`}
                icon={X}
                onClick={() => onChange(engines.toSpliced(slot, 1))}
              />
            )}
          </span>
        ))}
        {engines.length < MAX_ENGINES && (
          <Button variant="quiet" small title="Add model" onClick={() => onChange([...engines, null])}>
            <SvgIcon of={Plus} small /> Add
          </Button>
        )}
      </div>
    </fieldset>
  );
}

/**
 * Each field takes free text, and the model list only supplies suggestions. The value is trimmed
 * on every change, so a field of spaces reports an empty string, which shows as "Auto".
 */
export function StageAssignments({
  stages,
  models,
  onChange,
}: {
  stages: readonly { role: PipelineRole; model: string }[];
  models: readonly ModelDescriptor[];
  onChange(role: PipelineRole, model: string): void;
}) {
  // All the fields point to one datalist, and a generated id keeps it apart from other elements on
  // the page.
  const listId = useId();
  return (
    <fieldset>
      <legend className="heading">Stage model assignments</legend>
      <div className="research-fields">
        {stages.map(({ role, model }) => (
          <TextField
            key={role}
            label={capitalize(role)}
            face="code"
            placeholder="Auto"
            list={listId}
            value={model}
            onChange={(event) => onChange(role, event.target.value.trim())}
          />
        ))}
      </div>
      <datalist id={listId}>
        {models.map(pinOf).map((pin) => (
          <option key={pin} value={pin} />
        ))}
      </datalist>
    </fieldset>
  );
}
