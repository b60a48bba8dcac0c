/** Keeps the document's title and the keyboard focus in step with the page. */
import { useEffect, useLayoutEffect, useRef } from "react";
import { capitalize } from "#common/text.ts";
import { announce } from "#ui/index.ts";
import { SETTINGS_GROUPS } from "../../lib/navigation/homes.ts";
import { type NavEntry, SIDEBAR_NAV } from "../../lib/navigation/sections.ts";

export const MAIN_CONTENT_ID = "main-content";

/** By then most pages know their own name, such as a conversation's. */
const NAMED_MS = 400;
/** One that is still loading, on a slow line, is waited for this many times. */
const MOST_WAITS = 8;

const ID_SEGMENT_PATTERN = /^(:|[0-9a-f]{8}-|[0-9a-f]{16,}$|\d+$)/i;

const TITLED_PATHS: readonly NavEntry[] = [
  ...SETTINGS_GROUPS.map(({ id, label }) => ({ label, to: `/app/settings/${id}` })),
  ...Object.values<readonly NavEntry[]>(SIDEBAR_NAV).flat(),
];

function humanizeSegment(segment: string): string {
  let text = segment;
  try {
    text = decodeURIComponent(segment);
  } catch {
    // A stray "%" is shown as it stands.
  }
  const words = text.replace(/[-_]+/g, " ").trim();
  return capitalize(words);
}

export function resolvePageTitle(path: string): string {
  const titled = TITLED_PATHS.find(({ to }) => path === to || path.startsWith(`${to}/`));
  if (titled) return titled.label;
  return humanizeSegment(
    path.split("/").find((part) => part && part !== "app" && !ID_SEGMENT_PATTERN.test(part)) ?? "",
  );
}

/** `path` is null while an old address leads on. The first page leaves the focus where the browser put it. */
export function usePageTitle(path: string | null): void {
  const isFirstPage = useRef(true);
  const shownPath = useRef(path);
  /** What was pressed to get here. While a page loads, the last one is still there. */
  const pressed = useRef<Element | null>(null);
  if (shownPath.current !== path) {
    shownPath.current = path;
    pressed.current = document.activeElement;
  }
  // Before the effects of the page itself, which may know a better title.
  useLayoutEffect(() => {
    const label = resolvePageTitle(path ?? "");
    if (path !== null) document.title = label ? `${label} — Corvane` : "Corvane";
    // A sign-out leads to a page without a title of its own, and the tab must not go on naming this one.
    return () => {
      document.title = "Corvane";
    };
  }, [path]);
  useEffect(() => {
    if (path === null) return;
    const main = document.getElementById(MAIN_CONTENT_ID);
    const { activeElement } = document;
    const isLeft = !main?.contains(activeElement) || activeElement === pressed.current;
    // Tabs stay while their pages change, and the arrow keys go on from the last one.
    const takesFocus = !isFirstPage.current && isLeft && activeElement?.getAttribute("role") !== "tab";
    if (takesFocus) main?.focus({ preventScroll: true });
    isFirstPage.current = false;
    // The page area outlives its pages, and so would the place that the last one was scrolled to.
    if (main) main.scrollTop = 0;
    if (!takesFocus) return;
    // Of the part that has the focus now, a screen reader says no more than "main".
    let waits = 0;
    let timer = setTimeout(function say() {
      if (main?.querySelector('[aria-busy="true"]') && waits++ < MOST_WAITS)
        timer = setTimeout(say, NAMED_MS);
      else announce(document.title.replace(/ — Corvane$/, ""));
    }, NAMED_MS);
    return () => clearTimeout(timer);
  }, [path]);
}
