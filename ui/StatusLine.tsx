/** What a finished action did. */
import type { ReactNode } from "react";
import { Notice } from "./Notice.tsx";

/**
 * Passes its children to a Notice as a status message and hands onDismiss through, undefined
 * included.
 */
export function StatusLine({ children, onDismiss }: { children: ReactNode; onDismiss?: () => void }) {
  return (
    <Notice role="status" onDismiss={onDismiss}>
      {children}
    </Notice>
  );
}
