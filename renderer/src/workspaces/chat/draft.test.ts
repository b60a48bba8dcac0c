/** What was typed stays with who typed it, also where the chat has not been opened since the window's start. */
import { expect, test } from "vitest";
import { leaveChat } from "../../lib/chatDraft.ts";
import { restoreKeptTexts } from "../../lib/keptTexts.ts";
import { composerDraft, returnDraft } from "./draft.ts";

test("what the window held at its start waits for its account too, also over sign-outs without a look at the chat", async () => {
  await restoreKeptTexts();
  composerDraft.set("Ada's secret");
  for (let signOuts = 0; signOuts < 2; signOuts++) {
    await leaveChat("ada@example.org");
    expect(composerDraft.get()).toBe("");
  }
  await returnDraft(composerDraft, "ada@example.org");
  expect(composerDraft.get()).toBe("Ada's secret");
});
