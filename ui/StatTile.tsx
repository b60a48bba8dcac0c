/** Headline figures: `StatTile`s side by side in a `StatGrid`, parted by rules. */
import type { ReactNode } from "react";
import { cx } from "./helpers/cx.ts";
import "./styles/statTile.css";

export interface StatTileProps {
  label: ReactNode;
  value: ReactNode;
  note?: ReactNode;
  /** "cost" is for money spent, "good" for money saved. */
  tone?: "cost" | "good" | "warning" | "danger" | "accent" | undefined;
  /** A link to the details. The whole tile becomes its target. */
  link?: ReactNode;
}

export function StatTile({ label, value, note, tone, link }: StatTileProps) {
  return (
    <div className="stat-tile">
      <p className="stat-tile__label">{label}</p>
      <p className={cx("stat-tile__value", tone && `stat-tile__value--${tone}`)}>{value}</p>
      {note && <p className="note">{note}</p>}
      {link && <p className="stat-tile__link note">{link}</p>}
    </div>
  );
}

export function StatGrid({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <div className={cx("stat-grid", className)}>
      <div>{children}</div>
    </div>
  );
}
