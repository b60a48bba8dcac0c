/** Binds and unbinds Brel actions. */

import { useState } from "react";
import {
  BREL_ACTION_CATALOGUE,
  type BrelAction,
  type BrelActionBinding,
  bindingName,
  toggleBinding,
} from "#common/dwp/actions.ts";
import { createTextFilter } from "#common/foldText.ts";
import { Badge, SearchField } from "#ui/index.ts";

/**
 * Offers a catalogue of actions as toggle buttons, narrowed by a text filter. The bindings belong
 * to the parent: a click passes the current selection and the action to `toggleBinding` and
 * reports the outcome through `onChange`, and the button changes once the parent sends the new
 * selection back. This table colours the side-effect badges; an effect that is not in it gets a
 * badge without a tone.
 */
const SIDE_EFFECT_TONES = new Map<string, "good" | "warning" | "danger">([
  ["file_read", "good"],
  ["database_read", "good"],
  ["file_write", "warning"],
  ["database_write", "warning"],
  ["process", "danger"],
  ["secret_access", "danger"],
]);

/**
 * Without `onChange` the picker still shows what is bound, but a click changes nothing.
 */
export interface BrelActionPickerProps {
  selected?: readonly BrelActionBinding[] | undefined;
  onChange?(list: BrelActionBinding[]): void;
  catalog?: readonly BrelAction[];
}

export function BrelActionPicker({
  selected = [],
  onChange,
  catalog = BREL_ACTION_CATALOGUE,
}: BrelActionPickerProps) {
  const [filter, setFilter] = useState("");
  // Bindings are compared by name. Two bindings of one name count once in the heading, and the
  // filter does not affect that count.
  const bound = new Set(selected.map(bindingName));
  const isWanted = createTextFilter(filter);
  // A side effect can be searched for as well, such as "file_write". Filtering only hides rows: a
  // hidden action stays bound, because a click works on the full selection and not on the rows
  // shown.
  const shown = catalog.filter(({ name, description, sideEffects }) =>
    isWanted(name, description, ...sideEffects),
  );
  return (
    <div className="stack">
      <div className="row artifact-spread">
        <p className="heading">Brel v0.1 Action Descriptors ({bound.size} bound)</p>
        <SearchField
          label="Filter Brel actions"
          placeholder="Filter actions…"
          value={filter}
          onType={setFilter}
        />
      </div>
      <p className="note">
        While this pack is enabled, <code>search_web</code> lets every Smart answer search the web, and{" "}
        <code>read_context_memory</code> gives it your memory. The other two are for agents on your computer.
      </p>
      {shown.map((action) => (
        <button
          key={action.name}
          type="button"
          className="artifact-action"
          aria-pressed={bound.has(action.name)}
          onClick={() => onChange?.(toggleBinding(selected, action))}
        >
          <span className="row">
            <code>{action.name}</code>
            {action.sideEffects.map((effect) => (
              <Badge key={effect} tone={SIDE_EFFECT_TONES.get(effect)}>
                {effect}
              </Badge>
            ))}
          </span>
          <span>{bound.has(action.name) ? "✓ Bound" : "+ Bind"}</span>
          <span className="note">{action.description}</span>
        </button>
      ))}
    </div>
  );
}
