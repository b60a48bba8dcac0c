/** An empty list with a headline, a sentence on what will stand here, and ways to fill it. */
import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import { SvgIcon, useEmptyNews } from "#ui/index.ts";

export interface EmptyPanelProps {
  icon?: LucideIcon;
  title: string;
  text: ReactNode;
  /** Buttons and links. */
  children?: ReactNode;
}

export function EmptyPanel({ icon, title, text, children }: EmptyPanelProps) {
  return (
    <div className="pane-empty-state" role={useEmptyNews()}>
      {icon && (
        <span className="pane-empty-state__icon">
          <SvgIcon of={icon} />
        </span>
      )}
      <p className="named">{title}</p>
      <p className="pane-empty-state__text">{text}</p>
      {children && <div className="row pane-empty-state__action">{children}</div>}
    </div>
  );
}
