/** What was typed stays with who typed it, also where the chat has not been opened since the window's start. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { restoreKeptTexts } from "../../lib/keptTexts.ts";
import { composerDraft, leaveDraft, returnDraft, storeDraft } from "./draft.ts";

// Other files of this worker share the composer, and may have ended in a chat that keeps nothing.
beforeEach(() => storeDraft(true));
afterEach(() => composerDraft.set(""));

test("what was typed waits for its account, also over sign-outs without a look at the chat", async () => {
  await restoreKeptTexts();
  composerDraft.set("Ada's secret");
  for (let signOuts = 0; signOuts < 2; signOuts++) {
    await leaveDraft(composerDraft, "ada@example.org");
    expect(composerDraft.get()).toBe("");
  }
  await returnDraft(composerDraft, "ada@example.org");
  expect(composerDraft.get()).toBe("Ada's secret");
});
