/** How walks and benchmarks find the controls that nearly all of them use. */
import type { Page } from "@playwright/test";

export const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
export const press = (page: Page, name: string) => button(page, name).click();

/** Where a message is written: in the desktop window, and in the web app. */
export const windowComposer = (page: Page) => page.getByLabel("Message Corvane");
export const messageBox = (page: Page) => page.getByRole("textbox", { name: "Message" });

/** In the window's palette: the first command that the words find. */
export async function runCommand(page: Page, words: string): Promise<void> {
  await press(page, "Search Corvane or run command");
  await page.getByLabel("Search commands").fill(words);
  await page.keyboard.press("Enter");
}
