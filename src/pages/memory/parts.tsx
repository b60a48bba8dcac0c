/** What the pages of the memory centre share. */

import type { ReactNode } from "react";
import { Link } from "react-router";
import { formatDecimal } from "#common/figures.ts";
import "./memory.css";

export const MemoryTrail = ({ here }: { here: string }) => (
  <>
    <Link to="/app/memory">Memory</Link> / {here}
  </>
);

export const ReviewLink = () => <Link to="/app/memory/reviews">Saved for you to check →</Link>;

interface SectionProps {
  title: string;
  text?: ReactNode;
  action?: ReactNode;
  children?: ReactNode;
}

/**
 * The wrappers for `text` and `action` render only when the value is truthy, so a caller may pass
 * `false` from a condition, as Evidence does, and get no empty paragraph.
 */
export function Section({ title, text, action, children }: SectionProps) {
  return (
    <section className="flow">
      <div className="memory-section__head">
        <div>
          <h2 className="heading">{title}</h2>
          {text && <p>{text}</p>}
        </div>
        {action && <div className="row">{action}</div>}
      </div>
      {children}
    </section>
  );
}

/**
 * A missing value is formatted as 0, so the reader cannot tell "not recorded" from a real zero.
 * Callers that care must check first, as ProfileField does by testing `field`.
 */
export const twoDecimals = (value: number | undefined): string => formatDecimal(value ?? 0, 2);
