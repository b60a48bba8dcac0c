/**
 * `test` for the roads: what a new user does from the first screen to the last, through the screens alone. It adds
 * computers with the real window and daemon to the web app's `page`, `service` and `vendors`.
 * With `CORVANE_PICTURES=<folder>` a road leaves a picture of each step there.
 */
import { basename, join } from "node:path";
import type { Page } from "@playwright/test";
import { freePort } from "../cloudService.ts";
import { type Computer, createRoom, vendorsAt } from "../computers.ts";
import { test as base, expect } from "../web/fixtures.ts";

export { callApi, findBarriers } from "../web/fixtures.ts";
export { expect };

interface Fixtures {
  room: Awaited<ReturnType<typeof createRoom>>;
  /** Starts a new computer, and signs its window in through `browser`, which is signed in already. */
  signInWindow(browser: Page, name?: string): Promise<Computer>;
  /** Names a step in the report; its picture is that of `page` at the step's end. */
  step<T>(title: string, page: Page, run: () => Promise<T>): Promise<T>;
}

export const test = base.extend<Fixtures>({
  // biome-ignore lint/correctness/noEmptyPattern: Playwright reads a fixture's needs from this pattern.
  room: async ({}, use) => {
    const room = await createRoom();
    await use(room);
    await room.end();
  },

  signInWindow: ({ service, vendors, room }, use) =>
    use(async (browser, name = "ada") => {
      const computer = await room.startSignIn({ name, env: vendorsAt(vendors) }, service.port);
      await browser.goto(computer.address);
      await browser.getByRole("button", { name: "Authorize" }).click();
      await expect(computer.page.getByRole("button", { name: "Chat", exact: true }).first()).toBeVisible();
      return computer;
    }),

  // biome-ignore lint/correctness/noEmptyPattern: as above.
  step: ({}, use, info) => {
    const folder = process.env.CORVANE_PICTURES;
    let count = 0;
    return use((title, page, run) =>
      base.step(title, async () => {
        const name = `${basename(info.file, ".e2e.ts")}-${String(++count).padStart(2, "0")}.png`;
        try {
          return await run();
        } finally {
          if (folder) await page.screenshot({ path: join(folder, name), animations: "disabled" });
        }
      }),
    );
  },
});

/** For roads on which the application starts the service itself, on `port`. */
export const testWithOwnService = test.extend<{ port: number }>({
  // biome-ignore lint/correctness/noEmptyPattern: as above.
  port: async ({}, use) => use(await freePort()),
  baseURL: ({ port }, use) => use(`http://127.0.0.1:${port}`),
});
