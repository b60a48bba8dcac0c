/** An empty place says what will stand here, with at most one action. */
import type { ReactNode } from "react";
import { Button } from "./Button.tsx";
import { useEmptyNews } from "./hooks/useEmptyNews.ts";

export interface PaneEmptyStateProps {
  text: ReactNode;
  /** One short glyph or a drawing. */
  icon?: ReactNode;
  actionLabel?: string;
  onAction?: () => void;
}

export function PaneEmptyState({ text, icon, actionLabel, onAction }: PaneEmptyStateProps) {
  return (
    <div className="pane-empty-state" role={useEmptyNews()}>
      {icon && (
        <span className="pane-empty-state__icon" aria-hidden="true">
          {icon}
        </span>
      )}
      <p className="pane-empty-state__text">{text}</p>
      {actionLabel && onAction && (
        <Button className="pane-empty-state__action" onClick={onAction}>
          {actionLabel}
        </Button>
      )}
    </div>
  );
}
