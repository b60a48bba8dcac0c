/*
 * Holds a paid and a free question to a spent cap; each check is wrapped in a function, so that
 * `expect` can catch the refusal.
 */
import { expect, test } from "vitest";
import type { BlockingCap } from "#common/api/usage/desktop.ts";
import { requireWithinLimits } from "./spendingLimits.ts";

test("a used-up limit of money leaves the models that cost nothing, one of tokens does not", () => {
  const check = (metric: BlockingCap["metric"], expectedUsd: number) => () => {
    const used = { metric, used: 5, block_at: 5, since: Date.now(), lets_last_call_pass: false };
    const cap: BlockingCap = { ...used, limit: "rule", label: "your monthly budget", period: "monthly" };
    requireWithinLimits({ per_message_usd: null, on_limit: "ask", caps: [cap] }, expectedUsd, false);
  };
  expect(check("cost_usd", 0.01)).toThrow("which is used up");
  // With 5 of 5 used, a cost of 0 skips the money cap before `isUsedUp` is asked.
  expect(check("cost_usd", 0)).not.toThrow();
  expect(check("tokens", 0)).toThrow("which is used up");
});
