/** Small print that opens on request. */

import { ChevronRight } from "lucide-react";
import type { ReactNode } from "react";
import { SvgIcon } from "./SvgIcon.tsx";

export function Disclosure({
  summary,
  open,
  children,
}: {
  summary: ReactNode;
  /**
   * Left out, it starts closed. The browser then toggles the element on each press, and no
   * callback tells the caller.
   */
  open?: boolean;
  children: ReactNode;
}) {
  return (
    <details className="disclosure" open={open}>
      <summary>
        <SvgIcon of={ChevronRight} small /> {summary}
      </summary>
      {children}
    </details>
  );
}
