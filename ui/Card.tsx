/** A card, and the header of a card or group. */
import type { HTMLAttributes, ReactNode } from "react";
import { cx } from "./helpers/cx.ts";

export interface CardProps extends HTMLAttributes<HTMLElement> {
  as?: "div" | "section" | "article" | "aside" | "li" | "form";
  padding?: "none" | "sm" | "md" | "lg";
}

export function Card({ as: Element = "div", padding = "md", className, ...rest }: CardProps) {
  return <Element {...rest} className={cx("card", padding !== "md" && `card--${padding}`, className)} />;
}

/** The heading of a card or of a group, with its small print and its actions. */
export function CardHeader({
  title,
  note,
  actions,
  level = 3,
}: {
  title: ReactNode;
  note?: ReactNode;
  actions?: ReactNode;
  level?: 2 | 3 | 4;
}) {
  const Heading = `h${level}` as const;
  return (
    <header className="card-head">
      <div>
        <Heading className="heading">{title}</Heading>
        {note && <small>{note}</small>}
      </div>
      {actions && <div>{actions}</div>}
    </header>
  );
}
