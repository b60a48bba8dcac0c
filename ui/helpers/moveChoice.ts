/** Arrow keys, Home and End move the focus inside a row of tabs or radio buttons and choose what they reach. */
import type { KeyboardEvent } from "react";

const STEP: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

export function moveChoice(event: KeyboardEvent<HTMLElement>, role: "tab" | "radio"): void {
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
