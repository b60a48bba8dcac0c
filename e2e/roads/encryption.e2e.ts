/** Private encryption goes on and off with a second tab and a second browser; then the account is exported and deleted. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { PASSWORD, signIn } from "../cloudService.ts";
import { button } from "../locators.ts";
import { callApi, expect, test } from "./fixtures.ts";
import {
  addKeyOnWeb,
  askOnWeb,
  createFirstAccount,
  goTo,
  openSettings,
  openTab,
  startNewChat,
} from "./steps.ts";

/**
 * Doubles as a search text: the last step looks for this address in the service's files before and
 * after the account is deleted.
 */
const EMAIL = "ada@example.org";
const PASSPHRASE = "a passphrase of my own";

/** The service's files in which a text stands as it is. */
const findFilesWith = (folder: string, text: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((file) => file.isFile() && readFileSync(join(file.parentPath, file.name)).includes(text))
    .map(({ name }) => name);

// Three pages share one account: `page` and `tab` live in one browser context, `other` in a second
// browser. The steps build on each other's chats, so their order matters: the export at the end
// expects the words typed from the first question to the last, spread over three conversations.
test("encryption on, a chat, another browser, off again, an export, and no account any more", async ({
  page,
  service,
  openBrowser,
  step,
}) => {
  test.slow();
  await createFirstAccount(page, EMAIL);
  await addKeyOnWeb(page);
  const other = await openBrowser();
  await other.goto("/");
  await signIn(other, EMAIL);
  // This chat is stored before the switch and gets a second question after it, so one conversation
  // spans both modes.
  await askOnWeb(other, "Tell me", "Before the switch");
  // Same context as `page`, so the two share cookies and local storage. It's opened before the
  // switch so that it holds a state from before.
  const tab = await page.context().newPage();
  await tab.goto("/app/chat");

  await step("Private mode is switched on", page, async () => {
    await openSettings(page, "Privacy and data");
    await page.getByRole("radio", { name: /^Private \(end/ }).click();
    await page.getByLabel("Passphrase *", { exact: true }).fill(PASSPHRASE);
    await page.getByLabel("Confirm passphrase").fill(PASSPHRASE);
    await button(page, "Enable Private mode").click();
    await page.getByLabel("I've saved my recovery codes").check();
  });

  await step("a chat is stored so that the service can't read it", tab, async () => {
    // The dialog with the recovery codes is still open in `page`, while the chat and the step's
    // picture belong to `tab`.
    await button(page, "Done").click();
    await askOnWeb(tab, "Tell me", "Unmistakable geese");
    // The bytes of the files are searched, so one readable copy anywhere in the folder fails this,
    // and the failure lists the names of the files concerned.
    expect(findFilesWith(service.folder, "Unmistakable")).toEqual([]);
    expect((await callApi(page, "GET", "/v1/sync/conversations?encrypted=true")).conversations).toHaveLength(
      1,
    );
  });

  // The other browser has heard nothing and still holds the password's key. Its save waits for the passphrase.
  const answered = askOnWeb(other, "Tell me", "After the switch");
  await step("the other browser needs the passphrase", other, async () => {
    await other.getByRole("button", { name: /^Set up vault/ }).click();
    await other.getByLabel("Passphrase", { exact: true }).fill("not the passphrase");
    // The wrong passphrase goes first: it has to be refused with a message and leave the field
    // usable for the right one in the next step.
    await other.keyboard.press("Enter");
    await expect(other.getByText("That is not the passphrase")).toBeVisible();
  });

  // A locator is looked up anew at each use, so it can be made here, before the History page is
  // open.
  const rows = other.getByRole("list", { name: "Conversations", exact: true }).getByRole("listitem");
  await step("with it, it lists the chats", other, async () => {
    await other.getByLabel("Passphrase", { exact: true }).fill(PASSPHRASE);
    await other.keyboard.press("Enter");
    // Awaited only now that the right passphrase is in. Awaiting it where it was started would
    // block the very steps that type the passphrase.
    await answered;
    await goTo(other, "History");
    // Two conversations: this browser's own, with its two questions, and the one from `tab`.
    await expect(rows).toHaveCount(2);
  });

  await step("and reads the first browser's", other, async () => {
    // This browser's own chat was added to last and stands first, which leaves the chat from `tab`
    // as the last row.
    await rows.last().getByRole("link").click();
    await expect(other.getByText("Unmistakable geese", { exact: true })).toBeVisible();
  });

  await step("Private mode is switched off there", other, async () => {
    await openSettings(other, "Privacy and data");
    await other.getByRole("radio", { name: /^Shared/ }).click();
    await button(other, "Switch to Shared").click();
    // Switching back asks for the account's password, not for the passphrase.
    await other.getByLabel("Password", { exact: true }).fill(PASSWORD);
    await other.keyboard.press("Enter");
    await expect(other.getByRole("radio", { name: /^Shared/ })).toBeChecked();
  });

  await step("both go on chatting, also the tab that has heard nothing of it", tab, async () => {
    // It goes on in the chat about the geese, and the export expects both answers in one
    // conversation.
    await askOnWeb(tab, "Tell me", "Plain ducks");
    // The conversation from `tab` is still open here. Without a new chat the question would join
    // it, and the export would hold two conversations instead of three.
    await startNewChat(other);
    await askOnWeb(other, "Tell me", "The key still opens");
  });

  await step("the export holds every word", page, async () => {
    await openTab(page, "Your data");
    // The wait for the download begins before the click, since an event that fires earlier would
    // be missed.
    const [download] = await Promise.all([
      page.waitForEvent("download"),
      button(page, "Download my data").click(),
    ]);
    expect(download.suggestedFilename()).toMatch(/^corvane-export-\d+\.json$/);
    const { account, conversations } = JSON.parse(readFileSync(await download.path(), "utf8"));
    expect(account.email).toBe(EMAIL);
    // The array fixes number and order: three conversations, the one used last in front.
    // `encrypted: false` has to hold for the geese as well, which were stored encrypted before.
    expect(conversations).toMatchObject(
      [/The key still opens/, /Unmistakable geese.*Plain ducks/, /Before the switch.*After the switch/].map(
        (words) => ({ encrypted: false, blob: expect.stringMatching(words) }),
      ),
    );
  });

  await step("the account is deleted, from the service's files and from both browsers", page, async () => {
    // Shows that the search does find the address while the account exists. Without this, the
    // empty results below would prove nothing.
    expect(findFilesWith(service.folder, EMAIL)).not.toEqual([]);
    await page.getByPlaceholder("DELETE").fill("DELETE");
    await button(page, "Permanently delete my account").click();
    await expect(page).toHaveURL("/login?deleted=1");
    await expect(page.getByText("Your account was deleted.")).toBeVisible();
    expect(await page.evaluate(() => localStorage.getItem("dw_vault"))).toBeNull();
    // Polled, because the files may still change after the page has reported the deletion. The
    // message tells which of the two texts was left.
    for (const text of [EMAIL, "Unmistakable"])
      await expect.poll(() => findFilesWith(service.folder, text), { message: text }).toEqual([]);
    // The service has ended its connections, so it may be on its way there already.
    await other.reload().catch(() => {});
    // A failed reload is ignored above, so this address alone decides whether the second browser
    // has lost its session.
    await expect(other).toHaveURL(/\/register/);
  });
});
