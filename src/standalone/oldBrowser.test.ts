/*
 * Calls explainOldBrowser twice against one root element, first with the real RegExp and then with
 * one that rejects lookbehind, and compares the text left there.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { explainOldBrowser } from "./oldBrowser.ts";

/** As in Safari before 16.4. */
class OldRegExp extends RegExp {
  constructor(pattern: string | RegExp, flags?: string) {
    if (String(pattern).includes("(?<!")) throw new SyntaxError("invalid group specifier name");
    super(pattern, flags);
  }
}

it("says why nothing opens in a browser that can't read the app's code, and nothing in any other", () => {
  const root = Object.assign(document.createElement("div"), { id: "root" });
  document.body.append(root);
  onTestFinished(() => root.remove());
  const open = () => {
    explainOldBrowser();
    // The pattern check has already run, so the real RegExp can return before the event builds the
    // notice.
    vi.unstubAllGlobals();
    document.dispatchEvent(new Event("DOMContentLoaded"));
    return root.textContent;
  };
  expect(open()).toBe("");
  vi.stubGlobal("RegExp", OldRegExp);
  expect(open()).toContain("This browser is too old");
});
