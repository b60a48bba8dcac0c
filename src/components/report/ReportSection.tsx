/** A headed part of a report, set off from the one before it by a hairline. */
import type { ReactNode } from "react";

export interface ReportSectionProps {
  title: ReactNode;
  /** Stands above the title. */
  overline?: ReactNode;
  note?: ReactNode;
  actions?: ReactNode;
  /** Makes the section a landmark of this name. */
  label?: string;
  level?: 2 | 3;
  children?: ReactNode;
}

export function ReportSection({
  title,
  overline,
  note,
  actions,
  label,
  level = 2,
  children,
}: ReportSectionProps) {
  const Heading = `h${level}` as const;
  return (
    <section className="report-section" aria-label={label}>
      <header className="report__head">
        <div>
          {overline && <p className="note">{overline}</p>}
          <Heading className="heading">{title}</Heading>
          {note && <p className="note">{note}</p>}
        </div>
        {actions && <div className="row">{actions}</div>}
      </header>
      {children}
    </section>
  );
}

/** Sections side by side, as far as there is room. */
export const ReportColumns = ({ children }: { children: ReactNode }) => (
  <div className="report-columns">{children}</div>
);
