/** One category of the consent choice with its switch. */
import { Switch } from "#ui/index.ts";

/**
 * The id also makes the note's id, as in "toggle-analytics-note", which the switch refers to as
 * its description. It must therefore be unique on the page.
 */
export function ConsentSwitch({
  id,
  title,
  note,
  checked,
  onChange = () => {},
  disabled = false,
}: {
  id: string;
  title: string;
  note: string;
  checked: boolean;
  /**
   * May be left out for a row that is disabled, as "Necessary" is.
   */
  onChange?: (checked: boolean) => void;
  disabled?: boolean;
}) {
  return (
    <div className="switch-row">
      <label htmlFor={id}>
        <strong>{title}</strong>
        <small id={`${id}-note`}>{note}</small>
      </label>
      <Switch
        id={id}
        aria-label={title}
        aria-describedby={`${id}-note`}
        checked={checked}
        onChange={onChange}
        disabled={disabled}
      />
    </div>
  );
}
