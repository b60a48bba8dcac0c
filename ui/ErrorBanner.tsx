/** A notice whose way out may come from the service, as a link with its label. */
import { isValidElement, type ReactNode } from "react";
import { Notice, type NoticeProps } from "./Notice.tsx";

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

export function ErrorBanner({
  kind = "error",
  action,
  ...notice
}: Omit<NoticeProps, "action"> & { action?: unknown }) {
  return <Notice {...notice} kind={kind} action={renderAlertAction(action)} />;
}
