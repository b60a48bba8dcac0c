/** The frame of a page of figures. As a tab of another page it has no margins, and its title is a subheading. */
import type { ReactNode } from "react";
import { cx } from "../../../ui/index.ts";
import { useEmbeddedPage } from "../../lib/embeddedPage.ts";

export interface ReportPageProps {
  title?: ReactNode;
  /** Stands above the title. */
  overline?: ReactNode;
  lead?: ReactNode;
  actions?: ReactNode;
  children: ReactNode;
}

export function ReportPage({ title, overline, lead, actions, children }: ReportPageProps) {
  const isEmbedded = useEmbeddedPage();
  return (
    <div className={cx("report", !isEmbedded && "page")}>
      {title && (
        <header className="report__head">
          <div>
            {overline && <p className="note">{overline}</p>}
            {isEmbedded ? <h2 className="named">{title}</h2> : <h1 className="title">{title}</h1>}
            {lead && <p className="lead">{lead}</p>}
          </div>
          {actions && <div className="row">{actions}</div>}
        </header>
      )}
      {children}
    </div>
  );
}
