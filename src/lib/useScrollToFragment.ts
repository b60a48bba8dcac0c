/** Scrolls to the element that the address names after its "#". The browser looked for it before the page was drawn. */
import { useEffect } from "react";
import { useLocation } from "react-router";

export function useScrollToFragment(): void {
  const { hash } = useLocation();
  useEffect(() => {
    if (hash) document.getElementById(hash.slice(1))?.scrollIntoView?.();
  }, [hash]);
}
