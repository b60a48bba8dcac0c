/** From a key press in a text field to the painted letter, in two pages by turns. */
import type { Locator, Page } from "@playwright/test";
import { median, type Row } from "../row.ts";

const ROUNDS = 8;
const KEYS = 12;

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

async function type(field: Locator): Promise<void> {
  await field.page().bringToFront();
  await field.focus();
  for (let key = 0; key < KEYS; key++) await field.page().keyboard.press("a");
}

async function medianOf(page: Page): Promise<number> {
  const times = await page.evaluate(() => (window as unknown as { keyTimes: number[] }).keyTimes);
  return median(times.slice(KEYS));
}

export async function compareKeyToPaint(what: string, full: Locator, empty: Locator): Promise<Row> {
  for (const field of [full, empty]) await watchKeys(field.page());
  for (let round = 0; round <= ROUNDS; round++) for (const field of [full, empty]) await type(field);
  const [ours, plain] = [await medianOf(full.page()), await medianOf(empty.page())];
  return { what, ours, plain, ratio: ours / plain, limit: 1.5, unit: "ms" };
}
