/** The form pieces of the tester pages. */
import type { ComponentProps, ReactNode } from "react";
import { cx, TextField } from "#ui/index.ts";
import { useTranslatablePage } from "../../lib/useTranslatablePage.ts";
import { QuickThemeSwitch } from "./QuickThemeSwitch.tsx";

/** One column on an empty page, with the light and dark switch at its corner. */
export function TesterPageFrame({ children }: { children: ReactNode }) {
  useTranslatablePage();
  return (
    <main className="tester">
      <QuickThemeSwitch />
      <div className="tester__column">{children}</div>
    </main>
  );
}

/**
 * Shared by single fields and questions, so that the optional mark looks the same on both.
 */
const withOptional = (label: string, optional: boolean) => (
  <>
    {label}
    {optional && <i> (optional)</i>}
  </>
);

export function WizardField({
  label,
  optional = false,
  help,
  id,
  ...rest
}: ComponentProps<typeof TextField> & { label: string; optional?: boolean; help?: string; id: string }) {
  // The named props come after the spread and win over it: help replaces any hint in rest, even
  // when help is undefined.
  return <TextField {...rest} id={id} label={withOptional(label, optional)} hint={help} />;
}

/**
 * Derives two ids from its own, which callers use to tie their chips to this text: "ra-adult"
 * gives "ra-adult-label" and "ra-adult-error". The chips themselves need a different id, such as
 * "ra-adult-group".
 */
export function WizardQuestion({
  id,
  label,
  optional = false,
  help,
  error,
  children,
}: {
  id: string;
  label: string;
  optional?: boolean;
  help?: string;
  error?: string | undefined;
  children: ReactNode;
}) {
  // The label is a paragraph and not a label element, because it names a group of choices and not
  // one input. The group points back to it by id.
  return (
    <div className="field">
      <p className="field__label" id={`${id}-label`}>
        {withOptional(label, optional)}
      </p>
      {help && <p className="field__hint">{help}</p>}
      {children}
      {error && (
        <p className="field__error" id={`${id}-error`}>
          {error}
        </p>
      )}
    </div>
  );
}

/** A sentence to agree to. The whole card ticks it. */
export function AgreementCheckbox({
  id,
  checked,
  onChange,
  error,
  children,
}: {
  id: string;
  checked: boolean;
  onChange(checked: boolean): void;
  error?: string | undefined;
  children: ReactNode;
}) {
  // The input refers to the error paragraph only while there is an error, because the paragraph
  // exists only then. Both use the same derived id, so they must change together. The state is
  // held by the parent: without a new checked value from onChange, the box stays as it was.
  return (
    <div>
      <label className={cx("agreement", checked && "agreement--ticked")} htmlFor={id}>
        <input
          id={id}
          type="checkbox"
          checked={checked}
          aria-invalid={error ? true : undefined}
          aria-describedby={error ? `${id}-error` : undefined}
          onChange={(event) => onChange(event.target.checked)}
        />
        <span>{children}</span>
      </label>
      {error && (
        <p className="field__error" id={`${id}-error`}>
          {error}
        </p>
      )}
    </div>
  );
}
