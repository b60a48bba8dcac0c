/**
 * What a browser does by itself and an application's window must not: open tabs and windows, leave the page,
 * show its own tools. Runs in an isolated world of every frame; the core process judges what is reported.
 */

export type GuardReport =
  | { navigate: string }
  | { open: string }
  | { width: number; height: number; focused: boolean; hidden: boolean };

export function guard(binding: string): void {
  const toCore = (globalThis as unknown as Record<string, (text: string) => void>)[binding];
  const report = (message: GuardReport) => toCore?.(JSON.stringify(message));
  const isTop = window === window.top;
  let leaving = Number.NEGATIVE_INFINITY;

  navigation.addEventListener("navigate", (event) => {
    if (event.hashChange || event.downloadRequest !== null || !event.cancelable) return;
    const target = new URL(event.destination.url);
    if (target.origin !== "null" && target.origin === location.origin) {
      leaving = performance.now();
      return;
    }
    event.preventDefault();
    report({ navigate: target.href });
  });

  const linkOf = (event: Event): string | undefined => {
    for (const node of event.composedPath()) {
      if (node instanceof HTMLAnchorElement && node.href) return node.href;
      if (node instanceof SVGAElement) return new URL(node.href.baseVal, document.baseURI).href;
    }
    return undefined;
  };
  for (const type of ["click", "auxclick"] as const)
    addEventListener(
      type,
      (event) => {
        const opensWindow =
          event.button === 1 ||
          (event.button === 0 && (event.ctrlKey || event.metaKey || event.shiftKey || event.altKey));
        const link = opensWindow ? linkOf(event) : undefined;
        if (!link) return;
        event.preventDefault();
        report({ open: link });
      },
      true,
    );

  // A text field keeps its menu, for editing.
  addEventListener(
    "contextmenu",
    (event) => {
      const inField = event
        .composedPath()
        .some(
          (node) =>
            node instanceof HTMLElement && (node.isContentEditable || node.matches("input, textarea")),
        );
      if (!inField) event.preventDefault();
    },
    true,
  );

  // Key codes, since they stay the same when the keyboard is set to another script.
  const codes = (letters: string) => [...letters].map((letter) => letter.charCodeAt(0));
  const [backspace, enter, insert, remove] = [8, 13, 45, 46];
  const travel = [35, 36, 37, 38, 39, 40];
  const zoom = [48, 96, 107, 109, 187, 189];
  const editing = new Set([...codes("ACVXYZ"), ...travel, ...zoom, backspace, enter, insert, remove]);
  // With Shift, the browser shows its tools on C, its tabs on A, and clears its data on Delete.
  const editingWithShift = new Set([...codes("VZ"), ...travel, ...zoom, enter]);
  const back = [36, 37, 39];
  const menus = codes("DEF");
  const [escapeKey, f1, f12] = [27, 112, 123];
  addEventListener(
    "keydown",
    (event) => {
      if (event.getModifierState("AltGraph")) return;
      const { keyCode: key } = event;
      const allowed = event.shiftKey ? editingWithShift : editing;
      const isBrowsers =
        ((event.ctrlKey || event.metaKey) && !allowed.has(key)) ||
        (key >= f1 && key <= f12) ||
        (event.altKey && [...back, ...menus].includes(key)) ||
        (key === escapeKey && event.shiftKey) ||
        event.key.startsWith("Browser");
      if (isBrowsers) event.preventDefault();
    },
    true,
  );

  if (!isTop) return;

  // Lets the core process refuse the user's close. A navigation that the page has just begun is none.
  addEventListener("beforeunload", (event) => {
    const isNavigation = performance.now() - leaving < 500;
    leaving = Number.NEGATIVE_INFINITY;
    if (!isNavigation) event.preventDefault();
  });

  const state = () =>
    report({
      width: innerWidth,
      height: innerHeight,
      focused: document.hasFocus(),
      hidden: document.hidden,
    });
  addEventListener("resize", state);
  addEventListener("focus", state);
  // Focus may have moved into a frame of the page, which the document knows a moment later.
  addEventListener("blur", () => setTimeout(state));
  document.addEventListener("visibilitychange", state);
  state();
}
