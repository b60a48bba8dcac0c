/** The web chat on the real service: typing under a long thread, and a long answer's frames. */

import type { Page } from "@playwright/test";
import { messageBox } from "#e2e/locators.ts";
import type { TestVendors } from "#node/vendors/testing/testVendors.ts";
import { median, type Row } from "./row.ts";
import { compareKeyToPaint } from "./web/keyToPaint.ts";
import { withSignedInBrowser } from "./web/signedInBrowser.ts";

/**
 * Measures two things in one signed-in context: the time from key to paint under a thread of 200
 * long messages beside an empty chat, and the frames of a streamed answer near its end beside
 * those near its start. The long thread is uploaded through the sync interface and then opened
 * like a stored one. For the frames, watchFrames collects times inside the page while a test
 * vendor sends the answer, and measureStream reads them afterwards.
 */
const MESSAGES = 200;
const ANSWER_LENGTH = 100_000;
const STREAMS = 3;

const PARAGRAPH = `The **survey** gives joists of 75 × 250 mm. ${"That is enough for a room where people sit and read. ".repeat(18)}`;
const SECTION = `### What the survey says\n\n${PARAGRAPH}\n\n- one\n- two\n\n\`\`\`ts\nconst span = 4.9;\n\`\`\`\n\n`;

async function openLongThread(page: Page): Promise<void> {
  // Even places are the user's, odd ones the assistant's, so 200 messages make 100 turns.
  const messages = Array.from({ length: MESSAGES }, (_, at) =>
    at % 2 ? { role: "assistant", content: SECTION.repeat(6) } : { role: "user", content: PARAGRAPH },
  );
  const data = {
    conversationId: "long",
    tool: "dw-web",
    encrypted: false,
    blob: JSON.stringify({ messages }),
  };
  await page.request.post("/api/v1/sync/upload", { data });
  await page.goto("/app/chat?thread=long");
  // The page begins with the newest hundred.
  await page.getByRole("button", { name: "Show earlier messages" }).click();
  // Places count from zero, so this waits for the 200th article. Being attached is enough, as most
  // of them lie outside the visible part.
  await page
    .locator("article")
    .nth(MESSAGES - 1)
    .waitFor({ state: "attached" });
}

/** The page's own work in each frame that changed the thread: its callbacks, React, layout and paint. */
const watchFrames = (page: Page) =>
  page.evaluate(() => {
    const frameTimes: number[] = [];
    let hasChanged = false;
    Object.assign(window, { frameTimes });
    new MutationObserver(() => {
      hasChanged = true;
    }).observe(document.querySelector(".chat__messages") as Node, {
      subtree: true,
      childList: true,
      characterData: true,
    });
    // Nothing ends this loop but leaving the page, so evaluate must not wait for it.
    void (async () => {
      for (;;) {
        // Asked for a frame ahead, this runs before the page's own callbacks.
        await new Promise(requestAnimationFrame);
        const began = performance.now();
        const { port1, port2 } = new MessageChannel();
        // The message is handled as a task of its own, after the frame's callbacks, layout and
        // paint, so the time covers them all. Frames in which the thread stayed the same are
        // dropped, as they would pull the median down.
        port1.addEventListener("message", () => {
          if (hasChanged) frameTimes.push(performance.now() - began);
          hasChanged = false;
        });
        // A port that listens through addEventListener delivers nothing until it is started.
        port1.start();
        port2.postMessage(null);
      }
    })();
  });

async function measureStream(page: Page, vendors: TestVendors): Promise<Row> {
  const answer = SECTION.repeat(Math.ceil(ANSWER_LENGTH / SECTION.length));
  const [early, late]: [number[], number[]] = [[], []];
  for (let round = 0; round < STREAMS; round++) {
    // Loading the page anew ends the last round's watcher and empties the chat.
    await page.goto("/app/chat");
    await messageBox(page).fill("Tell me everything.");
    // The observer needs the message list to exist, and must be in place before Enter starts the
    // answer.
    await watchFrames(page);
    // The s flag lets the dot match line breaks, so no character is lost. 100,000 characters make
    // about 670 pieces.
    vendors.answerNext({ text: answer.match(/.{1,150}/gs) ?? [], pieceDelayMs: 10 });
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Details" }).waitFor({ timeout: 120_000 });
    const times = await page.evaluate(() => (window as unknown as { frameTimes: number[] }).frameTimes);
    // Of 400 frames, the early part is 20 to 79 and the late part 320 to 379. The outermost frames
    // are left out, since starting and finishing an answer bring work of their own.
    const part = (from: number, to: number) => times.slice(times.length * from, times.length * to);
    early.push(...part(0.05, 0.2));
    late.push(...part(0.8, 0.95));
  }
  const [ours, plain] = [median(late), median(early)];
  const what = "Web chat: a frame near the end of 100,000 characters / near their start";
  return { what, ours, plain, ratio: ours / plain, limit: 2, unit: "ms" };
}

export const run = (): Promise<Row[]> =>
  withSignedInBrowser(async (context, vendors) => {
    const [full, empty] = [await context.newPage(), await context.newPage()];
    await empty.goto("/app/chat");
    await openLongThread(full);
    const keys = await compareKeyToPaint(
      "Web chat: key to paint, 200 long messages / none",
      messageBox(full),
      messageBox(empty),
    );
    // Closed so that the long thread takes no time from the stream measured next.
    await full.close();
    return [keys, await measureStream(empty, vendors)];
  });
