/** Holds what a button's action answered, and scrolls just far enough for it to be seen. */
import type { ReactNode } from "react";

function scrollTo(element: HTMLElement | null): void {
  element?.scrollIntoView?.({ block: "nearest" });
}

export const Answer = ({ children }: { children: ReactNode }) => (
  <div ref={scrollTo} className="answer">
    {children}
  </div>
);
