/** Two computers of one user, in two networks with a cable between them, each with its own window. */
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, type Page, test } from "@playwright/test";
import { type Computer, connectTwoNetworks, createRoom, typeIntoDialog } from "../computers.ts";
import { button } from "../locators.ts";

/**
 * Names are matched as parts of a longer name unless exact is asked for, so this keeps other
 * regions that mention devices out.
 */
const devices = (page: Page) => page.getByRole("region", { name: "Devices", exact: true });
const memory = (page: Page) => page.getByRole("region", { name: "Conversation memory" });
const statusBar = (page: Page) => page.locator(".status-bar");

async function openVaults(page: Page) {
  await button(page, "Settings").click();
  await button(page, "Vaults").click();
}

/** A new identity with its phrase written down. */
async function beginAnew({ page }: Computer): Promise<string> {
  await button(page, "Use Corvane without an account").click();
  await openVaults(page);
  await button(page, "Back up the recovery phrase").first().click();
  const phrase = page.locator(".phrase li");
  // Reading the texts does not wait for anything, so the full count has to be there first.
  await expect(phrase).toHaveCount(24);
  const words = await phrase.allTextContents();
  await button(page, "Hold to confirm I wrote it down").focus();
  // The key stays down until the three fields appear. They are the sign that the button was held
  // long enough; letting go after a fixed time would depend on the speed of the computer.
  await page.keyboard.down("Space");
  const fields = page.getByLabel(/^Word \d+$/);
  await expect(fields).toHaveCount(3);
  await page.keyboard.up("Space");
  for (const field of await fields.all()) {
    const label = await field.evaluate((input: HTMLInputElement) => input.labels?.[0]?.textContent ?? "");
    // The label tells which word is wanted, counted from one: "Word 7" gives 7, and the word is at
    // index 6.
    await field.fill(words[Number(label.split(" ")[1]) - 1] ?? "");
  }
  await button(page, "Confirm").click();
  return words.join(" ");
}

/**
 * Works at the first start as well as in the settings of a window already in use, since both offer
 * the same button and field.
 */
async function restore({ page }: Computer, phrase: string) {
  await button(page, "Restore from a recovery phrase").click();
  await page.getByRole("textbox", { name: "Recovery phrase" }).fill(phrase);
  await button(page, "Restore identity").click();
}

async function ask({ page }: Computer, question: string) {
  await button(page, "Chat").first().click();
  await page.getByLabel("Message Corvane").fill(question);
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log")).toContainText("To the marshes.");
}

/**
 * Both windows must already show the devices, since nothing here leads there. The guest shows its
 * code, the host sees the request and types the code, and the pairing counts as done only when
 * both status bars speak of two devices.
 */
async function letIn(host: Computer, guest: Computer, guestName: string) {
  // The devices look for each other every few seconds.
  await expect(async () => {
    await button(guest.page, "Show my pairing code").click();
    // The short limit ends a fruitless attempt early, so the button is pressed again soon and the
    // usual waiting time is not used up on one try.
    await expect(guest.page.locator(".pairing__code")).toBeVisible({ timeout: 1_000 });
  }).toPass();
  await expect(devices(host.page)).toContainText(`A device named ${guestName} is asking to join.`);
  const code = await guest.page.locator(".pairing__code").innerText();
  await host.page.getByLabel("Code shown on the new device").fill(code);
  await button(host.page, "Approve this device").click();
  await expect(devices(guest.page)).toContainText("This device was approved and your vaults arrived.");
  for (const { page } of [host, guest]) await expect(statusBar(page)).toContainText("2 devices");
}

/** Conversations of another application. */
const COUNT = 600;

/**
 * The last argument starts a computer with the laptop's name in the laptop's network again, for
 * walks that end the first one on the way.
 */
type Walk = (desk: Computer, laptop: Computer, startLaptopAgain: () => Promise<Computer>) => Promise<void>;

/** A new computer is told the phrase, and leads on to the pairing. */
async function joinAtFirstStart(laptop: Computer, phrase: string) {
  await restore(laptop, phrase);
  await button(laptop.page, "Join my other devices").click();
}

/** Most people try a new computer before they pair it. */
async function joinAfterUse(laptop: Computer, phrase: string) {
  await button(laptop.page, "Use Corvane without an account").click();
  await laptop.connectVendor();
  // This conversation is made before the laptop takes over the desk's identity. The test looks for
  // the swans on both devices later, so it must outlive the restoring.
  await ask(laptop, "And the swans?");
  await openVaults(laptop.page);
  await restore(laptop, phrase);
  await expect(laptop.page.getByText("Your identity was restored.")).toBeVisible();
}

/** Two computers that hold one identity. */
async function withOneIdentity(run: Walk, join = joinAtFirstStart) {
  // Stands outside the try block because the cleaning up at the end needs it as well.
  let cable: ReturnType<typeof connectTwoNetworks> | undefined;
  try {
    cable = connectTwoNetworks();
  } catch (failure) {
    // Skipping ends the test by throwing. The return after it makes clear to the type checker that
    // the cable exists from there on.
    test.skip(true, `Network namespaces are not permitted here: ${failure}`);
    return;
  }
  const room = await createRoom();
  try {
    const [first, second] = cable.networks;
    const startLaptop = () => room.start({ name: "laptop", network: second });
    const [desk, laptop] = await Promise.all([room.start({ name: "desk", network: first }), startLaptop()]);
    // The phrase is complete and confirmed on the desk before the laptop starts to join, because
    // the argument is awaited before the call.
    await join(laptop, await beginAnew(desk));
    await run(desk, laptop, startLaptop);
  } catch (failure) {
    // The description must be taken before the room is ended below, while its computers are still
    // there to be described.
    console.error(await room.describe());
    throw failure;
  } finally {
    // The computers run inside the two networks, so they are ended before the networks are taken
    // away.
    await room.end();
    cable.remove();
  }
}

/** The second one is let in by its code. */
const pair = (run: Walk) =>
  withOneIdentity(async (desk, laptop, startLaptopAgain) => {
    await letIn(desk, laptop, "laptop");
    await run(desk, laptop, startLaptopAgain);
  });

test("what was said before pairing is on both devices, and pairing again brings a damaged vault back", async () => {
  await withOneIdentity(async (desk, laptop) => {
    await desk.connectVendor();
    await ask(desk, "Where do the geese go?");
    await openVaults(desk.page);
    // Goes back to the vaults at the end, because the next pairing expects both windows there.
    const expectBoth = async ({ page }: Computer) => {
      await button(page, "Memory").click();
      for (const bird of ["geese", "swans"]) await expect(memory(page)).toContainText(bird);
      await openVaults(page);
    };
    // Here the laptop is the host and the desk asks to join, the other way round from the walks
    // that go through pair.
    await letIn(laptop, desk, "desk");
    for (const computer of [desk, laptop]) await expectBoth(computer);

    const folder = join(desk.home, ".config/corvane-desktop/vault/vaults");
    // Exactly one vault file may be there; with a second one it would be unclear which of them the
    // test damages.
    const [name = "", ...others] = readdirSync(folder).filter((file) => file.endsWith(".json"));
    expect(others).toEqual([]);
    const file = join(folder, name);
    await expect(async () => {
      // Puts four letters in front of the stored value, so "meta":"xyz" becomes "meta":"AAAAxyz".
      // The file remains valid JSON and only the value is spoiled. Should the running application
      // write the file in between, the next round damages it again.
      writeFileSync(file, readFileSync(file, "utf8").replace('"meta":"', '"meta":"AAAA'));
      await button(desk.page, "Memory").click();
      await openVaults(desk.page);
      await expect(statusBar(desk.page)).toContainText("A vault is damaged", { timeout: 2_000 });
    }).toPass();
    await expect(desk.page.getByRole("region", { name: "Containers" })).toContainText(
      "pairing again brings it back",
    );
    await letIn(laptop, desk, "desk");
    await expect(statusBar(desk.page)).toContainText("Synchronized");
    await expectBoth(desk);

    // Before it is sold, one of them is cleared, and the other keeps all.
    await button(desk.page, "Memory").click();
    await button(desk.page, "Remove all local").click();
    await expect(desk.page.getByRole("dialog")).toContainText("Your other devices keep theirs.");
    await desk.page.getByRole("dialog").getByRole("button", { name: "Remove", exact: true }).click();
    await expect(memory(desk.page)).toContainText("No conversations found");
    // That something does not happen cannot be waited for. The pause gives a removal that wrongly
    // spreads the time to reach the laptop before it is checked.
    await laptop.page.waitForTimeout(3_000);
    await expectBoth(laptop);
  }, joinAfterUse);
});

test("a second device gets what is said on the first, and can remove it", async () => {
  await pair(async (desk, laptop) => {
    await desk.connectVendor();
    await ask(desk, "Where do the grey geese go?");
    await button(laptop.page, "Memory").click();
    // The laptop has no vendor connected yet, so this answer can only have come from the desk.
    await expect(memory(laptop.page)).toContainText("To the marshes.");

    // Both go on with it at the same time, in the same words.
    await laptop.connectVendor();
    await button(laptop.page, "Continue in chat").click();
    const both = [desk, laptop];
    await Promise.all(both.map((computer) => ask(computer, "And then?")));
    const said = (page: Page) =>
      page.getByRole("log").getByText(/geese go\?$|^And then\?$|^To the marshes\.$/);
    for (const { page } of both) {
      // Six lines: the first question with its answer, and then from each device "And then?" with
      // an answer, which makes 2 + 2 × 2. Fewer would mean that a turn was lost or that equal
      // turns were taken for one.
      await expect(said(page)).toHaveCount(6);
      await button(page, "Memory").click();
      await expect(memory(page).getByText("And then?", { exact: true })).toHaveCount(2);
    }

    await openVaults(laptop.page);
    await button(laptop.page, "Remove this device").click();
    await button(laptop.page, "Remove").click();
    await expect(devices(laptop.page)).toContainText("desk was removed.");
    await expect(statusBar(desk.page)).toContainText("Removed from your devices");
    await openVaults(desk.page);
    await expect(devices(desk.page)).toContainText("Another of your devices removed this one");

    // Each still works for itself, and neither hears of the other.
    await laptop.connectVendor();
    await ask(laptop, "And the swans?");
    await ask(desk, "And the ducks?");
    // Gives a message that should no longer travel the time to arrive. Without the pause, the
    // check for its absence could pass too early.
    await laptop.page.waitForTimeout(3_000);
    for (const [{ page }, own, others] of [
      [desk, "ducks", "swans"],
      [laptop, "swans", "ducks"],
    ] as const) {
      await button(page, "Memory").click();
      // The device's own conversation is looked for first. Once it is there the list has been
      // filled, and only then does the absence of the other one mean something.
      await expect(memory(page)).toContainText(own);
      await expect(memory(page)).not.toContainText(others);
    }
  });
});

test("a file shared with the own devices is found and read on the other one", async () => {
  await pair(async (desk, laptop) => {
    const file = join(desk.home, "barn.txt");
    writeFileSync(file, "The barn door is two metres wide and green.");
    await button(desk.page, "Files").click();
    await button(desk.page, "New share").click();
    await desk.page.getByRole("form", { name: "New share" }).getByText("Choose a file").click();
    await typeIntoDialog("Choose a file", file);
    await button(desk.page, "Create share").click();

    await button(laptop.page, "Files").click();
    const shares = laptop.page.getByRole("region", { name: "Shares", exact: true });
    await shares.getByRole("button", { name: /^barn\.txt\s*From desk/ }).click();
    await shares.getByRole("switch").click();
    await button(laptop.page, "Ask about this").click();
    await laptop.page.getByLabel(/^Question about/).fill("What colour is the barn door?");
    await button(laptop.page, "Ask").click();
    // The question names neither the width nor the colour, so these words must come from the file
    // on the desk.
    await expect(laptop.page.getByRole("region", { name: /^Ask about/ })).toContainText(
      "two metres wide and green",
    );
  });
});

test("a folder stays in sync on both, also when one of them is killed amid a transfer", async () => {
  // The waits below may take up to 90 seconds each, and there are several of them in a row.
  test.setTimeout(400_000);
  await pair(async (desk, laptop, startLaptopAgain) => {
    // The copy lies in the laptop's home under the name of the device that shares it, followed by
    // the name of the folder.
    const [docs, copy] = [join(desk.home, "docs"), join(laptop.home, "Corvane/desk/docs")];
    mkdirSync(docs);
    writeFileSync(join(docs, "plan.txt"), "green");
    writeFileSync(join(docs, "old.txt"), "old");
    await button(desk.page, "Files").click();
    await button(desk.page, "New share").click();
    await desk.page.getByRole("form", { name: "New share" }).getByText("Choose a folder").click();
    await typeIntoDialog("Choose a folder", docs);
    await button(desk.page, "Create share").click();
    // A missing file gives undefined and not an error, so the same function can wait for a file to
    // arrive and for one to vanish.
    const read = (folder: string, name: string) =>
      existsSync(join(folder, name)) ? readFileSync(join(folder, name), "utf8") : undefined;
    const patient = { timeout: 90_000 };
    await expect.poll(() => read(copy, "plan.txt"), patient).toBe("green");

    // Random bytes cannot be made smaller by compression, so 60 million of them keep the transfer
    // going long enough to be interrupted.
    const film = randomBytes(60_000_000);
    writeFileSync(join(docs, "film.bin"), film);
    await button(laptop.page, "Files").click();
    for (const { page } of [desk, laptop])
      await expect(page.getByRole("region", { name: "Transfers" }).getByRole("progressbar")).toBeVisible(
        patient,
      );
    // A change in the opposite direction must get through while the film is still travelling. Both
    // words have five letters, so the size of the file does not give the change away.
    writeFileSync(join(copy, "plan.txt"), "brown");
    await expect.poll(() => read(docs, "plan.txt"), patient).toBe("brown");
    await laptop.crash();
    // The file is removed and another one written while the laptop's application is not running.
    // It can learn of both only by looking at the folder after its start.
    rmSync(join(copy, "old.txt"));
    writeFileSync(join(copy, "new.txt"), "new");
    await startLaptopAgain();
    await expect.poll(() => existsSync(join(copy, "film.bin")), patient).toBe(true);
    // Compared as soon as the file exists, without further waiting: under its final name it must
    // already be complete.
    expect(readFileSync(join(copy, "film.bin")).equals(film)).toBe(true);
    await expect.poll(() => read(docs, "new.txt"), patient).toBe("new");
    await expect.poll(() => read(docs, "old.txt"), patient).toBeUndefined();
    const names = ["film.bin", "new.txt", "plan.txt"];
    // The full lists are compared, so a leftover of the interrupted transfer in either folder
    // would fail the test, as would a return of the deleted file.
    expect([readdirSync(docs).sort(), readdirSync(copy).sort()]).toEqual([names, names]);
  });
});

test("after a theft, the phrase and an encrypted export bring all back, also what was imported and captured", async () => {
  const room = await createRoom();
  try {
    const stolen = await room.start({ name: "stolen" });
    const phrase = await beginAnew(stolen);
    await stolen.connectVendor();
    await ask(stolen, "Where do the geese go?");
    const chats = Array.from({ length: COUNT }, (_, at) => ({
      uuid: `c${at}`,
      name: `Chat ${at} on swans`,
      created_at: new Date(Date.UTC(2025, 0, 1, 0, at)).toISOString(),
      chat_messages: [
        { sender: "human", text: `Question ${at}. ${"Where do they nest? ".repeat(50)}` },
        { sender: "assistant", text: `Answer ${at}. ${"In the reeds. ".repeat(200)}` },
      ],
    }));
    const given = join(stolen.home, "claude.json");
    writeFileSync(given, JSON.stringify(chats));
    // Serves for the plain export of another application and for the encrypted vault alike, since
    // both go through the same button and dialog.
    const importFile = async ({ page }: Computer, file: string) => {
      await button(page, "Memory").click();
      await button(page, "Import file").click();
      await typeIntoDialog("Choose an AI export file", file);
    };
    await importFile(stolen, given);
    await expect(memory(stolen.page)).toContainText(
      `Imported ${COUNT.toLocaleString()} Claude conversations`,
    );
    await button(stolen.page, "Capture paused").click();
    // Capturing must be switched on before the command below hands over a conversation; the
    // vanished button shows that it is.
    await expect(button(stolen.page, "Capture paused")).toBeHidden();
    // The conversation goes in through standard input. HOME and the token file point to this
    // computer's folder, so the command does not turn to a daemon of whoever runs the test. A
    // failing command throws.
    execFileSync(join(import.meta.dirname, "../../build/runtime/dw"), ["capture", "gemini"], {
      input: JSON.stringify({ session_id: "1", prompt: "Why do ducks float?", prompt_response: "Oil." }),
      env: { ...process.env, HOME: stolen.home, DRIFTWELL_IPC_TOKEN_FILE: join(stolen.home, "daemon-token") },
    });

    await openVaults(stolen.page);
    await button(stolen.page, "Export encrypted").click();
    // Saved in the folder of the room and not in the home of the stolen computer, of which nothing
    // is used again after this.
    const saved = join(room.folder, "saved.crvvault.json");
    await typeIntoDialog("Export the encrypted vault", saved);
    const containers = stolen.page.getByRole("region", { name: "Containers" });
    // Only after this message is the file written, so the computer must not be ended before it.
    await expect(containers).toContainText(`Saved to ${saved}`);
    await stolen.end();

    const fresh = await room.start({ name: "fresh" });
    await restore(fresh, phrase);
    await button(fresh.page, "Continue without them").click();
    await importFile(fresh, saved);
    // The 600 imported conversations, the one about the geese and the captured one about the ducks
    // make 602.
    await expect(memory(fresh.page)).toContainText(`Restored ${(COUNT + 2).toLocaleString()} conversations`);
    // One title for each way in: asked in the window, captured by the command, and the last of the
    // import.
    for (const title of ["Where do the geese go?", "Why do ducks float?", `Chat ${COUNT - 1} on swans`])
      await expect(memory(fresh.page)).toContainText(title);
    // The same file once more must add nothing, so conversations already there have to be
    // recognized.
    await importFile(fresh, saved);
    await expect(memory(fresh.page)).toContainText("Nothing new");
  } catch (failure) {
    console.error(await room.describe());
    throw failure;
  } finally {
    await room.end();
  }
});
