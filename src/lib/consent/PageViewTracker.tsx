/** Reports a page view on every change of path. */
import { useEffect, useRef } from "react";
import { useLocation } from "react-router";
import { sendCurrentPageView } from "./googleTag.ts";

export function PageViewTracker() {
  const { pathname } = useLocation();
  const reported = useRef<string | null>(null);
  useEffect(() => {
    if (reported.current === pathname) return;
    reported.current = pathname;
    sendCurrentPageView();
  }, [pathname]);
  return null;
}
