/** From a key press in the composer to the painted letter: a thread of 100 long entries beside an empty one. */

import type { Page } from "@playwright/test";
import { build } from "vite";
import { windowComposer } from "#e2e/locators.ts";
import { openWindow } from "#e2e/windowPage.ts";
import type { Row } from "./row.ts";
import { launchChromium } from "./web/chromium.ts";
import { compareKeyToPaint } from "./web/keyToPaint.ts";

/**
 * A question and its answer are two entries, so the loop in fillThread runs 50 times.
 */
const ENTRIES = 100;

const PARAGRAPH = `The **survey** gives joists of 75 × 250 mm at 400 mm centres, spanning 4.9 m. ${"That is enough for a room where people sit and read. ".repeat(8)}`;
const ANSWER = `### What the survey says\n\n${`${PARAGRAPH}\n\n- one\n- two\n\n`.repeat(14)}`;
const QUESTION = "Do we strengthen the floor, or replace it with panels? ".repeat(20);

/** A new window chats privately, so its answers come from the private mode. */
const REPLY = {
  content: ANSWER,
  vendor: "v",
  model: "m",
  usage: { inputTokens: 900, outputTokens: 2_000, costUsd: 0.01, latencyMs: 900 },
  sourceCount: 0,
  redactions: 0,
  sources: [],
};

/**
 * Fills the thread the way a person would, through the composer, with the same canned reply to
 * each question.
 */
async function fillThread(page: Page): Promise<void> {
  await page.evaluate(`fakeBridge.answer({ "primaryStage.dispatch": () => (${JSON.stringify(REPLY)}) })`);
  for (let turns = 1; turns <= ENTRIES / 2; turns++) {
    await windowComposer(page).fill(QUESTION);
    await page.keyboard.press("Enter");
    // The foot at index turns - 1 belongs to the question just sent: after the third question,
    // three feet must exist. Waiting for it keeps the next question from being typed into an
    // unfinished turn. Attached is enough, as a foot need not be visible.
    await page
      .locator(".turn__foot")
      .nth(turns - 1)
      .waitFor({ state: "attached" });
  }
}

export async function run(): Promise<Row[]> {
  await build({ root: "renderer", logLevel: "warn" });
  const browser = await launchChromium();
  try {
    const open = async () => {
      const page = await browser.newPage();
      await openWindow(page, "#/chat");
      return page;
    };
    // Two pages of the same browser on the same route. One of them is filled next, so the thread
    // is what sets them apart.
    const [full, empty] = [await open(), await open()];
    await fillThread(full);
    return [
      await compareKeyToPaint(
        "Chat: key to paint, 100 long entries / none",
        windowComposer(full),
        windowComposer(empty),
      ),
    ];
  } finally {
    // Closes both pages too, also when filling or measuring has failed.
    await browser.close();
  }
}
