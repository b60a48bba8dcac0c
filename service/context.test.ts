/*
 * Checks that a limit taken while `Date.now` ran a day ahead asks for a minute's wait, not a
 * day's.
 */
import { expect, test, vi } from "vitest";
import type { Database } from "#node/database.ts";
import { createContext } from "./context.ts";
import { createRateLimits } from "./services/rateLimits.ts";

test("a clock that was a day ahead keeps nobody from trying again once it is set right", () => {
  // Without a `now` here, `steadyNow` counts by `performance`, which the mocked `Date.now` doesn't
  // touch.
  const { context } = createContext({
    db: {} as Database,
    webOrigin: "http://127.0.0.1:4000",
    webFolder: "",
  });
  const limits = context.use(createRateLimits);
  const ahead = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 24 * 3_600_000);
  limits.take("sign in", 1);
  ahead.mockRestore();
  expect(() => limits.take("sign in", 1)).toThrow("Wait a minute and");
});
