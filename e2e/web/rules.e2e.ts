/** The library's editors in a real browser. */
import { readFile } from "node:fs/promises";
import type { Page } from "@playwright/test";
import { button } from "../locators.ts";
import { expect, findBarriers, test } from "./fixtures.ts";

async function openRules(page: Page, tab: string) {
  await page.goto("/app/library?tab=rules");
  // The tab is looked up inside the tab list named Rules, so a tab of the same name elsewhere on
  // the page cannot be hit.
  await page.getByRole("tablist", { name: "Rules" }).getByRole("tab", { name: tab }).click();
}

async function send(page: Page, prompt: string) {
  await page.goto("/app/chat");
  await page.getByRole("textbox", { name: "Message" }).fill(prompt);
  await page.keyboard.press("Enter");
}

test.beforeEach(async ({ page, signUp }) => {
  // An init script runs before the page's own scripts on each navigation, so the app finds the
  // mode set from its first load. It must be added before signing up opens the app.
  await page.addInitScript(() => localStorage.setItem("dw_user_mode", "advanced"));
  await signUp(page, { vendors: ["openai"] });
});

test("the YAML editor loads when it is first shown, and what it imports is exported again", async ({
  page,
}) => {
  const scripts: string[] = [];
  // The editor's script is recognised by a class name of CodeMirror in its text, whatever the file
  // is called. Reading a body can fail when the page moves on, and such a response then counts as
  // empty.
  page.on("response", async (response) => {
    if (response.url().endsWith(".js") && (await response.text().catch(() => "")).includes("cm-content"))
      scripts.push(response.url());
  });
  await openRules(page, "My library");
  const starter = page.getByRole("button", { name: /Friendly tutor/ });
  // Waiting for the starter comes first, because an empty list of scripts would prove nothing
  // before the page has been drawn.
  await expect(starter).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  expect(scripts).toEqual([]);

  await starter.click();
  await expect(page.getByText("✓ Valid guideline document · @me/friendly-tutor@0.1.0")).toBeVisible();
  await expect(page.getByText("Tone: warm", { exact: true })).toBeVisible();
  // The listener reads each body asynchronously, so the script may be noted a little after the
  // editor is visible. That is why this is polled.
  await expect.poll(() => scripts.length).toBeGreaterThan(0);
  expect(await findBarriers(page)).toEqual([]);
  await button(page, "Import").click();
  // The wait and the click start together, or a quick download could be over before anyone
  // listened.
  const [download] = await Promise.all([page.waitForEvent("download"), button(page, "Export YAML").click()]);
  expect(download.suggestedFilename()).toBe("friendly-tutor.dwg.yml");
  expect(await readFile(await download.path(), "utf8")).toContain("tone: 'warm'");
});

test("a copy of a built-in guideline, saved by keyboard, reaches the vendor", async ({ page, vendors }) => {
  await page.goto("/app/artifacts/new");
  await page.locator("p", { hasText: "be-concise" }).getByRole("button", { name: "Copy" }).click();
  await button(page, "Show form").click();
  await page.getByLabel("Instructions (Markdown)").fill("Answer in verse.");
  await button(page, "Continue").click();
  await page.keyboard.press("Control+s");
  await expect(page.getByText("Artifact saved and enabled.")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  // The promise is taken before the message is sent, so the question it yields is the one that
  // carries the new instructions.
  const asked = vendors.nextQuestion();
  await send(page, "Hello");
  expect((await asked).system).toContain("Answer in verse.");
});
