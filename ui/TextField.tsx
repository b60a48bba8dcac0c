/** A one-line input with its label, hint and error. */
import type { ComponentProps } from "react";
import { Field, type Labelled } from "./Field.tsx";
import { cx } from "./helpers/cx.ts";

/**
 * Splits its props between Field and a native input. The label, hint and error go to Field,
 * required reaches both, and a caller's dir replaces the default "auto".
 */
export function TextField({
  label,
  hint,
  error,
  fieldClassName,
  face,
  className,
  ...input
}: Labelled & ComponentProps<"input">) {
  return (
    <Field label={label} hint={hint} error={error} required={input.required} className={fieldClassName}>
      <input dir="auto" {...input} className={cx("input", face && `input--${face}`, className)} />
    </Field>
  );
}
