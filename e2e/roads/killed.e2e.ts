/** Application, daemon and service are killed without a warning, and started again. */
import type { Page } from "@playwright/test";
import { processesOf, vendorsAt } from "../computers.ts";
import { button } from "../locators.ts";
import { expect, testWithOwnService as test } from "./fixtures.ts";
import {
  addKeyInWindow,
  addKeyOnWeb,
  askInWindow,
  askOnWeb,
  createFirstAccount,
  goTo,
  openSettings,
  openTab,
  sendOnWeb,
  startNewChat,
} from "./steps.ts";

/**
 * The button's name goes on with the current mode, so it's matched by its beginning, and the menu
 * entry likewise by its first word.
 */
async function chooseMode(window: Page, mode: string) {
  await button(window, /^Mode: /).click();
  await window.getByRole("menuitemradio", { name: new RegExp(`^${mode}`) }).click();
}

// `window` and later `again` are the desktop application before and after the kill, while `page`
// is the web app in a browser that lives through it. What is stored up to the kill is looked for
// afterwards in both, so each text typed early comes back in a later check.
test("everything is killed and started again, and nothing is lost", async ({
  page,
  port,
  room,
  vendors,
  step,
}) => {
  test.slow();
  // One object for both starts: the second has to use the same name, port and vendor addresses to
  // find what the first left behind.
  const options = {
    name: "ada",
    withService: true,
    env: {
      ...vendorsAt(vendors),
      CORVANE_CLOUD_PORT: String(port),
      CORVANE_VENDOR_URL_OPENAI: vendors.origins.openai,
    },
  };
  // A refused connection throws and is tried again, and a response of any status ends the wait.
  // It's needed after both starts, as the service takes a while to listen.
  const untilServiceAnswers = () => expect(() => page.request.get("/health")).toPass();
  const { page: window, address, home, crash } = await room.startSignIn(options, port);
  await untilServiceAnswers();
  // The account has to exist, and `page` be signed in to it, before the window's sign-in address
  // can be authorized there.
  await createFirstAccount(page);
  await page.goto(address);
  await button(page, "Authorize").click();
  await expect(window.getByText("ada@example.org")).toBeVisible();

  await step("the web app gets a key, a memory, a task and a chat", page, async () => {
    await page.goto("/");
    await addKeyOnWeb(page);
    await openSettings(page, "Chat");
    await openTab(page, "What Corvane remembers");
    await page.getByLabel("Memory assertion").fill("Kim keeps my geese.");
    await button(page, "Remember").click();
    await expect(page.getByText("Not used yet")).toBeVisible();
    await goTo(page, "Projects");
    await page.getByRole("link", { name: "Tasks" }).click();
    await page.getByLabel("New task title").fill("Paint the gate");
    await button(page, "Add task").click();
    await expect(page.getByRole("link", { name: "Paint the gate" })).toBeVisible();
    await startNewChat(page);
    // This chat stays open in `page`. The interrupted question goes into it, and the reload after
    // the restart is expected to show it again.
    await askOnWeb(page, "Where do swans go?", "To the lake.");
  });

  await step("the window gets a key, a private chat and a smart one", window, async () => {
    await addKeyInWindow(window);
    await chooseMode(window, "Private");
    await askInWindow(window, "Where do owls go?", "To the barn.");
    // A new conversation, so that the private and the smart question end up in separate chats with
    // a mode each.
    await button(window, /^New conversation/).click();
    await chooseMode(window, "Smart");
    await askInWindow(window, "Where do ducks go?", "To the pond.");
  });

  await step("all is killed in the middle of an answer", page, async () => {
    // Has to be set before the question is sent. The answer begins and then stalls, which leaves
    // time to kill everything while it is under way.
    vendors.answerNext({ text: "Half an answer", ending: "stall" });
    await sendOnWeb(page, "And in winter?");
    // The visible beginning proves that the answer has started. The shorter pattern also matches
    // before the whole text is there.
    await expect(page.getByText(/Half an/)).toBeVisible();
    const helpers = [...processesOf(home)].filter(([, command]) => /dw-daemon|corvane-cloud/.test(command));
    // Guards the pattern above: if it matched only one of the two processes, the loop would leave
    // the other running without a word.
    expect(helpers).toHaveLength(2);
    // `SIGKILL` can't be caught, so neither process gets to save or tidy up anything.
    for (const [pid] of helpers) process.kill(pid, "SIGKILL");
    await crash();
    // Everything from the first start must be gone before the second, or an old process could
    // still hold the port or the files.
    await expect.poll(() => [...processesOf(home).values()]).toEqual([]);
  });

  // The old `window` ended with its process, so the restarted application is a new page object.
  const { page: again } = await room.start(options);
  await untilServiceAnswers();

  await step("the window is still signed in, and has its chats", again, async () => {
    await expect(again.getByText("ada@example.org")).toBeVisible();
    await button(again, "Memory").first().click();
    // The owls were asked about in Private mode and the ducks in Smart mode, and the window has to
    // have kept both.
    for (const question of [/Where do owls go/, /Where do ducks go/])
      await expect(again.getByText(question).first()).toBeVisible();
  });

  await step(
    "the chat that was waiting reaches the account, and the account's the window",
    again,
    async () => {
      const listed = again.getByRole("region", { name: "Conversations" }).getByRole("button");
      // The ducks have travelled from the window to the account, the swans from the web app to the
      // window.
      await expect(listed.filter({ hasText: "Where do ducks go" })).toContainText("Synced");
      await expect(listed.filter({ hasText: "Where do swans go" })).toBeVisible();
    },
  );

  await step("its key still answers", again, async () => {
    await button(again, "Chat").first().click();
    // No key is entered after the restart, so an answer means that the stored one can still be
    // read.
    await askInWindow(again, "Where do crows go?", "To the field.");
  });

  await step("the web app has its chat, and goes on with its key and its memory", page, async () => {
    await page.reload();
    // The reload drops what the page held in memory, so the answer has to come from the restarted
    // service.
    await expect(page.getByText("To the lake.", { exact: true })).toBeVisible();
    await askOnWeb(page, "Who keeps my geese?", "Kim does.");
    // The memory was typed in before the kill, and here it has to be part of what the vendor
    // receives.
    expect(vendors.questions.at(-1)?.raw).toContain("Kim keeps my geese.");
  });

  await step("a new look at the service finds the task and the chat", page, async () => {
    await goTo(page, "Projects");
    await page.getByRole("link", { name: "Tasks" }).click();
    await expect(page.getByRole("link", { name: "Paint the gate" })).toBeVisible();
    await goTo(page, "History");
    await page
      .getByRole("main")
      .getByRole("link", { name: /Where do swans go/ })
      .click();
    // One answer is from before the kill and one from after it, and both belong to the same
    // conversation.
    for (const answer of ["To the lake.", "Kim does."])
      await expect(page.getByText(answer, { exact: true })).toBeVisible();
  });
});
