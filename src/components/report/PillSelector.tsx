/** A row of small buttons of which one is pressed: a period, a metric, a currency. */
import type { ReactNode } from "react";
import { cx } from "#ui/index.ts";

export interface PillSelectorProps<Value extends string | number> {
  /** The accessible name. */
  label: string;
  /** A bare value is its own label. */
  options: readonly NoInfer<Value | { readonly key: Value; readonly label: ReactNode }>[];
  /** For long labels. */
  vertical?: boolean;
  value: Value;
  onChange(value: NoInfer<Value>): void;
}

export function PillSelector<Value extends string | number>({
  label,
  options,
  vertical,
  value,
  onChange,
}: PillSelectorProps<Value>) {
  return (
    <fieldset
      className={cx("segments report-pills", vertical && "report-pills--vertical")}
      aria-label={label}
    >
      {options
        .map((option) => (typeof option === "object" ? option : { key: option, label: option }))
        .map((option) => (
          <button
            key={option.key}
            type="button"
            aria-pressed={option.key === value}
            onClick={() => onChange(option.key)}
          >
            {option.label}
          </button>
        ))}
    </fieldset>
  );
}
