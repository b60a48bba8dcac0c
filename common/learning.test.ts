/*
 * Checks how the ratings of several arms become one summary per task class, and at which counts
 * the stage changes.
 */
import { expect, test } from "vitest";
import { convergenceStage, summarizeBanditStates } from "./learning.ts";

test("a task class counts the samples of all its arms and prefers the first of the best", () => {
  // 12 + 3 - 2 and 12 + 2 - 2 make 25; missing counts stand for 1 each, which gives 0.
  expect(
    summarizeBanditStates([
      { task_class: "code", arm_id: "openai:gpt-4o", alpha: 12, beta: 3 },
      { task_class: "chat", arm_id: "google:gemini" },
      { task_class: "code", arm_id: "anthropic:claude", alpha: 12, beta: 2 },
    ]),
  ).toEqual([
    { task_class: "code", n: 25, state: "converging", preferred_arm: "openai:gpt-4o" },
    { task_class: "chat", n: 0, state: "exploring", preferred_arm: "google:gemini" },
  ]);
  expect([19, 20, 49, 50].map(convergenceStage)).toEqual(["exploring", "converging", "converging", "locked"]);
});
