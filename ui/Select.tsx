/** A native select in the kit's look. Name it with `aria-label`, or put it into a Field. */

import { ChevronDown } from "lucide-react";
import type { ComponentProps } from "react";
import { cx } from "./helpers/cx.ts";
import { SvgIcon } from "./SvgIcon.tsx";

export interface SelectProps<Value extends string>
  extends Omit<ComponentProps<"select">, "onChange" | "value"> {
  /**
   * Controlled by the parent: a pick is only reported, and shows once this changes.
   */
  value: Value;
  options: readonly (
    | readonly [value: Value, label: string]
    | { value: Value; label: string; disabled?: boolean }
  )[];
  /**
   * The DOM hands back a plain string. The cast to `Value` holds because the options drawn come
   * from `options` alone.
   */
  onPick(value: Value): void;
  quiet?: boolean;
}

export function Select<Value extends string>({
  value,
  options,
  onPick,
  quiet = false,
  className,
  ...rest
}: SelectProps<Value>) {
  // Brings both forms into one shape. An array has no `value` property, so the pair ["a", "First"]
  // becomes { value: "a", label: "First", disabled: false }, while objects pass through as they
  // are.
  const rows = options.map((row) =>
    "value" in row ? row : { value: row[0], label: row[1], disabled: false },
  );
  return (
    <span className={cx("select", quiet && "select--quiet", className)}>
      <select {...rest} value={value} onChange={(event) => onPick(event.target.value as Value)}>
        {rows.map((row) => (
          <option key={row.value} value={row.value} disabled={row.disabled}>
            {row.label}
          </option>
        ))}
      </select>
      <SvgIcon of={ChevronDown} small />
    </span>
  );
}
