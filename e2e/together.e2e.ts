/** Two people in one room and on one whiteboard: two windows on one daemon, one of them away for a while. */
import { join } from "node:path";
import { expect, type Page, test } from "@playwright/test";
import { createLine, createRoom } from "./computers.ts";

/**
 * Runs two windows on one daemon, the second over a line that the test can cut and mend. Both
 * first post notes in a room and must see one list in one order; then both work on a whiteboard
 * while one is cut off, and must agree once the line is back. Changes reach the other window in
 * their own time, so the lists from `notesIn` and `blocksOn` are polled until they match.
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function answerQuestion(page: Page, name: string, answer: string) {
  await button(page, name).click();
  await page.getByRole("dialog").getByRole("textbox").fill(answer);
  await button(page, "Save").click();
}
async function post(page: Page, note: string) {
  await page.getByLabel("New note").fill(note);
  await button(page, "Post note").click();
  // Waits for the field to empty, so that the next note isn't typed into text about to be cleared.
  await expect(page.getByLabel("New note")).toHaveValue("");
}
async function add(page: Page, title: string) {
  await button(page, "Add note").click();
  // What follows goes to whichever element has the focus, so the new block's title must have it
  // first.
  await expect(page.getByLabel("Block title").last()).toBeFocused();
  await page.keyboard.type(title);
}

/** The notes of the room with their places: none may hide another. */
async function notesIn(page: Page) {
  // All places are read in one call inside the page, so they belong to the same moment.
  const notes = await page.locator(".room-note").evaluateAll((elements) =>
    elements.map((element) => {
      const { left, top, right, bottom } = element.getBoundingClientRect();
      return { text: element.querySelector("p")?.textContent ?? "", left, top, right, bottom };
    }),
  );
  // Two notes lie apart if one ends before the other begins, sideways or downwards. Touching is
  // allowed: a note from 0 to 100 and one from 100 to 200 pass.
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
 * Sorted, so that only the set of titles counts and not the order in which blocks from two windows
 * end up.
 */
const blocksOn = async (page: Page) =>
  (
    await page
      .getByLabel("Block title")
      .evaluateAll((all) => all.map((one) => (one as HTMLInputElement).value))
  ).sort();

test("two windows share a room and a whiteboard, also after one was cut off", async () => {
  test.setTimeout(180_000);
  const room = await createRoom();
  const near = join(room.folder, "ben.sock");
  // Ben's window gets `near` as the daemon's address, and the line leads from there to Ada's
  // socket. A cut therefore parts Ben alone.
  const line = createLine(near, join(room.folder, "ada/daemon.sock"));
  try {
    const { page: ada, connectVendor } = await room.start({ name: "ada" });
    const { page: ben } = await room.start({
      name: "ben",
      daemon: "ada",
      env: { DRIFTWELL_IPC_ENDPOINT: near },
    });
    await connectVendor();
    for (const page of [ada, ben]) await button(page, "Use Corvane without an account").click();
    await button(ada, "People").click();
    await answerQuestion(ada, "New space", "Farm");
    await expect(ada.getByLabel("Space", { exact: true })).toHaveText(/Farm/);
    await answerQuestion(ada, "New whiteboard", "Barn");
    await button(ben, "People").click();

    await post(ada, "Buy corn");
    await post(ben, "Paint the gate");
    await post(ada, "Corn for the geese");
    const notes = ["Buy corn", "Paint the gate", "Corn for the geese"];
    for (const page of [ada, ben]) await expect.poll(() => notesIn(page)).toEqual(notes);
    await button(ben, "Cluster with AI").click();
    for (const page of [ada, ben])
      await expect.poll(() => notesIn(page)).toEqual([...notes, "Grouped notes\nCorn (2)\nGate (1)"]);

    await add(ada, "Door");
    for (const page of [ada, ben]) await expect.poll(() => blocksOn(page)).toEqual(["Door"]);
    line.cut();
    const board = ben.getByRole("region", { name: "Live whiteboard" });
    // Ben's window must have noticed the cut before he adds a block, or "Hinges" might still go
    // over the line.
    await expect(board.getByRole("status")).not.toHaveText(/live/);
    await add(ben, "Hinges");
    await add(ada, "Roof");
    // This changes a block that both windows already had, so mending has to bring over an edit as
    // well as new blocks.
    await ada.getByLabel("Block content").first().fill("Two metres wide");
    line.mend();
    await expect(board.getByRole("status")).toHaveText(/live/);
    for (const page of [ada, ben]) {
      await expect.poll(() => blocksOn(page)).toEqual(["Door", "Hinges", "Roof"]);
      await expect(page.getByLabel("Block content").first()).toHaveValue("Two metres wide");
    }
  } finally {
    line.cut();
    await room.end();
  }
});
