/** A label, one control, and below it a hint or the error, wired together for screen readers. */
import { cloneElement, type ReactElement, type ReactNode, useId } from "react";
import { cx } from "./helpers/cx.ts";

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
        <span className="field__error" id={note} role={typeof error === "string" ? "alert" : undefined}>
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

export interface Labelled {
  label: ReactNode;
  hint?: Line;
  error?: Line;
  fieldClassName?: string;
  /** "code" for keys and paths, "hand" for a person's own words. */
  face?: "code" | "hand" | undefined;
}
