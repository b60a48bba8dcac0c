/** What was typed stays with who typed it, also where the chat has not been opened since the window's start. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { followTexts, keepText, leaveTexts, restoreKeptTexts } from "../../lib/keptTexts.ts";
import { composerDraft, storeDraft } from "./draft.ts";

// Other files of this worker share the composer, and may have ended in a chat that keeps nothing.
beforeEach(() => storeDraft(true));
afterEach(() => composerDraft.store.setState({ text: "", keptModel: undefined }));

test("what was typed waits for its account, also over sign-outs without a look at the chat", async () => {
  await restoreKeptTexts();
  await followTexts("ada@example.org");
  composerDraft.set("Ada's secret");
  for (let signOuts = 0; signOuts < 2; signOuts++) {
    await leaveTexts();
    expect(composerDraft.get()).toBe("");
    // What was typed without an account goes along with whoever signs in.
    composerDraft.set("P.S.");
    await followTexts("ada@example.org");
    expect(composerDraft.get()).toBe(`Ada's secret${"\n\nP.S.".repeat(signOuts + 1)}`);
  }
});

test("what may not be stored is gone for the next account", async () => {
  await restoreKeptTexts();
  await followTexts("ada@example.org");
  storeDraft(false);
  composerDraft.set("Ada's secret");
  await followTexts(undefined);
  expect(composerDraft.get()).toBe("Ada's secret");
  await followTexts("emil@example.org");
  expect(composerDraft.get()).toBe("");
});

test("what an earlier release has put aside comes back", async () => {
  await restoreKeptTexts();
  keepText("composer of finn@example.org", { text: "From before", keptModel: "qwen3:8b" });
  await followTexts("finn@example.org");
  expect(composerDraft.store.getState()).toEqual({ text: "From before", keptModel: "qwen3:8b" });
});
