/*
 * Pins down the words and grades that stand around a reply. Most cases are rows of a table, each
 * pairing a few message fields with the exact text expected. They run the pure helpers directly,
 * without drawing a component, so a change of wording or of a threshold shows up here first.
 */
import { expect, test } from "vitest";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { worstAgreement } from "../details/CouncilResult.tsx";
import { contextQuality } from "../details/memoryUsed.ts";
import { answerOriginParts, answerSummaryParts, answerWarnings, relativeTime } from "./labels.ts";

/**
 * Fills in the two fields a message needs, so that each row names only what it is about.
 */
const reply = (fields: Partial<ChatMessage>): ChatMessage => ({ role: "assistant", content: "", ...fields });

// 0.013 dollars are 1.3 cents and round to 1, while 0.999 is still below a dollar and so reads as
// 100 cents. A cached or local answer shows no cost. A retrieved_count of 0 wins over a
// chunk_count of 4, so no memories are mentioned.
test.each<[Partial<ChatMessage>, string]>([
  [{ usage: { cost_usd: 0 } }, ""],
  [{ usage: { cost_usd: 0.004 } }, "less than 1 cent"],
  [{ usage: { cost_usd: 0.013 } }, "about 1 cent"],
  [{ usage: { cost_usd: 0.999 } }, "about 100 cents"],
  [{ usage: { cost_usd: 2.5 } }, "about $2.50"],
  [{ usage: { cost_usd: 2.5 }, cache_hit: true }, ""],
  [{ usage: { cost_usd: 2.5 }, model: "ollama:llama3" }, "Answered by ollama:llama3"],
  [{ context_meta: { retrieved_count: 0, chunk_count: 4 }, redactions: ["email"] }, "1 item hidden"],
  [{ context_meta: { chunk_count: 4 } }, "used 4 memories"],
])("%j is summed up as %j", (fields, summary) => {
  expect(answerSummaryParts(reply(fields)).join(" · ")).toBe(summary);
});

test("a council says how many calls it took, and which vendors answered", () => {
  // The synthesizer only merges the answers, so google must be missing from the vendors expected
  // below.
  const attribution = [
    { vendor: "openai" },
    { vendor: "anthropic" },
    { vendor: "google", role: "synthesizer" },
  ];
  const council = reply({ mode: "council", attribution, model_calls: 3, degraded: true });
  expect(answerSummaryParts(council, "GPT-4o")).toEqual(["Answered by GPT-4o", "Best of several", "3 calls"]);
  expect(answerOriginParts(council)).toEqual(["openai + anthropic"]);
  expect(answerWarnings(council)).toEqual(["response limited"]);
});

test("ages", () => {
  // The message dates from the epoch and "now" is moved instead, which keeps the test independent
  // of the clock. Minus five minutes stands for a timestamp in the future.
  const age = (minutes: number) => relativeTime(new Date(0).toISOString(), minutes * 60_000);
  expect([-5, 0.9, 59, 60, 24 * 60].map(age)).toEqual([
    "just now",
    "just now",
    "59m ago",
    "1h ago",
    "1d ago",
  ]);
});

// A score of 0.9 is not enough by itself: no chunks give grey and a single one amber. Empty
// metadata counts as green.
test.each([
  [{ chunk_count: 0, top_score: 0.9 }, "grey"],
  [{ chunk_count: 3, top_score: 0.35 }, "red"],
  [{ chunk_count: 5, top_score: 0.65 }, "amber"],
  [{ chunk_count: 1, top_score: 0.9 }, "amber"],
  [{}, "green"],
])("the context %j is %s", (meta, quality) => {
  expect(contextQuality(meta)).toBe(quality);
});

// An unknown word reads as agreement. Beside the same contested claim, one without any agreement
// turns "some" into "significant" disagreement.
test.each([
  [[], undefined],
  [[{ agreement: "unheard of" }], "Models agree"],
  [[{ agreement: "contested" }, { agreement: "majority_view" }], "Some disagreement detected"],
  [[{ agreement: "contested" }, {}], "Significant disagreement"],
])("the claims %j read %j", (claims, label) => {
  expect(worstAgreement(claims)?.label).toBe(label);
});
