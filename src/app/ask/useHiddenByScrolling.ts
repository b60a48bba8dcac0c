/** True after the page was scrolled a good way down, until it is scrolled back: a launcher must not cover what is read. */
import { useEffect, useState } from "react";
import { MAIN_CONTENT_ID } from "../shell/pageTitle.ts";

const LAUNCHER_SCROLL_THRESHOLD_PX = 200;

export function useHiddenByScrolling(): boolean {
  const [hidden, setHidden] = useState(false);
  useEffect(() => {
    const page = document.getElementById(MAIN_CONTENT_ID);
    if (!page || window.matchMedia?.("(prefers-reduced-motion: reduce)").matches) return;
    let turnedAt = page.scrollTop;
    const follow = () => {
      const distance = page.scrollTop - turnedAt;
      if (Math.abs(distance) <= LAUNCHER_SCROLL_THRESHOLD_PX && page.scrollTop > 0) return;
      setHidden(distance > 0);
      turnedAt = page.scrollTop;
    };
    page.addEventListener("scroll", follow, { passive: true });
    return () => page.removeEventListener("scroll", follow);
  }, []);
  return hidden;
}
