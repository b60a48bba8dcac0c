/** The settings in a real browser: every section stands, and what is set takes effect. */
import type { Page } from "@playwright/test";
import { button } from "../locators.ts";
import { callApi, expect, findBarriers, test } from "./fixtures.ts";

/**
 * Ends only when the conversation has been uploaded, not when the answer appears. The wait is set
 * up before sending so that a quick upload is not missed. A turn held back by a dialog keeps this
 * promise open, so callers that expect one must not await it at once.
 */
async function ask(page: Page, answer: string) {
  const saved = page.waitForResponse((reply) => reply.url().endsWith("/v1/sync/upload") && reply.ok());
  await page.getByRole("textbox", { name: "Message" }).fill(`Tell me [[say: ${answer}]]`);
  await button(page, "Send").click();
  await saved;
}

/**
 * Each key is an address below /app/ and each value a text expected there. The text is matched
 * exactly and has to occur once, since Playwright refuses a locator with several matches. "Key
 * stored" and "No keys yet." also depend on the account having a vendor key but no API key.
 */
const SECTIONS = {
  "settings/account?section=profile": "Display name",
  "settings/account?section=security": "This browser",
  "settings/account?section=sign-in": "Email / password",
  "settings/account?section=notifications": "Quiet Hours",
  "settings/appearance": "Accent color",
  "settings/chat?section=defaults": "Favorite models",
  "settings/chat?section=answer-model": "Vendor & model",
  "settings/privacy?section=privacy": "Send to vendors",
  "settings/privacy?section=data": "Save config",
  "settings/plan?section=providers": "Key stored",
  "settings/plan?section=preferences": "Rate limits",
  "settings/plan?section=connected-apps": "Google Drive",
  "advanced?tab=cost-vs-quality": "Live preview",
  "advanced?tab=context": "Favorite models",
  "advanced?tab=retrieval": "Window size",
  "advanced?tab=api-keys": "No keys yet.",
  "admin/storage": "Supported providers",
};

test("every section stands without barriers, and fits a phone", async ({ page, signUp }) => {
  // Triples the time limit, since 17 sections are each loaded, checked for barriers and measured
  // at a second size.
  test.slow();
  await signUp(page, { vendors: ["openai"] });
  await page.goto("/app/settings");
  await page.getByRole("switch", { name: "Advanced features" }).click();
  for (const [address, text] of Object.entries(SECTIONS)) {
    await page.setViewportSize({ width: 1280, height: 860 });
    await page.goto(`/app/${address}`);
    await expect(page.getByText(text, { exact: true })).toBeVisible();
    // A soft failure is noted under the section's address and the loop goes on, so one run names
    // all the sections with barriers.
    expect.soft(await findBarriers(page), address).toEqual([]);
    await page.setViewportSize({ width: 390, height: 800 });
    // Gives the number of pixels by which the content is wider than its box: 420 in a box of 390
    // gives 30, and 0 means that it fits. It is polled because the layout may still be settling
    // after the change of size.
    const overflow = () => page.getByRole("main").evaluate((main) => main.scrollWidth - main.clientWidth);
    await expect.soft.poll(overflow, { message: address }).toBe(0);
  }
});

test("a custom theme, a typed accent, a larger font and a picture outlast a reload", async ({
  page,
  signUp,
}) => {
  await signUp(page);
  await page.goto("/app/settings/appearance");
  await page.getByRole("slider", { name: "Base size" }).press("ArrowRight");
  await button(page, "+ Create custom theme").click();
  await page.getByLabel("Theme name").fill("Mine");
  await page.getByLabel("Background hex value").fill("#102030");
  await button(page, "Save theme").click();
  await expect(page.getByRole("list", { name: "Switch theme" })).toContainText("Mine");
  await page.getByLabel("Custom accent color").fill("#ff6b35");
  await button(page, "Apply").click();
  await button(page, "Save to account").click();
  // Reloading before this confirmation could cut the saving short, and the checks below would then
  // fail by chance.
  await expect(button(page, "✓ Saved")).toBeVisible();
  await page.reload();
  // The computed value of a custom property keeps its written form, so the hex text can be
  // compared directly instead of an rgb() value.
  await expect(page.locator("html")).toHaveCSS("--dw-accent", "#ff6b35");
  await expect(page.locator("html")).toHaveCSS("--dw-bg", "#102030");
  await expect(page.getByRole("slider", { name: "Base size" })).toHaveValue("18");

  await page.goto("/app/settings/account");
  // A screenshot of the page serves as the photo, so the test needs no image file of its own.
  const photo = { name: "me.png", mimeType: "image/png", buffer: await page.screenshot() };
  await page.getByRole("main").locator("input[type=file]").setInputFiles(photo);
  const picture = page.getByTitle("Click to change photo").locator("img");
  await expect(picture).toBeVisible();
  await page.reload();
  // The uploaded screenshot is as wide as the window, so a natural width of 256 shows that the
  // picture was scaled down. Read after the reload, it is the stored picture that is measured and
  // not a local preview.
  await expect(picture).toHaveJSProperty("naturalWidth", 256);
});

test("the routing plan comes before a turn, and its cost after it", async ({ page, signUp, vendors }) => {
  await signUp(page, { vendors: ["openai"] });
  await callApi(page, "POST", "/v1/account/preferences", { always_preview: true, show_actual_cost: true });
  await page.goto("/app/chat");
  // Not awaited here, because the turn cannot finish until the plan is approved below. Awaiting it
  // at once would block the test behind its own dialog.
  const answered = ask(page, "As planned");
  await expect(page.getByRole("dialog", { name: "Routing plan" })).toContainText("will cost approximately");
  // While the plan is open nothing may have reached the vendor, so the turn is held back before
  // the request and not merely hidden.
  expect(vendors.questions).toEqual([]);
  await button(page, /^Proceed/).click();
  await answered;
  await expect(page.getByRole("article").getByRole("button", { name: /tokens · \$/ })).toBeVisible();
});

test("the plan preview of the chat defaults pauses a turn, also without its cost", async ({
  page,
  signUp,
  vendors,
}) => {
  await signUp(page, { vendors: ["openai"] });
  // Both settings start from a known false: the click on the switch below only flips it, so it
  // would turn the preview off if it were already on.
  await callApi(page, "POST", "/v1/account/preferences", {
    prompt_defaults: { showPreview: false, showCost: false },
  });
  await page.goto("/app/settings/chat?section=defaults");
  await page.getByRole("switch", { name: "Preview plan before sending" }).click();
  await button(page, "Save defaults").click();
  await expect(button(page, "✓ Saved")).toBeVisible();

  await page.goto("/app/chat");
  const answered = ask(page, "As planned");
  await expect(page.getByRole("dialog", { name: "Routing plan" })).not.toContainText("$");
  expect(vendors.questions).toEqual([]);
  await button(page, "Proceed").click();
  await answered;
});

test("'Approve every plan' pauses a turn, and 'Risky steps only' not even one that searches the web", async ({
  page,
  signUp,
  vendors,
}) => {
  await signUp(page, { vendors: ["openai", "perplexity"] });
  await page.goto("/app/chat");
  // The page has to be loaded once before its storage can be written, and again afterwards so that
  // the chat starts with web search on.
  await page.evaluate(() => localStorage.setItem("dw_prompt_prefs", '{"webSearch":true}'));
  await page.goto("/app/chat");
  vendors.reset();
  // No approval setting has been touched yet, so this turn runs under the default. It can be
  // awaited directly, as a plan dialog would leave it hanging until the time limit.
  await ask(page, "From the web");
  expect(vendors.questions).toHaveLength(1);

  await page.goto("/app/settings/chat?section=defaults");
  await page.getByText("Approve every plan").click();
  await button(page, "Save defaults").click();
  await expect(button(page, "✓ Saved")).toBeVisible();
  await page.goto("/app/chat");
  // Clears the question of the first turn, so that the counts of none before approval and one
  // after it belong to this turn alone.
  vendors.reset();
  const answered = ask(page, "Once I agree");
  await expect(page.getByRole("dialog", { name: "Routing plan" })).toBeVisible();
  expect(vendors.questions).toEqual([]);
  await button(page, /^Proceed/).click();
  await answered;
  expect(vendors.questions).toHaveLength(1);
});

test("a new time zone takes the routines along, and their ratings show as interests", async ({
  page,
  signUp,
}) => {
  await signUp(page, { vendors: ["openai"] });
  await callApi(page, "POST", "/v1/account/preferences", { profile_timezone: "Europe/London" });
  // The hour is meant in the routine's own time zone, so moving the routine has to move the moment
  // of its next run as well.
  const yaml = 'meta: {kind: routine, id: "@me/brief"}\nprompt: Brief me\nschedule: {cron: "0 8 * * *"}';
  const { routine } = await callApi(page, "POST", "/v1/routines/import", { yaml });
  await callApi(page, "PATCH", `/v1/routines/${routine.id}/enable`);
  await page.goto("/app/settings/account");
  await page.getByLabel("Timezone").fill("Asia/Kolkata");
  await button(page, "Save").click();
  await button(page, "Update 1 routine").click();
  // The service is asked only after the dialog has closed, so that the update is not read too
  // early.
  await expect(page.getByRole("dialog")).toBeHidden();
  // Eight in the morning in Kolkata, at UTC+5:30, is 02:30 in UTC. Had only the name of the zone
  // changed, the next run would still stand at the hour worked out for London.
  expect((await callApi(page, "GET", "/v1/routines")).routines).toMatchObject([
    { timezone: "Asia/Kolkata", next_run_at: expect.stringContaining("T02:30") },
  ]);

  // A turn lends the service the vendor key.
  await page.goto("/app/chat");
  await ask(page, "Hello");
  // The run's id ties the rating to this routine. Without a rated run there would be no interest
  // signal to clear below.
  const { run_id } = await callApi(page, "POST", `/v1/routines/${routine.id}/run-now`);
  await callApi(page, "POST", "/v1/routines/feedback", { run_id, signal: "thumbs_up" });
  await page.goto("/app/settings");
  await page.getByRole("switch", { name: "Advanced features" }).click();
  await page.goto("/app/advanced?tab=context");
  await button(page, "Clear all interest signals").click();
  await button(page, "Confirm clear").click();
  await expect(page.getByText("No interest signals recorded yet.")).toBeVisible();
  // Asking the service as well shows that the signals are gone there and not only from the page.
  expect((await callApi(page, "GET", "/v1/routines/feedback/memory")).topics).toEqual([]);
});

test("where the system sets the colours, one sees what is chosen", async ({ page, signUp }) => {
  await signUp(page);
  // Forced colours replace the page's own, so a state shown by colour alone would disappear.
  // Reduced motion keeps a half-finished transition out of the screenshots.
  await page.emulateMedia({ forcedColors: "active", reducedMotion: "reduce" });
  await page.goto("/app/settings/account");
  const advanced = page.getByRole("main").getByRole("switch", { name: "Advanced features" });
  const track = advanced.locator(".switch__track");
  const before = await track.screenshot();
  await advanced.press("Space");
  await expect(advanced).toBeChecked();
  expect(before.equals(await track.screenshot())).toBe(false);

  await page.goto("/app/settings/account?section=security");
  await button(page, "Enable").click();
  const next = page.getByRole("dialog").locator(".button--primary");
  // Swaps the button's label so that two pictures of it can be compared. If the text had the
  // colour of its background, both would look the same, so a difference proves that it can be
  // read. Equal length in a monospace font keeps the button's size from making that difference.
  const write = (word: string) =>
    next.evaluate((element: HTMLElement, text) => {
      // All words of four letters are as wide.
      element.style.fontFamily = "monospace";
      element.textContent = text;
    }, word);
  await write("Next");
  const shown = await next.screenshot();
  await write("Back");
  expect(shown.equals(await next.screenshot())).toBe(false);

  await page.goto("/app/settings/privacy");
  const choices = page.getByRole("radiogroup").first();
  // Only the ring is pictured, since the labels of two choices differ anyway and would hide a
  // missing mark.
  const rings = [true, false].map((checked) =>
    choices.getByRole("radio", { checked }).first().locator(".choice__ring").screenshot(),
  );
  const [chosen, other] = await Promise.all(rings);
  // A missing first picture would give undefined here, which is not false, so the check cannot
  // pass without it.
  expect(chosen?.equals(other as Buffer)).toBe(false);
});
