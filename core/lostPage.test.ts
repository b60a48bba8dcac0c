/*
 * Takes one window through four losses of its page on a fake shell with a hand-set clock, counting
 * reloads, questions and closed windows.
 */
import { expect, test, vi } from "vitest";
import { bringBackLostPage } from "./lostPage.ts";
import { createFakeShell } from "./shell/testing/fakeShell.ts";

test("a lost page comes back once by itself; after that the user decides", async () => {
  let now = 0;
  const shell = createFakeShell();
  const window = shell.openWindow();
  const reload = vi.spyOn(window, "reload").mockRejectedValue(new Error("lost again"));
  bringBackLostPage(window, { shell, now: () => now });
  const lose = async (after: number) => {
    now += after;
    window.fireWindow("page-gone");
    await new Promise((done) => setImmediate(done));
    return [reload.mock.calls.length, shell.dialogs.length, window.destroyed()];
  };
  expect(await lose(0)).toEqual([1, 0, false]);
  // The 90 s since the first loss exceed the 60 s limit, so nobody is asked; the next gap is only
  // 2 s.
  expect(await lose(90_000)).toEqual([2, 0, false]);
  shell.answers.warning = 1;
  expect(await lose(2_000)).toEqual([3, 1, false]);
  shell.answers.warning = 0;
  expect(await lose(2_000)).toEqual([3, 2, true]);
});
