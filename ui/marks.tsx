/** Small marks that stand beside a name. */
import type { ReactNode } from "react";
import { cx } from "./cx.ts";

interface MarkProps {
  of: string;
  large?: boolean;
  mine?: boolean;
  /** How many letters of the name it shows. A short sign can stand there whole, as it is written. */
  letters?: 1 | 2 | "sign";
}

/** The index letter. It is drawn, not written, so that nobody reads it out before the name. */
export function Mark({ of, large = false, mine = false, letters = 1 }: MarkProps) {
  const letter = letters === "sign" ? of : [...of.trim()].slice(0, letters).join("").toUpperCase() || "?";
  return (
    <span
      className={cx("mark", large && "mark--l", mine && "mark--mine", letters !== 1 && "mark--pair")}
      data-drawn={letter}
      aria-hidden="true"
    />
  );
}

export type Tone = "ok" | "warning" | "danger";

export function StatusDot({ tone = "ok" }: { tone?: Tone }) {
  return <span className={cx("status-dot", tone !== "ok" && `status-dot--${tone}`)} aria-hidden="true" />;
}

export function Badge({
  tone,
  children,
}: {
  tone?: "good" | "warning" | "danger" | undefined;
  children: ReactNode;
}) {
  return <span className={cx("badge", tone && `badge--${tone}`)}>{children}</span>;
}

/** A key cap. Inside a control that has a name of its own, give it as `drawn`, so that it isn't read out. */
export function KeyCap(props: { children: string } | { drawn: string }) {
  if ("drawn" in props) return <kbd className="key" data-drawn={props.drawn} />;
  return <kbd className="key">{props.children}</kbd>;
}
