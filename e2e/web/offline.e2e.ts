/** The app without its service: a lost network, a restart, a sign-out that nobody hears, and its caches. */
import type { Page } from "@playwright/test";
import { PASSWORD } from "#tests/accountKeys.ts";
import { untilWorkerControls } from "../cloudService.ts";
import { callApi, expect, test } from "./fixtures.ts";

// These tests need the worker: with the service stopped, nothing else could answer a reload or a
// navigation.
test.use({ serviceWorkers: "allow" });

const nav = (page: Page) => page.getByRole("navigation", { name: "Main" });
const messageBox = (page: Page) => page.getByRole("textbox", { name: "Message" });
const lost = (page: Page) => page.locator("#offline-banner");

/**
 * The trace button marks an answer that has arrived. With an earlier answer on the page `last()`
 * could be satisfied by that one at once, so this suits the first question of a conversation, as
 * both callers use it.
 */
async function askInChat(page: Page, prompt: string) {
  await messageBox(page).fill(prompt);
  await page.keyboard.press("Enter");
  await page.getByTitle("Open execution trace").last().waitFor();
}

/** The worker has the code of all pages, and this browser the latest conversation. */
const untilKept = (page: Page, address: string) =>
  expect
    .poll(() =>
      page.evaluate(async (name) => {
        // No version is given, so the database opens at whatever version it has.
        const database = await new Promise<IDBDatabase>((resolve) => {
          const request = indexedDB.open("corvane-device");
          request.onsuccess = () => resolve(request.result);
        });
        // `getKey` yields undefined when there is no such entry. For an address ending in
        // `?thread=abc` the key looked up is `kept:conversation:abc`.
        const key = await new Promise((resolve) => {
          const request = database.transaction("kv").objectStore("kv").getKey(`kept:conversation:${name}`);
          request.onsuccess = () => resolve(request.result);
        });
        // Each poll opens its own connection; one left open could block a later upgrade or
        // deletion of the database.
        database.close();
        return navigator.serviceWorker.controller?.state === "activated" && key !== undefined;
      }, new URL(address).searchParams.get("thread")),
    )
    .toBe(true);

/**
 * The pattern has no trailing wildcard, so the address must end in /login, without a query.
 */
async function signOut(page: Page) {
  await page.getByRole("button", { name: "Account menu" }).click();
  await page.getByRole("menuitem", { name: "Sign out" }).click();
  await page.waitForURL("**/login");
}

test("without the service the frame, its pages and the last conversation open, and what is typed waits", async ({
  page,
  signUp,
  service,
}) => {
  await signUp(page, { vendors: ["mistral"] });
  await askInChat(page, "What is a quay?");
  await untilKept(page, page.url());
  // The list of conversations has to show this one before the service stops, since the link is
  // used offline further down.
  await expect(nav(page).getByRole("link", { name: "What is a quay?" })).toBeVisible();
  await service.stop();

  await page.reload();
  await expect(lost(page)).toContainText("Corvane can't be reached");
  await expect(page.getByText("This is a sample answer").first()).toBeVisible();
  // This draft stays unsent while the loop below leaves the chat for four other pages; it must be
  // in the box again on return.
  await messageBox(page).fill("And what is a jetty?");
  for (const name of ["History", "Projects", "Library", "Agents"]) {
    await nav(page).getByRole("link", { name, exact: true }).click();
    await expect(page.getByRole("heading", { level: 1, name })).toBeVisible();
  }
  await nav(page).getByRole("link", { name: "What is a quay?" }).click();
  await page.getByRole("link", { name: "Continue in Corvane" }).click();
  await expect(messageBox(page)).toHaveValue("And what is a jetty?");

  await service.start();
  await expect(lost(page)).toBeHidden();
  // Sent only after the banner has gone. The count of two is the answer from before the stop plus
  // this one.
  await messageBox(page).press("Enter");
  await expect(page.getByTitle("Open execution trace")).toHaveCount(2);
});

test("a page that this browser has never had leaves the frame standing, and opens when the service is back", async ({
  page,
  signUp,
  service,
}) => {
  await signUp(page);
  await messageBox(page).fill("Half a thought");
  // The names are read while the service still runs, to compare with after the failed page load.
  // `ready` resolves only once there is an active worker.
  const cacheNames = await page.evaluate(() => navigator.serviceWorker.ready.then(() => caches.keys()));
  await service.stop();
  // `pushState` fires no event of its own, so `popstate` is dispatched by hand for the app to
  // notice the new address. A `goto` would load a new document and lose the running frame that
  // this test is about.
  await page.evaluate(() => {
    history.pushState({}, "", "/app/admin/metrics");
    dispatchEvent(new PopStateEvent("popstate"));
  });
  await expect(page.getByText("this browser does not have the page yet")).toBeVisible();
  await expect(lost(page)).toBeVisible();
  await expect(nav(page)).toBeVisible();
  await expect(page.getByText(/Updating/)).toHaveCount(0);
  // `arrayContaining` permits additional caches but fails if one of the earlier ones has been
  // removed.
  expect(await page.evaluate(() => caches.keys())).toEqual(expect.arrayContaining(cacheNames));

  // Nothing is clicked or reloaded here: the page that could not load has to open by itself.
  await service.start();
  await expect(page.getByRole("heading", { name: "KPI Dashboard" })).toBeVisible();
  await nav(page).getByRole("link", { name: "Chat" }).click();
  await expect(messageBox(page)).toHaveValue("Half a thought");
});

test("a browser that knows nobody says that the service is gone, and goes on when it is back", async ({
  page,
  service,
}) => {
  await page.goto("/login");
  // Without a worker in control, the navigation after the stop would end in the browser's own
  // error page.
  await untilWorkerControls(page);
  await service.stop();
  await page.goto("/app/chat");
  await expect(page.getByRole("heading", { name: "Corvane can't be reached" })).toBeVisible();
  await service.start();
  await page.waitForURL(/\/(login|register)/);
});

test("who comes from a public page is still signed in", async ({ page, signUp }) => {
  await signUp(page);
  await page.goto("/terms");
  await page.getByRole("link", { name: "Back to app" }).click();
  await expect(nav(page)).toBeVisible();
});

test("a sign-out leaves nothing on any tab or in storage, also when the service does not hear it", async ({
  page,
  context,
  signUp,
  service,
}) => {
  const { id, email } = await signUp(page, { vendors: ["mistral"] });
  await askInChat(page, "My secret plan");
  await untilKept(page, page.url());
  // A page of the same context shares cookies, storage and worker with the first, as a second tab
  // does. Its draft below is something the tab that signs out did not write itself.
  const other = await context.newPage();
  await other.goto(page.url());
  await expect(nav(other).getByRole("link", { name: "My secret plan" })).toBeVisible();
  await messageBox(other).fill("A secret draft");

  await service.stop();
  await signOut(page);
  await other.waitForURL("**/login");
  // The title is checked as well as the text, since it could still name the conversation. Then
  // each tab tries the chat again and must be sent to the login with the service still down.
  for (const tab of [page, other]) {
    await expect(tab.getByText(/secret/i)).toHaveCount(0);
    await expect(tab).toHaveTitle("Corvane");
    await tab.goto("/app/chat");
    await tab.waitForURL("**/login**");
  }

  /** Everything that the browser holds, as text. */
  const stored = () =>
    page.evaluate(async () => {
      // Spreading the storages copies their entries into plain objects. `document.cookie` shows
      // only cookies that scripts may read, so HttpOnly ones are not covered by this check.
      const found: unknown[] = [{ ...localStorage }, { ...sessionStorage }, document.cookie];
      for (const { name = "" } of await indexedDB.databases()) {
        const database = await new Promise<IDBDatabase>((resolve) => {
          const request = indexedDB.open(name);
          request.onsuccess = () => resolve(request.result);
        });
        for (const name of database.objectStoreNames) {
          const store = database.transaction(name).objectStore(name);
          // Both requests are made before the first await, because a transaction with nothing
          // pending closes itself. Results arrive in the order of the requests, so the second
          // handler is still attached in time.
          for (const request of [store.getAllKeys(), store.getAll()])
            found.push(
              await new Promise((resolve) => {
                request.onsuccess = () => resolve(request.result);
              }),
            );
        }
        database.close();
      }
      // Only the addresses of cached requests are collected, not the cached bodies.
      for (const name of await caches.keys())
        found.push((await (await caches.open(name)).keys()).map(({ url }) => url));
      return JSON.stringify(found);
    });
  // Polled because the clearing may still be running when the login page shows. The broad pattern
  // goes first; the single read below then looks for each trace by name.
  await expect
    .poll(stored)
    .not.toMatch(new RegExp(`draft:|outbox:|kept:|wrapped|dw_vault|dw_last_user|${id}`));
  const left = await stored();
  for (const trace of [id, email, "secret", "thread"]) expect(left, trace).not.toContain(trace);

  await page.reload();
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  await service.start();
  // The cookies are still there; the service hears of the sign-out before anybody gets in with them.
  await page.goto("/app/chat");
  await page.waitForURL("**/login**");
  // The `dw_signing_out` entry has to vanish once the service can be told of the sign-out. Only
  // then is the session tested below.
  await expect.poll(() => page.evaluate(() => localStorage.getItem("dw_signing_out"))).toBeNull();
  // `page.request` sends the cookies of this browser context, so a 401 means that the service
  // itself no longer accepts the session.
  expect((await page.request.get("/api/v1/auth/me")).status()).toBe(401);
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill(PASSWORD);
  await page.getByRole("button", { name: "Sign in", exact: true }).click();
  // The sign-out emptied the browser and not the account: the conversation comes back from the
  // service.
  await expect(nav(page).getByRole("link", { name: "My secret plan" })).toBeVisible();
  expect((await callApi(page, "GET", "/v1/auth/me")).user.id).toBe(id);
});

test("deleting the account empties the other tabs as well", async ({ page, context, signUp }) => {
  await signUp(page);
  const other = await context.newPage();
  await other.goto("/app/chat");
  await expect(nav(other)).toBeVisible();
  await page.goto("/app/settings/data");
  await page.getByPlaceholder("DELETE").fill("DELETE");
  await page.getByRole("button", { name: "Permanently delete my account" }).click();
  await expect(page.getByText("Your account was deleted.")).toBeVisible();
  // The other tab is not touched after the deletion, so it must learn of it by itself.
  await expect(nav(other)).toHaveCount(0);
});

test("a long text from the share sheet is there to be saved", async ({ page, signUp }) => {
  await signUp(page);
  await untilWorkerControls(page);
  // The repeated piece has 11 characters, which makes 11,000. In the address `Ź` and `ł` take six
  // characters each, so a piece grows to 21 and the query to over 21,000. "Koniec" at the end
  // shows that nothing was cut off.
  const text = `${"Źle spała. ".repeat(1_000)}Koniec`;
  await page.goto(`/app/share-target?${new URLSearchParams({ text })}`);
  await expect(page.getByLabel("Shared Text / Transcript")).toHaveValue(/Koniec$/);
});

test("a new tab clears the caches of earlier releases, and no others", async ({ page, context }) => {
  await page.goto("/terms");
  await untilWorkerControls(page);
  const own = await page.evaluate(() => caches.keys());
  // One name stands for an earlier release and must go; the other shares just the `dw-` prefix and
  // must stay. The empty `then` keeps the Cache objects from being returned to the test.
  await page.evaluate(() =>
    Promise.all(["dw-shell-old", "dw-entity-model"].map((name) => caches.open(name))).then(() => {}),
  );
  await (await context.newPage()).goto("/terms");
  // `caches.keys()` lists names in the order of their creation, so the added cache comes after the
  // page's own.
  await expect.poll(() => page.evaluate(() => caches.keys())).toEqual([...own, "dw-entity-model"]);
});
