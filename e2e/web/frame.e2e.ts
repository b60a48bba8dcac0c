/** The frame in a real browser: tabs side by side, the first paint, the keyboard, the phone, help and legal pages. */
import type { Page } from "@playwright/test";
import { THEMES } from "#src/theme/themeTraits.ts";
import { TOKEN_THEMES } from "#src/theme/tokenThemes.ts";
import { callApi, expect, findBarriers, test } from "./fixtures.ts";

/**
 * A key press waits for no element, so the navigation has to be there first, as a sign that the
 * app is listening. Enter then runs the entry that the palette has put first for the text.
 */
async function runCommand(page: Page, text: string) {
  await page.getByRole("navigation", { name: "Main" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.getByRole("combobox", { name: "Search command palette" }).fill(text);
  await page.keyboard.press("Enter");
}

/**
 * `fill` leaves the focus in the box, so Enter sends the prompt. The wait ends at a trace button,
 * which an earlier answer would have too: this fits only the first question of a chat.
 */
async function askInChat(page: Page, prompt: string) {
  await page.getByRole("textbox", { name: "Message" }).fill(prompt);
  await page.keyboard.press("Enter");
  await page.getByTitle("Open execution trace").waitFor();
}

test("eight tabs share one stream of notifications, and go on when its tab closes", async ({
  page,
  context,
  signUp,
}) => {
  await signUp(page, { vendors: ["mistral"] });
  await page.getByRole("button", { name: "Notifications" }).waitFor();
  const tabs: Page[] = [];
  // Seven more tabs make eight with `page`. Over HTTP/1.1 Chromium opens at most six connections
  // to one host, so a stream for each tab would leave some tabs without an answer.
  while (tabs.length < 7) {
    const tab = await context.newPage();
    await tab.goto("/app/help");
    await tab.getByRole("button", { name: "Notifications", exact: true }).waitFor();
    tabs.push(tab);
  }
  // The tab that was open first goes, so the others can't lean on a stream that it may have held.
  await page.close();

  const [chat, reader] = tabs as [Page, Page];
  // The warning comes at 0.1 % of 100,000, which is 100 tokens, so one short question passes it
  // and stays far below the hard limit. The budget has to exist before the question is asked.
  const rule = { scope: "daily", metric: "tokens", quota_tokens: 100_000, warn_pct: 0.1, hard_pct: 100 };
  await callApi(chat, "POST", "/v1/finops/budgets", { ...rule, notify_email: false, notify_inapp: true });
  await chat.getByRole("button", { name: "New chat" }).click();
  await askInChat(chat, "Hello");
  for (const tab of tabs)
    await expect(tab.getByRole("button", { name: "Notifications — 1 unread" })).toBeVisible();

  await reader.getByRole("button", { name: "1 unread" }).click();
  await expect(reader.getByText("Budget warning")).toBeVisible();
  expect(await findBarriers(reader)).toEqual([]);
  await reader.getByRole("button", { name: "Mark all read" }).click();
  // `exact` makes the name without a count the proof: "Notifications — 1 unread" would not match.
  // The messages were marked as read in the other tab.
  await expect(chat.getByRole("button", { name: "Notifications", exact: true })).toBeVisible();
});

test("a theme reaches the other tab, and shows before the app's code has run", async ({
  page,
  context,
  signUp,
}) => {
  await signUp(page);
  const other = await context.newPage();
  await other.goto("/app/help");
  // The second tab has to be running before the theme changes. Otherwise it could read the new
  // theme while loading, and nothing would have passed between the tabs.
  await other.getByRole("navigation", { name: "Main" }).waitFor();
  await runCommand(page, "Theme: Paper");
  await expect(other.locator("html")).toHaveAttribute("data-theme", "paper");
  await expect(other.locator("body")).toHaveClass(/font-serif/);

  // Set only now, as the two tabs before needed their scripts. In the fresh tab the colour has to
  // come without the app's files, and the empty root shows that the app has drawn nothing.
  await context.route("**/assets/*.js", (route) => route.abort());
  const fresh = await context.newPage();
  await fresh.goto("/app/chat");
  await expect(fresh.locator("body")).toHaveCSS("background-color", "rgb(235, 228, 214)");
  await expect(fresh.locator("#root")).toBeEmpty();
});

test("the palette's model answers, its trace opens, and the chat loads nothing heavy", async ({
  page,
  signUp,
  vendors,
}) => {
  await signUp(page, { vendors: ["anthropic", "mistral"] });
  const scripts: Promise<string>[] = [];
  // Listens before the page is loaded again, so that no script is missed. A body can be lost when
  // its page is left, and then counts as empty text instead of failing the test.
  page.on(
    "response",
    (response) => void (response.url().endsWith(".js") && scripts.push(response.text().catch(() => ""))),
  );
  // The promise runs its function at once, so the real `resolve` is in place before a request can
  // arrive. The empty function only gives the variable a value until then.
  let releaseKeys = () => {};
  const keysReleased = new Promise<void>((resolve) => {
    releaseKeys = resolve;
  });
  // The pattern ends at `byok`, so it holds back the list of keys and not the paths of single
  // vendors below it.
  await page.route("**/v1/byok", (route) => keysReleased.then(() => route.continue()));
  await page.goto("/app/chat");
  await page.getByRole("textbox", { name: "Message" }).waitFor();
  const code = (await Promise.all(scripts)).join();
  // Shows that code was gathered at all. With an empty text, each check for something heavy below
  // would pass.
  expect(code).toContain("Session log");
  for (const heavy of [
    "recharts-wrapper",
    "ZodError",
    "cm-editor",
    "excalidraw-container",
    "Your first week",
    "InferenceSession",
  ]) {
    // Compares a boolean, so that a failure names the heavy part and doesn't print the whole code.
    expect(code.includes(heavy), heavy).toBe(false);
  }

  await page.keyboard.press("Control+k");
  await page.getByRole("combobox").fill("mistral large");
  // The account's keys arrive while the palette is open.
  await expect(page.getByRole("option", { name: "Search History for “mistral large”" })).toBeVisible();
  releaseKeys();
  await page
    .getByRole("option", { name: /^Mistral Large/ })
    .first()
    .click();
  await askInChat(page, "Which floor is cheaper?");
  expect(vendors.questions[0]?.model).toMatch(/mistral-large/);
  await expect(
    page.getByRole("navigation", { name: "Main" }).getByRole("link", { name: /Which floor/ }),
  ).toBeVisible();
  await page.getByTitle("Open execution trace").click();
  await expect(
    page.getByRole("complementary", { name: "Inspector" }).getByText("Route to model"),
  ).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);
});

test("the palette's profile and strategy reach the vendors", async ({ page, signUp, vendors }) => {
  await signUp(page, { vendors: ["anthropic", "mistral"] });

  await page.getByRole("button", { name: "Account menu" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Advanced features" }).click();
  await page.keyboard.press("Escape");

  // Made elsewhere, after this tab has loaded its profiles.
  await callApi(page, "POST", "/v1/corvane/personas", { name: "Pirate", description: "Speak of parrots." });
  await page.keyboard.press("Control+k");
  await page.getByRole("option", { name: /^Pirate/ }).click();
  // The service has to know the choice before the question is sent, or the answer could still be
  // made with the former profile.
  await expect
    .poll(async () => {
      const { personas, active_id } = await callApi(page, "GET", "/v1/corvane/personas");
      return personas.find(({ id }: { id: string }) => id === active_id)?.name;
    })
    .toBe("Pirate");
  await runCommand(page, "Multi-perspective strategy");
  await askInChat(page, "Hello");
  const asPirate = vendors.questions.filter(({ system }) => system?.includes("Speak of parrots."));
  // Counts different models, not questions: two questions to one model make 1 and fail. Since only
  // those with the profile's text are counted, profile and strategy are proved together.
  expect(new Set(asPirate.map(({ model }) => model)).size).toBeGreaterThan(1);
});

test("the chat in its frame can be read in every theme", async ({ page, signUp }) => {
  test.slow();
  await signUp(page, { vendors: ["mistral"] });
  await askInChat(page, "Hello");
  await page.getByTitle("Open execution trace").click();
  // The set drops ids that stand in both lists, so no theme is walked twice.
  for (const themeId of new Set([...THEMES, ...TOKEN_THEMES].map(({ id }) => id))) {
    // Speaks as another tab would. A channel doesn't hear its own messages, but others of that
    // name do, even in the same page.
    await page.evaluate(
      (id) => new BroadcastChannel("dw_theme_sync").postMessage({ type: "appearance", themeId: id }),
      themeId,
    );
    await expect(page.locator("html")).toHaveAttribute("data-theme", themeId);
    expect(await findBarriers(page), themeId).toEqual([]);
  }
});

test("help takes Ctrl+K for its search, and the Ask widget cites its articles", async ({ page, signUp }) => {
  await signUp(page);
  await page.getByRole("textbox", { name: "Message" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.getByRole("dialog", { name: "Command palette" }).waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await page.keyboard.press("Escape");
  await page.goto("/app/help/dwp-format#tips");
  await expect(page.getByRole("heading", { name: "Tips" })).toBeInViewport();
  await page.keyboard.press("Control+k");
  await expect(page.getByRole("searchbox", { name: "Search articles" })).toBeFocused();
  await expect(page.getByRole("dialog")).toHaveCount(0);

  await page.getByRole("button", { name: "Ask Corvane", exact: true }).click();
  // Types to whatever has the focus, so the widget has to put it into its field when it opens. The
  // line break is the Enter that sends the question.
  await page.keyboard.type("I forgot my passphrase\n");
  const citation = page.getByRole("link", { name: "Common issues →" });
  await citation.waitFor();
  expect(await findBarriers(page)).toEqual([]);
  await citation.click();
  await expect(page).toHaveURL("/app/help/common-issues");
});

test("on a phone the sidebar is a drawer and the inspector a sheet", async ({ page, signUp }) => {
  await signUp(page);
  await page.setViewportSize({ width: 390, height: 800 });
  await page.getByRole("button", { name: "Open menu" }).click();
  await page.getByRole("button", { name: "Account menu" }).click();
  expect(await findBarriers(page)).toEqual([]);
  await page.getByRole("menuitem", { name: "Help" }).click();
  await expect(page.getByRole("dialog")).toHaveCount(0);
  await expect(page).toHaveTitle("Help — Corvane");
  // Anything that sticks out sideways would make this number larger than the window's 390.
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(390);

  await page.getByRole("button", { name: "New chat" }).click();
  await page.getByRole("textbox", { name: "Message" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.getByRole("option", { name: "Session log" }).click();
  // The inspector is a dialog here, while in the wide window above it is a complementary region.
  await expect(page.getByRole("dialog", { name: "Inspector" }).getByText("Session log")).toBeVisible();
  expect(await findBarriers(page)).toEqual([]);

  const title = "Invoices of the farm, its shop and the two holiday flats";
  const { project } = await callApi(page, "POST", "/v1/projects", { title });
  await callApi(page, "POST", `/v1/projects/${project.id}/activate`);
  await page.reload();
  await page.getByText(title).waitFor();
  // The long title must not squeeze the button beside it: it keeps its 44 pixels. A button without
  // a box gives undefined, which fails too.
  expect((await page.getByRole("button", { name: "New chat" }).boundingBox())?.width).toBe(44);
});

test("legal and glossary pages open without an account", async ({ page }) => {
  // `/dpa` has to stay last, because the link that is clicked after the loop is on that page.
  for (const path of ["/terms", "/refunds", "/privacy", "/docs/concepts/budgets", "/dpa"]) {
    await page.goto(path);
    await expect(
      page.getByText(path.startsWith("/docs") ? "Hard cap" : "This is a sample text."),
    ).toBeVisible();
    expect(await findBarriers(page), path).toEqual([]);
  }
  await page.getByRole("link", { name: "listed sub-processors" }).click();
  await expect(page.getByRole("heading", { name: /^7\. Where data is stored/ })).toBeInViewport();
});
