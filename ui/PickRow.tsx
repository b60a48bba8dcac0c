/** A row of a list whose chosen entry is shown beside it. The ribbon marks the chosen one. */
import { type ReactNode, useEffect, useRef } from "react";
import { announce } from "./helpers/speakNews.ts";

/** By then a page that takes the focus has it, and says its own name. */
const STAYS_MS = 400;

export interface PickRowProps {
  title: ReactNode;
  /** A Mark or an icon before the title. */
  start?: ReactNode;
  /** At the end of the title's line: a time, a short state. */
  end?: ReactNode;
  /** One line of content, cut where the row ends. */
  line?: ReactNode;
  note?: ReactNode;
  current: boolean;
  onPick(): void;
}

export function PickRow({ title, start, end, line, note, current, onPick }: PickRowProps) {
  const row = useRef<HTMLButtonElement>(null);
  const wasCurrent = useRef(current);
  useEffect(() => {
    const isNew = current && !wasCurrent.current;
    wasCurrent.current = current;
    if (!isNew || row.current !== document.activeElement) return;
    // What it opens stands beside the list, where nobody hears it.
    const timer = setTimeout(() => {
      if (row.current === document.activeElement)
        announce(`${row.current?.querySelector("strong")?.textContent} is open`);
    }, STAYS_MS);
    return () => clearTimeout(timer);
  }, [current]);
  return (
    <button ref={row} type="button" className="pick-row" aria-current={current || undefined} onClick={onPick}>
      {start && <span className="pick-row__start">{start}</span>}
      <strong>{title}</strong>
      {end && <span className="pick-row__end">{end}</span>}
      {line && <span className="pick-row__line">{line}</span>}
      {note && <small>{note}</small>}
    </button>
  );
}
