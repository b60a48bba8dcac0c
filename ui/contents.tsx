/** What a page holds: cards, pairs of terms and values, steps. Tables are plain markup of class "table". */
import { ChevronRight } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { cx } from "./cx.ts";
import { SvgIcon } from "./icon.tsx";
import { Mark } from "./marks.tsx";

export function Card({
  padding = "md",
  className,
  ...rest
}: ComponentProps<"article"> & { padding?: "none" | "sm" | "md" | "lg" }) {
  return <article {...rest} className={cx("card", padding !== "md" && `card--${padding}`, className)} />;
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
      {actions && <div className="card-head__actions">{actions}</div>}
    </header>
  );
}

export interface SlipProps {
  name: string;
  note?: ReactNode;
  /** Stands at the right of the name, usually a Badge. */
  badge?: ReactNode;
  /** A last line in the reader's own hand. */
  aside?: ReactNode;
  onOpen?: () => void;
  disabled?: boolean;
}

/** One slip of a `card-grid`; with `onOpen` the whole of it is a button. */
export function Slip({ name, note, badge, aside, onOpen, disabled }: SlipProps) {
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

export type Pair = readonly [term: string, value: ReactNode, valueClass?: string] | false | null | undefined;

/** Terms on the left, values on the right. Pairs that are not there are left out. */
export function Facts({ pairs, className }: { pairs: readonly Pair[]; className?: string }) {
  return (
    <dl className={cx("facts", className)}>
      {pairs.map(
        (pair) =>
          pair && (
            <div key={pair[0]}>
              <dt>{pair[0]}</dt>
              <dd className={pair[2]}>{pair[1]}</dd>
            </div>
          ),
      )}
    </dl>
  );
}

/** Small print that opens on request. */
export function Reveal({
  summary,
  open,
  children,
}: {
  summary: ReactNode;
  open?: boolean;
  children: ReactNode;
}) {
  return (
    <details className="reveal" open={open}>
      <summary>
        <SvgIcon of={ChevronRight} small /> {summary}
      </summary>
      {children}
    </details>
  );
}
