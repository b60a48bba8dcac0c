/** Collects model ids as chips. Only an id that is offered can be added. */

import { X } from "lucide-react";
import { useRef, useState } from "react";
import { createTextFilter } from "#common/foldText.ts";
import { Chip, SvgIcon, TextField } from "#ui/index.ts";

/**
 * The cut comes after the filter, in the order of `offered`: with nine matches, the ninth shows
 * once the search is narrower.
 */
const MAX_SUGGESTIONS = 8;

/**
 * The parent owns `chosen`, and this component keeps the search text alone. A click hands a new
 * array to `onChange`, and the chips change when the parent passes that array back in.
 */
export function ModelChipPicker({
  label,
  chosen,
  offered,
  onChange,
}: {
  label: string;
  chosen: readonly string[];
  offered: readonly string[];
  onChange(chosen: string[]): void;
}) {
  const [search, setSearch] = useState("");
  const field = useRef<HTMLInputElement>(null);
  const suggestions = offered.filter((id) => createTextFilter(search)(id)).slice(0, MAX_SUGGESTIONS);
  // Adding and removing both go through here, so each also empties the search, which closes the
  // suggestions. The ids go out first, as a whole new list and not as a difference.
  const change = (ids: string[]) => {
    onChange(ids);
    setSearch("");
    // The button that was pressed goes away.
    field.current?.focus();
  };
  return (
    <div className="stack">
      <TextField
        ref={field}
        label={label}
        placeholder="Type to search…"
        value={search}
        onChange={(event) => setSearch(event.target.value)}
      />
      {search && suggestions.length > 0 && (
        <div className="sheet">
          {suggestions.map((id) => (
            <button key={id} type="button" className="menu__item" onClick={() => change([...chosen, id])}>
              {id}
            </button>
          ))}
        </div>
      )}
      <div className="row debate-chips">
        {chosen.map((id) => (
          <Chip
            key={id}
            aria-label={`Remove ${id}`}
            onClick={() => change(chosen.filter((other) => other !== id))}
          >
            {id} <SvgIcon of={X} small />
          </Chip>
        ))}
      </div>
    </div>
  );
}
