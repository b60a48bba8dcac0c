/** A range input with its label, its current value in words, and optional names for its two ends. */
import { type ComponentProps, type ReactNode, useId } from "react";
import { cx } from "./helpers/cx.ts";
import "./styles/slider.css";

/**
 * `id` can't be given from outside, because the label and the hint are tied to the input by a
 * generated one.
 */
export interface SliderProps extends Omit<ComponentProps<"input">, "type" | "value" | "onChange" | "id"> {
  label: ReactNode;
  value: number;
  min: number;
  max: number;
  /**
   * Gets a number: the input's own value is a string and is converted first.
   */
  onChange(value: number): void;
  /** How the value reads, on screen and aloud: "auto", "0.70". */
  valueText?: string;
  /**
   * Only drawn under the track; the limits themselves are `min` and `max`, which reach the input
   * with the other props.
   */
  ends?: readonly [low: string, high: string];
  hint?: ReactNode;
}

/**
 * Without `valueText` the bare number is shown. The text beside the label is hidden from screen
 * readers, since the input itself already tells them its value.
 */
export function Slider({ label, value, onChange, valueText, ends, hint, className, ...input }: SliderProps) {
  const id = useId();
  return (
    <div className={cx("field slider", className)}>
      <div className="slider__line">
        <label className="field__label" htmlFor={id}>
          {label}
        </label>
        <span className="number" aria-hidden="true">
          {valueText ?? value}
        </span>
      </div>
      <input
        {...input}
        id={id}
        type="range"
        value={value}
        aria-valuetext={valueText}
        aria-describedby={hint ? `${id}-hint` : undefined}
        onChange={(event) => onChange(Number(event.target.value))}
      />
      {ends && (
        <div className="slider__line note">
          <span>{ends[0]}</span>
          <span>{ends[1]}</span>
        </div>
      )}
      {hint && (
        <span className="field__hint" id={`${id}-hint`}>
          {hint}
        </span>
      )}
    </div>
  );
}
