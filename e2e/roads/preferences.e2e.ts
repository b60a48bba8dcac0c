/** What is chosen in the web app holds in the window, and the other way round. */
import type { Page } from "@playwright/test";
import { button } from "../locators.ts";
import { callApi, expect, test } from "./fixtures.ts";
import { addKeyInWindow, addKeyOnWeb, askInWindow, createFirstAccount } from "./steps.ts";

/**
 * Drives one account from two sides, a browser page and a window signed in through it, and checks
 * that what one side sets the other obeys. The steps share state and must keep their order: the
 * key goes in first, then a private question, then a Smart one, and the usage at the end counts
 * both. The test vendor keeps each request in `vendors.questions`, so the checks can look at what
 * was sent and not only at the screen.
 */
async function openSettings(window: Page, section: string): Promise<void> {
  await window.keyboard.press("Control+,");
  await window.getByRole("navigation", { name: "Settings sections" }).getByText(section).click();
}

test("models, privacy modes and usage are one for web app and window", async ({
  page,
  vendors,
  signInWindow,
  step,
}) => {
  await createFirstAccount(page);
  const { page: window } = await signInWindow(page);
  await addKeyInWindow(window);

  await step("the web's redaction mode holds in the window's Private mode", window, async () => {
    // Sent with the web page's session, so the window can learn the mode only from the account.
    await callApi(page, "POST", "/v1/account/preferences", { pseudonymizer_mode: "strict" });
    await openSettings(window, "Privacy");
    await expect(window.getByText("smart memory · strict redaction")).toBeVisible();
    await expect(window.getByText("Synced across devices")).toBeVisible();
    await button(window, "Back").click();
    await askInWindow(window, "My name is Mara Lindqvist.", "Welcome.");
    // The whole recorded request is searched, so the surname may not stand in any field of it.
    expect(JSON.stringify(vendors.questions.at(-1))).not.toContain("Lindqvist");
    await openSettings(window, "Privacy");
  });

  await step("the window's selection is the account's default model", window, async () => {
    // The step before ends in the settings.
    await button(window, "Back").click();
    await window.getByRole("button", { name: /^Mode: / }).click();
    await window.getByRole("menuitemradio", { name: /^Smart/ }).click();
    const pill = window.getByRole("button", { name: /^Model: / });
    await pill.click();
    await window.getByLabel("Search models and vendors").fill("mistral large");
    await window.locator(".model-card__select").first().click();
    await expect(pill).toHaveAccessibleName("Model: Mistral Large");
    await askInWindow(window, "Where do the geese go?", "To the marshes.");
    // The id is taken from the request the vendor got, which ties the name on the pill, the model
    // that answered and the stored preference together.
    const model_id = vendors.questions.at(-1)?.model;
    expect(model_id).toMatch(/^mistral-large/);
    expect(await callApi(page, "GET", "/v1/account/preferences")).toMatchObject({
      default_model: { model_id },
    });
    await page.goto("/app/chat");
    await addKeyOnWeb(page, "Mistral");
    await page.goto("/app/chat");
    await expect(button(page, "Model: Mistral Large (default)")).toBeVisible();
    await pill.click();
    await expect(window.getByText("Selection follows you across Corvane")).toBeInViewport();
  });

  await step("the window's usage is the account's, with its own private call", window, async () => {
    // Closes the model list that the last step left open.
    await window.keyboard.press("Escape");
    await openSettings(window, "Usage");
    await expect(window.getByText(/^These are your account's calls/)).toBeVisible();
    // One call in Private mode and one in Smart. The "Hello" from `addKeyInWindow` was typed
    // before there was a key and is not among them.
    await expect(window.getByRole("row", { name: /Mistral/ })).toContainText("2 calls");
  });
});
