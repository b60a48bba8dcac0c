/**
 * An answer's first word, from the vendor's reply at the daemon to the window's screen: one half through the real
 * daemon and the core, the other in the window's page.
 */
import type { Page } from "@playwright/test";
import { build } from "vite";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { createLiveAnswers } from "#core/runtime/models/liveAnswers.ts";
import { startTestDaemon } from "#daemon/testing/testDaemon.ts";
import { windowComposer } from "#e2e/locators.ts";
import { openWindow } from "#e2e/windowPage.ts";
import { median, type Row, within } from "./row.ts";
import { launchChromium } from "./web/chromium.ts";

const ROUNDS = 15;
/**
 * Applies to the sum of the two halves, not to each of them.
 */
const ALLOWANCE_MS = 30;

/** The way from the vendor to the daemon counts too, though the limit leaves it out. */
async function timeToCore(): Promise<number> {
  const daemon = await startTestDaemon();
  // Both are written by callbacks below and read by the loop, so the rounds must not overlap.
  let [written, heard] = [0, 0];
  try {
    await daemon.signIn();
    await daemon.connect();
    // Called when the daemon's vendor has to answer; the clock starts just before the text is
    // handed over.
    daemon.answerWith(() => {
      written = performance.now();
      return "To the marshes.";
    });
    const live = createLiveAnswers(() => {
      // An answer may be reported several times. The assignment happens only while heard is 0, so
      // the first report counts.
      heard ||= performance.now();
    });
    const chat = createChatRuntimeProvider(daemon.client, undefined, undefined, undefined, live);
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // Without this the time of the first round would stay, and later rounds would come out
      // negative.
      heard = 0;
      await chat.send({
        ...{
          sessionId: "s",
          turnId: `t${round}`,
          prompt: "Where do geese go?",
          messages: [],
          mode: "single",
        },
        ...{ contextEnabled: false, saveHistory: false },
      });
      times.push(heard - written);
    }
    return median(times);
  } finally {
    await daemon.stop();
  }
}

/**
 * Runs in the page and resolves with the milliseconds from the event to the painted word. The
 * observer is set up before the event is sent, so it cannot miss the change. A frame callback runs
 * before the paint, and the timeout set in it fires later, so the paint is counted too.
 */
const ANSWER_FIRST_WORD = `new Promise((resolve) => {
  let started;
  new MutationObserver((_, observer) => {
    if (!document.querySelector("[role=log]").textContent.includes("Marshes")) return;
    observer.disconnect();
    requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - started)));
  }).observe(document, { childList: true, subtree: true, characterData: true });
  started = performance.now();
  fakeBridge.emit("chat.answerWritten", { turnId: window.turnId, text: "Marshes" });
})`;

async function timeOnPage(page: Page): Promise<number> {
  await openWindow(page, "#/chat");
  // The dispatch keeps the turn's id and never resolves. The turn stays open, and the word can
  // reach the screen through the emitted event alone.
  await page.evaluate(`fakeBridge.answer({
    "primaryStage.dispatch": ({ turnId }) => { window.turnId = turnId; return new Promise(() => {}); },
    "chat.stop": () => ({ stopped: true }),
  })`);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // A new conversation for each round, because the script looks for the word anywhere in the log
    // and would be satisfied by the one from the round before.
    await page.getByRole("button", { name: "New conversation" }).first().click();
    // Must come before the question is sent. With the old id still there, the wait below would end
    // at once and the word would go to the earlier turn.
    await page.evaluate("window.turnId = undefined");
    await windowComposer(page).fill("Where do geese go?");
    await page.keyboard.press("Enter");
    await page.waitForFunction("window.turnId");
    times.push(await page.evaluate<number>(ANSWER_FIRST_WORD));
  }
  return median(times);
}

export async function run(): Promise<Row[]> {
  await build({ root: "renderer", logLevel: "warn" });
  const browser = await launchChromium();
  try {
    // The halves run one after the other and their medians are added: 12 ms to the core and 9 ms
    // on the page would give 21, within the 30 allowed.
    const time = (await timeToCore()) + (await timeOnPage(await browser.newPage()));
    return [within("Desktop window: an answer's first word on screen", time, ALLOWANCE_MS)];
  } finally {
    await browser.close();
  }
}
