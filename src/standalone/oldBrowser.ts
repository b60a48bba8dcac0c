/** Tells why nothing opens in a browser that can't read the app's code, as on a tablet that gets no new one. */

/** One pattern that a browser doesn't know keeps the whole file around it from starting. */
const LOOKBEHIND = "(?<!a)b";

function readsPatterns(): boolean {
  try {
    return new RegExp(LOOKBEHIND).test("b");
  } catch {
    return false;
  }
}

export function explainOldBrowser(): void {
  if (readsPatterns()) return;
  document.addEventListener("DOMContentLoaded", () => {
    const notice = Object.assign(document.createElement("main"), { className: "full-notice" });
    notice.append(
      Object.assign(document.createElement("h1"), {
        className: "title",
        textContent: "This browser is too old for Corvane",
      }),
      Object.assign(document.createElement("p"), {
        className: "lead",
        textContent:
          "Update it, or open Corvane on another device. On an iPhone or iPad, every browser needs iOS or iPadOS 16.4 or later.",
      }),
    );
    document.getElementById("root")?.append(notice);
  });
}
