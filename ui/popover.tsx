/**
 * A sheet that hangs from the control that opened it. What closes it is said by the one who uses it, because no
 * two of them are alike.
 */
import { Popover as Base } from "@base-ui/react/popover";
import type { ComponentProps, KeyboardEvent, ReactElement, ReactNode, RefObject } from "react";
import { cx } from "./cx.ts";
import { portalRoot } from "./dialog.tsx";

export interface PopoverProps {
  open: boolean;
  /** `pressed` says that it was the trigger, and not what closes the sheet. */
  onOpenChange(open: boolean, pressed: boolean): void;
  /** The button that opens and closes it. */
  trigger: ReactElement;
  /** The sheet's accessible name. */
  label: string;
  /** Where the focus goes when it opens: by default to the first control inside, with false it stays. */
  initialFocus?: boolean | RefObject<HTMLElement | null>;
  children: ReactNode;
  closesOutside?: boolean;
  closesOnEscape?: boolean;
  side?: "bottom" | "top";
  align?: "start" | "center" | "end";
  className?: string;
}

export function Popover({
  open,
  onOpenChange,
  trigger,
  label,
  initialFocus = true,
  children,
  closesOutside = true,
  closesOnEscape = true,
  side = "bottom",
  align = "start",
  className,
}: PopoverProps) {
  return (
    <Base.Root
      open={open}
      onOpenChange={(next, details) => {
        const refused =
          (!closesOnEscape && details.reason === "escape-key") ||
          (!closesOutside && details.reason === "outside-press") ||
          details.reason === "focus-out";
        if (refused) details.cancel();
        else onOpenChange(next, details.reason === "trigger-press");
      }}
    >
      <Base.Trigger render={trigger} />
      <Base.Portal container={portalRoot()}>
        <Base.Positioner
          className="popover-place"
          side={side}
          align={align}
          sideOffset={4}
          collisionPadding={8}
          collisionAvoidance={{ fallbackAxisSide: "none" }}
        >
          <Base.Popup
            className={cx("sheet popover", className)}
            aria-label={label}
            initialFocus={initialFocus}
          >
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  );
}

/** The sheet's own heading, with what stands at its end: usually the way to close it. */
export function PopoverHead({ title, children }: { title: ReactNode; children?: ReactNode }) {
  return (
    <div className="popover__head">
      <strong>{title}</strong>
      {children}
    </div>
  );
}

/** Menu items below each other; the arrow keys, Home and End walk through them. */
export function Menu({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="menu" role="menu" aria-label={label} tabIndex={-1} onKeyDown={moveInMenu}>
      {children}
    </div>
  );
}

function moveInMenu(event: KeyboardEvent<HTMLElement>): void {
  const items = [
    ...event.currentTarget.querySelectorAll<HTMLElement>(
      '[role^="menuitem"]:not(:disabled):not([aria-disabled="true"])',
    ),
  ];
  const at = items.indexOf(document.activeElement as HTMLElement);
  const next = {
    ArrowDown: items[(at + 1) % items.length],
    ArrowUp: items[(at - 1 + items.length) % items.length],
    Home: items[0],
    End: items.at(-1),
  }[event.key];
  if (!next) return;
  event.preventDefault();
  next.focus();
}

export interface MenuItemProps extends Omit<ComponentProps<"button">, "title" | "onClick"> {
  title: ReactNode;
  note?: ReactNode;
  /** A mark or an icon before the title. */
  start?: ReactNode;
  end?: ReactNode;
  /** Given, the item is one of a few, and this says whether it is the chosen one. */
  checked?: boolean;
  disabled?: boolean;
  onPick(): void;
}

export function MenuItem({ title, note, start, end, checked, onPick, ...rest }: MenuItemProps) {
  const role =
    checked === undefined ? { role: "menuitem" } : { role: "menuitemradio", "aria-checked": checked };
  return (
    <button type="button" className="menu__item" {...role} {...rest} onClick={onPick}>
      {start}
      <span>
        <strong>{title}</strong>
        {note && <small>{note}</small>}
      </span>
      {end && <em>{end}</em>}
    </button>
  );
}
