/** Fields: a label, the control, and below it a hint or the error, all wired together for screen readers. */
import { ChevronDown, Search } from "lucide-react";
import type { ComponentProps, ReactElement, ReactNode } from "react";
import { cloneElement, useId } from "react";
import { cx } from "./cx.ts";
import { SvgIcon } from "./icon.tsx";

/** A line of text; React's own type would let a promise in. */
type Line = string | ReactElement | false | null | undefined;

export interface FieldProps {
  label: ReactNode;
  hint?: Line;
  error?: Line;
  required?: boolean | undefined;
  className?: string | undefined;
  /** The one control; it gets an id, its description and its invalid state, unless it has them already. */
  children: ReactElement<{ id?: string; "aria-invalid"?: boolean; "aria-describedby"?: string }>;
}

export function Field({ label, hint, error, required = false, className, children }: FieldProps) {
  const generated = useId();
  const id = children.props.id ?? generated;
  const note = error ? `${id}-error` : hint ? `${id}-hint` : undefined;
  return (
    <div className={cx("field", className)}>
      <label htmlFor={id}>
        {label}
        {required && (
          <span className="field__need" aria-hidden="true">
            {" *"}
          </span>
        )}
      </label>
      {cloneElement(children, {
        id,
        ...(error ? { "aria-invalid": true } : {}),
        ...(note ? { "aria-describedby": note } : {}),
        ...children.props,
      })}
      {error ? (
        <span className="field__error" id={note}>
          {error}
        </span>
      ) : (
        hint && (
          <span className="field__hint" id={note}>
            {hint}
          </span>
        )
      )}
    </div>
  );
}

interface Labelled {
  label: ReactNode;
  hint?: Line;
  error?: Line;
  fieldClassName?: string;
  /** "code" for keys and paths, "hand" for a person's own words. */
  face?: "code" | "hand" | undefined;
}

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
      <input {...input} className={cx("input", face && `input--${face}`, className)} />
    </Field>
  );
}

export function TextAreaField({
  label,
  hint,
  error,
  fieldClassName,
  face,
  className,
  ...input
}: Labelled & ComponentProps<"textarea">) {
  return (
    <Field label={label} hint={hint} error={error} required={input.required} className={fieldClassName}>
      <textarea {...input} className={cx("input", face && `input--${face}`, className)} />
    </Field>
  );
}

export interface SelectProps<Value extends string>
  extends Omit<ComponentProps<"select">, "onChange" | "value"> {
  value: Value;
  options: readonly (
    | readonly [value: Value, label: string]
    | { value: Value; label: string; disabled?: boolean }
  )[];
  onPick(value: Value): void;
  quiet?: boolean;
}

/** A native select in the kit's look. Name it with `aria-label`, or put it into a Field. */
export function Select<Value extends string>({
  value,
  options,
  onPick,
  quiet = false,
  className,
  ...rest
}: SelectProps<Value>) {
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

export interface SearchFieldProps extends Omit<ComponentProps<"input">, "type" | "onChange"> {
  /** The accessible name. */
  label: string;
  onType(text: string): void;
  large?: boolean;
  /** Stands at the end of the line: a key cap, a button that clears. */
  end?: ReactNode;
}

export function SearchField({ label, onType, large = false, end, className, ...input }: SearchFieldProps) {
  return (
    <div className={cx("search", large && "search--l", className)}>
      <SvgIcon of={Search} small={!large} />
      <input type="search" aria-label={label} {...input} onChange={(event) => onType(event.target.value)} />
      {end}
    </div>
  );
}
