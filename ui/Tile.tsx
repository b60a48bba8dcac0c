/** One tile of a `card-grid`; with `onOpen` the whole of it is a button. */
import type { ReactNode } from "react";
import { Mark } from "./Mark.tsx";

export interface TileProps {
  name: string;
  note?: ReactNode;
  /** Stands at the right of the name, usually a Badge. */
  badge?: ReactNode;
  /** A last line in the reader's own hand. */
  aside?: ReactNode;
  onOpen?: () => void;
  disabled?: boolean;
}

export function Tile({ name, note, badge, aside, onOpen, disabled }: TileProps) {
  const content = (
    <>
      <Mark of={name} />
      <strong>{name}</strong>
      {badge ?? <span />}
      {note && <small>{note}</small>}
      {aside && <i>{aside}</i>}
    </>
  );
  if (!onOpen) return <div>{content}</div>;
  return (
    <button type="button" onClick={onOpen} disabled={disabled}>
      {content}
    </button>
  );
}
