/*
 * Pins down how a vendor's stop reason decides whether partial text comes back with a note or is
 * given up.
 */
import { expect, test } from "vitest";
import { finishAnswer } from "./providers.ts";

test("a cut answer says so below its open code block, and one that ended in an error fails", () => {
  const received = { refusal: "", sources: [] };
  expect(finishAnswer("anthropic", { ...received, text: "```js\nlet a", stopReason: "max_tokens" })).toBe(
    "```js\nlet a\n```\n\n*This answer is cut off. It reached the length limit.*",
  );
  // The call is wrapped because finishAnswer throws synchronously, before expect could receive a
  // value.
  expect(() => finishAnswer("cohere", { ...received, text: "Half", stopReason: "ERROR" })).toThrow(
    "Cohere broke off its answer: ERROR",
  );
});
