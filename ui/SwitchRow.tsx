/** A setting's name and note on the left, its switch on the right. */
import { useId } from "react";

export function SwitchRow({
  title,
  note,
  description,
  checked,
  onChange,
  disabled = false,
}: {
  title: string;
  note?: string;
  /** Tells it from the same switch of another row, for those who don't see the row. */
  description?: string | undefined;
  checked: boolean;
  onChange(checked: boolean): void;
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
        aria-description={description}
        aria-describedby={note ? `${id}-note` : undefined}
        aria-checked={checked}
        checked={checked}
        disabled={disabled}
        onChange={(event) => onChange(event.target.checked)}
      />
    </div>
  );
}
