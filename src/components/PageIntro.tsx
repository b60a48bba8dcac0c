/** A page's title with its one-line explanation and its main action. Shown as a tab, the page gives up its first heading. */
import type { ReactNode } from "react";
import { useEmbeddedPage } from "../lib/embeddedPage.ts";
import { usePageName } from "../lib/usePageName.ts";
import "./PageIntro.css";

export interface PageIntroProps {
  title: ReactNode;
  /** The way back, above the title. A tab has none: its page leads there. */
  trail?: ReactNode;
  action?: ReactNode;
  children?: ReactNode;
}

export function PageIntro({ title, trail, action, children }: PageIntroProps) {
  const embedded = useEmbeddedPage();
  usePageName(typeof title === "string" && !embedded ? title : "");
  return (
    <div className="page-intro">
      <div>
        {trail && !embedded && (
          <nav className="note" aria-label="Breadcrumb">
            {trail}
          </nav>
        )}
        {embedded ? (
          <h2 className="named">{title}</h2>
        ) : (
          <h1 className="title" dir="auto">
            {title}
          </h1>
        )}
        {children && <p className="lead">{children}</p>}
      </div>
      {action}
    </div>
  );
}
