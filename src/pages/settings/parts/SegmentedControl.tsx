/** A radio group drawn as a row of segments. A plain text is its own label. */
import { moveChoice } from "#ui/helpers/moveChoice.ts";

export function SegmentedControl<Id extends string>({
  options,
  value,
  onChange,
  ariaLabel,
  disabled = false,
}: {
  options: readonly (Id | { id: Id; label: string })[];
  value: string;
  onChange(id: Id): void;
  ariaLabel: string;
  disabled?: boolean;
}) {
  const choices = options.map((option) =>
    typeof option === "string" ? { id: option, label: option } : option,
  );
  const tabStop = choices.find(({ id }) => id === value) ?? choices[0];
  return (
    <div
      className="segments"
      role="radiogroup"
      aria-label={ariaLabel}
      onKeyDown={(event) => moveChoice(event, "radio")}
    >
      {choices.map((choice) => (
        // biome-ignore lint/a11y/useSemanticElements: the kit draws segments as buttons
        <button
          key={choice.id}
          type="button"
          role="radio"
          aria-checked={choice.id === value}
          tabIndex={choice === tabStop ? 0 : -1}
          disabled={disabled}
          onClick={() => onChange(choice.id)}
        >
          {choice.label}
        </button>
      ))}
    </div>
  );
}
