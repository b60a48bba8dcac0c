/**
 * Leads to the element that the address names after its "#". The browser looked for it before the page was drawn. The
 * focus goes there, too: a link within the page would leave it nowhere.
 */
import { useEffect } from "react";
import { useLocation } from "react-router";

export function useScrollToFragment(): void {
  const { hash } = useLocation();
  useEffect(() => {
    const target = hash && document.getElementById(hash.slice(1));
    if (!target) return;
    target.scrollIntoView?.();
    if (target.tabIndex < 0) target.tabIndex = -1;
    target.focus({ preventScroll: true });
  }, [hash]);
}
