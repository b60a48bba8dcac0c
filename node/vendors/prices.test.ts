/*
 * Pins down how a vendor's reply becomes tokens and dollars. Where the shape of the reply matters,
 * it first goes through `readCounts` of its format, and `usageOf` then makes tokens and a cost of
 * it. `spentOn` stands in where those counts are missing or can't be believed, and estimates from
 * lengths and working time. Many expected models and sums are written out, so new price tables or
 * newly offered models can move them although no rule has changed.
 */
import { expect, test } from "vitest";
import { KEY_VENDOR_IDS } from "#common/vendors.ts";
import { FORMATS } from "./formats/formats.ts";
import { costOf, isFree, priceOf, priceTokens, usageOf } from "./prices.ts";
import { spentOn } from "./spent.ts";

test.each(KEY_VENDOR_IDS)("no answer of %s is free because nobody knows its model's price", (vendor) => {
  const reply = { usage: { prompt_tokens: 1_000, completion_tokens: 1_000 } };
  for (const modelId of ["model-of-tomorrow", "x"]) {
    // With one digit, `closeTo` takes whatever lies within 0.05 of 0.02, so this only bounds the
    // sum. That the answer isn't free rests on the flag and on `isFree`.
    expect(priceTokens({ vendor, modelId }, 1_000, 1_000)).toEqual({
      costUsd: expect.closeTo(0.02, 1),
      isPriceUnknown: true,
    });
    expect(isFree({ vendor, modelId })).toBe(false);
  }
  expect(usageOf({ vendor: "openai", modelId: "x" }, reply)).toMatchObject({ isPriceUnknown: true });
});

// Digits and words under three letters don't count for likeness, so "gpt-8-sol" is "gpt" and
// "sol", and "ft" drops out. Among equals the first row wins, which is an offered or newer model.
// "gpt-8-sol-pro" shares two words with "gpt-6.1-sol" and two with "gpt-5.5-pro", but "pro" adds
// one beside another shared word: 3 beats 2. Embeddings stay among themselves, because a row for
// other work loses 100.
test.each([
  ["openai", "gpt-8-sol", "gpt-6.1-sol"],
  ["openai", "ft:gpt-7-luna:garden", "gpt-6-luna"],
  ["openai", "gpt-9-nano", "gpt-5.4-nano"],
  ["openai", "gpt-8-sol-pro", "gpt-5.5-pro"],
  ["openai", "text-embedding-4-large", "text-embedding-3-large"],
  ["anthropic", "claude-opus-7-20271001", "claude-opus-5-5"],
  ["google", "gemini-5-flash-lite", "gemini-3.5-flash-lite"],
  ["azure", "our-gpt-7-luna", "gpt-6-luna"],
  ["fireworks", "accounts/fireworks/models/kimi-k4", "kimi-k3"],
  // Hosts ask about the same for one open model.
  ["together", "zai-org/GLM-6", "z-ai/glm-5.3"],
  ["together", "moonshotai/Kimi-K4-Pro", "moonshotai/kimi-k3"],
] as const)("%s's %s costs about as much as %s", (vendor, modelId, nearest) => {
  expect(priceOf({ vendor, modelId }, { input_tokens: 1 })).toMatchObject({
    model: { id: nearest },
    isEstimate: true,
  });
});

test("what a vendor's list tells is no estimate, and shared or local models cost nothing", () => {
  const pricing = { inputPerMillion: 2, outputPerMillion: 10 };
  const listed = {
    vendor: "openrouter",
    modelId: "new/one",
    listed: { modelId: "new/one", pricing },
  } as const;
  // 2 for the million tokens in and 10 for the million out. `toEqual` also fails if a flag for an
  // estimate or an unknown price is set.
  expect(priceTokens(listed, 1_000_000, 1_000_000)).toEqual({ costUsd: 12 });
  expect(costOf({ vendor: "openrouter", modelId: "new/one:free" }, 1_000, 1_000)).toBe(0);
  expect(priceTokens({ vendor: "ollama", modelId: "gpt-8-sol" }, 1_000, 1_000)).toEqual({ costUsd: 0 });
});

test.each([
  ["openrouter", { cost: 0.0123, is_byok: false }, 0.0123],
  ["openrouter", { cost: 0.001, is_byok: true, cost_details: { upstream_inference_cost: 0.02 } }, 0.021],
  ["perplexity", { cost: { currency: "USD", total_cost: 0.006 } }, 0.006],
] as const)("what %s has charged is what an answer has cost", (vendor, told, costUsd) => {
  // So many tokens would have a price of their own, so the sum matches only if the vendor's figure
  // goes first. With the user's own key the two parts add up: 0.001 + 0.02 = 0.021.
  const usage = { prompt_tokens: 100_000, completion_tokens: 500, ...told };
  expect(usageOf({ vendor, modelId: "google/gemini-3.5-flash" }, { usage })).toMatchObject({
    inputTokens: 100_000,
    costUsd: expect.closeTo(costUsd, 8),
  });
});

// Tokens are zero, which leaves the searches alone to make the sum. Three cost 0.03 at Anthropic.
// At OpenAI only the action "search" counts, not "open_page", hence 0.01 for two calls, while
// xAI's two calls make 0.005 each and Google's two queries 0.014 each.
test.each([
  [
    "anthropic",
    "anthropic",
    { usage: { input_tokens: 0, output_tokens: 0, server_tool_use: { web_search_requests: 3 } } },
    0.03,
  ],
  [
    "openai",
    "responses",
    {
      response: {
        output: ["search", "open_page"].map((type) => ({ type: "web_search_call", action: { type } })),
        usage: { input_tokens: 0, output_tokens: 0 },
      },
    },
    0.01,
  ],
  [
    "xai",
    "responses",
    { output: [{ type: "web_search_call" }, { type: "web_search_call" }], usage: { input_tokens: 0 } },
    0.01,
  ],
  [
    "google",
    "google",
    {
      candidates: [{ groundingMetadata: { webSearchQueries: ["a", "b"] } }],
      usageMetadata: { promptTokenCount: 0 },
    },
    0.028,
  ],
] as const)("what %s asks for its web searches is a part of the cost", (vendor, form, reply, costUsd) => {
  const modelId = {
    anthropic: "claude-haiku-4-5",
    openai: "gpt-5-nano",
    google: "gemini-3.5-flash",
    xai: "grok-4.7",
  }[vendor];
  expect(usageOf({ vendor, modelId }, FORMATS[form].readCounts(reply)).costUsd).toBeCloseTo(costUsd, 4);
});

test.each([
  ["flex", 0.5],
  ["priority", 2],
  ["default", 1],
  ["auto", 1],
])("OpenAI's answer of the tier %s costs %d times as much, in both of its forms", (service_tier, times) => {
  const model = { vendor: "openai", modelId: "gpt-5.4" } as const;
  const usage = { prompt_tokens: 100_000, completion_tokens: 10_000 };
  const newer = { input_tokens: 100_000, output_tokens: 10_000 };
  const expected = expect.closeTo(times * costOf(model, 100_000, 10_000), 8);
  // The older form has tier and usage at the top, the newer one inside `response` and with other
  // names for the tokens.
  for (const told of [
    FORMATS.openai.readCounts({ service_tier, usage }),
    FORMATS.responses.readCounts({ response: { service_tier, usage: newer } }),
  ])
    expect(usageOf(model, told).costUsd).toEqual(expected);
});

test("the counts of Groq's streams are read in their own place", () => {
  const usage = { prompt_tokens: 1_000, completion_tokens: 100 };
  const told = FORMATS.openai.readCounts({ model: "openai/gpt-oss-120b", choices: [], x_groq: { usage } });
  expect(usageOf({ vendor: "groq", modelId: "openai/gpt-oss-120b" }, told)).toMatchObject({
    inputTokens: 1_000,
    outputTokens: 100,
  });
});

test("an answer costs something also where xAI leaves what it had cached out of the question's tokens", () => {
  const ask = (prompt_tokens: number) =>
    usageOf(
      { vendor: "xai", modelId: "grok-4.7" },
      { usage: { prompt_tokens, completion_tokens: 100, prompt_tokens_details: { cached_tokens: 4_000 } } },
    );
  // 4,000 cached tokens can't be part of 1,000, so they are added: 5,000 in all, of which 1,000
  // are new, as in the second question. Plain subtraction would give -3,000 new ones.
  expect(ask(1_000)).toEqual(ask(5_000));
  expect(ask(1_000).costUsd).toBeGreaterThan(0);
});

// The vendor has sent no counts. 400 characters make 100 tokens, at four each, and 60 whole
// seconds of thinking make 1,800, at 30 a second; 60.9 would give 1,827. A model that doesn't
// think is charged nothing for the wait.
test("whoever stops a model that thinks pays for what it has thought by then", () => {
  const stopped = { counts: {}, sentLength: 400, receivedLength: 0, isWhole: false, isStopped: true };
  const spend = (vendor: "openai" | "xai", modelId: string) =>
    spentOn({ vendor, modelId }, { ...stopped, workedMs: 60_900 });
  expect(spend("openai", "gpt-5.4")).toMatchObject({ inputTokens: 100, outputTokens: 1_800 });
  expect(spend("xai", "grok-4.7")).toMatchObject({ outputTokens: 1_800 });
  expect(spend("openai", "gpt-4.1-mini")).toMatchObject({ inputTokens: 100, outputTokens: 0 });
});

// A fraction, a count that is too high and one near the limit of a double all give way to the
// lengths: 400 / 4 = 100 and 40 / 4 = 10.
test.each([1.5, 300_001, 1e308])("an answer whose vendor counts %d tokens is estimated", (count) => {
  const counts = { usage: { prompt_tokens: count, completion_tokens: count } };
  const traffic = { counts, sentLength: 400, receivedLength: 40, isWhole: true };
  const spent = spentOn({ vendor: "azure", modelId: "gpt-5.4" }, traffic);
  expect(spent).toMatchObject({ inputTokens: 100, outputTokens: 10 });
});
