/** The first day with the application, in its real window: the roads that everybody walks. */

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, type Page, test } from "@playwright/test";
import { generateMnemonic, identityFromMnemonic } from "#core/identity/crypto.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { acceptAgreement, fillRegistration, freePort, startCloudService } from "../cloudService.ts";
import {
  createRoom,
  processesOf,
  refuseDialogUntil,
  typeIntoDialog,
  vendorsAt,
  waitForDialog,
} from "../computers.ts";
import { button, runCommand } from "../locators.ts";

/**
 * A locator is looked up again whenever it is used, so it may be made before the panel is open.
 * The page is a parameter because a restarted application brings a new one.
 */
const trace = (page: Page) => page.getByRole("complementary", { name: "Trace" });
/**
 * Looked for inside the trace panel, so that the same words in the conversation can't pass for
 * something that left the computer.
 */
const sent = (page: Page) => trace(page).getByRole("region", { name: "What left this computer" });

let vendors: Awaited<ReturnType<typeof startTestVendors>>;
let room: Awaited<ReturnType<typeof createRoom>>;
// The vendors give one and the same sentence to whatever they are asked. The tests recognise an
// answer by it, and anything else on the screen has another source.
test.beforeEach(async () => {
  vendors = await startTestVendors(() => "To the marshes.");
  room = await createRoom();
});
// The room goes before the vendors, because the computers started in it were given the vendors'
// addresses.
test.afterEach(async () => {
  await room.end();
  await vendors.stop();
});

const UNLOCK_DIALOG = "Unlock Login Keyring";
/** What runs in the background may ask as well: refused before the page has asked too, the question comes again. */
async function refuseUntilAlert(page: Page, text: string): Promise<void> {
  // The wait for the alert is begun here, as an argument, and its end is what stops the refusing.
  // The filter keeps an alert about something else from ending it too early.
  const alert = page.getByRole("alert").filter({ hasText: text });
  await refuseDialogUntil(UNLOCK_DIALOG, alert.waitFor());
}
/**
 * A function, because the vendors exist only once beforeEach has run; a plain constant would read
 * the variable while it is still undefined.
 */
const vendorsAround = () => vendorsAt(vendors);

/**
 * All answers read alike, so seeing the sentence proves nothing about a new one. The number of
 * answers does: with two in the log, this waits for the third. An earlier answer must have arrived
 * before the call.
 */
async function ask(page: Page, question: string) {
  const answers = page.getByRole("log").getByText("To the marshes.");
  const before = await answers.count();
  await page.getByLabel("Message Corvane").fill(question);
  await page.keyboard.press("Enter");
  await expect(answers).toHaveCount(before + 1);
}

/**
 * The button's name holds the control and its present value, as in "Mode: Private", so the match
 * ends at the colon. An option is matched by its beginning, since a description may follow. Both
 * texts become part of a regular expression unescaped.
 */
async function choose(page: Page, control: string, option: string) {
  await page.getByRole("button", { name: new RegExp(`^${control}: `) }).click();
  await page.getByRole("menuitemradio", { name: new RegExp(`^${option}`) }).click();
}

/** What the window has written down of texts that were not handed in. */
const countKeptTexts = () =>
  new Promise<number>((resolve) => {
    // This body is sent to the window as source text, so it can use nothing from this module.
    // Without a version number the database opens as the application made it, and the store must
    // already be there.
    const opening = indexedDB.open("corvane-window");
    opening.onsuccess = () => {
      const keys = opening.result.transaction("kv").objectStore("kv").getAllKeys();
      // Keys in IndexedDB may also be numbers, dates or arrays, hence the String() before the
      // prefix is compared.
      keys.onsuccess = () => resolve(keys.result.filter((key) => String(key).startsWith("typed:")).length);
    };
  });

// Both starts get the same object, name and surroundings alike, so the second one finds what the
// first one left.
test("without an account: a question, its answer, its trace, and all of it again after a crash", async () => {
  const computer = { name: "mara", env: vendorsAround() };
  const { page, crash, home } = await room.start(computer);
  await button(page, "Use Corvane without an account").click();
  await page.getByLabel("Message Corvane").fill("Where do the grey geese go?");
  await page.keyboard.press("Enter");
  // The question was sent while no vendor was connected, so the way to a vendor begins in the chat
  // itself.
  await button(page, "Connect a vendor").click();
  await page.getByRole("button", { name: /^Mistral/ }).click();
  await page.getByLabel("API key").fill(TEST_KEY);
  await button(page, "Validate and connect").click();
  await expect(page.getByText("Mistral was validated and connected.")).toBeVisible();
  await button(page, "Close").click();
  await button(page, "Back").click();
  // Nothing is typed again before this click: the question must have outlasted the detour through
  // connecting a vendor.
  await button(page, "Send message").click();
  await expect(page.getByRole("log")).toContainText("To the marshes.");
  await button(page, "Show trace panel").click();
  await expect(trace(page)).toContainText("mistral-small-latest");
  await expect(sent(page)).toContainText("Where do the grey geese go?");

  await page.getByLabel("Message Corvane").fill("And when do they come");
  await runCommand(page, "artifact library");
  await button(page, "New artifact").click();
  await page.getByLabel("Name").fill("A letter to the warden");
  // One text is the unsent message, the other the artifact's name. They are written in the
  // background, so the crash has to wait for both. The question that was sent must no longer
  // count, or there would be three.
  await expect.poll(() => page.evaluate(countKeptTexts)).toBe(2);
  await crash();
  // The second start works with the same home, so no process of the first may still be running
  // there.
  await expect.poll(() => [...processesOf(home).values()]).toEqual([]);
  const { page: again } = await room.start(computer);
  await expect(again.getByRole("region", { name: "Conversation memory" })).toContainText("To the marshes.");
  await runCommand(again, "artifact library");
  await button(again, "New artifact").click();
  await expect(again.getByLabel("Name")).toHaveValue("A letter to the warden");
  await button(again, "Cancel").click();
  await button(again, "Chat").first().click();
  await expect(again.getByLabel("Message Corvane")).toHaveValue("And when do they come");
});

// The store is locked twice: before there is an identity, and when there is one to lose. Both
// times the first request is refused and the second is granted.
test("a locked credential store is named, on the first start and on a later one, and costs nothing", async () => {
  const { page, lockKeyring } = await room.start({ name: "mara" });
  const unlock = () => typeIntoDialog(UNLOCK_DIALOG, "test");
  // Given as text, because the bridge exists only in the window and is unknown to TypeScript here.
  // Playwright waits for the promise that it returns.
  const identity = () => page.evaluate("corvaneDesktop.identity.getStatus()");

  await lockKeyring();
  await button(page, "Use Corvane without an account").click();
  await refuseUntilAlert(page, "Your system's keyring is locked");
  // The same button again: after a refusal the first page must still be there and usable.
  await button(page, "Use Corvane without an account").click();
  await unlock();
  await expect(page.getByLabel("Message Corvane")).toBeVisible();
  const before = await identity();

  await lockKeyring();
  // The reload makes the window ask for its keys anew, this time for an identity that exists.
  await page.reload();
  await refuseUntilAlert(page, "Corvane can't reach your keys");
  await button(page, "Try again").click();
  await unlock();
  await expect(page.getByLabel("Message Corvane")).toBeVisible();
  // The whole status is compared, fingerprint included, so a new identity put in the place of the
  // old one would be noticed.
  expect(await identity()).toEqual(before);
});

/**
 * The same state seen from three sides: a history call, the sync status and the Memory page. The
 * caller keeps refusing the dialog until all of this has passed, since any of these steps may
 * bring it up.
 */
async function seeLockedHistory(page: Page) {
  expect(await page.evaluate("corvaneDesktop.history.retractAll({})")).toMatchObject({
    error: { code: "KEYCHAIN_UNAVAILABLE" },
  });
  expect(await page.evaluate("corvaneDesktop.sync.getStatus()")).toMatchObject({
    data: { state: "offline", locked: true },
  });
  await button(page, "Memory").first().click();
  await expect(page.getByText("Private conversations are not shown")).toBeVisible();
  // An element that isn't there yet counts as hidden as well. This means something only after the
  // line above has shown that the page is drawn.
  await expect(page.getByText("No conversations found")).toBeHidden();
}

test("a credential store that locks meanwhile is neither an empty history nor a device in step", async () => {
  const { page, lockKeyring, connectVendor, end } = await room.start({ name: "mara" });
  await button(page, "Use Corvane without an account").click();
  await connectVendor();
  await button(page, "Chat").first().click();
  // With one conversation saved, a history that looks empty would be untrue.
  await ask(page, "Where do the grey geese go?");

  await lockKeyring();
  // Daemon and window may each ask, and so may a turn that was just being saved.
  await refuseDialogUntil(UNLOCK_DIALOG, seeLockedHistory(page));

  // The application ends also while the system asks for the password.
  await page.reload();
  // The dialog must really be open when the end comes, and nobody answers it.
  await waitForDialog(UNLOCK_DIALOG);
  await end();
});

// The figure 3.4 stands in the file and in no vendor's answer, so the first answer can only come
// from the folder. The second question goes to the vendor, where the request itself is examined.
test("a folder answers here, and what is secret in a question reaches no vendor", async () => {
  const folder = join(room.folder, "Floor model");
  mkdirSync(folder);
  writeFileSync(join(folder, "survey.py"), "# The joists of 1911 carry 3.4 kilonewtons.\n");
  // The folder chooser is replaced by a program that prints the path at once. The quotes are
  // needed for the space in the folder's name.
  const { page } = await room.start({
    name: "mara",
    env: { ...vendorsAround(), ...room.programInstead("zenity", `echo '${folder}'`) },
  });
  await button(page, "Use Corvane without an account").click();
  await page.evaluate(`corvaneDesktop.connections.set({ vendor: "mistral", credential: "${TEST_KEY}" })`);
  await button(page, "Files").click();
  await button(page, "Choose a folder").click();
  await button(page, "Ask about this").click();
  // The keys go to whatever has the focus, so "Ask about this" must have put it into its question
  // field.
  await page.keyboard.type("What do the joists carry?");
  await page.keyboard.press("Enter");
  const answer = page.getByRole("region", { name: /^Ask about/ });
  await expect(answer).toContainText("3.4 kilonewtons");
  await expect(answer.getByText("survey.py", { exact: true })).toBeVisible();

  await button(page, "Show trace panel").click();
  // The vendor is also asked which models it has, at most once a day.
  const questions = sent(page).getByRole("listitem").filter({ hasNotText: "/models" });
  // Earlier entries don't matter, only the difference: the next question must add exactly one.
  const before = await questions.count();
  await button(page, "Chat").first().click();
  await ask(page, "My card is 4111 1111 1111 1111. What do the joists carry?");
  await expect(trace(page).getByText("survey.py", { exact: true })).toBeVisible();
  await expect(questions).toHaveCount(before + 1);
  const asked = vendors.questions.at(-1)?.turns.at(-1)?.content;
  expect(asked).toContain(
    "Present text of Floor model/survey.py:\n# The joists of 1911 carry 3.4 kilonewtons.",
  );
  expect(asked).toContain("My card is [REDACTED:credit_card].");
  // Searched in all requests so far, not just the last. Four digits are enough to catch a card
  // number that was cut or regrouped.
  expect(JSON.stringify(vendors.questions)).not.toContain("4111");
});

// Two pages take part: the browser, where the account is made, and the application's window, which
// is called page below. The service is started inside the test, so finally has to end it;
// afterEach doesn't know it.
test("signed in through the browser: every strategy, a project, and its work page in the window", async ({
  page: browser,
}) => {
  const cloud = await startCloudService();
  try {
    const { page, address } = await room.startSignIn({ name: "mara", env: vendorsAround() }, cloud.port);
    await browser.goto(address);
    await browser.getByRole("link", { name: "Sign in →" }).click();
    await fillRegistration(browser, "mara@harbour.example");
    await acceptAgreement(browser);
    await browser.getByRole("button", { name: "Authorize" }).click();
    // Nobody touched the window meanwhile. It has to learn of the consent in the browser by
    // itself.
    await expect(page.getByText("mara@harbour.example")).toBeVisible();

    await page.evaluate(`corvaneDesktop.connections.set({ vendor: "mistral", credential: "${TEST_KEY}" })`);
    await button(page, "Chat").first().click();
    await button(page, "Show trace panel").click();
    await choose(page, "Mode", "Smart");
    for (const [strategy, mode] of [
      ["One model", "single"],
      ["Compare answers", "compare"],
      ["Best of several", "council"],
      ["Debate", "debate"],
    ] as const) {
      await choose(page, "Strategy", strategy);
      await page.getByLabel("Message Corvane").fill(`Where do they go, by ${mode}?`);
      await page.keyboard.press("Enter");
      // The exact match matters, because the question holds the same word: "by debate?" must not
      // pass for the mode.
      await expect(trace(page).getByText(mode, { exact: true })).toBeVisible();
      // A price below one cent that isn't zero: $0.0012 fits, $0.0000 and $0.0100 don't.
      await expect(trace(page)).toContainText(/\$0\.00(?!00)\d\d/);
    }

    await page.locator(".top-bar__workspace").click();
    await button(page, "Manage projects").click();
    await button(page, "New project").click();
    await page.getByPlaceholder("Payments migration").fill("Harbour Library");
    await button(page, "Create project").click();
    await expect(page.getByRole("heading", { name: "Harbour Library" })).toBeVisible();
    await button(page, "Make active").click();
    await expect(page.getByRole("banner")).toContainText("Harbour Library");
    await expect(page.getByRole("article").getByRole("button", { name: "Cloud" })).toBeVisible();
    await expect(page.getByText("Active everywhere")).toBeVisible();
    // The browser's requests carry the cookies of its sign-in, so the service answers for the same
    // account as the window's.
    const { projects } = await (await browser.request.get(`${cloud.origin}/api/v1/projects`)).json();
    const active = projects.filter(({ is_active }: { is_active: boolean }) => is_active);
    // Arrays must agree in length here too, so a second active project would fail.
    expect(active).toMatchObject([{ title: "Harbour Library" }]);
    await page.keyboard.press("Control+k");
    await page.getByLabel("Search commands").fill("all project work");
    await page.keyboard.press("Enter");
    const work = page.frameLocator("iframe[title='Project work']");
    await expect(work.getByRole("heading", { level: 1 })).toBeVisible();
    // Evaluated within the frame, so this is the frame's own address and not the window's. The id
    // comes from the service's reply.
    expect(await work.locator("body").evaluate(() => location.pathname)).toBe(
      `/app/projects/${active[0].id}/work`,
    );
  } finally {
    await cloud.end();
  }
});

test("a phrase is restored after a cancelled sign-in, and later from the settings while no other device is paired", async () => {
  const fingerprintOf = (page: Page) =>
    page.evaluate("corvaneDesktop.identity.getStatus().then(({ data }) => data.fingerprint)");
  async function restore(page: Page) {
    // A new phrase for each restore, so the identity that was there before can't match by chance.
    // The expected key is worked out here from the same phrase.
    const phrase = generateMnemonic();
    await button(page, "Restore from a recovery phrase").click();
    // The text is inserted wherever the focus is, so this wait must come first.
    await expect(page.getByRole("textbox", { name: "Recovery phrase" })).toBeFocused();
    await page.keyboard.insertText(phrase);
    await button(page, "Restore identity").click();
    await expect.poll(() => fingerprintOf(page)).toBe(identityFromMnemonic(phrase).publicKey);
  }

  // No service is started for this test. A free port will do, since the sign-in is cancelled.
  const { page, end } = await room.startSignIn({ name: "mara" }, await freePort());
  await button(page, "Cancel").click();
  await expect(page.getByRole("heading", { name: "Welcome to Corvane" })).toBeFocused();
  await restore(page);
  await button(page, "Continue without them").click();
  await expect(page.getByText("No conversations found")).toBeVisible();
  await end();

  const { page: other } = await room.start({ name: "ben" });
  await button(other, "Use Corvane without an account").click();
  await expect(other.getByLabel("Message Corvane")).toBeVisible();
  // Changing the hash moves within the loaded application, without a restart.
  await other.evaluate("location.hash = '/vaults'");
  await restore(other);
  await expect(other.getByText("Your identity was restored.")).toBeVisible();
  await expect(button(other, "Show my pairing code")).toBeEnabled();
});
