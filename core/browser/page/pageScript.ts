/** What runs in an isolated world of every page of the agent browser. */
import { classifyTarget } from "./classifyTarget.ts";
import { createPageTools } from "./pageTools.ts";

/**
 * Declares `readPage`, `describeTarget` and `applyAction`, as often as it is evaluated. Bundlers that keep the
 * names of functions call a helper of theirs in the functions' text.
 */
export const PAGE_SCRIPT = `var { readPage, describeTarget, applyAction } = (() => {
  const __name = (f) => f;
  return (${createPageTools})(${classifyTarget});
})();
`;
