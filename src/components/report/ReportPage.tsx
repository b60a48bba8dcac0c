/** The frame of a page of figures. As a tab of another page it has no margins, and its title is a subheading. */
import type { ReactNode } from "react";
import { cx } from "#ui/index.ts";
import { useEmbeddedPage } from "../../lib/embeddedPage.ts";
import { PageIntro } from "../PageIntro.tsx";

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
        <header>
          {overline && <p className="note">{overline}</p>}
          <PageIntro title={title} action={actions && <div className="row">{actions}</div>}>
            {lead}
          </PageIntro>
        </header>
      )}
      {children}
    </div>
  );
}
