/** The column of a section. Its heading ranks below the frame's when it is shown as a tab. */
import type { ReactNode } from "react";
import { useEmbeddedPage } from "../../../lib/embeddedPage.ts";

export function SettingsPage({
  title,
  subtitle,
  children,
}: {
  title: string;
  subtitle?: ReactNode;
  children: ReactNode;
}) {
  const embedded = useEmbeddedPage();
  return (
    <div className="page settings-stack">
      <header className="settings-stack__head">
        {embedded ? <h2 className="named">{title}</h2> : <h1 className="title">{title}</h1>}
        {subtitle && <p className="settings-card__text">{subtitle}</p>}
      </header>
      {children}
    </div>
  );
}
