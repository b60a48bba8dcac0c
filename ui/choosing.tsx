/** Ways to choose: one of a few in sight, one page of several, a sentence each, on or off. */
import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import { useId } from "react";
import { cx } from "./cx.ts";

export type Options<Value extends string> = readonly { value: Value; label: ReactNode; disabled?: boolean }[];

/** Pressed buttons under a legend. */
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

const STEP: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/** Arrow keys, Home and End move the focus inside a row of tabs or radio buttons and choose what they reach. */
function moveChoice(event: KeyboardEvent<HTMLElement>, role: "tab" | "radio"): void {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(`[role="${role}"]:not(:disabled)`)];
  const at = all.indexOf(event.target as HTMLElement);
  const step = STEP[event.key];
  const next = step
    ? all[(at + step + all.length) % all.length]
    : event.key === "Home"
      ? all[0]
      : event.key === "End"
        ? all.at(-1)
        : undefined;
  if (at < 0 || !next) return;
  event.preventDefault();
  next.focus();
  next.click();
}

export interface TabsProps<Value extends string> {
  /** The tab list's accessible name. */
  label: string;
  value: Value;
  options: readonly { value: Value; label: ReactNode; count?: number }[];
  onPick(value: Value): void;
  className?: string;
  /** The id of the panel that shows the chosen page, when there is one. */
  panelId?: string;
}

export function Tabs<Value extends string>({
  label,
  value,
  options,
  onPick,
  className,
  panelId,
}: TabsProps<Value>) {
  return (
    <div
      className={className ?? "tabs"}
      role="tablist"
      aria-label={label}
      onKeyDown={(event) => moveChoice(event, "tab")}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="tab"
          aria-selected={option.value === value}
          aria-controls={panelId}
          tabIndex={option.value === value ? 0 : -1}
          onClick={() => onPick(option.value)}
        >
          {option.label}
          {option.count !== undefined && <small> ({option.count})</small>}
        </button>
      ))}
    </div>
  );
}

export interface ChoiceOption<Value extends string> {
  value: Value;
  title: ReactNode;
  note?: ReactNode;
  /** A second line for what the choice costs. */
  price?: ReactNode;
  disabled?: boolean;
}

/** Radio buttons that need a sentence each. */
export function ChoiceList<Value extends string>({
  label,
  value,
  options,
  onPick,
  disabled = false,
  className,
}: {
  label: string;
  value: Value | undefined;
  options: readonly ChoiceOption<Value>[];
  onPick(value: Value): void;
  disabled?: boolean;
  className?: string;
}) {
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

/** A tick box with its label beside it. */
export function Tick({ children, ...input }: Omit<ComponentProps<"input">, "type">) {
  return (
    <label className="tick">
      <input type="checkbox" {...input} /> {children}
    </label>
  );
}

/** A switch that names its own state. */
export function Switch({
  on,
  onSwitch,
  children,
  ...rest
}: Omit<ComponentProps<"button">, "onClick"> & { on: boolean; onSwitch(on: boolean): void }) {
  return (
    <button type="button" {...rest} role="switch" aria-checked={on} onClick={() => onSwitch(!on)}>
      <span className="switch__track" />
      {children}
    </button>
  );
}

/** A setting's name and note on the left, its switch on the right. */
export function SwitchRow({
  title,
  note,
  on,
  onSwitch,
  disabled = false,
}: {
  title: string;
  note?: string;
  on: boolean;
  onSwitch(on: boolean): void;
  disabled?: boolean;
}) {
  const id = useId();
  return (
    <div className="switch-row">
      <label htmlFor={id}>
        <strong>{title}</strong>
        {note && <small id={`${id}-note`}>{note}</small>}
      </label>
      <input
        id={id}
        type="checkbox"
        role="switch"
        aria-label={title}
        aria-describedby={note ? `${id}-note` : undefined}
        aria-checked={on}
        checked={on}
        disabled={disabled}
        onChange={(event) => onSwitch(event.target.checked)}
      />
    </div>
  );
}

/** A filter that is on or off. */
export function Chip({ on, className, ...rest }: ComponentProps<"button"> & { on?: boolean }) {
  return <button type="button" aria-pressed={on} {...rest} className={cx("chip", className)} />;
}
