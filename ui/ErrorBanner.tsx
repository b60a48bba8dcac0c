/** A notice whose way out may come from the service, as a link with its label. */
import { isValidElement, type ReactNode } from "react";
import { Notice, type NoticeKind, type NoticeProps } from "./Notice.tsx";

/** What a banner shows for an `action`: nothing, what was rendered already, or the link that it describes. */
export function renderAlertAction(action: unknown): ReactNode {
  if (!action) return null;
  if (isValidElement(action) || typeof action === "string" || typeof action === "number") return action;
  const { primary } = action as { primary?: { label?: string; href?: string } };
  if (!primary?.label || !primary.href || !/^(https?:|mailto:|\/(?!\/))/i.test(primary.href)) return null;
  return (
    <a className="button button--s" href={primary.href}>
      {primary.label}
    </a>
  );
}

const KINDS: readonly NoticeKind[] = ["error", "warning", "info", "success"];

export interface ErrorBannerProps extends Omit<NoticeProps, "action" | "kind"> {
  /** May come from the service too: an unknown kind looks like an error. */
  kind?: string | undefined;
  action?: unknown;
}

export function ErrorBanner({ kind, action, ...notice }: ErrorBannerProps) {
  return (
    <Notice
      {...notice}
      kind={KINDS.find((known) => known === kind) ?? "error"}
      action={renderAlertAction(action)}
    />
  );
}
