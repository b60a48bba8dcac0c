/** From another assistant's export to a conversation, and from a remembered fact to the vendor's request and back out. */

import { button } from "../locators.ts";
import { packExport, STATED_FACT } from "../web/chatExport.ts";
import { expect, findBarriers, test } from "./fixtures.ts";
import {
  addKeyOnWeb,
  askOnWeb,
  createFirstAccount,
  goTo,
  openSettings,
  openTab,
  startNewChat,
} from "./steps.ts";

/**
 * Typed in as a memory, then looked for in the vendor's request and in the details of the answer.
 */
const FACT = "Kim keeps my geese.";

// The import comes first and is searched and read by itself. After that one memory is followed
// through its life: unused, used once, withdrawn. The same question is asked before and after the
// withdrawal, so that the two requests differ in what is remembered and not in what is asked.
test("an export is found again, and a memory is in the answer until it is withdrawn", async ({
  page,
  vendors,
  step,
}, info) => {
  async function openMemory() {
    await openSettings(page, "Chat");
    await openTab(page, "What Corvane remembers");
  }
  await createFirstAccount(page);
  await addKeyOnWeb(page);

  await step("an export is imported", page, async () => {
    await startNewChat(page);
    await button(page, /^Bring in history from another assistant/).click();
    // The output path belongs to this test alone, so the two tests that pack an export don't share
    // a folder.
    await page.getByLabel("Drop any export file here").setInputFiles(packExport(info.outputPath("export")));
    await expect(page.getByText("Found 25 conversations, 50 messages")).toBeVisible();
    await button(page, "Add to my history").click();
    await expect(page.getByText("All done!")).toBeVisible();
  });

  // Serves three checks in two steps: the full list, the search result and the link to open.
  const rows = page.getByRole("list", { name: "Conversations", exact: true }).getByRole("listitem");
  await step("a conversation is found by its words", page, async () => {
    await goTo(page, "History");
    // The full list has to be there before the search. Otherwise a single row could be a list that
    // is still loading.
    await expect(rows).toHaveCount(25);
    await button(page, "+ Search content").click();
    await page.getByLabel("Search message content").fill("night train");
    // An array of one pattern demands exactly one row, so the other 24 conversations must have
    // gone.
    await expect(rows).toHaveText([/Chat 3/]);
  });

  await step("it is read", page, async () => {
    // The click needs a single match, which the search has just ensured.
    await rows.getByRole("link").click();
    await expect(page.getByRole("article")).toHaveText([/Question 3/, /Take the night train/]);
  });

  await step("a fact is remembered", page, async () => {
    await openMemory();
    await page.getByLabel("Memory assertion").fill(FACT);
    await button(page, "Remember").click();
    // The counterpart comes after the first answer, when the same memory is shown as "Used once".
    await expect(page.getByText("Not used yet")).toBeVisible();
  });

  await step("the vendor gets it, and the answer names it", page, async () => {
    await startNewChat(page);
    await expect(page.getByRole("heading", { name: "All set" })).toBeVisible();
    await askOnWeb(page, "Who keeps my geese?", "Kim does.");
    // The newest request is examined, and in it the system text: that is where the memory travels,
    // as the question doesn't contain it.
    expect(vendors.questions.at(-1)?.system).toContain(FACT);
    await expect(page.getByText(/used 1 memory/)).toBeVisible();
    await button(page, "Details").click();
    await button(page, /^1 memory used/).click();
    await expect(page.getByRole("dialog", { name: "Answer details" })).toContainText(FACT);
  });

  await step("it is withdrawn", page, async () => {
    await button(page, "Close answer details").click();
    await openMemory();
    // One answer has used the memory, so the count has to have gone up by exactly one.
    await expect(page.getByText(/Used once/)).toBeVisible();
    await button(page, "Correct this memory").click();
    // Checked here because the menu is open at this moment, and choosing an entry closes it.
    expect(await findBarriers(page)).toEqual([]);
    await page.getByRole("menuitem", { name: "Wrong" }).click();
    await expect(page.getByText("Nothing is remembered yet")).toBeVisible();
  });

  await step("the vendor gets it no more, not even through the answer that repeated it", page, async () => {
    await startNewChat(page);
    await askOnWeb(page, "Who keeps my geese?", "I do not know.");
    // Searches the whole request, not just its system text, and for the name instead of the full
    // sentence. The earlier answer "Kim does." would bring the name back if that chat were passed
    // along.
    expect(vendors.questions.at(-1)?.raw).not.toContain("Kim");
    await expect(page.getByText(/^Answered by/)).not.toContainText("memory");
  });
});

// Here the memory isn't typed in but drawn from the imported conversations by a vendor, whose
// reply the test prepares before it asks for the reading.
test("facts are drawn from an import, and one of them is in an answer", async ({
  page,
  vendors,
  step,
}, info) => {
  // One flat object, written as two spreads. Text and quote are the same sentence, which the
  // export contains word for word.
  const fact = {
    ...{ text: STATED_FACT, quote: STATED_FACT, kind: "fact", topic: "family", people: [], places: [] },
    ...{ projects: [], confidence: 1, sensitive: false, known: null, relation: "new" },
  };
  // The fact is returned only for a request that contains its sentence. That is why reading 25
  // conversations ends with one new fact.
  vendors.learn(({ raw }) => (raw.includes(STATED_FACT) ? JSON.stringify(fact) : ""));
  await createFirstAccount(page);
  await addKeyOnWeb(page);
  await startNewChat(page);
  await button(page, /^Bring in history from another assistant/).click();
  await page.getByLabel("Drop any export file here").setInputFiles(packExport(info.outputPath("export")));
  await button(page, "Add to my history").click();
  await expect(page.getByText("All done!")).toBeVisible();

  await step("OpenAI reads the import for facts", page, async () => {
    await openSettings(page, "Chat");
    await openTab(page, "What Corvane remembers");
    await button(page, /^Find facts in 25 conversations with OpenAI/).click();
    // Waits for the reading to finish, since the question in the next step needs the fact to be
    // stored.
    await expect(page.getByText(/^25 ChatGPT conversations read: 1 new fact/)).toBeVisible();
  });

  await step("the fact goes along with a question about it", page, async () => {
    await startNewChat(page);
    await askOnWeb(page, "When do I visit my sister in Husum?", "Each spring.");
    // The question shares its subject with the fact but doesn't repeat the sentence, so finding it
    // in the system text means that it was added from memory.
    expect(vendors.questions.at(-1)?.system).toContain(STATED_FACT);
    // The fact, and the conversation that it comes from.
    await expect(page.getByText(/used 2 memories/)).toBeVisible();
  });
});
