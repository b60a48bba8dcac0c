/** A setting of the control strip: shows its value and opens the list of others. */
import { Check } from "lucide-react";
import { type RefObject, useRef } from "react";
import { Mark, Menu, MenuItem, Popover, SvgIcon } from "#ui/index.ts";
import type { Choice } from "../preferences.ts";

interface ControlStripPillInput<Id extends string> {
  name: string;
  label: string;
  options: readonly Choice<Id>[];
  value: Id;
  onChange(id: Id): void;
  /** An option with a reason can't be chosen. */
  disabledReasons?: { readonly [id: string]: string };
  /** Stands below the options. */
  footnote?: string | null;
  /**
   * The parent owns this state. The pill only asks for a change through onOpenChange.
   */
  open: boolean;
  onOpenChange(open: boolean): void;
  buttonRef: RefObject<HTMLButtonElement | null>;
}

/**
 * An id is disabled by being a key of disabledReasons, and its reason takes the place of the
 * option's note. Without reasons, each option keeps its note and can be picked.
 */
export function ControlStripPill<Id extends string>({
  name,
  label,
  options,
  value,
  onChange,
  disabledReasons = {},
  footnote,
  open,
  onOpenChange,
  buttonRef,
}: ControlStripPillInput<Id>) {
  const menu = useRef<HTMLDivElement>(null);
  // A value that is not among the options leaves the label empty instead of failing.
  const current = options.find(({ id }) => id === value)?.label ?? "";
  return (
    <Popover
      open={open}
      onOpenChange={onOpenChange}
      label={label}
      side="top"
      initialFocus={false}
      trigger={
        <button
          ref={buttonRef}
          type="button"
          className="pill"
          aria-haspopup="menu"
          aria-label={`${label}: ${current}`}
          onKeyDown={(event) => {
            // Opening leaves focus on the button, so the arrow keys have to carry it into the
            // list. While closed, they keep their usual effect.
            if (!open || !["ArrowDown", "ArrowUp"].includes(event.key)) return;
            // Without this the arrow key would also scroll.
            event.preventDefault();
            // Both arrows lead to the first option in the list, whichever one is checked. If the
            // menu isn't in the page yet, nothing happens.
            menu.current?.querySelector<HTMLElement>('[role="menuitemradio"]')?.focus();
          }}
        >
          <Mark of={label} />
          <span className="pill__name">{label}</span> <span className="pill__value">{current}</span>
        </button>
      }
    >
      <div ref={menu}>
        <Menu label={label}>
          {options.map(({ id, label: title, note }) => (
            <MenuItem
              key={id}
              data-option={`${name}-${id}`}
              title={title}
              note={disabledReasons[id] ?? note}
              checked={id === value}
              end={id === value && <SvgIcon of={Check} small />}
              disabled={id in disabledReasons}
              onPick={() => {
                // The choice is reported before the list closes, also when the option picked is
                // the current one.
                onChange(id);
                onOpenChange(false);
              }}
            />
          ))}
        </Menu>
        {footnote && <p className="shared-settings note">{footnote}</p>}
      </div>
    </Popover>
  );
}
