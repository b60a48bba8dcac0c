/** The chat's tables and figures. */
import { expect, test, vi } from "vitest";
import { writeCutLine } from "#common/chat/cutNotes.ts";
import { vendorLabel } from "#common/vendors.ts";
import { earlierMessages } from "./chatState.ts";
import { filterModelCatalog, modelTexts } from "./models/catalog.ts";
import { CHAT_STRATEGIES, loadChatPrefs } from "./preferences.ts";
import { parseAiSlashCommand, settingsChangeFromResolution } from "./sharedSettings.ts";
import { SpendingError, spendingApi } from "./spending/api.ts";
import { createEstimateRequester, localCostEstimate } from "./spending/estimate.ts";
import { decideSendGate, saveSpendLimits } from "./spending/limits.ts";
import { chatCostTotals, estimateShortParts, estimateText, turnCostText, usdText } from "./spending/texts.ts";
import { contextText, costText, latencyText, tokensText } from "./thread/texts.ts";

test("what the vendor's filter has stopped goes along no more, with its question", () => {
  const entry = (role: "user" | "assistant", content: string) => ({ id: content, role, content });
  const thread = [
    ...[entry("user", "a"), entry("assistant", `to ${writeCutLine("length")}`)],
    ...[entry("user", "b"), entry("assistant", `to ${writeCutLine("filtered")}`)],
  ];
  // The filtered answer goes, and so does its question "b". The answer cut for length stays with
  // "a", its cut line now told in words that name the length limit.
  expect(
    earlierMessages({ thread, contextPlane: "cloud", activeModel: null }).map(({ content }) => content),
  ).toEqual(["a", expect.stringMatching(/length limit/)]);
});

test("how a long thread was begun goes along to its end", () => {
  // Even positions are questions and odd ones answers, and each content is its own position, so
  // the result shows which entries were kept.
  const thread = Array.from({ length: 120 }, (_, at) => ({
    id: `${at}`,
    role: at % 2 ? ("assistant" as const) : ("user" as const),
    content: `${at}`,
  }));
  const sent = earlierMessages({ thread, contextPlane: "cloud", activeModel: null });
  expect(sent).toHaveLength(100);
  // Of 120 entries 100 go along: the first two, then the newest 98. 120 - 98 = 22, so "22" follows
  // "1" directly.
  expect(sent.slice(0, 3).map(({ content }) => content)).toEqual(["0", "1", "22"]);
});

test("a limit that can't be checked blocks only when the user wants it so", () => {
  // One limit has to be set, here the daily one, for there to be something that can't be checked.
  const limits = { per_message_usd: null, per_day_usd: 5, per_month_usd: null };
  const gate = (on_limit: "ask" | "block") =>
    decideSendGate({
      estimateState: { status: "unavailable", estimate: null },
      limits: { ...limits, on_limit },
    });
  expect(gate("block")).toMatchObject({
    action: "block",
    reason: "Estimate unavailable, so your spending limit cannot be checked.",
  });
  expect(gate("ask").action).toBe("send");
});

test("the service's word on a limit stands at its field", async () => {
  const draft = { per_message_usd: "1", per_day_usd: "", per_month_usd: "" };
  const save = (error: Error) =>
    saveSpendLimits({
      api: spendingApi({
        // Stands in for the bridge call and fails with the given error, so the real spendingApi
        // and saveSpendLimits both run.
        async limitSpending() {
          throw error;
        },
      }),
      draft,
      onLimit: "ask",
    });
  // The code "invalid_spend_limit" together with a field is what puts the message at that field
  // and leaves formError empty.
  expect(await save(new SpendingError("Too low", "invalid_spend_limit", "per_day_usd"))).toEqual({
    ok: false,
    errors: { per_day_usd: "Too low" },
    formError: "",
  });
  // A plain Error carries neither code nor field, so its message belongs to the form as a whole.
  expect(await save(new Error("No connection."))).toMatchObject({ formError: "No connection." });
});

test("limits go over the bridge without those that are none, and come back with what was spent", async () => {
  // The reply leaves out perMessage and perDay, as a service without those limits would;
  // toSpendLimits has to turn both into null.
  const limitSpending = vi.fn(async () => ({
    ...{ perMonth: 20, onLimit: "block" as const },
    ...{ spentToday: 1, spentThisMonth: 2 },
  }));
  const draft = { per_message_usd: "", per_day_usd: "", per_month_usd: "$20" };
  expect(await saveSpendLimits({ api: spendingApi({ limitSpending }), draft, onLimit: "block" })).toEqual({
    ok: true,
    limits: {
      ...{ per_message_usd: null, per_day_usd: null, per_month_usd: 20 },
      ...{ on_limit: "block", spent_today_usd: 1, spent_month_usd: 2 },
    },
  });
  // Empty fields are left out of the call instead of being sent as null, and "$20" has become the
  // number 20.
  expect(limitSpending).toHaveBeenCalledWith({ perMonth: 20, onLimit: "block" });
});

test("asks for one estimate after a burst of keys, and hears only the newest", async () => {
  vi.useFakeTimers();
  // Holds the resolve function of each estimate, so the test decides when an answer arrives.
  const answers: ((cost: never) => void)[] = [];
  const estimate = vi.fn(() => new Promise<never>((resolve) => answers.push(resolve)));
  const heard: string[] = [];
  const requester = createEstimateRequester({
    api: { estimate },
    onState: ({ status }) => void heard.push(status),
  });
  const ask = (prompt: string) =>
    requester.request({ prompt, model: undefined, strategy: "single", mode: "smart" });
  ask("a");
  await vi.advanceTimersByTimeAsync(100);
  ask("ab");
  // The second key at 100 ms cleared the first timer and started a new 400 ms wait. This step
  // reaches 500 ms, just when that timer runs, so one call is made.
  await vi.advanceTimersByTimeAsync(400);
  expect(estimate).toHaveBeenCalledOnce();
  // Cancelling raises the requester's counter, so the answer given on the next line belongs to an
  // outdated request.
  requester.cancel();
  answers[0]?.({} as never);
  // Advancing by nothing still lets waiting promise callbacks run; without it a late "ready" could
  // slip past the check.
  await vi.advanceTimersByTimeAsync(0);
  ask(" ");
  // Each key reports "loading" at once, before the delay. No "ready" follows, since the answer was
  // dropped, and the blank prompt gives "idle".
  expect(heard).toEqual(["loading", "loading", "idle"]);
  // Fake timers would otherwise stay in place for the tests that follow.
  vi.useRealTimers();
});

test("tells expected and actual costs", () => {
  const priced = { free: false, pricing: { inputPerMillion: 2, outputPerMillion: 6 } } as never;
  const ready = (model: never | null) =>
    ({ status: "ready", estimate: localCostEstimate({ prompt: "ab", model }) }) as const;
  // Two characters at four to a token round up to 1 token. Low is 1 × 2 / 1,000,000, which is
  // under $0.0001; high is (2 + 1,024 × 6) / 1,000,000 = 0.006146, shown as $0.0061.
  expect(estimateText(ready(priced)).text).toBe("1 in + up to 1,024 out - <$0.0001 to $0.0061");
  expect(estimateText(ready(null)).text).toBe("1 in + up to 1,024 out - cost unknown");
  const small = { contextWindow: 100, ...(priced as object) } as never;
  // 4,000 characters make 1,000 tokens, but the model reads only 100, so 100 are counted.
  expect(localCostEstimate({ prompt: "a".repeat(4_000), model: small }).input_tokens).toBe(100);
  expect(estimateShortParts(ready(null))).toEqual({ words: "Expected 1 tokens" });
  // Amounts under a cent get four decimals, others two. Null, empty text and text that is no
  // number all read as zero.
  expect([0.005, 0.01, null, "", "x"].map(usdText)).toEqual([
    "$0.0050",
    "$0.01",
    "$0.0000",
    "$0.0000",
    "$0.0000",
  ]);
  const turn = (costUsd: number) => ({ usage: { inputTokens: 1000, outputTokens: 5, costUsd } });
  const told = (cost: number) =>
    turnCostText({
      lastTurn: { ...turn(cost), expectedHigh: 0.1 },
      chat: chatCostTotals([turn(cost), { usage: { total_tokens: 7, cost_unknown: true } }]),
    });
  // The chat's count is 1,000 + 5 from the first turn and 7 from the second, so 1,012. One turn of
  // unknown cost makes the whole chat's cost unknown.
  expect(told(0.13)).toEqual({
    last: "1,000 in + 5 out - $0.13",
    chat: "This chat: 1,012 - cost unknown",
    more: true,
  });
  // With 0.1 expected at most, 0.11 is not yet told as more while 0.13 above is, so a small
  // overrun is tolerated.
  expect(told(0.11).more).toBe(false);
});

test("the expected cost counts as many answers as the strategy's own note says", () => {
  for (const { id, note } of CHAT_STRATEGIES) {
    const { max_output_tokens } = localCostEstimate({ prompt: "ab", strategy: id, model: null });
    // The note of "single" holds no number, so it counts as 1. The id as second argument names the
    // strategy when the check fails.
    expect(max_output_tokens / 1_024, id).toBe(Number(/about (\d+) times/.exec(note)?.[1] ?? 1));
  }
});

test("the figures under an answer", () => {
  expect([0, 412, 9412, 12_345].map(tokensText)).toEqual([
    "0 tokens",
    "412 tokens",
    "9,412 tokens",
    "12.3K tokens",
  ]);
  // The arrow function keeps map from handing the position to costText as a second argument.
  expect([0, 0.00001, 0.0684].map((dollars) => costText(dollars))).toEqual([
    "$0.0000",
    "<$0.0001",
    "$0.0684",
  ]);
  // A latency of 0 means that none was measured; 14,200 ms become 14.2 s.
  expect([latencyText(0), latencyText(14_200)]).toEqual(["Latency unavailable", "14.2s"]);
  expect(contextText({ enabled: false, count: 3 })).toBe("Raw");
});

test("orders and describes the models", () => {
  // The capabilities include one without a label, "odd", and "toString", a name that every plain
  // object inherits, so a careless table lookup would find something for it.
  const model = (vendor: string, modelId: string, more = {}) =>
    ({
      ...{ vendor, modelId, displayName: modelId, tier: "mid", free: false, deprecated: false },
      ...{ capabilities: ["thinking", "reasoning", "odd", "toString", "vision"] },
      ...more,
    }) as never;
  const all = [
    model("xai", "g"),
    model("acme-cloud", "b", {
      contextWindow: 1_048_576,
      pricing: { inputPerMillion: 2.5, outputPerMillion: 10 },
    }),
    model("acme-cloud", "a"),
    model("acme-cloud", "old", { deprecated: true }),
  ];
  const favorites = [
    { vendor: "xai", modelId: "g", label: "g" },
    { vendor: "acme-cloud", modelId: "old", label: "old" },
  ];
  const ids = (options: object) =>
    filterModelCatalog(all, { favorites, ...options }).map(({ modelId }) => modelId);
  // A blank query filters nothing. The favorite "g" comes first, then "a" before "b" although they
  // were given the other way round; "old" is left out, favorite or not, because it is deprecated.
  expect(ids({ query: "  " })).toEqual(["g", "a", "b"]);
  expect(ids({ vendor: "saved" })).toEqual(["g"]);
  // Case does not matter, and each word may match a different part: "CLOUD" the vendor, "b" the
  // model.
  expect(ids({ query: "CLOUD b" })).toEqual(["b"]);
  expect(["openai", "acme-cloud"].map(vendorLabel)).toEqual(["OpenAI", "Acme Cloud"]);
  expect(modelTexts(all[1] as never)).toEqual({
    vendor: "Acme Cloud",
    tier: "Balanced",
    context: "1.05 million context",
    pricing: "$2.50 in · $10 out per million",
    privacy: "Sent to Acme Cloud when used",
    capabilities: ["Reasoning", "Vision"],
  });
  // The model is not marked free and has no pricing, so both texts follow from the vendor alone.
  expect(modelTexts(model("ollama", "llama"))).toMatchObject({
    pricing: "Costs nothing",
    privacy: "Stays on this device",
  });
});

test("knows a command from a word that begins like one", () => {
  // The command must open the text and be followed by white space or nothing. The request is
  // trimmed at its ends but keeps its inner line break.
  expect(["/ai", "/AI  a\nb ", "/aide", "say /ai x"].map(parseAiSlashCommand)).toEqual([
    "",
    "a\nb",
    null,
    null,
  ]);
  // The empty vendor is dropped, so confirming this changes the strategy alone.
  expect(
    settingsChangeFromResolution({
      status: "confirmation_required",
      message: "x",
      commandId: "settings.update",
      args: { vendor: "", strategy: "single" },
    }),
  ).toEqual({ strategy: "single" });
});

test("stored preferences that make no sense become the defaults", () => {
  localStorage.setItem("corvane.controlStrip.v1", '{"mode":"loud","strategy":"debate"}');
  expect(loadChatPrefs()).toEqual({ mode: "private", strategy: "debate" });
  // This is not valid JSON, so both fields fall back to their defaults and nothing is thrown.
  localStorage.setItem("corvane.controlStrip.v1", "{");
  expect(loadChatPrefs()).toEqual({ mode: "private", strategy: "single" });
});
