import { expect, test } from "vitest";
import { createFileRecall } from "./fileRecall.ts";

test("while many files are still entered, a follow-up waits no longer for them than another question", async () => {
  const waits: number[] = [];
  /** Very many files that are still entered: each search waits as long as it may. */
  const index = {
    owe() {},
    async choose(_question: string, _read: unknown, patienceMs = 0) {
      waits.push(patienceMs);
      return [];
    },
  };
  const { choose } = createFileRecall(async () => [], index);
  const measure = async (...earlier: string[]) => {
    waits.length = 0;
    const messages = earlier.map((content) => ({ role: "user", content }) as const);
    await choose("And in total?", messages);
    return waits.reduce((sum, one) => sum + one, 0);
  };
  expect(await measure("Who won?", "And why?", "By how much?")).toBe(await measure());
});
