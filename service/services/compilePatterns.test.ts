/*
 * A search that throws on a sample text rejects the promise here.
 */
import { expect, test } from "vitest";
import { compilePatterns } from "./compilePatterns.ts";

test("each pattern can be compiled before somebody's text needs it", async () => {
  await expect(compilePatterns()).resolves.toBeUndefined();
});
