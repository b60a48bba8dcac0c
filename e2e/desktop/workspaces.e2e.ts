/** What people make in the workspaces: changed, found again after a restart, and deleted for good. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, type Page, test } from "@playwright/test";
import { type Computer, createRoom, typeIntoDialog } from "../computers.ts";
import { button, runCommand } from "../locators.ts";

/**
 * The name has to equal the one in WORKS, by which the test finds the routine again. The cron line
 * means 09:00 from Monday to Friday, in UTC whatever the computer's own time zone.
 */
const ROUTINE = `meta:
  tesk: 0.3.0
  kind: routine
  id: "@me/tides"
  version: 0.1.0
  name: Morning tides
schedule:
  cron: 0 9 * * 1-5
  timezone: UTC
prompt: When is high water today?
`;

/** Deletes what is open, after the question that names it. */
async function remove(page: Page, asked: RegExp) {
  await button(page, "Delete").first().click();
  // The dialog is found by its question, so a question that names something else ends in a timeout
  // and nothing is deleted.
  await page.getByRole("dialog", { name: asked }).getByRole("button", { name: "Delete" }).click();
}

/**
 * One kind of work for both halves of the first test: `make` runs before the restart, while `name`
 * and `none` tell what must be found and what must be left after it. `workspace` is typed into the
 * command palette.
 */
interface Work {
  readonly workspace: string;
  /** What it is called once it was changed. */
  readonly name: string;
  /**
   * Shown when the workspace is empty, so `make` may leave just one work there.
   */
  readonly none: string;
  /**
   * Has to end with the work open under its final name, because the test looks for that heading
   * right afterwards.
   */
  make(page: Page): Promise<void>;
}

const WORKS: readonly Work[] = [
  {
    workspace: "projects workbench",
    name: "Harbour Library",
    none: "No projects yet",
    async make(page) {
      await button(page, "New project").click();
      await page.getByLabel("Project name").fill("Harbour");
      await button(page, "Create project").click();
      await expect(page.getByRole("heading", { name: "Harbour" })).toBeVisible();
      await expect(page.getByText("Work needs an account.")).toBeVisible();
      // The form for a new project has a field with the same label. Waiting for the heading first
      // makes sure that this fills the field of the project just made.
      await page.getByLabel("Project name").fill("Harbour Library");
      await button(page, "Save brief").click();
    },
  },
  {
    workspace: "artifact library",
    name: "Load check, metric",
    none: "Nothing here yet.",
    async make(page) {
      await button(page, "New artifact").click();
      await page.getByLabel("Name").fill("Load check");
      await page.getByLabel("Reusable content").fill("Check each load against the survey.");
      await button(page, "Add to library").click();
      await button(page, "Edit").click();
      await page.getByLabel("Name").fill("Load check, metric");
      // Taken by its place, not its name: a button added after it in this dialog would be pressed
      // instead.
      await page.getByRole("dialog").getByRole("button").last().click();
    },
  },
  {
    workspace: "scheduled routines",
    name: "Morning tides",
    none: "No routines yet.",
    async make(page) {
      // Handed to the input from memory, so no file is written and no file dialog opens.
      const file = { name: "tides.yml", mimeType: "text/yaml", buffer: Buffer.from(ROUTINE) };
      await page.locator("input[type=file]").setInputFiles(file);
      await page.getByRole("button", { name: /^Morning tides/ }).click();
      await button(page, "Enable schedule").click();
      // The button changes its name once the schedule is on, so the walk goes on only after the
      // press has had its effect.
      await expect(button(page, "Pause schedule")).toBeVisible();
    },
  },
];

test("work is there after a restart, and gone once it is deleted", async () => {
  const room = await createRoom();
  try {
    // Declared with `let` because the restart replaces both, and later steps must not use the page
    // of the closed window.
    let { page, end }: Pick<Computer, "page" | "end"> = await room.start({ name: "mara" });
    await button(page, "Use Corvane without an account").click();
    for (const { workspace, name, make } of WORKS) {
      await runCommand(page, workspace);
      await make(page);
      await expect(page.getByRole("heading", { name, exact: true })).toBeVisible();
    }
    await end();

    // The same name in the same room brings back the same person's work. The parentheses are
    // needed, as a statement that begins with a brace would be read as a block.
    ({ page, end } = await room.start({ name: "mara" }));
    for (const { workspace, name, none } of WORKS) {
      await runCommand(page, workspace);
      // The row's name may begin with two characters and a space, as in "HL Harbour Library". A
      // row still called "Harbour" does not match, so the change has to have outlived the restart.
      // The name goes into the pattern as it is and must hold no special characters.
      await page.getByRole("button", { name: new RegExp(`^(\\w\\w )?${name}`) }).click();
      await remove(page, new RegExp(name));
      await expect(page.getByText(none)).toBeVisible();
    }
  } finally {
    await room.end();
  }
});

test("a conversation, a file and a whiteboard are there after a restart, and go when they are taken away", async () => {
  const room = await createRoom();
  // Matches any part of a row's text, whatever the case: "Barn" also finds "Barn and yard". The
  // row is searched for at each use, so it may be drawn again in between.
  const row = (page: Page, list: string, text: string) =>
    page.getByRole("region", { name: list }).getByRole("listitem").filter({ hasText: text });
  const answer = (page: Page, name: string) => page.getByRole("dialog").getByRole("button", { name }).click();
  try {
    const computer = await room.start({ name: "mara" });
    let { page } = computer;
    await button(page, "Use Corvane without an account").click();
    await computer.connectVendor();
    await button(page, "Chat").first().click();
    await page.getByLabel("Message Corvane").fill("Where do the grey geese go?");
    await page.keyboard.press("Enter");
    // The whole reply is awaited here, since the same words are looked for after the restart.
    await expect(page.getByRole("log")).toContainText("To the marshes.");

    const file = join(computer.home, "barn.md");
    writeFileSync(file, "The barn door is two metres wide.");
    await button(page, "Files").click();
    await button(page, "Choose a file").click();
    // This dialog belongs to the system and not to the page, so the path is typed into it by its
    // title.
    await typeIntoDialog("Choose a file", file);
    await expect(row(page, "Approved local paths", "barn.md")).toBeVisible();

    await button(page, "People").click();
    await button(page, "New whiteboard").click();
    await page.getByRole("dialog").getByRole("textbox").fill("Barn");
    await answer(page, "Save");
    await row(page, "Visual workspaces", "Barn").getByRole("button", { name: "Edit" }).click();
    await page.getByRole("dialog").getByRole("textbox").fill("Barn and yard");
    await answer(page, "Save");
    // Seen in the list before the window closes, so the restart does not overtake the change.
    await expect(row(page, "Visual workspaces", "Barn and yard")).toBeVisible();
    await computer.end();

    ({ page } = await room.start({ name: "mara" }));
    const conversation = page.getByRole("region", { name: "Conversation", exact: true });
    await button(page, "Memory").click();
    // No vendor is connected and nothing is asked after the restart, so these words come from what
    // was kept.
    await expect(conversation).toContainText("To the marshes.");
    await conversation.getByRole("button", { name: "Remove" }).click();
    await answer(page, "Remove");
    await expect(page.getByText("No conversations found")).toBeVisible();

    await button(page, "Files").click();
    await row(page, "Approved local paths", "barn.md").getByRole("button", { name: "Remove" }).click();
    await answer(page, "Stop indexing");
    await expect(page.getByText("Nothing added yet")).toBeVisible();

    await button(page, "People").click();
    // A whiteboard is archived, not deleted: its row stays and only its state changes. The filter
    // uses the title alone, so the same locator follows it from "archived" back to "active".
    const board = row(page, "Visual workspaces", "Barn and yard");
    await board.getByRole("button", { name: "Archive" }).click();
    await answer(page, "Archive");
    await expect(board).toContainText("archived");
    await board.getByRole("button", { name: "Restore" }).click();
    await expect(board).toContainText("active");
  } finally {
    await room.end();
  }
});
