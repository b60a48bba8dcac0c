/**
 * The first script of desktop.html, the page that the desktop window frames. It turns the `path` parameter into the
 * page's own address, so that the router shows that page. The page's files must still be found afterwards: every
 * "./" reference is settled against the folder that the page came from, also those that the parser has yet to reach.
 */
import { desktopEntryPath } from "../app/desktopEntryPath.ts";
import { markDesktopWindow } from "../lib/desktopWindow.ts";

markDesktopWindow();
const folder = new URL("./", window.location.href);

function settle(element: Element): void {
  for (const name of ["src", "href"]) {
    const reference = element.getAttribute(name);
    if (reference?.startsWith("./")) element.setAttribute(name, new URL(reference, folder).href);
  }
}

const settleAll = (root: ParentNode) => {
  for (const element of root.querySelectorAll('[src^="./"], [href^="./"]')) settle(element);
};

settleAll(document);
const watcher = new MutationObserver((changes) => {
  for (const { addedNodes } of changes) {
    for (const node of addedNodes) {
      if (!(node instanceof Element)) continue;
      settle(node);
      settleAll(node);
    }
  }
});
watcher.observe(document, { childList: true, subtree: true });
document.addEventListener("DOMContentLoaded", () => watcher.disconnect());

const asked = new URLSearchParams(window.location.search).get("path") ?? "";
window.history.replaceState({}, "", desktopEntryPath(asked));
