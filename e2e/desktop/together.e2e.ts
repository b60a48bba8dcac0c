/** Two people in one room and on one whiteboard: each with an account and a computer, one of them away for a while. */
import { expect, type Page, test } from "@playwright/test";
import { freePort, joinUp, refuseAnalytics, startCloudService } from "../cloudService.ts";
import { createLine, createRoom } from "../computers.ts";
import { button } from "../locators.ts";

async function answerQuestion(page: Page, name: string, answer: string) {
  await button(page, name).click();
  await page.getByRole("dialog").getByRole("textbox").fill(answer);
  await button(page, "Save").click();
}
/**
 * The emptied field is the sign that the note was accepted, and it keeps the next note from being
 * typed over this one. A post that is expected to fail cannot use this function, since it would
 * wait here in vain.
 */
async function post(page: Page, note: string) {
  await page.getByLabel("New note").fill(note);
  await button(page, "Post note").click();
  await expect(page.getByLabel("New note")).toHaveValue("");
}
/**
 * The title is typed on the keyboard and goes wherever the focus is. Without waiting for the new
 * block, which is the last one, the first letters could land elsewhere.
 */
async function add(page: Page, title: string) {
  await button(page, "Add note").click();
  await expect(page.getByLabel("Block title").last()).toBeFocused();
  await page.keyboard.type(title);
}

/** The notes of the room with their places: none may hide another. */
async function notesIn(page: Page) {
  // All places are read in one call inside the page, so they belong to the same moment. The
  // numbers are copied into plain objects because the result has to travel from the page to the
  // test.
  const notes = await page.locator(".room-note").evaluateAll((elements) =>
    elements.map((element) => {
      const { left, top, right, bottom } = element.getBoundingClientRect();
      return { text: element.querySelector("p")?.textContent ?? "", left, top, right, bottom };
    }),
  );
  // Two notes lie apart if one ends before the other begins, on either axis. Edges may touch: a
  // note that ends at 100 and one that starts at 100 pass.
  for (const one of notes)
    for (const other of notes)
      if (one !== other)
        expect(
          one.right <= other.left ||
            other.right <= one.left ||
            one.bottom <= other.top ||
            other.bottom <= one.top,
          `${one.text} and ${other.text} lie apart`,
        ).toBe(true);
  return notes.map(({ text }) => text);
}
/**
 * Reads the values of the fields, since typed text is not part of their text content. Sorting
 * leaves the order on the board out of the comparison; only the titles count.
 */
const blocksOn = async (page: Page) =>
  (
    await page
      .getByLabel("Block title")
      .evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value))
  ).sort();

test("two accounts share a room and a whiteboard, also after one was cut off", async ({ browser }) => {
  const room = await createRoom();
  const cloud = await startCloudService();
  const near = await freePort();
  // Ben's computer reaches the service through this line and Ada's goes to it directly, so cutting
  // the line parts only him from the room.
  const line = createLine(near, cloud.port);

  // The account is made in a browser first. The computer then hands out a sign-in address, which
  // is approved in that same browser, and the mail address in the window shows that the sign-in
  // arrived.
  async function personAt(name: string, cloudPort: number) {
    const context = await browser.newContext();
    await refuseAnalytics(context);
    const web = await context.newPage();
    const email = await joinUp(web, cloud.origin, `${name}@farm.example`);
    const computer = await room.startSignIn({ name }, cloudPort);
    await web.goto(computer.address);
    await button(web, "Authorize").click();
    await expect(computer.page.getByText(email)).toBeVisible();
    return { ...computer, web, email };
  }

  try {
    const { page: ada, readLastOpened } = await personAt("ada", cloud.port);
    const { page: ben, web, email, connectVendor } = await personAt("ben", near);
    await connectVendor();
    await button(ada, "People").click();
    await answerQuestion(ada, "New team", "Farm");
    await expect(ada.getByLabel("Space", { exact: true })).toHaveText(/Farm/);
    await answerQuestion(ada, "New whiteboard", "Barn");
    await ada.getByLabel("Invite email").fill(email);
    await button(ada, "Send invite").click();
    await expect(ada.getByText("member · pending")).toBeVisible();
    await ada.getByRole("link", { name: "open its mails" }).click();
    // The click returns before the page has been opened outside the window, so the last opened
    // address is asked for repeatedly.
    await expect.poll(readLastOpened).toMatch(/^file:.*local-page\.html$/);

    await expect.poll(() => cloud.mailedLink(email)).toContain("/invite/");
    await web.goto(cloud.mailedLink(email));
    await button(web, "Accept invite").click();
    await web.waitForURL("**/app/rooms");
    await button(ben, "People").click();
    await expect(ben.getByText("2 members · your role: member")).toBeVisible();

    await post(ada, "Buy corn");
    await post(ben, "Paint the gate");
    await post(ada, "Corn for the geese");
    const notes = ["Buy corn", "Paint the gate", "Corn for the geese"];
    for (const page of [ada, ben]) await expect.poll(() => notesIn(page)).toEqual(notes);
    await button(ben, "Cluster with AI").click();
    // The grouping is itself a fourth note. Corn counts two, from "Buy corn" and "Corn for the
    // geese", and the gate counts one.
    for (const page of [ada, ben])
      await expect.poll(() => notesIn(page)).toEqual([...notes, "Grouped notes\nCorn (2)\nGate (1)"]);

    await add(ada, "Door");
    for (const page of [ada, ben]) await expect.poll(() => blocksOn(page)).toEqual(["Door"]);
    line.cut();
    const board = ben.getByRole("region", { name: "Live whiteboard" });
    // Only when Ben's board has noticed the cut do both go on writing. Otherwise his next block
    // might still get through, and nothing would have to be merged later.
    await expect(board.getByRole("status")).not.toHaveText(/live/);
    await add(ben, "Hinges");
    await add(ada, "Roof");
    // The first block is Door, which both had before the cut. Ada changes it while Ben adds a
    // block of his own, so both sides have news when the line returns.
    await ada.getByLabel("Block content").first().fill("Two metres wide");
    await post(ada, "The vet comes on Monday");
    await ben.getByLabel("New note").fill("Hinges are ordered");
    await button(ben, "Post note").click();
    await expect(ben.getByRole("region", { name: "Shared room" }).getByRole("alert")).toContainText(
      "can't be reached",
    );
    await expect(board.getByRole("status")).toHaveText(/offline/);

    line.mend();
    await expect(board.getByRole("status")).toHaveText(/live/);
    // The text is not filled in again: the note that could not be sent must still be in the field.
    await button(ben, "Post note").click();
    for (const page of [ada, ben]) {
      // The first four notes are the three posted ones and the grouping. Ben's note comes last,
      // although he wrote it during the cut, because it reached the service only now.
      await expect
        .poll(async () => (await notesIn(page)).slice(4))
        .toEqual(["The vet comes on Monday", "Hinges are ordered"]);
      await expect(page.getByRole("alert")).toHaveCount(0);
      await expect.poll(() => blocksOn(page)).toEqual(["Door", "Hinges", "Roof"]);
      await expect(page.getByLabel("Block content").first()).toHaveValue("Two metres wide");
    }
  } finally {
    line.cut();
    await room.end();
    await cloud.end();
  }
});
