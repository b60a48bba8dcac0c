/** Menu items below each other; the arrow keys, Home and End walk through them. */
import type { ComponentProps, KeyboardEvent, ReactNode } from "react";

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
  tooltip?: string | undefined;
  /** A mark or an icon before the title. */
  start?: ReactNode;
  end?: ReactNode;
  /** Given, the item is one of a few, and this says whether it is the chosen one. */
  checked?: boolean;
  disabled?: boolean;
  onPick(): void;
}

export function MenuItem({ title, note, tooltip, start, end, checked, onPick, ...rest }: MenuItemProps) {
  const role =
    checked === undefined ? { role: "menuitem" } : { role: "menuitemradio", "aria-checked": checked };
  return (
    <button type="button" className="menu__item" title={tooltip} {...role} {...rest} onClick={onPick}>
      {start}
      <span>
        <strong>{title}</strong>
        {note && <small>{note}</small>}
      </span>
      {end && <em>{end}</em>}
    </button>
  );
}
