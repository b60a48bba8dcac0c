/** A row of a list whose chosen entry is shown beside it. The ribbon marks the chosen one. */
import type { ReactNode } from "react";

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
  return (
    <button type="button" className="pick-row" aria-current={current || undefined} onClick={onPick}>
      {start && <span className="pick-row__start">{start}</span>}
      <strong>{title}</strong>
      {end && <span className="pick-row__end">{end}</span>}
      {line && <span className="pick-row__line">{line}</span>}
      {note && <small>{note}</small>}
    </button>
  );
}
