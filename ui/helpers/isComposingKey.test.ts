/*
 * Scans the raw source of the components for comparisons with "Enter" and expects a call of
 * `isComposingKey` in the same file, save for two exceptions.
 */
import { expect, test } from "vitest";

const components = import.meta.glob<string>(
  ["/src/**/*.tsx", "/renderer/src/**/*.tsx", "/ui/**/*.tsx", "!**/*.test.tsx"],
  { query: "?raw", import: "default", eager: true },
);

test("whatever answers to Enter in a text field leaves it to the input method first", () => {
  const answering = Object.entries(components).filter(([, code]) => /[!=]== "Enter"|\["Enter"/.test(code));
  expect(answering.length).toBeGreaterThan(5);
  const others = answering.flatMap(([file, code]) => (code.includes("isComposingKey(") ? [] : file));
  // Exact both ways: an exempt file that gains the call fails here too.
  expect(others).toEqual([
    // Its fields pass on no such key.
    "/src/pages/people/whiteboards/blocks/BulletBlock.tsx",
    // It has no text field.
    "/src/pages/work/agents/campus/CampusGrid.tsx",
  ]);
});
