/** From a key press in the composer to the painted letter: a thread of 100 long entries beside an empty one. */
import { execFileSync } from "node:child_process";
import { chromium, type Page } from "@playwright/test";
import { build } from "vite";
import { openWindow } from "../e2e/windowPage.ts";
import { median, type Row } from "./row.ts";

const ENTRIES = 100;
const ROUNDS = 8;
const KEYS = 12;

const PARAGRAPH = `The **survey** gives joists of 75 × 250 mm at 400 mm centres, spanning 4.9 m. ${"That is enough for a room where people sit and read. ".repeat(8)}`;
const ANSWER = `### What the survey says\n\n${`${PARAGRAPH}\n\n- one\n- two\n\n`.repeat(14)}`;
const QUESTION = "Do we strengthen the floor, or replace it with panels? ".repeat(20);

const composer = (page: Page) => page.getByLabel("Message Corvane");

/** A new window chats privately, so its answers come from the private mode. */
const REPLY = { content: ANSWER, vendor: "v", model: "m", sourceCount: 0, redactions: 0, sources: [] };

async function fillThread(page: Page): Promise<void> {
  await page.evaluate(`fakeBridge.answer({ "primaryStage.dispatch": () => (${JSON.stringify(REPLY)}) })`);
  for (let turns = 1; turns <= ENTRIES / 2; turns++) {
    await composer(page).fill(QUESTION);
    await page.keyboard.press("Enter");
    await page
      .locator(".turn__foot")
      .nth(turns - 1)
      .waitFor({ state: "attached" });
  }
}

/**
 * Adds up the page's own work: from the key press to the end of what it sets off, and then the frame that paints it.
 * The wait for that frame in between is the screen's, and would hide the difference.
 */
const watchKeys = (page: Page) =>
  page.evaluate(() => {
    const keyTimes: number[] = [];
    let pressed = 0;
    Object.assign(window, { keyTimes });
    window.addEventListener(
      "keydown",
      () => {
        pressed = performance.now();
      },
      true,
    );
    window.addEventListener("input", () =>
      queueMicrotask(() => {
        const handled = performance.now() - pressed;
        requestAnimationFrame(() => {
          const began = performance.now();
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => keyTimes.push(handled + performance.now() - began);
          port2.postMessage(null);
        });
      }),
    );
  });

async function type(page: Page): Promise<void> {
  await page.bringToFront();
  await composer(page).focus();
  for (let key = 0; key < KEYS; key++) await page.keyboard.press("a");
}

async function medianOf(page: Page): Promise<number> {
  const times = await page.evaluate(() => (window as unknown as { keyTimes: number[] }).keyTimes);
  return median(times.slice(KEYS));
}

export async function run(): Promise<Row[]> {
  await build({ root: "renderer", logLevel: "warn" });
  const browser = await chromium.launch({
    executablePath:
      process.env.CHROMIUM_PATH ?? execFileSync("which", ["chromium"], { encoding: "utf8" }).trim(),
  });
  try {
    const open = async () => {
      const page = await browser.newPage();
      await openWindow(page, "#/chat");
      return page;
    };
    const [full, empty] = [await open(), await open()];
    await fillThread(full);
    for (const page of [full, empty]) await watchKeys(page);
    for (let round = 0; round <= ROUNDS; round++) for (const page of [full, empty]) await type(page);
    const [ours, plain] = [await medianOf(full), await medianOf(empty)];
    return [
      {
        what: "Chat: key to paint, 100 long entries / none",
        ...{ ours, plain, ratio: ours / plain, limit: 1.5, unit: "ms" },
      },
    ];
  } finally {
    await browser.close();
  }
}
