import { expect, test } from "vitest";
import { shapePrompt } from "./shapePrompt.ts";

test("a blank excerpt is left out, and the numbers of the others close up", () => {
  const { prompt, sourceCount } = shapePrompt({ question: " Why? ", excerpts: ["Geese", " \n", "Swans"] });
  expect(sourceCount).toBe(2);
  expect(prompt.split("\n\n").slice(2)).toEqual([
    '<memory-context>\n<memory-excerpt index="1">Geese</memory-excerpt>\n<memory-excerpt index="2">Swans</memory-excerpt>\n</memory-context>',
    "<user-question>Why?</user-question>",
  ]);
});

test.each([
  [{ question: " " }, "question must be a non-empty string"],
  [{ question: "Why?", excerpts: "Geese" }, "excerpts must be an array of strings"],
  [{ question: "Why?", excerpts: ["Geese", null] }, "excerpts must be an array of strings"],
])("%j is refused", (given, reason) => expect(() => shapePrompt(given as never)).toThrow(reason));
