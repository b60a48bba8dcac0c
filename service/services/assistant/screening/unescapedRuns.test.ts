import { expect, test } from "vitest";
import { replaceRuns } from "./unescapedRuns.ts";

test("a code that was found with its line's number gets a placeholder of its own", () => {
  expect(replaceRuns("2→1a2b3-c4d5e", (run) => `[${run}]`)).toBe("2→[1a2b3-c4d5e]");
});

test.each([
  // In a shell and in settings of containers, what follows a dollar sign is a variable's name.
  ["Hf$92kLs!x", "[Hf]$[92kLs!x]"],
  ["tom&jerry &amp; &#39;co", "[tom]&[jerry] &amp; &#39;[co]"],
])("a password shows the model its signs that need an escape, and no letter: %s", (password, shown) => {
  expect(replaceRuns(password, (run) => `[${run}]`)).toBe(shown);
});
