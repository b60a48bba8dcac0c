/** Radio buttons that need a sentence each. */
import type { ReactNode } from "react";
import { moveChoice } from "./helpers/moveChoice.ts";

export interface ChoiceOption<Value extends string> {
  value: Value;
  title: ReactNode;
  note?: ReactNode;
  /** A second line for what the choice costs. */
  price?: ReactNode;
  disabled?: boolean;
}

export function ChoiceList<Value extends string>({
  label,
  value,
  options,
  onPick,
  disabled = false,
  className,
}: {
  /**
   * Read out as the name of the radio group; the component doesn't draw it on screen.
   */
  label: string;
  value: Value | undefined;
  /**
   * Each `value` must be unique, as it is the React key and decides which button is checked.
   */
  options: readonly ChoiceOption<Value>[];
  /**
   * Gets the value of the pressed option. The list keeps no state, so the mark moves only once the
   * caller passes the new `value`.
   */
  onPick(value: Value): void;
  disabled?: boolean;
  className?: string;
}) {
  // The one button that Tab can reach: the picked option or, while `value` matches none, the first
  // that isn't disabled. With a disabled "a", then "b" and "c", and nothing picked, "b" gets
  // tabIndex 0 and the others -1.
  const first =
    options.find((option) => option.value === value) ?? options.find((option) => !option.disabled);
  return (
    <div
      className={className}
      role="radiogroup"
      aria-label={label}
      onKeyDown={(event) => moveChoice(event, "radio")}
    >
      {options.map((option) => (
        // biome-ignore lint/a11y/useSemanticElements: a button makes title, note and price one target
        <button
          key={option.value}
          className="choice"
          type="button"
          role="radio"
          aria-checked={option.value === value}
          tabIndex={option === first ? 0 : -1}
          disabled={disabled || option.disabled}
          onClick={() => onPick(option.value)}
        >
          <span className="choice__ring" aria-hidden="true" />
          <strong>{option.title}</strong>
          {option.note && <small>{option.note}</small>}
          {option.price && <small className="choice__price">{option.price}</small>}
        </button>
      ))}
    </div>
  );
}
