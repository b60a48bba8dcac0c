/** A page's title with its one-line explanation and its main action. Shown as a tab, the page gives up its first heading. */
import { type ReactNode, useEffect } from "react";
import { cutText } from "#common/normalise.ts";
import { useEmbeddedPage } from "../lib/embeddedPage.ts";
import "./PageIntro.css";

/** Of a title in the browser's tab. */
const MOST_LETTERS = 80;

export interface PageIntroProps {
  title: ReactNode;
  /** The way back, above the title. A tab has none: its page leads there. */
  trail?: ReactNode;
  action?: ReactNode;
  children?: ReactNode;
}

export function PageIntro({ title, trail, action, children }: PageIntroProps) {
  const embedded = useEmbeddedPage();
  const name = typeof title === "string" && !embedded ? title : "";
  useEffect(() => {
    if (name) document.title = `${cutText(name, MOST_LETTERS)} — Corvane`;
  }, [name]);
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
