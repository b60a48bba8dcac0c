/*
 * Fills one board with a permitted listener and 10,000 refused ones, then tells one event. The
 * permitted one hears it and each departure, 1 + 10,000 = 10,001, without overflowing the stack.
 */
import { expect, test } from "vitest";
import { createFollowers } from "./followers.ts";

test("however many lose their right at once, who stays hears of each one's leaving", () => {
  const followers = createFollowers((accountId) => accountId === "ada");
  let heard = 0;
  for (const accountId of ["ada", ...Array<string>(10_000).fill("ben")]) {
    let close = () => {};
    followers.follow(
      "board",
      { accountId, deviceId: accountId },
      { send: () => void heard++, onClose: (listener) => (close = listener), end: () => close() },
      () => followers.tell("board", { left: true }),
    );
  }
  followers.tell("board", {});
  expect(heard).toBe(10_001);
});
