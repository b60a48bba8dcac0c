/** A failure above the content that it concerns, with the way to try again. */
import type { ReactNode } from "react";
import { LinkButton } from "./LinkButton.tsx";
import { Notice } from "./Notice.tsx";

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
