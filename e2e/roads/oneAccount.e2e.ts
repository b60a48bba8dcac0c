/** One account in the window and in the browser: what is asked or made in the one stands in the other. */
import type { Page } from "@playwright/test";
import { button } from "../locators.ts";
import { expect, test } from "./fixtures.ts";
import { addKeyInWindow, askInWindow, createFirstAccount } from "./steps.ts";

/**
 * Starts a new conversation before choosing the mode, so that each question asked after it stands
 * in a chat of its own.
 */
async function chooseMode(window: Page, mode: string) {
  await button(window, "New conversation").click();
  await window.getByRole("button", { name: /^Mode: / }).click();
  await window.getByRole("menuitemradio", { name: new RegExp(`^${mode}`) }).click();
}

/**
 * Goes through the command palette: the typed words narrow the list, and Enter runs the entry that
 * is selected.
 */
async function openWorkspace(window: Page, command: string) {
  await button(window, "Search Corvane or run command").click();
  await window.getByLabel("Search commands").fill(command);
  await window.keyboard.press("Enter");
}

// Two questions are asked in the window, one Private and one Smart, and the later steps follow
// where each of them shows up. Limits and a rule then pass between the two sides, and at the end
// the Smart conversation is deleted on the web. The deletion has to come after the steps that read
// it.
test("a Smart question stands in the web's history and costs, a private one in neither, and the web's rule in the window's library", async ({
  page: web,
  signInWindow,
  step,
}) => {
  await createFirstAccount(web);
  // The browser has to be signed in by now, as it is the one that authorizes the window.
  const { page: window } = await signInWindow(web);
  await addKeyInWindow(window);
  const listed = window.getByRole("region", { name: "Conversations" });
  // `exact` matters: without it the name would also match the region "Conversations", which is the
  // list.
  const opened = window.getByRole("region", { name: "Conversation", exact: true });

  await step("a private question and a Smart one", window, async () => {
    // Private first and Smart second. The Smart conversation is then the one left open, whose cost
    // is read below, and the newer one in the window's list.
    await chooseMode(window, "Private");
    await askInWindow(window, "What do I owe the bank?", "Nothing.");
    await chooseMode(window, "Smart");
    await askInWindow(window, "Where do the geese go?", "To the marshes.");
    await button(window, "Show trace panel").click();
    await expect(window.getByRole("complementary", { name: "Trace" })).toContainText("go to your account");
  });

  await step("the web's history has the Smart one alone", web, async () => {
    // The page is loaded afresh on each try, because the conversation needs a moment to get from
    // the window to the account. One pattern means one row, so the private question would make
    // this fail.
    await expect(async () => {
      await web.goto("/app/history");
      await expect(web.locator(".history-row")).toHaveText([/Corvane Desktop.*Where do the geese go\?/]);
    }).toPass();
  });

  await step("the web shows it whole", web, async () => {
    await web.locator(".history-row").getByRole("link").click();
    await expect(web.getByText("To the marshes.", { exact: true })).toBeVisible();
  });

  await step("and its chat can go on with it", web, async () => {
    await web.getByRole("link", { name: "Continue in Corvane →" }).click();
    await expect(web).toHaveURL(/\/app\/chat\?thread=/);
    // Checked again after the move to the chat, where the earlier answer has to be present for the
    // conversation to go on.
    await expect(web.getByText("To the marshes.", { exact: true })).toBeVisible();
  });

  await step("the costs count that one call", web, async () => {
    await web.goto("/app/usage");
    // The breakdown is read after the advanced features are on.
    await button(web, "Turn on Advanced features").click();
    const breakdown = web.getByRole("table", { name: "Breakdown" });
    // Two rows match, the vendor's and the total, and both end in 1 call. Had the private question
    // been counted, the total would differ.
    await expect(breakdown.getByRole("row", { name: /^(Mistral|Total) 1\.1K .* 1$/ })).toHaveCount(2);
    // The window and the web app have to show the same amount for the same call.
    await expect(window.getByRole("log")).toContainText("$0.0023");
    await expect(breakdown.getByRole("row", { name: /^Total/ })).toContainText("$0.0023");
  });

  await step(
    "a spending limit set in the window stands in the web app, and is changed there",
    window,
    async () => {
      const perMonth = window.getByLabel("Per month");
      await button(window, "Spending limits").click();
      // The pattern is open at its end, so it accepts $0.00 as well as a longer amount such as
      // $0.0023.
      await expect(window.getByText(/^Spent today: \$0\.00/)).toBeVisible();
      await perMonth.fill("20");
      await button(window, "Save limits").click();
      // The field disappears when the limits have been saved. Loading the web page before that
      // could show the old value.
      await expect(perMonth).toHaveCount(0);

      await web.goto("/app/usage?tab=budgets");
      const perMonthOnWeb = web.getByLabel("Per month, in US dollars");
      await expect(perMonthOnWeb).toHaveValue("20");
      await perMonthOnWeb.fill("15");
      await button(web, "Save limits").click();
      // Waits for the web app to confirm the new limit before the window is asked for it.
      await expect(button(web, "Saved!")).toBeVisible();
      await button(window, "Spending limits").click();
      // The window saved 20 itself, so 15 can only have come from the web app.
      await expect(perMonth).toHaveValue("15");
      // Closes the limits again, so that they don't cover what the next steps click on.
      await window.keyboard.press("Escape");
    },
  );

  await step("the window's Memory has both, and says which is synced", window, async () => {
    await button(window, "Memory").first().click();
    // The order is part of the check: the Smart conversation is newer and stands first. The
    // private one is listed too, but marked as being on this device.
    await expect(listed.getByRole("button")).toHaveText([/geese.*Synced/, /bank.*On this device/]);
    await expect(opened).toContainText("To the marshes.");
  });

  await step("a rule made on the web stands in the window's library", window, async () => {
    await web.goto("/app/library?tab=rules");
    await web.getByRole("tablist", { name: "Rules" }).getByRole("tab", { name: "Advanced" }).click();
    await button(web, "✦ New rule (Visual)").click();
    await web.getByLabel("Rule name").fill("No falcon");
    await button(web, "+ Add trigger").click();
    await web.getByRole("menuitem", { name: "Prompt contains phrase" }).click();
    await web.getByLabel("Phrases (comma-separated)").fill("Project Falcon");
    await button(web, "+ Add action").click();
    await web.getByRole("menuitem", { name: "Block prompt" }).click();
    await web.getByLabel("Rejection message").fill("That name stays here.");
    await button(web, "Save rule →").click();
    await expect(web.getByText("“No falcon” is in My library.")).toBeVisible();
    await openWorkspace(window, "artifact library");
    // The rule was never entered in the window, so it has to have come through the account.
    await expect(window.getByText("No falcon").first()).toBeVisible();
  });

  await step("deleted on the web, the conversation leaves the open window by itself", window, async () => {
    await button(window, "Memory").first().click();
    // The conversation has to be open and readable first, or its absence at the end of the step
    // would prove nothing.
    await expect(opened).toContainText("To the marshes.");
    await web.goto("/app/history");
    // Deleting takes two clicks. The second is looked for inside the row, under either of two
    // names.
    await web.getByRole("button", { name: /^Delete Where do the geese go/ }).click();
    await web
      .locator(".history-row")
      .getByRole("button", { name: /^(Confirm|Delete)/ })
      .click();
    // The history held a single row, so none may be left once the deletion is done.
    await expect(web.locator(".history-row")).toHaveCount(0);
    // The string is evaluated inside the window, and a promise it returns is awaited. It starts
    // the exchange with the account at once, without a click in the window.
    await window.evaluate("corvaneDesktop.history.upload()");
    // The private conversation stays, as it was never in the account and the deletion doesn't
    // concern it.
    await expect(listed.getByRole("button")).toHaveText([/bank/]);
    // Leaving the list isn't enough: the text must also go from the pane in which it was open.
    await expect(opened).not.toContainText("To the marshes.");
  });

  await step("the Privacy section says that the chats are synced", window, async () => {
    await window.keyboard.press("Control+,");
    await window.getByRole("navigation", { name: "Settings sections" }).getByText("Privacy").click();
    await expect(window.getByText("Synced across devices")).toBeVisible();
  });
});
