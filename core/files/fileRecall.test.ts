import { expect, test, vi } from "vitest";
import { createFileRecall } from "./fileRecall.ts";

const waits = vi.hoisted((): number[] => []);
/** Very many files that are still entered: each search waits as long as it may. */
vi.mock("#node/recall/textRecall.ts", () => ({
  createTextRecall: () => ({
    choose: async (_question: string, _read: unknown, patienceMs: number) => {
      waits.push(patienceMs);
      return [];
    },
  }),
}));

test("while many files are still entered, a follow-up waits no longer for them than another question", async () => {
  const { choose } = createFileRecall(async () => []);
  const measure = async (...earlier: string[]) => {
    waits.length = 0;
    const messages = earlier.map((content) => ({ role: "user", content }) as const);
    await choose("And in total?", messages);
    return waits.reduce((sum, one) => sum + one, 0);
  };
  expect(await measure("Who won?", "And why?", "By how much?")).toBe(await measure());
});
