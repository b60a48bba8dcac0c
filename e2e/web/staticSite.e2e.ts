/** The built web app as a site of its own: its public pages, offline, across a new version, and in the desktop's frame. */
import { readFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join } from "node:path";
import { expect, type Page, test } from "@playwright/test";
import { PRODUCTION_CSP } from "#core/mainWindow.ts";
import { createOrigins } from "#desktop/shell/origin.ts";
import { settings } from "#node/settings.ts";
import { routePlan } from "#src/lib/navigation/routePlan.ts";
import { refuseAnalytics, untilWorkerControls } from "../cloudService.ts";
import { findBarriers } from "../windowPage.ts";

// The tests of offline use and of new versions need a real service worker, so the contexts of the
// fixtures allow it. The barrier tests open their own context and block it.
test.use({ serviceWorkers: "allow" });

/**
 * The site is read from the build's output, so the app has to be built before these tests run.
 */
const SITE = join(import.meta.dirname, "../../dist/web");
/**
 * A file whose ending is not listed here goes out as application/octet-stream.
 */
const TYPES: Record<string, string> = {
  ".css": "text/css",
  ".html": "text/html",
  ".js": "text/javascript",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".webmanifest": "application/manifest+json",
  ".woff2": "font/woff2",
};

const invite = { space_name: "Harbour Library", space_type: "team", is_team: true, role: "member" };

/** Each release has another worker; the rest of the site stays the same. */
let release = "";
let server: Server;
let origin = "";

/**
 * Reads from the disk at each request. A path without a file gets index.html, so that the app's
 * own addresses load the app; a missing script or image gets that HTML too, with status 200.
 */
async function find(path: string): Promise<{ type: string; body: Buffer | string }> {
  const file = path === "/" ? "/index.html" : path;
  const body = await readFile(join(SITE, file)).catch(() => undefined);
  if (!body) return { type: "text/html", body: await readFile(join(SITE, "index.html")) };
  const type = TYPES[extname(file)] ?? "application/octet-stream";
  // The worker's version is its only such number; a release is known by it.
  const isWorker = path === "/sw.js";
  // `$&` puts the match back, so with the release "next-" a version 0123456789ab becomes
  // next-0123456789ab. Without a `g` flag only the first such number changes. That is enough for
  // the browser to see another worker.
  return { type, body: isWorker ? String(body).replace(/\b[0-9a-f]{12}\b/, `${release}$&`) : body };
}

test.beforeAll(async () => {
  server = createServer(async (request, response) => {
    const { pathname } = new URL(request.url ?? "/", "http://site");
    const isApi = pathname.startsWith("/api/");
    const { type, body } = isApi
      ? { type: "application/json", body: JSON.stringify(pathname.includes("/invites/") ? invite : {}) }
      : await find(pathname);
    // There is no service here, so the pages are seen as they are when their data can't be loaded.
    const apiStatus = pathname.endsWith("/auth/me") ? 401 : pathname.includes("/invites/") ? 200 : 404;
    // "no-cache" lets the browser keep a file but makes it ask again before each use, so a changed
    // file is noticed. What is under /local/ may not be kept at all.
    response.writeHead(isApi ? apiStatus : 200, {
      "Content-Type": type,
      "Cache-Control": pathname.startsWith("/local/") ? "no-store" : "no-cache",
    });
    response.end(body);
  });
  // Port 0 lets the system choose a free one. It is known only once the server listens, so
  // `origin` is set after this wait.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
test.afterAll(() => {
  // A connection that a browser still holds would keep the server from closing, so these are ended
  // first.
  server.closeAllConnections();
  server.close();
});

/**
 * Lists what all caches of the origin hold, as paths with their queries: `${origin}/login` becomes
 * "/login". The page has to be on the site already, because caches belong to an origin.
 */
const cachedPaths = (page: Page) =>
  page.evaluate(async () => {
    const all = await Promise.all(
      (await caches.keys()).map(async (name) => (await caches.open(name)).keys()),
    );
    return all.flat().map(({ url }) => url.replace(location.origin, ""));
  });

/** An example of every address that shows a page of its own. */
const PAGES = routePlan
  .filter(({ plan }) => plan !== "merge" && plan !== "redirect")
  .map(({ path }) => path.replace(/:\w+\??/g, "x").replace("*", "nowhere"));
const PUBLIC_PAGES = PAGES.filter((path) => !path.startsWith("/app/"));

/** Goes on as a link does, without loading the app again, until the page before has gone. */
const follow = (page: Page, path: string) =>
  page.evaluate(async (to) => {
    // `pushState` changes the address without firing an event, so the next line sends the
    // `popstate` by which the router learns of it.
    history.pushState({}, "", to);
    dispatchEvent(new PopStateEvent("popstate"));
    // The first callback still runs before the next paint, the second one after it. Otherwise the
    // heading of the page before could pass for that of the new one.
    for (const _frame of [1, 2]) await new Promise(requestAnimationFrame);
  }, path);

// Only the dark look at full width walks through every page; the other two take the public pages
// and the one with the components.
for (const [look, theme, width, pages] of [
  ["dark", "dark", 1280, PAGES],
  ["light", "light", 1280, [...PUBLIC_PAGES, "/app/__components"]],
  ["on a phone", "dark", 390, [...PUBLIC_PAGES, "/app/__components"]],
] as const) {
  test(`no page has a barrier, ${look}`, async ({ browser }) => {
    // Playwright's routes don't see requests that a service worker handles, so the worker is
    // blocked for the account's answer below to be used.
    const context = await browser.newContext({ viewport: { width, height: 844 }, serviceWorkers: "block" });
    await refuseAnalytics(context);
    // An init script runs before the page's own scripts, so the theme is there when the app first
    // looks for it.
    await context.addInitScript((mode) => localStorage.setItem("dw_theme", mode), theme);
    // The server above would answer this check with 401. Here the user is signed in and an admin,
    // for the pages under /app/.
    await context.route("**/v1/auth/me", (route) =>
      route.fulfill({ json: { user: { id: "m", isAdmin: true } } }),
    );
    const page = await context.newPage();
    await page.goto(`${origin}/app/chat`);
    for (const path of pages) {
      await follow(page, path);
      await expect(page.locator("h1").first(), path).toBeVisible();
      // What is inside a closed `details` is hidden and would go unchecked.
      await page.evaluate(() => {
        for (const details of document.querySelectorAll("details")) details.open = true;
      });
      // A soft failure lets the walk go on, so one run names the barriers of all pages. The check
      // of the width below ends the test at once.
      expect.soft(await findBarriers(page), path).toEqual([]);
      // On a phone 390 wide, content that needs 410 gives 20 and fails. A page that fits gives 0,
      // or less where a scrollbar takes some of the width.
      const overflow = await page.evaluate(() => document.documentElement.scrollWidth - innerWidth);
      expect(overflow, `${path} scrolls sideways`).toBeLessThanOrEqual(0);
    }
    await context.close();
  });
}

test("a first visit keeps its invitation, and the app opens without a network", async ({ context, page }) => {
  await refuseAnalytics(context);
  let loads = 0;
  page.on("load", () => {
    loads += 1;
  });
  await page.goto(`${origin}/invite/one-time-token`);
  await untilWorkerControls(page);
  await expect(page.getByText("Harbour Library")).toBeVisible();
  // A second load would mean that the page was loaded again when the worker took over. By then the
  // token is no longer in the address.
  expect(loads).toBe(1);
  expect(page.url()).toBe(`${origin}/invite`);

  // These addresses carry something private in their path or query, and the worker sees each of
  // them. None may turn up in a cache.
  await page.goto(`${origin}/password-reset?token=secret`);
  await page.goto(`${origin}/local/secret`);
  await page.goto(`${origin}/shared/secret`);
  await page.goto(`${origin}/login?next=/app/chats`);
  await page.evaluate(() => fetch("/tester-supplement-v1.1.html").then((reply) => reply.text()));
  const cached = await cachedPaths(page);
  // Shows that the caches are filled at all, and that the login page is kept without its query.
  // With empty caches the next check would prove nothing.
  expect(cached).toContain("/login");
  expect(cached.filter((path) => /token|secret|next|^\/api|supplement/.test(path))).toEqual([]);

  await context.setOffline(true);
  await page.goto(`${origin}/login`);
  await expect(page.getByRole("heading", { name: "Sign in" })).toBeVisible();
  // This page has not been opened in this test, so it can only come from what the worker stored
  // ahead.
  await page.goto(`${origin}/terms`);
  await expect(page.getByText("This is a sample text.")).toBeVisible();
});

test("a page that does not arrive says why, and opens when the network is back", async ({
  context,
  page,
}) => {
  await refuseAnalytics(context);
  await page.goto(`${origin}/login`);
  await untilWorkerControls(page);
  const forget = (path: string) =>
    caches
      .keys()
      .then((names) =>
        Promise.all(names.map((name) => caches.open(name).then((cache) => cache.delete(path)))),
      );
  // Takes the files of this one page out of every cache, as if they had never been fetched. The
  // rest of the app stays and can still start offline.
  for (const path of await cachedPaths(page))
    if (path.includes("/RefundPolicy")) await page.evaluate(forget, path);
  await context.setOffline(true);
  await page.goto(`${origin}/refunds`);
  await expect(page.getByText("this browser does not have the page yet")).toBeVisible();
  // Looking for it must not cost what there is.
  expect(await cachedPaths(page)).toContain("/");
  // Nothing is pressed or loaded after this: the page has to try again by itself.
  await context.setOffline(false);
  await expect(page.getByText("This is a sample text.")).toBeVisible();
});

test("a new version is offered, and put on in every tab together", async ({ context, page }) => {
  await refuseAnalytics(context);
  await page.goto(`${origin}/login`);
  await untilWorkerControls(page);
  // A second tab in the same context shares the worker and the caches with the first.
  const other = await context.newPage();
  await other.goto(`${origin}/cookies`);
  release = "next-";
  // Open pages look for it when the service is there again.
  await context.setOffline(true);
  await context.setOffline(false);
  await expect(page.getByText("A new version is available.")).toBeVisible();

  // The waits begin before the press, or a quick load could be over before anyone listens. The
  // other tab has to load too, though nobody touches it.
  const reloaded = [page, other].map((tab) => tab.waitForEvent("load"));
  await page.getByRole("button", { name: "Reload" }).click();
  await Promise.all(reloaded);
  await expect(page.getByText("A new version is available.")).toBeHidden();
  // The list has exactly one entry, so the cache of the release before is gone as well.
  expect(await page.evaluate(() => caches.keys())).toEqual([expect.stringContaining("next-")]);
});

test("the desktop's frame opens the work pages under the window's policy", async ({ page }) => {
  const frame = "https://web.corvane.example";
  const origins = createOrigins({ ...settings, rendererFolder: join(SITE, "../renderer") });
  // Each request to the frame's address is answered here by the desktop's own code, so nothing of
  // it reaches the network.
  await page.route(`${frame}/**`, async (route) => {
    const request = route.request();
    // The second argument tells a page that is being opened from the scripts, styles and other
    // files that it loads.
    const { status, headers, body } = await origins.answer(
      request.url(),
      request.resourceType() === "document",
    );
    const policy = { "Content-Security-Policy": PRODUCTION_CSP };
    await route.fulfill({ status, body, headers: { ...Object.fromEntries(headers), ...policy } });
  });
  await page.route(`${settings.apiOrigin}/**`, (route) => {
    // The API is of another origin than the frame. For requests with credentials a browser accepts
    // only the exact origin here, not "*".
    const headers = { "Access-Control-Allow-Origin": frame, "Access-Control-Allow-Credentials": "true" };
    const isCheck = route.request().url().endsWith("/v1/auth/me");
    return route.fulfill({ json: isCheck ? { user: { id: "m" } } : {}, headers });
  });
  const path = "/app/projects/p1/work/plan";
  await page.goto(`${frame}/desktop.html?path=${encodeURIComponent(path)}`);
  await expect(page.getByRole("heading", { name: "Plan" })).toBeVisible();
  // The page was opened as desktop.html with the path in its query, and must have put that path
  // into the address itself.
  expect(page.url()).toBe(frame + path);
  // Now the browser asks for the work page's own address and no longer for desktop.html, so that
  // has to be answered with a page too.
  await page.reload();
  await expect(page.getByRole("heading", { name: "Plan" })).toBeVisible();
});
