/** The marketplace in real browsers: an author, an administrator, a reader, and a visitor without an account. */
import type { Page } from "@playwright/test";
import { callApi, expect, findBarriers, test } from "./fixtures.ts";

/**
 * Playwright normally refuses a locator that matches several elements; `first()` lifts that, so of
 * two buttons with an equal name the earlier one is clicked without a word. `exact` keeps "Submit"
 * from also matching "+ Submit".
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).first().click();

/**
 * Works only while a single entry is pending: a second Approve button would make the click
 * ambiguous, and the empty-queue text would not come. The page must already be signed in with an
 * account that may moderate.
 */
async function approveFirst(admin: Page): Promise<void> {
  await admin.goto("/app/admin/moderation");
  await admin.getByRole("button", { name: /^Approve/ }).click();
  await expect(admin.getByText("Queue is empty — all caught up!")).toBeVisible();
}

/**
 * Returns right after Enter, without waiting for an answer, so callers wait for the vendor's
 * question instead. The `[[say: …]]` part sets what the test vendor answers. The composer is taken
 * as the last textbox within main.
 */
async function chat(page: Page, text: string): Promise<void> {
  await page.goto("/app/chat");
  const composer = page.getByRole("main").getByRole("textbox").last();
  await composer.fill(`${text} [[say: Answered]]`);
  await composer.press("Enter");
}

test("a guideline goes from its author through review to another account's next answer", async ({
  page: admin,
  signUp,
  openBrowser,
  vendors,
}) => {
  test.slow();
  // In this file the account that signs up first is also the one that moderates, so keep this
  // before the other sign-ups.
  await signUp(admin);
  // The awaits inside the array run one after another. The third browser never signs up, which
  // makes it the visitor without an account.
  const [author, reader, visitor] = [await openBrowser(), await openBrowser(), await openBrowser()];
  await signUp(author, { email: "kim@example.org" });
  await signUp(reader, { email: "lee@example.org", vendors: ["openai"] });

  await author.goto("/app/marketplace/persona");
  await expect(author.getByText("7 items")).toBeVisible();
  expect(await findBarriers(author)).toEqual([]);
  await press(author, "+ Submit");
  await press(author, "guideline");
  // Only the body is corrected before the second submit succeeds, so the capitals typed here must
  // not hold the submission back.
  await author.getByLabel("ID (kebab-case)").fill("Sea-Metaphors");
  await author.getByLabel("Name", { exact: true }).fill("Sea metaphors");
  // An array that is never closed does not parse as JSON. The form has to keep its other fields
  // after the refusal, because only this one is filled again.
  await author.getByLabel("Body (JSON)").fill("[1");
  await press(author, "Submit for review");
  await expect(author.getByText("body: Invalid JSON")).toBeVisible();
  expect(await findBarriers(author)).toEqual([]);
  await author.getByLabel("Body (JSON)").fill('{"instructions": "Explain with ships and tides."}');
  await press(author, "Submit for review");
  await expect(author.getByText("Submitted for review.")).toBeVisible();
  await approveFirst(admin);

  await reader.goto("/app/marketplace?source=community");
  await press(reader, "View Sea metaphors");
  await reader.getByLabel("4 stars").click();
  await reader.getByLabel("Review", { exact: true }).fill(" Salty ");
  await press(reader, "Submit rating");
  await reader.getByLabel("Comment", { exact: true }).fill("Aye");
  await press(reader, "Post comment");
  // One item comes from the rating's review and one from the comment. Waiting for both also means
  // that the scan below sees the finished list.
  await expect(reader.getByRole("listitem").filter({ hasText: /Salty|Aye/ })).toHaveCount(2);
  expect(await findBarriers(reader)).toEqual([]);
  await press(reader, "Use this template");
  await expect(reader.getByText("applies from your next message")).toBeVisible();
  // The promise is taken before the message is sent and awaited afterwards; asked for later, the
  // question could already have gone by.
  const asked = vendors.nextQuestion();
  await chat(reader, "Hello");
  expect((await asked).system).toContain("ships and tides");

  await visitor.goto("/explore");
  await visitor.getByPlaceholder("Search…").fill("metaphors");
  // The `\b` after "install" rejects "1 installs", so the singular is checked too. A single rating
  // of 4 stars gives the average 4.0.
  await expect(visitor.getByRole("button", { name: /Sea metaphors.*1 install\b.*★ 4.0/ })).toBeVisible();
  expect(await findBarriers(visitor)).toEqual([]);
  await visitor.getByText("Sea metaphors").click();
  await expect(visitor.getByText("ships and tides")).toBeVisible();
  expect(await findBarriers(visitor)).toEqual([]);
  await press(visitor, "Sign in to use");
  await expect(visitor.getByRole("dialog", { name: "Sign in to continue" })).toBeVisible();
});

test("a signed privacy pack from the wizard hides its matches", async ({ page, signUp }) => {
  test.slow();
  await signUp(page);
  await page.goto("/app/marketplace/publish-pack");
  await page.getByLabel("Pack name").fill("Clinic numbers");
  await page.getByLabel("Slug").fill("Clinic");
  await page.getByLabel("Description").fill("Hides the numbers of records.");
  await press(page, "Medical");
  await press(page, "Next: Patterns →");
  await page.getByLabel("Label", { exact: true }).fill("Record number");
  await page.getByLabel("Token prefix").fill("record");
  // An unclosed group is no valid expression, and the message has to appear while typing, before
  // the next step is pressed.
  await page.getByLabel("Regular expression").fill("(");
  await expect(page.getByText("Invalid regular expression")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  // `String.raw` keeps the backslash. In a plain string `\d` would become `d`, and `MRN-d+` does
  // not match "MRN-42".
  await page.getByLabel("Regular expression").fill(String.raw`MRN-\d+`);
  await press(page, "Next: Sign →");
  await page.getByText("Sign this pack").click();
  await press(page, "Generate a new publishing key");
  await expect(page.getByText("Save this private key")).toBeVisible();
  await press(page, "Next: Review →");
  await press(page, "Submit pack");
  // The wait lets the submission finish before `approveFirst` navigates the same page away.
  await page.waitForURL(/kind=pseudonymizer-pack/);
  await approveFirst(page);

  await page.goto("/app/marketplace?kind=pseudonymizer-pack");
  await press(page, "View Clinic numbers");
  await expect(page.getByText("Signed by author")).toBeVisible();
  await press(page, "Expand Record number");
  await page.getByLabel("Sample text").fill("See MRN-42");
  await press(page, "Test patterns");
  // `MRN-\d+` matches "MRN-42" in the sample; the prefix typed as "record" returns in capitals
  // with the number of the match, hence "[RECORD_1]".
  await expect(page.getByText("See [RECORD_1]")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  await press(page, "Install pack");
  await expect(page.getByText("applies from your next message")).toBeVisible();
  // This asks the service directly, so it proves that the installed pack is applied and not just
  // that the panel's own test works.
  expect(await callApi(page, "POST", "/v1/pseudonymize/preview-prompt", { prompt: "MRN-42" })).toMatchObject({
    redacted_prompt: "[RECORD_1]",
  });
});

test("a prompt is published, approved and tested, and a new profile answers", async ({
  page,
  signUp,
  vendors,
}) => {
  test.slow();
  await signUp(page, { vendors: ["openai"] });
  await page.goto("/app/prompts/publish");
  await page.getByLabel("Name (3–200 chars)").fill("Plain summary");
  await page.getByLabel("Description").fill("Sums up a contract.");
  await page.getByLabel("Prompt body").fill("List every deadline.");
  await page.getByText("Legal", { exact: true }).click();
  expect(await findBarriers(page)).toEqual([]);
  await press(page, "Publish prompt");
  await expect(page.getByText("your prompt will appear here once approved")).toBeVisible();
  await approveFirst(page);

  await page.goto("/app/settings/personas");
  await press(page, "+ New persona");
  await page.getByLabel("Name", { exact: true }).fill("Pirate");
  await page.getByLabel("Description (optional)").fill("Speak of parrots.");
  await press(page, "Create persona");
  await expect(page.getByRole("dialog")).toBeHidden();
  expect(await findBarriers(page)).toEqual([]);
  const { personas } = await callApi(page, "GET", "/v1/corvane/personas");
  // Index 1 relies on the new persona coming second in the list, after one that was there already.
  await callApi(page, "POST", `/v1/corvane/personas/${personas[1].id}/activate`, {});
  const asked = vendors.nextQuestion();
  await chat(page, "Hello");
  expect((await asked).system).toContain("Speak of parrots.");

  await page.goto("/app/prompts?q=plain");
  await press(page, "View Plain summary");
  await press(page, "Show prompt");
  expect(await findBarriers(page)).toEqual([]);
  await press(page, "Test");
  // The marker makes the answer predictable: "Pay by May" alone must be the whole text of the
  // output, as `toHaveText` with a string compares all of it.
  await page.getByLabel("Sample input").fill("[[say: Pay by May]]");
  await press(page, "Run");
  await expect(page.getByRole("region", { name: "Output" })).toHaveText("Pay by May");
});
