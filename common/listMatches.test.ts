/*
 * Holds `listMatches` to the results of `matchAll`, and makes sure that hiding details in any of
 * the three modes gets by without `matchAll`.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { listMatches } from "./listMatches.ts";
import { createPseudonyms } from "./redaction/pseudonyms.ts";

test("the same matches are listed as by the language's own way, also empty ones and within each other", () => {
  const text = "Ada 🦆 und Ben, 12 🦆🦆";
  for (const pattern of [/\p{L}+/gu, /\d*/g, /\d*/gu, /(?<=🦆)/gu, /x/g, /(?<word>[A-Z])/dg]) {
    expect([...listMatches(text, pattern)]).toEqual([...text.matchAll(pattern)]);
    // The inner listing runs to its end between two steps of the outer one, on the same pattern
    // object. The outer one must keep its own position, so every inner count equals the number of
    // outer steps.
    const inner = Array.from(listMatches(text, pattern), () => [...listMatches(text, pattern)].length);
    expect(inner).toEqual(inner.map(() => inner.length));
  }
  expect(() => [...listMatches(text, /a/)]).toThrow(TypeError);
});

test("what hides details keeps its patterns, which would have to be compiled anew", () => {
  const listAnew = vi.spyOn(String.prototype, "matchAll");
  onTestFinished(() => listAnew.mockRestore());
  const text = `My password is Sunflower77! My card: 4111 1111 1111 1111, ada@example.org, the door code is 4711.
api_key = "sk-abcdef0123456789abcdef0123456789", passwords: a1b2c3d4, e5f6g7h8`;
  for (const mode of ["secrets", "balanced", "strict"] as const) createPseudonyms(mode).hide(text);
  expect(listAnew).not.toHaveBeenCalled();
});
