/** Chips to choose from: one of them, or as many as apply. */
import { type KeyboardEvent, useRef } from "react";

export type ChipValue = string | boolean;
type ChipOption<Value extends ChipValue> = { value: Value; label: string };

interface GroupProps {
  /** The id of the element that names the group. */
  labelledBy: string;
  id?: string;
  /** The id of the error line, while there is one. */
  errorId?: string | undefined;
}

/**
 * Right and down go forward, left and up go back. Any other key gives undefined, which onKey takes
 * as not its business.
 */
const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

export function ChoiceChips<Value extends ChipValue>({
  labelledBy,
  id,
  errorId,
  options,
  value,
  onChoose,
}: GroupProps & {
  /**
   * A bare value serves as its own label. The label is also the React key of the chip, so no two
   * options of a group may share one.
   */
  options: readonly (Value | ChipOption<Value>)[];
  value: Value | null;
  onChoose(value: Value): void;
}) {
  const group = useRef<HTMLDivElement>(null);
  const chips = options.map((option) =>
    typeof option === "object" ? option : { value: option, label: String(option) },
  );
  // Is -1 while the value is null or not among the options; then no chip is checked.
  const chosen = chips.findIndex((chip) => chip.value === value);
  // The group is a single stop for the Tab key: one chip has tabIndex 0 and the others -1. With
  // nothing chosen that is the first chip, as otherwise none could be reached by keyboard.
  const reachable = Math.max(chosen, 0);

  const onKey = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    const last = chips.length - 1;
    // Arrow keys wrap around. The number of chips is added before the remainder is taken, because
    // a negative number would stay negative: with four chips, left from 0 gives (0 - 1 + 4) % 4 =
    // 3, and right from 3 gives 8 % 4 = 0.
    const at =
      event.key === "Home"
        ? 0
        : event.key === "End"
          ? last
          : step && (reachable + step + last + 1) % (last + 1);
    const chip = at === undefined ? undefined : chips[at];
    // Leaves before preventDefault, so Tab, Enter and the rest keep their usual effect. An empty
    // list of options ends here too, since no position holds a chip.
    if (!chip) return;
    event.preventDefault();
    onChoose(chip.value);
    // As in other radio groups, the focus goes along with the choice. The buttons are found by
    // their order in the group, which is that of the chips.
    group.current?.querySelectorAll<HTMLElement>('[role="radio"]')[at as number]?.focus();
  };

  return (
    <div
      ref={group}
      id={id}
      className="chips"
      role="radiogroup"
      aria-labelledby={labelledBy}
      aria-describedby={errorId}
      aria-invalid={errorId ? true : undefined}
      tabIndex={-1}
      onKeyDown={onKey}
    >
      {chips.map((chip, at) => (
        // biome-ignore lint/a11y/useSemanticElements: a chip is one target and drawn as a whole
        <button
          key={chip.label}
          className="chip"
          type="button"
          role="radio"
          aria-checked={at === chosen}
          tabIndex={at === reachable ? 0 : -1}
          onClick={() => onChoose(chip.value)}
        >
          {chip.label}
        </button>
      ))}
    </div>
  );
}

/**
 * Buttons that are pressed or not, instead of radios: several can be on, so each stays a Tab stop
 * of its own and the arrow keys do nothing.
 */
export function MultiChoiceChips({
  labelledBy,
  options,
  chosen,
  onChange,
}: GroupProps & { options: readonly string[]; chosen: readonly string[]; onChange(chosen: string[]): void }) {
  // Hands over a new array and leaves the given one alone. The order is that of choosing, not of
  // the options: from ["a", "b"], switching "a" off and on again gives ["b", "a"].
  const toggle = (label: string) =>
    onChange(chosen.includes(label) ? chosen.filter((other) => other !== label) : [...chosen, label]);
  return (
    // biome-ignore lint/a11y/useSemanticElements: the question that names the group stands outside it
    <div className="chips" role="group" aria-labelledby={labelledBy}>
      {options.map((label) => (
        <button
          key={label}
          className="chip"
          type="button"
          aria-pressed={chosen.includes(label)}
          onClick={() => toggle(label)}
        >
          {label}
        </button>
      ))}
    </div>
  );
}
