/** A row of tabs, walked with the arrow keys. */
import type { ReactNode } from "react";
import { moveChoice } from "./helpers/moveChoice.ts";

export interface TabsProps<Value extends string> {
  /** The tab list's accessible name. */
  label: string;
  value: Value;
  options: readonly { value: Value; label: ReactNode; count?: number }[];
  onPick(value: Value): void;
  className?: string;
  /** The id of the panel that shows the chosen page, when there is one. */
  panelId?: string;
}

export function Tabs<Value extends string>({
  label,
  value,
  options,
  onPick,
  className,
  panelId,
}: TabsProps<Value>) {
  return (
    <div
      className={className ?? "tabs fades-sideways"}
      role="tablist"
      aria-label={label}
      onKeyDown={(event) => moveChoice(event, "tab")}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="tab"
          aria-selected={option.value === value}
          aria-controls={panelId}
          tabIndex={option.value === value ? 0 : -1}
          onClick={() => onPick(option.value)}
        >
          {option.label}
          {option.count !== undefined && <small> ({option.count})</small>}
        </button>
      ))}
    </div>
  );
}
