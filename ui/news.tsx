/** What happened, what is empty, and what is under way. */
import { Check, CircleAlert, TriangleAlert, X } from "lucide-react";
import type { ReactNode } from "react";
import { Button, IconButton, LinkButton } from "./buttons.tsx";
import { cx } from "./cx.ts";
import { SvgIcon } from "./icon.tsx";

export type NoticeKind = "error" | "warning" | "info" | "success";

const SIGNS = { error: CircleAlert, warning: TriangleAlert, info: undefined, success: Check };

export interface NoticeProps {
  kind?: NoticeKind;
  title?: ReactNode;
  children?: ReactNode;
  /** One way out, at the end of the line. */
  action?: ReactNode;
  onDismiss?: (() => void) | undefined;
  role?: "alert" | "status" | "group" | undefined;
  /** Names a group. */
  "aria-label"?: string;
  className?: string;
}

export function Notice({
  kind = "info",
  title,
  children,
  action,
  onDismiss,
  className,
  ...named
}: NoticeProps) {
  const Sign = SIGNS[kind];
  return (
    <div className={cx("notice", kind !== "info" && `notice--${kind}`, className)} {...named}>
      {Sign && <SvgIcon of={Sign} small />}
      <div>
        {title && <strong>{title}</strong>}
        {children}
      </div>
      {action}
      {onDismiss && <IconButton label="Dismiss" icon={X} onClick={onDismiss} />}
    </div>
  );
}

/** A failure above the content that it concerns, with the way to try again. */
export function AlertLine({
  children,
  onRetry,
  retryLabel = "Try again",
  onDismiss,
}: {
  children: ReactNode;
  onRetry?: (() => void) | undefined;
  retryLabel?: string;
  onDismiss?: (() => void) | undefined;
}) {
  return (
    <Notice
      kind="error"
      role="alert"
      onDismiss={onDismiss}
      action={onRetry && <LinkButton onClick={onRetry}>{retryLabel}</LinkButton>}
    >
      {children}
    </Notice>
  );
}

/** What a finished action did. */
export function StatusLine({ children, onDismiss }: { children: ReactNode; onDismiss?: () => void }) {
  return (
    <Notice role="status" onDismiss={onDismiss}>
      {children}
    </Notice>
  );
}

export interface ToastItem {
  id: string | number;
  kind?: NoticeKind;
  message: ReactNode;
}

/** Short news at the window's corner. The owner keeps the list and its timers. */
export function Toasts({
  items,
  onDismiss,
}: {
  items: readonly ToastItem[];
  onDismiss(id: ToastItem["id"]): void;
}) {
  if (items.length === 0) return null;
  return (
    <div className="toasts" role="status" aria-live="polite">
      {items.map((item) => (
        <Notice key={item.id} kind={item.kind ?? "info"} onDismiss={() => onDismiss(item.id)}>
          {item.message}
        </Notice>
      ))}
    </div>
  );
}

export interface PaneEmptyStateProps {
  text: ReactNode;
  /** One short glyph or a drawing. */
  icon?: ReactNode;
  actionLabel?: string;
  onAction?: () => void;
}

/** An empty place says what will stand here, with at most one action. */
export function PaneEmptyState({ text, icon, actionLabel, onAction }: PaneEmptyStateProps) {
  return (
    <div className="pane-empty-state">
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

/** One ring for a whole window, while there is nothing to keep on screen. */
export function CenteredSpinner({ label }: { label: string }) {
  return (
    <div className="centered-spinner" role="status">
      <span className="ring centered-spinner__ring" aria-hidden="true" />
      <p>{label}</p>
    </div>
  );
}

export function LoadingState({ label = "Loading…", inline = false }: { label?: string; inline?: boolean }) {
  return (
    <p className={cx("loading", inline && "loading--inline")} role="status">
      <span className="ring" aria-hidden="true" /> {label}
    </p>
  );
}

/** Bones in the shape of the lines to come, with a name for those who can't see them. */
export function Bones({ lines = 3, label = "Loading…" }: { lines?: number; label?: string }) {
  return (
    <div className="bones" role="status">
      <span className="unseen">{label}</span>
      {[...Array(lines).keys()].map((line) => (
        <span key={line} className={cx("bone", line === lines - 1 && "bone--short")} aria-hidden="true" />
      ))}
    </div>
  );
}
