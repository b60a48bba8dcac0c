/** The desktop window under its real content policy: the roads that everybody walks, and no barrier on any screen. */
import { expect, type Page, test } from "@playwright/test";
import { pressAll } from "../pressAll.ts";
import { findTwins } from "../twins.ts";
import { findBarriers, openWindow } from "../windowPage.ts";

/**
 * Joins the two hooks: what is heard from a page during a test is found again by that page
 * afterwards.
 */
const complaints = new WeakMap<Page, string[]>();

// The listeners are attached before a test opens the window, so errors while loading are heard
// too. Breaches of the content policy are reported by the browser on the console as errors, and so
// they end up in the same list.
test.beforeEach(({ page }) => {
  const heard: string[] = [];
  complaints.set(page, heard);
  page.on("pageerror", ({ message }) => heard.push(message));
  page.on("console", (line) => {
    if (line.type() === "error") heard.push(line.text());
  });
});
// A test whose own steps all passed still fails if the page threw or logged an error on the way.
test.afterEach(({ page }) => {
  expect(complaints.get(page)).toEqual([]);
});

test("a new user writes the recovery phrase down and comes to the shell", async ({ page }) => {
  await openWindow(page, "?scene=pending-phrase#/chat");
  const phrase = page.locator(".phrase li");
  await expect(phrase).toHaveCount(24);
  const words = await phrase.allTextContents();
  expect(await findBarriers(page)).toEqual([]);

  const hold = page.getByRole("button", { name: "Hold to confirm I wrote it down" });
  await hold.focus();
  // The key is held until the next heading appears and only then released, so the test does not
  // depend on how long the button wants to be held.
  await page.keyboard.down("Space");
  await expect(page.getByRole("heading", { name: "Confirm you wrote it down" })).toBeVisible();
  await page.keyboard.up("Space");
  // Going back to the words must also bring the button back to its beginning: it has to be held a
  // second time to get on.
  await page.getByRole("button", { name: "Show the words again" }).click();
  await expect(page.getByRole("heading", { name: "Your recovery phrase" })).toBeFocused();
  await hold.focus();
  await page.keyboard.down("Space");
  await expect(page.getByRole("heading", { name: "Confirm you wrote it down" })).toBeVisible();
  await page.keyboard.up("Space");

  const fields = page.getByLabel(/^Word \d+$/);
  await fields.first().fill("wrong");
  await page.getByRole("button", { name: "Confirm" }).click();
  await expect(page.getByRole("alert")).toContainText("does not match");
  for (const field of await fields.all()) {
    const label = await field.evaluate((input: HTMLInputElement) => input.labels?.[0]?.textContent ?? "");
    // Blanks around the word and capital letters must not matter: for "orbit" the field gets "
    // ORBIT ". Filling replaces the wrong word from before.
    await field.fill(` ${words[Number(label.split(" ")[1]) - 1]?.toUpperCase()} `);
  }
  await page.getByRole("button", { name: "Confirm" }).click();
  await expect(page.getByRole("heading", { name: "Chat", level: 1 })).toBeVisible();
});

test("signing in can be cancelled, and a wrong phrase is refused", async ({ page }) => {
  await openWindow(page, "?scene=first-run");
  await page.getByRole("button", { name: "Sign in or create an account" }).click();
  await page.getByRole("button", { name: "Cancel" }).click();
  await page.getByRole("button", { name: "Restore from a recovery phrase" }).click();
  await page.getByLabel("Recovery phrase").fill("orbit velvet");
  await page.getByRole("button", { name: "Restore identity" }).click();
  await expect(page.getByText("That recovery phrase is not valid.")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
});

test("Escape closes one thing at a time, and the focus finds its way back", async ({ page }) => {
  await openWindow(page, "#/connections");
  await page.getByRole("button", { name: /^Mistral/ }).click();
  await expect(page.getByLabel("API key")).toBeFocused();
  expect(await findBarriers(page)).toEqual([]);
  // The first Escape closes only the key form and returns the focus to the button that opened it.
  // The second one leaves the screen for Memory.
  await page.keyboard.press("Escape");
  await expect(page.getByRole("button", { name: /^Mistral/ })).toBeFocused();
  await page.keyboard.press("Escape");
  await expect(page.getByRole("heading", { name: "Memory", level: 1 })).toBeVisible();
  await expect(page.getByRole("tab", { name: "Memory" })).toBeFocused();

  const plane = page.locator(".plane-badge");
  await plane.press("Enter");
  await expect(page.getByRole("button", { name: "Close plane details" })).toBeFocused();
  await page.keyboard.press("Escape");
  await expect(plane).toBeFocused();

  const search = page.getByRole("button", { name: "Search Corvane or run command" });
  // Opens the settings, so that the search then lies on top of them. The Escape below may close
  // only the search, and the Usage heading at the end proves that the settings stayed open.
  await page.keyboard.press("Control+,");
  await search.click();
  await page.getByLabel("Search commands").fill("MCP");
  await expect(page.getByRole("option")).toHaveCount(1);
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press("Escape");
  await expect(search).toBeFocused();
  await expect(page.getByRole("heading", { name: "Usage", level: 1 })).toBeVisible();
});

test("a control keeps the focus when it was disabled for a moment or now stands elsewhere", async ({
  page,
}) => {
  await openWindow(page, "#/privacy");
  await page.getByRole("radio", { name: /^Balanced/ }).focus();
  // The arrow key moves to the next choice and selects it at once, which changes the setting. The
  // focus is checked only after the message, when the change is over.
  await page.keyboard.press("ArrowDown");
  await expect(page.getByText("Vendor redaction updated.")).toBeVisible();
  await expect(page.getByRole("radio", { name: /^Off/ })).toBeFocused();
  // Pressing the button gives it another name, so it has to be looked up as "Hide trace panel" to
  // see that the focus went along.
  await page.getByRole("button", { name: "Show trace panel" }).focus();
  await page.keyboard.press("Enter");
  await expect(page.getByRole("button", { name: "Hide trace panel" })).toBeFocused();
});

test("the account's part of the privacy settings can be changed again once its service is back", async ({
  page,
}) => {
  await openWindow(page, "#/privacy");
  const memory = page.getByRole("radio", { name: /^Private memory/ });
  // Takes the state that the bridge gives now and replaces only the two fields about the cloud, so
  // the rest of the screen has the same data as before. It runs as text in the page, where the
  // bridge and its fake are globals.
  const answerWith = (cloudState: string) =>
    page.evaluate(`corvaneDesktop.privacy.getState().then(({ data }) => fakeBridge.answer({
      "privacy.getState": () => ({ ...data, cloudState: "${cloudState}", cloudAvailable: ${cloudState === "ready"} }),
    }))`);
  await answerWith("unavailable");
  // An event is sent only for the failure. When the service is ready again nothing tells the
  // window, so it has to ask by itself for the control to become usable.
  await page.evaluate('fakeBridge.emit("privacy.changed", {})');
  await expect(memory).toBeDisabled();
  await answerWith("ready");
  await expect(memory).toBeEnabled();
});

test("the focus follows the recovery phrase in the settings", async ({ page }) => {
  await openWindow(page, "#/vaults");
  const block = page.getByRole("group", { name: "Recovery phrase" }).first();
  await block.getByRole("button").click();
  await expect(block.getByRole("heading", { name: "Your recovery phrase" })).toBeFocused();
  await block.getByRole("button", { name: "Close" }).click();
  // Without exact, the name would also match the heading "Your recovery phrase", which is shown
  // while the words are open.
  await expect(block.getByRole("heading", { name: "Recovery phrase", exact: true })).toBeFocused();
});

test("the settings take the focus and give it back, and each section opens at its top", async ({ page }) => {
  await openWindow(page, "#/chat");
  await page.getByLabel("Message Corvane").focus();
  await page.keyboard.press("Control+,");
  await expect(page.getByRole("heading", { name: "Usage", level: 1 })).toBeFocused();
  await page.getByRole("button", { name: "Integrations" }).click();
  await expect(page.getByRole("button", { name: "Connect Telegram" })).toBeDisabled();
  // Scrolls this section down first. The next one would open in the middle if it kept that
  // position, and its heading would be out of view.
  await page.getByText("Telegram is connected in the web app").scrollIntoViewIfNeeded();
  await page.getByRole("button", { name: "Privacy", exact: true }).click();
  await expect(page.getByRole("heading", { name: "Privacy", level: 1 })).toBeInViewport();
  await page.keyboard.press("Escape");
  await expect(page.getByLabel("Message Corvane")).toBeFocused();
});

test("in the vaults an answer shows where it was asked for, and two team vaults are told apart", async ({
  page,
}) => {
  // Whether something is in view depends on the height of the window, so the size is fixed here.
  await page.setViewportSize({ width: 1280, height: 800 });
  await openWindow(page, "#/chat");
  const team = { kind: "team", deviceCount: 1, sizeBytes: 1, maxSizeBytes: 1e9, keyHolders: [] };
  const vaults = ["Farm", "Harbour", "Quay"].map((name) => ({ ...team, vaultId: name, name }));
  // The answers are in place before the address changes, so the vaults screen already gets them
  // with its first questions. The pairing is made to fail, because its message is what has to
  // appear next to the button.
  await page.evaluate(`fakeBridge.answer({
    "vault.list": () => (${JSON.stringify({ vaults })}),
    "identity.getStatus": () => ({ configured: true, accountType: "anonymous", attestationStatus: "none",
      recoveryPhrasePending: false, recoveryPhraseBackedUp: true }),
    "sync.requestPairing": () => { throw Object.assign(new Error("No device is near."), { code: "NO_PEER" }); },
  }); location.hash = "/vaults"`);
  await page.getByRole("button", { name: "Show my pairing code" }).click();
  await expect(page.getByText("No device is near.")).toBeInViewport();
  // The last of several vaults is used, since a message shown only at the top of the screen could
  // be out of view from there.
  await page.getByRole("button", { name: "Export encrypted" }).last().click();
  await expect(page.getByText(/^Saved to/)).toBeInViewport();
  expect(await findBarriers(page)).toEqual([]);
});

for (const [width, height, size] of [
  [1280, 800, "Standard"],
  [960, 640, "Standard"],
  [960, 640, "Huge"],
] as const)
  test(`beside the trace nothing scrolls sideways at ${width} by ${height}, ${size}`, async ({ page }) => {
    await page.setViewportSize({ width, height });
    await openWindow(page, "#/privacy");
    await page.getByRole("button", { name: "Show trace panel" }).click();
    const sections = page.getByRole("navigation", { name: "Settings sections" }).getByRole("button");
    await sections.getByText("Appearance").click();
    await page.getByRole("button", { name: size, exact: true }).click();
    for (const section of await sections.all()) {
      await section.click();
      await expect(page.locator(".settings__section :is(button, h2)").first()).toBeVisible();
      // How much wider the content is than the box that shows it: 700 in a box of 660 would give
      // 40. The two zeros expected below also prove that both boxes were found.
      const beyond = (parts: Element[]) => parts.map((part) => part.scrollWidth - part.clientWidth);
      const name = String(await section.textContent());
      expect(await page.locator(".canvas, .settings__section").evaluateAll(beyond), name).toEqual([0, 0]);
      const ribbonStart = await section.evaluate((entry) =>
        Number.parseFloat(getComputedStyle(entry, "::before").left),
      );
      // In a row of entries, a ribbon left of its own would stand at the one before.
      if (width === 960) expect(ribbonStart, name).toBeGreaterThanOrEqual(0);
    }
  });

test("a full room opens on its notes, and a posted note comes into view", async ({ page }) => {
  await openWindow(page, "#/chat");
  // The first note is placed at 16 + 10 × 110 = 1116 and the last of the 71 at 8816, so a room
  // that opened at its upper edge would show an empty canvas. A limit below 71 would leave out
  // "Note 0", since the newest are returned.
  await page.evaluate(`{
    const note = (at, content) => ({ id: crypto.randomUUID(), authorId: "a", kind: "message", content,
      createdAt: "2026-01-01T00:00:00Z", canvas: { x: 16, y: 16 + at * 110 } });
    const notes = Array.from({ length: 71 }, (_, at) => note(at + 10, "Note " + at));
    fakeBridge.answer({
      "collaboration.listRoomEntries": ({ limit }) => ({ entries: notes.slice(-limit) }),
      "collaboration.postRoomEntry": ({ content }) => ({ entry: notes[notes.push(note(90, content)) - 1] }),
    });
    location.hash = "/people";
  }`);
  await page.getByRole("region", { name: "Room notes canvas" }).scrollIntoViewIfNeeded();
  await expect(page.getByText("Note 0", { exact: true })).toBeInViewport();
  await page.getByLabel("New note").fill("The newest");
  await page.getByRole("button", { name: "Post note" }).click();
  await expect(page.locator(".room-note").getByText("The newest")).toBeInViewport();
});

const SCREENS =
  "chat memory library routines files people projects usage connections integrations privacy vaults".split(
    " ",
  );
/**
 * Changes the screen through the address, without loading the page again, so a chosen palette
 * stays. The screens share no common sign of being ready, hence the fixed pause.
 */
async function visit(page: Page, screen: string) {
  await page.evaluate((route) => {
    location.hash = `/${route}`;
  }, screen);
  await page.waitForTimeout(250);
}

for (const colorScheme of ["dark", "light"] as const)
  test(`no screen has a barrier, ${colorScheme}`, async ({ page }) => {
    // Set before the window opens, so that it starts in the colours under test.
    await page.emulateMedia({ colorScheme });
    await openWindow(page);
    for (const screen of SCREENS) {
      await visit(page, screen);
      expect(await findBarriers(page), screen).toEqual([]);
      expect(await findTwins(page), screen).toEqual([]);
      // Only parts of the window scroll, never the window.
      const beyond = () => document.documentElement.scrollHeight - window.innerHeight;
      expect(await page.evaluate(beyond), screen).toBe(0);
    }
  });

for (const colorScheme of ["dark", "light"] as const)
  test(`no palette has a barrier, ${colorScheme}`, async ({ page }) => {
    await page.emulateMedia({ colorScheme });
    await openWindow(page);
    for (const palette of ["Midnight", "Paper", "Forest", "Rose", "High contrast"]) {
      // The way to the palettes leads through the settings, so the round starts on one of their
      // screens. Each palette is then judged in the settings and, after Escape, in the chat.
      await visit(page, "usage");
      await page.getByRole("button", { name: "Appearance" }).click();
      await page.getByRole("button", { name: palette }).click();
      expect(await findBarriers(page), palette).toEqual([]);
      await visit(page, "privacy");
      expect(await findBarriers(page), `${palette}, privacy`).toEqual([]);
      await page.keyboard.press("Escape");
      await visit(page, "chat");
      await expect(page.getByLabel("Message Corvane")).toBeVisible();
      expect(await findBarriers(page), `${palette}, chat`).toEqual([]);
    }
  });

test("without the core process the window says so and tries again", async ({ page }) => {
  await openWindow(page, "?scene=no-bridge");
  await expect(page.getByRole("alert")).toContainText("app engine isn't responding");
  await page.getByRole("button", { name: "Retry" }).click();
  // Pressing Retry must not end in an empty window: the bridge is still missing, and the alert
  // then names what was not found.
  await expect(page.getByRole("alert")).toContainText("window.corvaneDesktop: not present");
});

test("after each press by keyboard something has the focus", async ({ page }) => {
  // A dialog of the browser would hold up the page and with it the test. It may be gone before it
  // is accepted, and that failure is ignored.
  page.on("dialog", (dialog) => void dialog.accept().catch(() => {}));
  await openWindow(page);
  // Shared by all screens and handed to each round, so it gathers what was pressed over the whole
  // walk.
  const done = new Set<string>();
  const lost: string[] = [];
  for (const screen of SCREENS) {
    // Setting the address alone would keep the state left by earlier presses. The reload starts
    // the screen afresh.
    const open = async () => {
      await page.evaluate((hash) => {
        location.hash = hash;
      }, `/${screen}`);
      await page.reload();
    };
    lost.push(...(await pressAll(page, { open, done, withFrame: true })).lost);
  }
  // Guards the check after it: a walk that found hardly anything to press would lose no focus
  // either.
  expect(done.size).toBeGreaterThan(100);
  expect(lost).toEqual([]);
});
