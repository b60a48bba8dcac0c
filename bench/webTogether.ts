/** Working together in the web app: many cursors over a large whiteboard, and typing in a long room. */

import { execFileSync } from "node:child_process";
import type { BrowserContext, Page } from "@playwright/test";
import { invite, refuseAnalytics, signIn, startCloudService } from "#e2e/cloudService.ts";
import { testKeys } from "#tests/accountKeys.ts";
import { compareReported, type Row } from "./row.ts";
import { launchChromium } from "./web/chromium.ts";
import { compareKeyToPaint } from "./web/keyToPaint.ts";

/**
 * Signs an account up on a fresh service and measures two shared places in one browser context.
 * For the whiteboard, cursor messages are handed straight to the page's own socket handler, and
 * the frames are compared with moving bare elements. For the rooms, one with 5,000 entries and one
 * with none are opened side by side, and compareKeyToPaint types into both. The whiteboard's page
 * is closed before the rooms open, so it does not slow them.
 */
const EMAIL = "ada@example.org";
/**
 * Puts /api before the path and returns the parsed answer. page.request shares the context's
 * cookies, so once the account is signed in, these calls are made in its name.
 */
const post = async (page: Page, path: string, data: object) =>
  (await page.request.post(`/api${path}`, { data })).json();

/** Runs in the page. Each frame moves 20 cursors through the page's socket, or else 20 bare elements. */
const TIME_FRAMES = `async (isBare) => {
  window.bare ??= Array.from({ length: 20 }, () => {
    const element = document.body.appendChild(document.createElement("div"));
    element.style.cssText = "position:fixed;top:0;left:0;will-change:transform";
    element.textContent = "Somebody";
    return element;
  });
  let total = 0;
  for (let frame = 0; frame < 30; frame++) {
    const moves = bare.map((_, at) => ({ type: "cursor", user_id: "u" + at, name: "Somebody", x: at * 30 + frame, y: frame * 9 }));
    const messages = moves.map((move) => ({ data: JSON.stringify(move) }));
    await new Promise(requestAnimationFrame);
    const began = performance.now();
    if (isBare) moves.forEach(({ x, y }, at) => (bare[at].style.transform = "translate(" + x + "px," + y + "px)"));
    else for (const message of messages) boardSocket.onmessage(message);
    await new Promise((painted) => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = painted;
      port2.postMessage(null);
    });
    total += performance.now() - began;
  }
  return total / 30;
}`;

async function measureCursors(page: Page): Promise<Row> {
  const { id } = await post(page, "/v1/whiteboards", { title: "Large" });
  // Must be in place before the page loads, since it can catch only sockets that are opened later.
  // The new class extends the browser's own WebSocket, so the connection works as before, and
  // boardSocket holds the newest one for TIME_FRAMES.
  await page.addInitScript(
    "window.WebSocket = class extends WebSocket { constructor(url) { super(url); window.boardSocket = this; } }",
  );
  await page.goto(`/app/whiteboard/${id}`);
  await page.getByText("live", { exact: true }).waitFor();
  // Clicks inside the page in a single call, which spares 300 trips between this process and the
  // browser.
  await page.getByRole("button", { name: "Sticky" }).evaluate((button: HTMLElement) => {
    for (let block = 0; block < 300; block++) button.click();
  });
  // Counted from zero, this is the 300th block, so no frame is timed over a board that is still
  // filling.
  await page.locator(".board-block").nth(299).waitFor();
  // TIME_FRAMES is text, so the call is put together as text too: (async (isBare) => …)(true)
  // moves the bare elements, and false goes through the socket.
  const time = (isBare: boolean) => () => page.evaluate<number>(`(${TIME_FRAMES})(${isBare})`);
  return compareReported(
    "Whiteboard: a frame of 20 cursors over 300 blocks / of 20 bare elements",
    2,
    time(false),
    time(true),
  );
}

async function openRoom(context: BrowserContext, entries: number) {
  const page = await context.newPage();
  const { space } = await post(page, "/v1/rooms/spaces", { name: "Space" });
  const { room } = await post(page, `/v1/rooms/spaces/${space.id}/rooms`, { name: "Room" });
  const contents = Array(100).fill("The joists carry readers, but not the stacks.");
  // Entries go in hundreds: 5,000 take 50 requests, and 0 takes none, which leaves the room empty.
  for (let posted = 0; posted < entries; posted += 100)
    await post(page, "/v1/people/POST_ROOM_ENTRIES", { roomId: room.id, contents });
  await page.goto(`/app/rooms/${space.id}/${room.id}`);
  // Waits until the log is shown, so that typing does not compete with the room's first load.
  await page.locator("[role=log]").waitFor();
  return page.locator("textarea[aria-label=Message]");
}

export async function run(): Promise<Row[]> {
  // Builds the app first, so the run measures the present source and not an older build.
  execFileSync(process.execPath, ["tools/build.mjs", "web", "cloud"]);
  const service = await startCloudService();
  const browser = await launchChromium();
  try {
    const context = await browser.newContext({ baseURL: service.origin, serviceWorkers: "block" });
    await context.route("https://huggingface.co/**", (route) => route.abort());
    await refuseAnalytics(context);
    const page = await context.newPage();
    await invite(page, service.origin, EMAIL);
    // The account has to exist before the sign-in form can be used, and the proof comes from the
    // same test keys.
    await post(page, "/v1/auth/register", { email: EMAIL, ...(await testKeys()).proof });
    await page.goto("/login");
    await signIn(page, EMAIL);
    await page.waitForURL("**/app/**");
    const cursors = await measureCursors(page);
    await page.close();
    // The rooms are filled and opened one after the other, and both are ready before the first key
    // is pressed.
    const [full, empty] = [await openRoom(context, 5_000), await openRoom(context, 0)];
    return [cursors, await compareKeyToPaint("Room: key to paint, 5,000 entries / none", full, empty)];
  } finally {
    // The browser goes first, so that no page is still connected when the service ends, even after
    // a failure.
    await browser.close();
    await service.end();
  }
}
