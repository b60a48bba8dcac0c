/** The chat in the real browser: asking, long answers, and a composer that loses nothing. */
import { expect, type Locator, test } from "@playwright/test";
import { button, windowComposer } from "../locators.ts";
import { findBarriers, openWindow } from "../windowPage.ts";

/** Of a model in private. */
const ANSWER = {
  ...{ content: "Yes.", vendor: "v", model: "m", sourceCount: 0, redactions: 0, sources: [] },
  usage: { inputTokens: 1, outputTokens: 1, costUsd: 0, latencyMs: 1 },
};

test("a question is answered, and the trace tells what it cost", async ({ page }) => {
  await openWindow(page, "#/chat");
  await page.getByRole("button", { name: "Mode: Private" }).click();
  // The step down from Private lands on Smart. The focus is checked before Enter, which would
  // otherwise choose whatever entry happens to have it.
  await page.keyboard.press("ArrowDown");
  await expect(page.getByRole("menuitemradio", { name: /^Smart\b/ })).toBeFocused();
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Show trace panel" }).click();
  await windowComposer(page).fill("Do we strengthen the floor?");
  await page.keyboard.press("Enter");
  await expect(page.getByText("$0.0684 (€0.0629)")).toBeVisible();
  await expect(windowComposer(page)).toBeFocused();
  expect(await findBarriers(page)).toEqual([]);
});

test("a double click on Send doesn't stop the answer", async ({ page }) => {
  await openWindow(page, "#/chat");
  // The answer is held back for a second, so that the second click falls while the question is
  // still under way. The code runs in the page as text, hence the answer is written into it as
  // JSON; the timer hands it to the promise as its third argument.
  await page.evaluate(
    `fakeBridge.answer({ "primaryStage.dispatch": () => new Promise((answer) =>
      setTimeout(answer, 1_000, ${JSON.stringify(ANSWER)})) })`,
  );
  await windowComposer(page).fill("Is it?");
  await button(page, "Send message").dblclick();
  await expect(page.getByRole("log")).toContainText("Yes.");
});

/** What the window has written down of the composer, under a key that only its page can use. */
const readKeptDraft = () =>
  new Promise<string>((resolve) => {
    // This function is sent to the page as source, so it can use nothing from the module around
    // it, only what the browser offers.
    const opening = indexedDB.open("corvane-window");
    opening.onsuccess = () => {
      const store = opening.result.transaction("kv").objectStore("kv");
      // Both requests belong to one transaction and are served in this order. When the draft has
      // arrived, the key's result can therefore be read without a handler of its own.
      const [key, kept] = [store.get("wrap-key"), store.get("typed:composer")];
      kept.onsuccess = async () => {
        opening.result.close();
        // Before anything is kept, the result is an empty text rather than a failure, which lets
        // the caller poll.
        if (!kept.result) return resolve("");
        const { iv, text } = kept.result;
        const bytes = await crypto.subtle.decrypt({ name: "AES-GCM", iv }, key.result, text);
        resolve(JSON.parse(new TextDecoder().decode(bytes)));
      };
    };
  });

test("what was typed is still there after another tab, and after a reload", async ({ page }) => {
  await openWindow(page, "#/chat");
  await windowComposer(page).fill("Half a thought");
  await page.getByRole("tab", { name: "Library" }).click();
  await page.getByRole("button", { name: "Use in Chat" }).click();
  // The library's text goes in front and a blank line separates it from the draft, which survives
  // at the end.
  await expect(windowComposer(page)).toHaveValue(
    /^You write for an architect's office[\s\S]*\n\nHalf a thought$/,
  );
  await windowComposer(page).fill("Half a thought");
  // The draft is written some time after the typing. A reload before that would test the timing
  // and not the keeping.
  await expect.poll(() => page.evaluate(readKeptDraft)).toBe("Half a thought");
  await page.reload();
  await expect(windowComposer(page)).toHaveValue("Half a thought");
});

test("an answer as long as a book shows, and the wire view opens from the composer", async ({ page }) => {
  await openWindow(page, "#/chat");
  // A paragraph has 20 sentences of 25 characters and two line breaks, 502 in all. 390 of them
  // make 195,780, and the closing words bring the answer to 195,789.
  const content = `${"A long line of the book. ".repeat(20)}\n\n`
    .repeat(390)
    .slice(0, 199_990)
    .concat(" The end.");
  const usage = { inputTokens: 1, outputTokens: 1, costUsd: 0, latencyMs: 1 };
  const answer = { content, usage, vendor: "v", model: "m", sourceCount: 0, redactions: 0, sources: [] };
  await page.evaluate(`fakeBridge.answer({ "primaryStage.dispatch": () => (${JSON.stringify(answer)}) })`);
  await windowComposer(page).fill("The whole book, please");
  await page.keyboard.press("Enter");
  await expect(page.getByText("A long line of the book.").first()).toBeVisible();
  await page.getByRole("log").focus();
  // The end of so long a log can move while it is still being laid out, so End is pressed again
  // until the last words are in view. The short wait inside keeps each attempt brief.
  await expect(async () => {
    await page.keyboard.press("End");
    await expect(page.getByText(/The end\.$/)).toBeInViewport({ timeout: 200 });
  }).toPass();

  // The question itself is long too: 14 characters and 800 sentences of 27 make 21,614. The line
  // with vendor and model stands under both answers, hence the last one is looked for.
  await windowComposer(page).fill(`Shorten this: ${"A long line of the letter. ".repeat(800)}`);
  await page.keyboard.press("Enter");
  await expect(page.getByText(/^v · m$/i).last()).toBeInViewport();

  await windowComposer(page).fill("Write to mara@harbour.example");
  // The shortcut works on what is in the composer without sending it, and the view shows the
  // address already replaced.
  await page.keyboard.press("Alt+x");
  await expect(page.getByText("Write to [REDACTED:email]")).toBeVisible();
});

test("an exchange that could not be saved says so", async ({ page }) => {
  await openWindow(page, "#/chat");
  const answer = { ...ANSWER, unsaved: "history" };
  await page.evaluate(`fakeBridge.answer({ "primaryStage.dispatch": () => (${JSON.stringify(answer)}) })`);
  await windowComposer(page).fill("Is it?");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log")).toContainText("could not be saved to your history");
});

test("the command palette opens the control that it names", async ({ page }) => {
  await openWindow(page, "#/memory");
  await page.getByRole("button", { name: "Search Corvane or run command" }).click();
  await page.getByLabel("Search commands").fill("spending limits");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("dialog", { name: "Spending limits" })).toBeVisible();
  // The dialog has to go first, so that the shortcut is tried from the page itself; the palette
  // was opened by its button before.
  await page.keyboard.press("Escape");
  await page.keyboard.press("Control+k");
  await page.getByLabel("Search commands").fill("switch model");
  await page.keyboard.press("Enter");
  await expect(page.getByLabel("Search models and vendors")).toBeFocused();
  expect(await findBarriers(page)).toEqual([]);
});

test("a control named in the palette gets the focus from the composer, and Escape works after a click", async ({
  page,
}) => {
  await openWindow(page, "#/chat");
  await windowComposer(page).focus();
  await page.keyboard.press("Control+k");
  // This text is no control, so a click on it can take the focus out of the search field. Escape
  // must close the palette all the same and give the focus back to the composer.
  await page.getByText("to navigate").click();
  await page.keyboard.press("Escape");
  await expect(windowComposer(page)).toBeFocused();
  await page.keyboard.press("Control+k");
  await page.getByLabel("Search commands").fill("switch mode");
  await page.getByRole("option", { name: /^Switch mode\b/ }).click();
  // After a choice the focus belongs to the control that was named, not to the composer where the
  // palette was opened. The arrow key then shows that the button can be used at once.
  await expect(page.getByRole("button", { name: "Mode: Private" })).toBeFocused();
  await page.keyboard.press("ArrowDown");
  await expect(page.getByRole("menuitemradio").first()).toBeFocused();
});

test("dictation says that it is unavailable, and asks for no microphone", async ({ page }) => {
  await openWindow(page, "#/chat");
  // Focus alone must bring out the reason, so that it also reaches those who use no mouse.
  await page.getByRole("button", { name: "No dictation" }).focus();
  await expect(page.getByText("no speech service is built into this app")).toBeInViewport();
  await expect(page.getByRole("button", { name: "Allow microphone" })).toBeHidden();
});

/**
 * A part that isn't visible has no box and counts as 0, so a check for a least height fails on it,
 * or goes on polling.
 */
const heightOf = async (part: Locator) => (await part.boundingBox())?.height ?? 0;

test("there is room to read: answers, conversations and the model library", async ({ page }) => {
  await page.setViewportSize({ width: 1280, height: 800 });
  await openWindow(page, "#/chat");
  expect(await heightOf(page.locator(".writing-place"))).toBeLessThan(250);
  for (const mode of ["Private", "Smart"]) {
    // The button's name changes with the chosen mode, so only its beginning is matched.
    await page.getByRole("button", { name: /^Mode: / }).click();
    await page.getByRole("menuitemradio", { name: new RegExp(`^${mode}`) }).click();
    await page.getByRole("button", { name: /^Model: / }).click();
    // The fourth card must fit into the window without scrolling; 0.95 leaves a little for its
    // edge.
    await expect(page.locator(".model-card").nth(3)).toBeInViewport({ ratio: 0.95 });
    await page.keyboard.press("Escape");
  }

  // The smaller window with the trace panel open is the tight case: the log must still keep more
  // than 260 of 640 pixels in height.
  await page.setViewportSize({ width: 960, height: 640 });
  await page.getByRole("button", { name: "Show trace panel" }).click();
  expect(await heightOf(page.getByRole("log"))).toBeGreaterThan(260);
  await page.getByRole("tab", { name: "Memory" }).click();
  await page.getByRole("region", { name: "Conversations" }).getByRole("button").first().click();
  const conversation = page.getByRole("region", { name: "Conversation", exact: true });
  // The conversation may still be opening after the click, so its height is measured repeatedly.
  await expect.poll(() => heightOf(conversation)).toBeGreaterThan(300);
  await expect(conversation.getByRole("article").first()).toBeInViewport();
});
