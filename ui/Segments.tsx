/** Pressed buttons under a legend. */
import type { ReactNode } from "react";

/**
 * Each `value` is also the React key of its button, so it must be unique in the list.
 */
export type Options<Value extends string> = readonly { value: Value; label: ReactNode; disabled?: boolean }[];

/**
 * Keeps no state: the pressed button follows `value`, so a click shows only once the parent passes
 * the new one.
 */
export function Segments<Value extends string>({
  legend,
  value,
  options,
  onPick,
  disabled = false,
}: {
  legend: string;
  value: Value;
  options: Options<Value>;
  onPick(value: Value): void;
  /**
   * Disables the whole fieldset, whatever the single options say.
   */
  disabled?: boolean;
}) {
  return (
    <fieldset className="segments-row" disabled={disabled}>
      <legend className="field__label">{legend}</legend>
      <div className="segments">
        {options.map((option) => (
          <button
            key={option.value}
            type="button"
            aria-pressed={option.value === value}
            disabled={option.disabled}
            onClick={() => onPick(option.value)}
          >
            {option.label}
          </button>
        ))}
      </div>
    </fieldset>
  );
}
