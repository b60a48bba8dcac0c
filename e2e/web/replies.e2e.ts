/** What can be done with a draft and with a reply, and the entity model in its real worker. */
import type { Page } from "@playwright/test";
import { button, messageBox } from "../locators.ts";
import { ENTITY_MODEL_FILES, serveEntityModel } from "./entityModel.ts";
import { expect, findBarriers, test } from "./fixtures.ts";

/**
 * Relies on each reply bringing one Details button: with two on the page, it waits for the third.
 * The count has to be taken before Enter, or a quick reply would already be included and the wait
 * would never be met.
 */
async function ask(page: Page, text: string): Promise<void> {
  const answered = await button(page, "Details").count();
  await messageBox(page).fill(text);
  await messageBox(page).press("Enter");
  await expect(button(page, "Details")).toHaveCount(answered + 1);
}

/**
 * Storage belongs to an origin, so the page must already show the app, which signing up takes care
 * of. Object.assign returns the storage object, which is truthy, so the clearing after && does
 * run. The navigation comes last so that the app starts with these values.
 */
async function openChatWith(page: Page, stored: Record<string, string>): Promise<void> {
  await page.evaluate((values) => Object.assign(localStorage, values) && sessionStorage.clear(), stored);
  await page.goto("/app/chat");
}

test.beforeEach(({ page, signUp }) => signUp(page, { vendors: ["openai"] }));

test("a reply is rated, rewritten, followed up and tried with another model", async ({ page, vendors }) => {
  await page.goto("/app/chat");
  // The answer mixes a heading, a task list, right-to-left text and a code block, so the barrier
  // checks below run over all of them.
  vendors.answerNext(
    "## Floor\n\nIt costs about 20% more.\n\n- [x] oak\n- [ ] pine\n\nשלום עולם.\n\n```ts\nlet a;\n```",
  );
  await ask(page, "What does oak cost?");

  await expect(page.getByText(/^Answered by GPT/)).toBeVisible();
  // Waiting starts before the click, since a response that came first would be missed.
  const feedback = page.waitForResponse("**/v1/telemetry/feedback");
  await button(page, "Good answer").click();
  await expect(page.getByText("thanks", { exact: true })).toBeVisible();
  expect((await feedback).ok()).toBe(true);

  await button(page, "Rewrite ⤺").click();
  await button(page, "Shorter").click();
  // The optional < lets a very small price pass too, such as "~40 in / ~12 out · est. <$0.01".
  await expect(page.getByText(/^~\d+ in \/ ~\d+ out · est\. <?\$/)).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  vendors.answerNext("A fifth more.");
  await button(page, "Rewrite").click();
  await expect(page.getByText("A fifth more.")).toBeVisible();
  // The rewrite has to carry the earlier reply to the vendor, which is seen by looking for a
  // phrase of that reply in the raw request.
  expect(vendors.questions.at(-1)?.raw).toContain("about 20% more");

  await button(page, "Explain the code").click();
  await expect(messageBox(page)).toHaveValue("Explain this code step by step.");

  await button(page, "Details").click();
  await expect(page.getByText("Your key (Bring your own key)")).toBeVisible();
  await expect(page.getByText("No items were hidden from the model.")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press("Escape");

  const firstModel = vendors.questions[0]?.model;
  await button(page, "try another model").click();
  const again = vendors.nextQuestion();
  await page.getByRole("group", { name: "All models" }).getByText("Your key").nth(1).click();
  const { model, turns } = await again;
  // Both facts are compared in one go: the model differs from the first one, and the last turn is
  // the original question, not the request to shorten the reply that was sent in between.
  expect([model === firstModel, turns.at(-1)?.content]).toEqual([false, "What does oak cost?"]);
});

test("refine works before the first turn, warns of a lost number, and changes the draft only when accepted", async ({
  page,
  vendors,
}) => {
  await openChatWith(page, { dw_user_mode: "advanced", "corvane.composer_view": "full" });
  // The draft holds the number 12 and the prepared answer leaves it out, which is what sets off
  // the warning about numbers. "Please" is the one word the answer adds, so it alone is marked.
  await messageBox(page).fill("fix the loop in line 12");
  await button(page, "Refine").click();
  await expect(page.getByRole("menuitem", { name: /^Improve/ })).toBeFocused();
  expect(await findBarriers(page)).toEqual([]);
  vendors.answerNext("Please fix the loop");
  await page.getByRole("menuitem", { name: "More formal" }).click();

  const preview = page.getByRole("dialog", { name: "Prompt enhancement preview" });
  await expect(preview.getByRole("alert")).toContainText("changed something you wrote: numbers.");
  await expect(preview.locator("mark")).toHaveText(["Please"]);
  expect(await findBarriers(page)).toEqual([]);
  await button(page, "Accept").click();
  await expect(messageBox(page)).toHaveValue("Please fix the loop");
});

test("the entity model is downloaded once, and finds a name at the far end of a long prompt", async ({
  page,
  context,
  vendors,
}) => {
  await serveEntityModel(context);
  // These values lie in localStorage, which tabs of one context share, so the second tab opened
  // below works in the same privacy mode without setting anything.
  await openChatWith(page, {
    dw_user_mode: "advanced",
    "corvane.composer_view": "full",
    dw_composer_privacy: "private",
  });
  await messageBox(page).fill("Mail ben@example.org or call 555-123-4567");
  await button(page, /^Inspect Wire Payload/).click();
  await expect(page.getByText("Mail [EMAIL_002] or call [PHONE_001]")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  // The filler is 800 times 7 characters, so 5600 characters come before the names. A search that
  // stopped early would leave Acme and John readable, and the pattern is anchored to the end of
  // the prompt to catch that.
  await ask(page, `${"I work ".repeat(800)}at Acme with John`);
  expect(vendors.questions[0]?.turns.at(-1)?.content).toMatch(/at \[ORG_\d+\] with \[PERSON_\d+\]$/);

  // Playwright tries the route added last first, so from here on requests for the model's files
  // fail. The second tab can find London only with what the first one left behind.
  await context.route(ENTITY_MODEL_FILES, (route) => route.abort());
  const secondTab = await context.newPage();
  await secondTab.goto("/app/chat");
  await ask(secondTab, "In London");
  expect(vendors.questions.at(-1)?.turns.at(-1)?.content).toMatch(/^In \[LOC_\d+\]$/);
});
