/**
 * Gives the page a bridge that answers like a user's own computer. The page's address chooses a scene:
 * `?scene=first-run`, `?scene=pending-phrase`, `?scene=offline`, `?scene=lost-data`, `?scene=no-bridge`.
 */
import { type Scene, sampleAnswers } from "./answers.ts";
import { createFakeBridge } from "./fakeBridge.ts";

const scene = new URLSearchParams(location.search).get("scene") ?? "at-home";
if (scene !== "no-bridge") {
  const fake = createFakeBridge(sampleAnswers(scene as Scene));
  Object.assign(window, { corvaneDesktop: fake.bridge, fakeBridge: fake });
}
