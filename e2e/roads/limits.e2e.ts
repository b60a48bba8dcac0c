/** A rule and a budget each stop a turn, and every page that counts calls agrees with what the vendor got. */
import { button } from "../locators.ts";
import { expect, findBarriers, test } from "./fixtures.ts";
import {
  addKeyOnWeb,
  askOnWeb,
  createFirstAccount,
  goTo,
  openTab,
  pickFromAccountMenu,
  sendOnWeb,
  startNewChat,
  turnOnAdvancedFeatures,
} from "./steps.ts";

/**
 * Asked twice: refused while the rule is on, answered once it is off.
 */
const GAMBLING = "Which casino has the best poker odds?";

// Three turns are tried and one gets through: the rule stops the first, the second is answered,
// the budget stops the third. The remaining steps compare the pages with these numbers, so another
// question anywhere in between would change the totals, the activity and the audit log.
test("a blocked topic and a budget of one cent stop turns; costs, activity and audit log agree", async ({
  page,
  vendors,
  step,
}) => {
  // Rules have tabs inside a tab, so the way leads from the Library to Rules and then to the tab
  // asked for.
  async function openRules(tab: string) {
    await goTo(page, "Library");
    await openTab(page, "Rules");
    await openTab(page, tab);
  }
  await createFirstAccount(page);
  await addKeyOnWeb(page);
  await turnOnAdvancedFeatures(page);
  // Forgets what the vendors were asked during the preparation, so that the counts below start
  // from zero.
  vendors.reset();

  await step("a rule is built", page, async () => {
    await openRules("Advanced");
    await button(page, "✦ New rule (Visual)").click();
    await page.getByLabel("Rule name").fill("No gambling");
    await button(page, "+ Add trigger").click();
    await page.getByRole("menuitem", { name: "Prompt matches topic" }).click();
    await page.getByLabel("Topics (comma-separated)").fill("gambling");
    await button(page, "+ Add action").click();
    await page.getByRole("menuitem", { name: "Block prompt" }).click();
    await page.getByLabel("Rejection message").fill("No betting here.");
    // Checked while the editor is open and filled in, since saving leaves it.
    expect(await findBarriers(page)).toEqual([]);
    await button(page, "Save rule →").click();
    await expect(page.getByText("“No gambling” is in My library.")).toBeVisible();
  });

  await step("it stops a turn", page, async () => {
    await startNewChat(page);
    await sendOnWeb(page, GAMBLING);
    await expect(page.getByText("Stopped by a rule: No betting here.")).toBeVisible();
    // Looked at after the refusal is visible: by then the turn is over, and nothing may have
    // reached a vendor.
    expect(vendors.questions).toEqual([]);
  });

  await step("switched off, it lets the same question pass", page, async () => {
    await openRules("My library");
    // The wait is set up before the click so that the response can't be missed. Asking again
    // before the change has arrived could still run into the rule.
    await Promise.all([
      page.waitForResponse(/toggle/),
      page.getByRole("switch", { name: "No gambling is enabled" }).click(),
    ]);
    expect(await findBarriers(page)).toEqual([]);
    await startNewChat(page);
    // These numbers return in the later steps: 3,000 and 500 tokens make the 3.5K of the total,
    // and the price of $0.0110 is just above the budget of $0.01.
    vendors.answerNext({ text: "None.", inputTokens: 3_000, outputTokens: 500 });
    await askOnWeb(page, GAMBLING, "None.");
    await expect(page.getByRole("article").last()).toContainText("$0.0110");
  });

  await step("a budget of one cent is set", page, async () => {
    await pickFromAccountMenu(page, "Usage");
    await openTab(page, "Budgets");
    await button(page, "Add rule").click();
    // The answered call has already cost $0.0110, more than this quota, so the very next turn has
    // to be refused.
    await page.getByLabel("Quota USD").fill("0.01");
    expect(await findBarriers(page)).toEqual([]);
    await button(page, "Create rule").click();
    await expect(page.getByRole("cell", { name: "$0.01", exact: true })).toBeVisible();
  });

  await step("it stops a turn", page, async () => {
    await startNewChat(page);
    await sendOnWeb(page, "Where do the grey geese go?");
    await expect(page.getByText("Your monthly budget has reached its limit of $0.01")).toBeVisible();
    // Still the one answered question: the refused turn has not reached the vendor either.
    expect(vendors.questions).toHaveLength(1);
  });

  await step("the costs hold the one call", page, async () => {
    await page.getByRole("link", { name: "View budget settings" }).click();
    await openTab(page, "Spend");
    // The last number counts the calls. It is 1 although three turns were tried, so refused turns
    // don't appear among the costs.
    await expect(page.getByRole("row", { name: "Total 3.5K 0 $0.0110 $0.0000 1" })).toBeVisible();
    expect(await findBarriers(page)).toEqual([]);
  });

  await step("so does the activity", page, async () => {
    await openTab(page, "Activity");
    // A list of patterns also fixes the number of rows: the heading and one call, with no row for
    // a refusal.
    await expect(page.getByRole("table", { name: "Calls" }).getByRole("row")).toHaveText([
      /Time/,
      /GPT-6.1 Sol.*\$0\.0110/,
    ]);
    await expect(page.getByText("Total: $0.0110")).toBeVisible();
  });

  await step("the audit log has it, between the two refusals", page, async () => {
    await pickFromAccountMenu(page, "Audit log");
    // Unlike the activity, the log records refusals too. `useInnerText` keeps the gaps between
    // cells as whitespace for `\s+` to match, where the plain text content could run them
    // together.
    await expect(page.getByRole("table", { name: "Audit events" }).getByRole("row")).toHaveText(
      [/Time/, /policy-blocked/, /gpt-6.1-sol\s+byok\s+3000\s+500\s+ok/, /policy-blocked/],
      { useInnerText: true },
    );
    // Pressed after three events have been logged, so the chain that is verified has entries to
    // link.
    await button(page, "Verify SHA-256 Chain").click();
    await expect(page.getByText("SHA-256 Hash Chain Verified")).toBeVisible();
  });
});
