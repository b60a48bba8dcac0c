import { expect, test } from "vitest";
import { parseProviderResponse } from "./providers.ts";

test("a cut answer says so below its open code block, and one that ended in an error fails", () => {
  const cut = { content: [{ type: "text", text: "```js\nlet a" }], stop_reason: "max_tokens" };
  expect(parseProviderResponse("anthropic", cut)).toBe(
    "```js\nlet a\n```\n\n*This answer is cut off. It reached the length limit.*",
  );
  const broken = { message: { content: [{ type: "text", text: "Half" }] }, finish_reason: "ERROR" };
  expect(() => parseProviderResponse("cohere", broken)).toThrow("Cohere broke off its answer: ERROR");
});
