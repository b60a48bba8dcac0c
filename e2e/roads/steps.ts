/** The steps that several roads share, each through the screens. */
import type { Page } from "@playwright/test";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { acceptAgreement, fillRegistration } from "../cloudService.ts";
import { button } from "../locators.ts";
import { expect } from "./fixtures.ts";

/** The service's first account, which needs no invitation. Ends in the web chat. */
export async function createFirstAccount(page: Page, email = "ada@example.org"): Promise<void> {
  await page.goto("/");
  await fillRegistration(page, email);
  await acceptAgreement(page);
  await page.waitForURL("**/app/chat");
}

/** Gives the window the test vendor's key for Mistral, and ends in its chat. */
export async function addKeyInWindow(window: Page): Promise<void> {
  await button(window, "Chat").first().click();
  await window.getByLabel("Message Corvane").fill("Hello");
  await window.keyboard.press("Enter");
  await button(window, "Connect a vendor").click();
  await window.getByRole("button", { name: /^Mistral/ }).click();
  await window.getByLabel("API key").fill(TEST_KEY);
  await button(window, "Validate and connect").click();
  await expect(window.getByText("Mistral was validated and connected.")).toBeVisible();
  await button(window, "Close").click();
  await button(window, "Back").click();
}

/** Asks in the window's open chat, and waits for the answer that the test vendor is told to give. */
export async function askInWindow(window: Page, question: string, answer: string): Promise<void> {
  await window.getByLabel("Message Corvane").fill(`${question} [[say: ${answer}]]`);
  await window.keyboard.press("Enter");
  await expect(window.getByRole("log").getByText(answer, { exact: true })).toBeVisible();
}

/** Follows a link of the web app's sidebar. */
export const goTo = (page: Page, name: string) =>
  page.getByRole("navigation", { name: "Main" }).getByRole("link", { name, exact: true }).click();

export const openTab = (page: Page, name: string) => page.getByRole("tab", { name, exact: true }).click();

export async function pickFromAccountMenu(page: Page, name: string): Promise<void> {
  await button(page, /^Account menu/).click();
  await page.getByRole("menuitem", { name, exact: true }).click();
}

export async function openSettings(page: Page, section: string): Promise<void> {
  await pickFromAccountMenu(page, "Settings");
  await page.getByRole("navigation", { name: "Settings" }).getByRole("link", { name: section }).click();
}

export async function turnOnAdvancedFeatures(page: Page): Promise<void> {
  await button(page, /^Account menu/).click();
  await page.getByRole("menuitemcheckbox", { name: "Advanced features" }).click();
  await page.keyboard.press("Escape");
  await expect(button(page, /^Account menu: .*Advanced$/)).toBeVisible();
}

/** Stores the test vendor's key, on the page of the model vendors. */
export async function saveKey(page: Page, vendor = "OpenAI"): Promise<void> {
  const row = page.getByRole("listitem", { name: vendor });
  await row.getByRole("button", { name: "Add key" }).click();
  await page.getByLabel(`${vendor} API key`).fill(TEST_KEY);
  await button(page, "Save key").click();
  await expect(row.getByText("Key stored", { exact: true })).toBeVisible();
}

export async function addKeyOnWeb(page: Page, vendor?: string): Promise<void> {
  await openSettings(page, "Models and connections");
  await saveKey(page, vendor);
}

export async function startNewChat(page: Page): Promise<void> {
  await button(page, "New chat").click();
  await expect(page.getByRole("heading", { name: "What are we working on today?" })).toBeVisible();
}

/** Sends a message in the web app's open chat. */
export async function sendOnWeb(page: Page, text: string): Promise<void> {
  await page.getByRole("textbox", { name: "Message" }).fill(text);
  await button(page, "Send").click();
}

/** Asks in the web app's open chat, and waits until the answer that the test vendor is told to give is saved. */
export async function askOnWeb(page: Page, question: string, answer: string): Promise<void> {
  const [turn] = await Promise.all([
    page.waitForRequest(/\/v1\/orchestrate$/),
    page.waitForResponse((reply) => reply.url().endsWith("/v1/sync/upload") && reply.ok()),
    sendOnWeb(page, `${question} [[say: ${answer}]]`),
  ]);
  await expect(page.getByText(answer, { exact: true })).toBeVisible();
  // The service remembers a key for half an hour, and would answer also for a browser that has lost it.
  expect.soft(turn.postData(), `the key goes with "${answer}"`).toContain(TEST_KEY);
}
