/** The steps that several roads share, each through the screens. */
import type { Page } from "@playwright/test";
import { TEST_KEY } from "../../core/shared/vendors/testing/testVendors.ts";
import { acceptAgreement, fillRegistration } from "../cloudService.ts";
import { expect } from "./fixtures.ts";

export const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });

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
  await button(window, "Connect a provider").click();
  await window.getByRole("button", { name: /^Mistral/ }).click();
  await window.getByLabel("Credential").fill(TEST_KEY);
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
