/** A range input for a `SettingsRow`, with its value beside it. */
import type { KeyboardEventHandler } from "react";

/**
 * Draws a controlled slider: the parent owns the value and gets each change back as a number, not
 * as the input's text. The remaining props go straight to the input. The printed value is hidden
 * from screen readers, which already announce the slider's own.
 */
export function SettingsSlider({
  value,
  onChange,
  ariaLabel,
  unit = "",
  ...range
}: {
  min: number;
  max: number;
  step: number;
  value: number;
  onChange(value: number): void;
  ariaLabel: string;
  unit?: string;
  disabled?: boolean;
  onKeyDown?: KeyboardEventHandler;
}) {
  return (
    <div className="settings-slider">
      <input
        {...range}
        type="range"
        aria-label={ariaLabel}
        value={value}
        onChange={(event) => onChange(Number(event.target.value))}
      />
      <span className="settings-code number" aria-hidden="true">
        {value}
        {unit}
      </span>
    </div>
  );
}
