import { expect, test } from "vitest";
import { replaceRuns } from "./unescapedRuns.ts";

test("a code that was found with its line's number gets a placeholder of its own", () => {
  expect(replaceRuns("2→1a2b3-c4d5e", (run) => `[${run}]`)).toBe("2→[1a2b3-c4d5e]");
});
