/** The web chat in Chromium, against the real service and the test vendor. */

import { crc32 } from "node:zlib";
import type { APIRequestContext, BrowserContext, Page } from "@playwright/test";
import type { Usage } from "#common/chat/wire.ts";
import { openDatabase } from "#node/database.ts";
import { signIn, untilFreeToLeave } from "../cloudService.ts";
import { messageBox } from "../locators.ts";
import { ENTITY_MODEL_FILES, serveEntityModel } from "./entityModel.ts";
import { callApi, expect, findBarriers, test } from "./fixtures.ts";

const thread = (page: Page) => page.getByRole("log", { name: "Conversation" });
/**
 * Empty as long as the address names no conversation, so it is read after a first message was
 * sent.
 */
const threadId = (page: Page) => new URL(page.url()).searchParams.get("thread") ?? "";
/**
 * A string matches a part of the name, in upper or lower case. Where another button could match
 * too, the tests give an anchored pattern such as /^Send$/.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name });

/** Holds the end of a vendor's answer back until the test lets it through. */
function createGate() {
  // The promise runs its function at once, so "open" is already the real one when the object is
  // returned. Opening twice does no harm.
  let open = () => {};
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open };
}

/**
 * Returns as soon as the box is empty again, without waiting for an answer. Tests that stop or
 * reload in the middle of a turn build on this.
 */
async function send(page: Page, text: string): Promise<void> {
  await messageBox(page).fill(text);
  await button(page, /^Send$/).click();
  await expect(messageBox(page)).toHaveValue("");
}

/** Sends a question, and waits for the end of its turn. */
async function ask(page: Page, question: string, answer: string): Promise<void> {
  // The test vendor answers with what stands behind "say:". The question on the page then holds
  // the answer's words too: "First [[say: One.]]" contains "One.", but only the answer is exactly
  // that. Send comes back when the turn has ended.
  await send(page, `${question} [[say: ${answer}]]`);
  await expect(thread(page).getByText(answer, { exact: true })).toBeVisible();
  await expect(button(page, /^Send$/)).toBeVisible();
}

/**
 * Asks the service and not the page, so it shows what was really saved. The messages are JSON
 * inside a string of the JSON reply. A conversation that is not there yet gives an empty list,
 * which lets a poll go on.
 */
async function storedMessages(page: Page, id: string): Promise<Record<string, unknown>[]> {
  const reply = await page.request.get(`/api/v1/sync/conversation/${id}`);
  return reply.ok() ? JSON.parse((await reply.json()).blob).messages : [];
}

const storedAnswers = async (page: Page, id: string) =>
  (await storedMessages(page, id)).filter(({ role }) => role === "assistant").map(({ content }) => content);

/** At the service alone. A page whose cookies went for a moment would think that it has none, and only ask to try again. */
async function endSession(context: BrowserContext, request: APIRequestContext): Promise<void> {
  // The request fixture keeps cookies of its own. The page's are copied into the header, so the
  // reply to the logout changes nothing in the browser, which goes on with cookies of an ended
  // session.
  const cookie = (await context.cookies()).map(({ name, value }) => `${name}=${value}`).join("; ");
  const reply = await request.post("/api/v1/auth/logout", { headers: { cookie } });
  expect(reply.ok()).toBe(true);
}

/**
 * The pattern is anchored at the start alone, as an entry's name may go on behind the mode.
 */
async function choosePrivacy(page: Page, mode: string): Promise<void> {
  await button(page, /^Privacy mode/).click();
  await page.getByRole("menuitemradio", { name: new RegExp(`^${mode}`) }).click();
}

test.beforeEach(async ({ page, signUp }) => {
  await signUp(page, { vendors: ["openai", "anthropic"] });
});

test("an old laptop's last browser opens the chat and gets an answer", async ({ page }) => {
  // What came after Chrome 109, the last one for Windows 7 and 8.
  await page.addInitScript(() => {
    // The helpers for iterators stand two prototypes above an array's iterator, on the object that
    // the built-in iterators share. That is why getPrototypeOf is called twice.
    const newer: [object, string[]][] = [
      [Array.prototype, ["toReversed", "toSorted", "toSpliced", "with"]],
      [String.prototype, ["isWellFormed", "toWellFormed"]],
      [Set.prototype, ["difference", "intersection", "isSubsetOf", "union"]],
      [
        Object.getPrototypeOf(Object.getPrototypeOf([].values())),
        ["filter", "find", "map", "some", "toArray"],
      ],
      [Object, ["groupBy"]],
      [Map, ["groupBy"]],
      [Promise, ["try", "withResolvers"]],
      [URL, ["canParse"]],
      [AbortSignal, ["any"]],
    ];
    // A name that this Chromium lacks does no harm: deleteProperty does not throw for it.
    for (const [owner, names] of newer) for (const name of names) Reflect.deleteProperty(owner, name);
  });
  // An init script runs in documents that are loaded after it was added, so the page from the
  // sign-up must be loaded again.
  await page.reload();
  await ask(page, "Which geese?", "Greylag.");
});

test("a GIF that is called a JPEG reaches the model as a picture that every vendor reads", async ({
  page,
  vendors,
}) => {
  const buffer = Buffer.from("R0lGODlhAQABAIAAAP8AAAAAACH5BAEAAAAALAAAAAABAAEAAAICRAEAOw==", "base64");
  await page.locator("input[type=file]").setInputFiles({ name: "geese.jpg", mimeType: "image/jpeg", buffer });
  // The button appears once the file is attached. A question sent earlier could leave without it.
  await expect(button(page, "Remove geese.jpg")).toBeVisible();
  await ask(page, "What is this?", "A goose.");
  // Name and type both claim a JPEG, so "image/png" can come neither from them nor from the
  // unchanged bytes: the picture has been converted on its way.
  expect(vendors.questions.at(-1)?.files).toMatchObject([{ mediaType: "image/png" }]);
});

test("a picture reaches the model without the place where it was taken", async ({ page, vendors }) => {
  // The first 33 bytes are the signature, 8, and the chunk with the measures: 4 for its length, 4
  // for its type, 13 of data and 4 for its checksum. PNG wants that chunk first, so the notes go
  // in right behind it.
  const png = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
    "base64",
  );
  const notes = Buffer.from("eXIfMM\0*59.91 N");
  const [size, sum] = [Buffer.alloc(4), Buffer.alloc(4)];
  // The length counts the data without the four letters of the type: 15 bytes of notes give 11.
  // The checksum covers both, so it is taken over the whole buffer.
  size.writeUInt32BE(notes.length - 4);
  sum.writeUInt32BE(crc32(notes));
  // They stand behind the picture's measures.
  const buffer = Buffer.concat([png.subarray(0, 33), size, notes, sum, png.subarray(33)]);
  await page.locator("input[type=file]").setInputFiles({ name: "geese.png", mimeType: "image/png", buffer });
  await expect(button(page, "Remove geese.png")).toBeVisible();
  await ask(page, "What is this?", "A goose.");
  const [sent] = vendors.questions.at(-1)?.files ?? [];
  expect(sent?.mediaType).toBe("image/png");
  // The place stands in the file as plain text, so a search in the decoded bytes would find it.
  expect(Buffer.from(sent?.base64 ?? "", "base64").includes("59.91 N")).toBe(false);
});

test("a photograph that is too large for some vendors reaches the model smaller", async ({
  page,
  vendors,
}) => {
  const photo = await page.evaluate(() => {
    const canvas = document.createElement("canvas");
    [canvas.width, canvas.height] = [1_500, 1_200];
    // Noise is as large as a picture gets.
    const pixels = new ImageData(canvas.width, canvas.height);
    // Every fourth value is the opacity and stays full. The other three are random and hardly
    // shrink: 1,500 × 1,200 × 3 is 5,400,000 bytes, just above the 5,242,880 that are checked
    // below.
    pixels.data.forEach((_, at) => {
      pixels.data[at] = at % 4 === 3 ? 255 : Math.random() * 255;
    });
    canvas.getContext("2d")?.putImageData(pixels, 0, 0);
    return canvas.toDataURL("image/png").split(",")[1] ?? "";
  });
  const buffer = Buffer.from(photo, "base64");
  expect(buffer.length).toBeGreaterThan(5 * 1024 * 1024);
  await page.locator("input[type=file]").setInputFiles({ name: "geese.png", mimeType: "image/png", buffer });
  await expect(button(page, "Remove geese.png")).toBeVisible();
  await ask(page, "What is this?", "A goose.");
  const [sent] = vendors.questions.at(-1)?.files ?? [];
  expect(sent?.mediaType).toBe("image/jpeg");
  // The length is that of the base64 text, which has 4 letters for 3 bytes. The picture itself is
  // therefore under 3,932,160 bytes.
  expect(sent?.base64.length).toBeLessThan(5 * 1024 * 1024);
});

test("a conversation outlasts a reload, also in the middle of an answer, and goes on from where it was", async ({
  page,
  vendors,
}) => {
  await expect(page.getByRole("heading", { name: "What are we working on today?" })).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  await ask(page, "First", "One.");
  const id = threadId(page);
  await expect.poll(() => storedAnswers(page, id)).toEqual(["One."]);
  expect(await findBarriers(page)).toEqual([]);

  // Answers are queued before the question that takes them. This one sends its text and then stays
  // open, so the reload surely falls into the middle of it.
  vendors.answerNext({ text: "Half of it", ending: "stall" });
  await send(page, "Second");
  await expect(thread(page).getByText("Half of it")).toBeVisible();
  await page.reload();
  // Leaving the page has to end the request to the vendor as well, or it would stay open without a
  // reader.
  expect(await vendors.questions.at(-1)?.outcome).toBe("aborted");
  await expect(thread(page).getByText("One.", { exact: true })).toBeVisible();
  vendors.answerNext("Two.");
  await button(page, "Retry").click();
  await expect(thread(page).getByText("Two.", { exact: true })).toBeVisible();
  // Retry asks the stored question again. It must not add a second copy of it to the conversation.
  await expect(thread(page).getByText("Second", { exact: true })).toHaveCount(1);

  await ask(page, "Third", "Three.");
  expect(threadId(page)).toBe(id);
  // The vendor is sent the earlier turns too, also those from before the reload.
  expect(vendors.questions.at(-1)?.turns.map(({ content }) => content)).toContain("One.");
  await expect.poll(() => storedAnswers(page, id)).toEqual(["One.", "Two.", "Three."]);
});

test("the first question of a chat outlasts a reload before its first word, and a stopped one is in the box", async ({
  page,
  vendors,
}) => {
  vendors.answerNext({ text: "", ending: "stall" });
  await send(page, "Plan the fair");
  // Without this wait the page could be reloaded before the question has left it, and the test
  // would check something else.
  await expect.poll(() => vendors.questions.length).toBe(1);
  await page.reload();
  await expect(thread(page).getByText("Plan the fair")).toBeVisible();
  vendors.answerNext({ text: "", ending: "stall" });
  await button(page, "Retry").click();
  await expect.poll(() => vendors.questions.length).toBe(2);
  await button(page, "Stop generating").click();
  const box = page.getByRole("textbox", { name: "Message" });
  // Nothing was answered yet, so stopping gives the text back for editing. The second reload below
  // shows that the box keeps it as well.
  await expect(box).toHaveValue("Plan the fair");
  await untilFreeToLeave(page);
  await page.reload();
  await expect(box).toHaveValue("Plan the fair");
});

test("a question that was kept over a reload and then stopped is in the box alone", async ({
  page,
  vendors,
}) => {
  await ask(page, "First", "One.");
  // One answer is for the question and one for Retry; both stay open without a word. With the
  // first turn that makes one, two and then three questions at the vendor.
  vendors.answerNext({ text: "", ending: "stall" }, { text: "", ending: "stall" });
  await send(page, "Second");
  await expect.poll(() => vendors.questions.length).toBe(2);
  await page.reload();
  await button(page, "Retry").click();
  await expect.poll(() => vendors.questions.length).toBe(3);
  await button(page, "Stop generating").click();
  await expect(page.getByRole("textbox", { name: "Message" })).toHaveValue("Second");
  // The two left are the first question and its answer. If "Second" were still stored, it would
  // stand in the history and in the box at once.
  await expect.poll(async () => (await storedMessages(page, threadId(page))).length).toBe(2);
});

test("going on takes one key, and Chat in the menu leads back to the open chat", async ({ page }) => {
  await ask(page, "First", "One.");
  const id = threadId(page);
  await expect.poll(() => storedAnswers(page, id)).toEqual(["One."]);
  const menu = page.getByRole("navigation", { name: "Main" });
  await menu.getByRole("button", { name: "New chat" }).click();
  await expect(messageBox(page)).toBeFocused();
  await page.goto(`/app/conversation/${id}`);
  await expect(page.getByRole("link", { name: /^Continue in Corvane/ })).toBeFocused();
  await page.keyboard.press("Enter");
  await expect(messageBox(page)).toBeFocused();
  // The keys go to whatever has the focus, without a click on the box. If the focus were lost on
  // the way, no answer would come.
  await page.keyboard.type("Second [[say: Two.]]");
  await page.keyboard.press("Enter");
  await expect(thread(page).getByText("Two.", { exact: true })).toBeVisible();

  await menu.getByRole("link", { name: "Projects" }).click();
  // The box must be gone first. Otherwise the checks below could pass on the chat that was never
  // left.
  await expect(messageBox(page)).toHaveCount(0);
  await menu.getByRole("link", { name: "Chat", exact: true }).click();
  await expect(page).toHaveURL(`/app/chat?thread=${id}`);
  await expect(thread(page).getByText("Two.", { exact: true })).toBeVisible();
  await expect(messageBox(page)).toBeFocused();
});

test("two tabs write into one conversation and lose nothing of each other", async ({ page, context }) => {
  await ask(page, "First", "One.");
  const id = threadId(page);
  await expect.poll(() => storedAnswers(page, id)).toEqual(["One."]);
  // A page of the same context shares cookies and local storage with the first, as a second tab
  // does.
  const other = await context.newPage();
  await other.goto(page.url());
  await expect(thread(other).getByText("One.", { exact: true })).toBeVisible();

  await ask(other, "Second", "Two.");
  await expect.poll(() => storedAnswers(page, id)).toEqual(["One.", "Two."]);
  // The first tab was not reloaded and asks from its older state. Saving that state as it is would
  // wipe out "Two.", so the stored list must hold the three answers in order.
  await ask(page, "Third", "Three.");
  await expect.poll(() => storedAnswers(page, id)).toEqual(["One.", "Two.", "Three."]);
  await expect(thread(page).getByText("Two.", { exact: true })).toBeVisible();
});

test("a turn that runs on after New chat stays in its own conversation", async ({ page, vendors }) => {
  // With a gate for each answer the test decides which turn ends first: the old one, while the new
  // one is still running.
  const [first, second] = [createGate(), createGate()];
  vendors.answerNext(
    { text: "The old answer.", holdUntil: first.opened },
    { text: "The new answer.", holdUntil: second.opened },
  );
  await send(page, "Old question");
  await expect(thread(page).getByText("The old answer.")).toBeVisible();
  // Read now, because New chat takes the id out of the address.
  const oldId = threadId(page);

  await button(page, "New chat").click();
  await expect(page).not.toHaveURL(/thread/);
  await send(page, "New question");
  await expect(thread(page).getByText("The new answer.")).toBeVisible();
  first.open();
  await expect.poll(() => storedAnswers(page, oldId)).toEqual(["The old answer."]);
  // The end of the old turn must not count as the end of the new one, so the button to stop has to
  // remain.
  await expect(button(page, "Stop generating")).toBeVisible();
  await expect(thread(page).getByText("The old answer.")).toBeHidden();

  second.open();
  await expect.poll(() => storedAnswers(page, threadId(page))).toEqual(["The new answer."]);
  await page.goto(`/app/chat?thread=${oldId}`);
  await expect(thread(page).getByText("The old answer.")).toBeVisible();
  await expect(thread(page).getByText("The new answer.")).toBeHidden();
});

test("Stop ends the vendor's request, and an answer that is not whole stays marked", async ({
  page,
  vendors,
}) => {
  // Queued for the next questions in this order: one that stays open until it is stopped, one
  // whose connection breaks, and a whole one for Retry.
  vendors.answerNext({ text: "So far ", ending: "stall" }, { text: "Then it ", ending: "break" }, "Whole.");
  await send(page, "First");
  await expect(thread(page).getByText("So far")).toBeVisible();
  await button(page, "Stop generating").click();
  expect(await vendors.questions[0]?.outcome).toBe("aborted");

  await send(page, "Second");
  await expect(thread(page).getByText(/^This reply was cut off/)).toBeVisible();
  const id = threadId(page);
  // The lists must be equally long, so there are exactly four messages: question, stopped answer,
  // question, broken answer. An empty object accepts a message as it is.
  await expect
    .poll(() => storedMessages(page, id))
    .toMatchObject([{}, { canceled: true }, {}, { interrupted: expect.any(String) }]);
  // Both have their figures, which make up the conversation's costs.
  const { totals } = await callApi(page, "GET", `/v1/metering/sessions/${id}/events`);
  // Questions carry no cost and count as 0. The sum is polled, as figures may be saved after the
  // text, and compared to within half a millionth, since adding fractions leaves small errors.
  const sumShown = async () =>
    (await storedMessages(page, id)).reduce((sum, { usage }) => sum + ((usage as Usage)?.cost_usd ?? 0), 0);
  await expect.poll(sumShown).toBeCloseTo(totals.cost_usd, 6);

  await button(page, "Retry").click();
  // Retry puts the whole answer in the place of the broken one, so there are still two. The
  // stopped one before it stays and keeps its mark over the reload.
  await expect.poll(() => storedAnswers(page, id)).toEqual([expect.stringContaining("So far"), "Whole."]);
  await page.reload();
  await expect(thread(page).getByText("Stopped before the answer was finished.")).toBeVisible();
  await expect(thread(page).getByText("Second")).toHaveCount(1);

  // Set up before sending, so that the question can't be missed. Its outcome is a promise that
  // settles when the vendor's request ends; it is awaited after Stop, as waiting earlier would
  // hang.
  const asked = vendors.nextQuestion();
  await send(page, "Third [[silent]]");
  const { outcome } = await asked;
  await expect(thread(page).getByText("Corvane is thinking…")).toBeVisible();
  await button(page, "Stop generating").click();
  expect(await outcome).toBe("aborted");
  await expect(page.getByRole("textbox", { name: "Message" })).toHaveValue(/^Third/);
});

test("a turn that finishes while history can't be reached is saved when it is back", async ({
  page,
  context,
}) => {
  await context.route("**/v1/sync/upload", (route) => route.abort());
  // The wait begins before the question is sent. The failed upload could otherwise be over before
  // anybody listens.
  const refused = page.waitForEvent("requestfailed", (request) => request.url().endsWith("/sync/upload"));
  await ask(page, "First", "One.");
  await refused;
  await context.unroute("**/v1/sync/upload");
  await context.setOffline(true);
  await messageBox(page).fill("Later");
  // The title shows that the page has noticed the lost connection. Coming back online is then a
  // real change, and the answer must be saved after it without another question.
  await expect(button(page, /^Send$/)).toHaveAttribute("title", "Sending is paused while you are offline");
  await context.setOffline(false);
  await expect.poll(() => storedAnswers(page, threadId(page))).toEqual(["One."]);
});

test("after the session has ended, a turn leads to the sign-in page and stores nothing", async ({
  page,
  context,
  request,
  vendors,
}) => {
  await ask(page, "First", "One.");
  await expect.poll(() => storedAnswers(page, threadId(page))).toEqual(["One."]);
  // Counting begins after the first turn was saved, so an upload in this list could only belong to
  // the second.
  const uploads: string[] = [];
  page.on("request", (request) => request.url().endsWith("/sync/upload") && uploads.push(request.url()));
  // Typed before the session ends, since the page may leave for the sign-in page at any moment
  // afterwards.
  await messageBox(page).fill("Second");
  await endSession(context, request);
  // A request of the page's own may find the ended session first.
  await Promise.race([messageBox(page).press("Enter"), page.waitForURL(/\/login/)]);
  await expect(page).toHaveURL(/\/login/);
  expect([vendors.questions.length, uploads]).toEqual([1, []]);
});

test("a turn whose session ends before its upload is saved after the next sign-in, once", async ({
  page,
  context,
  request,
  vendors,
}) => {
  await ask(page, "First", "One.");
  const id = threadId(page);
  await expect.poll(() => storedAnswers(page, id)).toEqual(["One."]);
  const gate = createGate();
  vendors.answerNext({ text: "Two.", holdUntil: gate.opened });
  await send(page, "Second");
  await expect(thread(page).getByText("Two.")).toBeVisible();
  await endSession(context, request);
  // The answer finishes only now, when the session is already gone. The upload that follows can't
  // succeed, and the turn has to wait in the browser for the sign-in.
  gate.open();
  await expect(page).toHaveURL(/\/login/);

  await signIn(page, "ada@example.org");
  await expect(page).toHaveURL(`/app/chat?thread=${id}`);
  await expect(thread(page).getByText("Two.")).toBeVisible();
  // The exact list also rules out that the turn was saved twice or that the first was lost.
  expect(await storedAnswers(page, id)).toEqual(["One.", "Two."]);
});

test("a finished answer brings its question to the top, but not for a reader who has scrolled away", async ({
  page,
  vendors,
}) => {
  // Sixty paragraphs are far more than the view holds, so the question and the end of its answer
  // can't both be seen. Where the view stands thus tells what the page has scrolled to.
  const paragraphs = Array.from({ length: 60 }, (_, at) => `Paragraph ${at}.\n\n`);
  const scrollTop = () => thread(page).evaluate((element) => element.scrollTop);
  const [first, second] = [createGate(), createGate()];
  vendors.answerNext(
    { text: paragraphs, holdUntil: first.opened },
    { text: [...paragraphs, "The end.\n"], holdUntil: second.opened },
  );

  await send(page, "First question");
  // While the answer is coming in, the view follows its end. It goes back to the question when the
  // gate opens.
  await expect(thread(page).getByText("Paragraph 58.")).toBeInViewport();
  first.open();
  await expect(thread(page).getByText("First question")).toBeInViewport();

  await send(page, "Second question");
  // Both answers hold this paragraph. Index 1 is the second one, as counting starts at 0.
  await expect(thread(page).getByText("Paragraph 58.").nth(1)).toBeInViewport();
  await thread(page).evaluate((element) => element.scrollTo(0, 300));
  // The button appears once the page has noticed that the reader left the end. The answer may
  // finish only after that.
  await expect(button(page, "Jump to latest message")).toBeVisible();
  second.open();
  await expect(button(page, /^Send$/)).toBeVisible();
  // Read once, after the turn has ended: a finished answer must not have moved the view by a
  // single pixel from 300.
  expect(await scrollTop()).toBe(300);
  await button(page, "Jump to latest message").click();
  await expect(thread(page).getByText("The end.")).toBeInViewport();
});

test("every layout of the composer is free of barriers", async ({ page }) => {
  await ask(page, "First", "One.");
  await button(page, /^Model:/).click();
  await button(page, "More options").click();
  await button(page, /^Tone:/).click();
  await page.getByRole("menuitemradio", { name: "Casual" }).click();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press("Escape");

  await page.evaluate(() => localStorage.setItem("dw_user_mode", "advanced"));
  await button(page, "Advanced options").click();
  // The button changes its name when it is pressed and must keep the focus, or a user of the
  // keyboard would lose the place.
  await expect(button(page, "Basic options")).toBeFocused();
  // The reload below needs a stored conversation to come back to.
  await expect.poll(() => storedAnswers(page, threadId(page))).toEqual(["One."]);
  await page.reload();
  await button(page, "Controls").click();
  await button(page, /^Active persona/).click();
  await expect(page.getByRole("menuitemradio").first()).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press("Escape");

  await page.setViewportSize({ width: 390, height: 800 });
  expect(await findBarriers(page)).toEqual([]);
  await button(page, "Custom options are set for this conversation").click();
  // The tone was chosen before the reload and in the wide layout. It must still hold here, where
  // it stands behind the button for custom options.
  await expect(button(page, "Tone: Casual")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
});

test.describe("private mode", () => {
  test.beforeEach(({ context }) => serveEntityModel(context));

  // What the tests below type, attach or store as personal. A new name in them must be added here,
  // or its leak would go unnoticed. The pattern has no "g" flag, with which test() would remember
  // its position from one request to the next.
  const PERSONAL = /John|Acme|London|mara@example\.org|555-123-4567/;

  /** Makes the account's history end-to-end encrypted, under the key that the browser has from its sign-in. */
  function encryptUnderPassword(folder: string): void {
    // Written straight into the service's database, for all accounts in it. The page must be
    // reloaded after this.
    const db = openDatabase(folder, "cloud.sqlite");
    db.exec("UPDATE accounts SET encryption_mode = 'private'");
    db.close();
  }

  /** Address and body of every request from now on, with the files in them decoded. */
  function recordRequests(context: BrowserContext): string[] {
    // The list is returned at once and goes on filling, so it is read at the end. Requests from
    // before the call are missing in it.
    const requests: string[] = [];
    context.on("request", (request) => {
      // Names inside an attached file would otherwise hide from the pattern: ";base64,Sm9obg=="
      // becomes "John". Addresses are decoded for the same reason.
      const body = (request.postData() ?? "").replace(/;base64,([\w+/=]+)/g, (_, data) =>
        Buffer.from(data, "base64").toString(),
      );
      requests.push(`${request.method()} ${decodeURIComponent(request.url())} ${body}`);
    });
    return requests;
  }

  test("no personal data leaves in clear, on any road", async ({ page, context, service, vendors }) => {
    encryptUnderPassword(service.folder);
    await callApi(page, "POST", "/v1/account/preferences", { system_prompt: "I work at Acme" });
    const { project } = await callApi(page, "POST", "/v1/projects", {
      title: "Farm",
      system_prompt: "Sign as John",
    });
    await callApi(page, "POST", `/v1/projects/${project.id}/activate`);
    await page.evaluate((id) => localStorage.setItem("dw_active_project_id", id), project.id);
    await page.evaluate(() => {
      localStorage.setItem("dw_user_mode", "advanced");
      localStorage.setItem("corvane.composer_view", "full");
      localStorage.setItem("dw_verify_mode", "1");
    });
    await page.reload();
    // This turn runs before private mode and may hold names in clear. Both of its late requests
    // are awaited, so that they don't fall into the record that starts below.
    const firstSaved = page.waitForResponse("**/v1/sync/upload");
    const firstChecked = page.waitForResponse("**/v1/research");
    vendors.answerNext("Hello John in London");
    await send(page, "My name is John");
    await Promise.all([firstSaved, firstChecked]);

    await choosePrivacy(page, "Private");
    const requests = recordRequests(context);
    // Forgets the questions of the open turn. What the vendor has at the end is then from private
    // mode alone.
    vendors.reset();
    const fileInput = page.locator("input[type=file]");
    // Names in a picture can't be replaced by placeholders, so sending must be refused until it is
    // removed. A text file can be rewritten, and the one below carries a name in its title as
    // well.
    await fileInput.setInputFiles({ name: "scan.png", mimeType: "image/png", buffer: Buffer.from("John") });
    await messageBox(page).fill("Look at this");
    await button(page, /^Send$/).click();
    await expect(page.getByRole("alert")).toContainText('"scan.png" can\'t be sent in private mode');
    await button(page, "Remove scan.png").click();
    await expect(button(page, "Refine")).toBeDisabled();
    await expect(button(page, "Start voice dictation")).toBeDisabled();

    await fileInput.setInputFiles({
      name: "John notes.txt",
      mimeType: "text/plain",
      buffer: Buffer.from("John is in London"),
    });
    await expect(button(page, "Remove John notes.txt")).toBeVisible();
    const asked = vendors.nextQuestion();
    vendors.answerNext("Noted.");
    const checked = page.waitForResponse("**/v1/research");
    const secondSaved = page.waitForResponse("**/v1/sync/upload");
    await send(page, "Tell John at mara@example.org or 555-123-4567");
    // Taken from what the vendor really received, as the number is not fixed: "Tell [PERSON_1] at"
    // gives "[PERSON_1]". The next answer uses it, and the page must show the name in its place.
    const placeholder = /Tell (\[PERSON_\d+\])/.exec((await asked).raw)?.[1];
    expect((await asked).system).toMatch(/Sign as \[PERSON_\d+\]/);
    await Promise.all([checked, secondSaved]);

    await page.evaluate(() => localStorage.setItem("dw_verification_prefs", '{"verify_level":"full"}'));
    await button(page, "Controls").click();
    // Other buttons may have "Verify" in their names; the switch is the one with a pressed state.
    await button(page, "Verify").and(page.locator("[aria-pressed]")).click();
    // The first answer is for the chat and the second for the check that follows it, which expects
    // a verdict as JSON.
    vendors.answerNext(`I wrote to ${placeholder}.`, '{"verdict": "high", "score": 90}');
    const saved = page.waitForResponse("**/v1/sync/upload");
    await send(page, "And what about Acme");
    await expect(thread(page).getByText("I wrote to John.")).toBeVisible();
    await saved;
    await thread(page).getByTitle("View verification details").last().click();
    const rerun = page.waitForResponse("**/v1/orchestrate");
    await button(page, "Re-run verification").click();
    await rerun;

    // As on another device: history alone says that the conversation is private, and has no placeholders.
    await page.evaluate((id) => localStorage.removeItem(`dw_cs_${id}`), threadId(page));
    await page.reload();
    await expect(thread(page).getByText("I wrote to John.")).toBeVisible();
    await expect(button(page, "Privacy mode: Private")).toBeVisible();
    const lastSaved = page.waitForResponse("**/v1/sync/upload");
    // The history holds real names and the browser has lost their placeholders. They must be
    // replaced anew before the earlier turns go out again.
    await ask(page, "Go on", "Done.");
    await lastSaved;

    const paths = requests.map((request) =>
      request
        .split(" ", 2)
        .join(" ")
        .replace(/http\S+\/api/, ""),
    );
    // Shows that the record caught the requests that matter. With an empty one the checks for
    // names would pass without proving anything.
    expect(paths).toEqual(
      expect.arrayContaining(["POST /v1/primary/prepare", "POST /v1/research", "POST /v1/sync/upload"]),
    );
    // These would send text while it is still being written, or for help with it, so private mode
    // must leave them out.
    expect(paths.filter((path) => /^POST .*(preview-prompt|hints|estimate|enhance)/.test(path))).toEqual([]);
    // The attached file did go out, with a placeholder for the person and one for the place.
    expect(requests.join("\n")).toMatch(/\[PERSON_\d+\] is in \[LOC_\d+\]/);
    expect(requests.filter((request) => PERSONAL.test(request))).toEqual([]);
    expect(vendors.questions.filter(({ raw }) => PERSONAL.test(raw))).toEqual([]);
  });

  test("nothing is sent without the entity model, and nothing is stored without encryption", async ({
    page,
    context,
    vendors,
  }) => {
    // Playwright asks the newest matching route first, so this one goes before any that the hook
    // has set.
    await context.route(ENTITY_MODEL_FILES, (route) => route.abort());
    await choosePrivacy(page, "Private");
    const requests = recordRequests(context);
    await send(page, "My name is John");
    await expect(page.getByRole("alert")).toContainText("Your message was NOT sent to protect your data.");
    expect(vendors.questions).toEqual([]);

    await serveEntityModel(context);
    await ask(page, "I work at Acme", "Good.");
    await choosePrivacy(page, "Smart");
    await ask(page, "Now in the open", "Open.");
    // This account's history is not encrypted, so the private turn must be missing from the store.
    // The later turn in the same conversation is saved as usual.
    await expect.poll(() => storedAnswers(page, threadId(page))).toEqual(["Open."]);
    expect(requests.filter((request) => PERSONAL.test(request))).toEqual([]);
  });
});
