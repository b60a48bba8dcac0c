import { expect, onTestFinished, test, vi } from "vitest";
import { CUT_NOTES } from "#common/chat/cutNotes.ts";
import { ApiError } from "../../lib/api/errors.ts";
import type { ChatMessage } from "../../lib/chat/messages.ts";
import { asTakenAlong, withoutFiltered, withoutRepeated } from "../../lib/chat/outbound.ts";
import { DEFAULT_CHAT_PREFS } from "../../lib/chat/preferences.ts";
import { pickComposerBanner } from "./banners/pickComposerBanner.ts";
import { groupModelsByVendor } from "./models/groupModels.ts";
import { expectMode, type PinFacts, settleModelPin } from "./state/modelPin.ts";
import { commandModelRequest, formatCommandResult, parseAiCommand } from "./turn/aiCommand.ts";
import { cleanFailureText, toCapViolation } from "./turn/failures.ts";
import { fallbackReason, findNotice } from "./turn/replyTexts.ts";
import { applyStageReport, formatStageLog, PENDING_STAGE } from "./turn/stages.ts";
import { createStreamTextBuffer, onNextFrame } from "./turn/streamTextBuffer.ts";
import { detectVendorAuthFailure } from "./turn/vendorFailure.ts";

test("of a question that was asked again for another model, only the newer answer goes along once it is whole", () => {
  // Passing false as the answer leaves the question without a reply, while an object adds flags to
  // the reply. Contents are built from the id, so the expected list shows which turn a text came
  // from.
  const turn = (id: string, more: object = {}, answer: object | false = {}): ChatMessage[] => [
    { id, role: "user", content: id, ...more },
    ...(answer ? [{ role: "assistant" as const, content: `to ${id}`, ...answer }] : []),
  ];
  const messages = [
    turn("a"),
    turn("b"),
    turn("a2", { repeats: "a" }),
    turn("c"),
    turn("b2", { repeats: "b" }, false),
    turn("c2", { repeats: "c" }, { canceled: true }),
  ];
  // The whole answer to a2 pushes out a with its reply. The unanswered b2 is dropped itself, so b
  // stays. The canceled c2 pushes nothing out but isn't dropped either, so both c and c2 remain. A
  // repeat keeps its own place: a2 comes after b, not where a was.
  expect(withoutRepeated(messages.flat()).map(({ content }) => content)).toEqual([
    "b",
    "to b",
    "a2",
    "to a2",
    "c",
    "to c",
    "c2",
    "to c2",
  ]);
});

test("what the vendor's filter has stopped goes along no more, with its question", () => {
  const messages: ChatMessage[] = [
    { role: "user", content: "a" },
    { role: "assistant", content: "to a", interrupted: CUT_NOTES.length },
    { role: "user", content: "b" },
    { role: "assistant", content: "to", interrupted: CUT_NOTES.filtered },
    { role: "user", content: "c" },
  ];
  // An answer cut for its length is still useful context and stays. The filtered one takes the
  // question before it away too, so b goes with its partial reply, while the unanswered c is
  // untouched.
  expect(withoutFiltered(messages).map(({ content }) => content)).toEqual(["a", "to a", "c"]);
});

test("an answer goes along as it was read last", () => {
  const council_responses = [
    { vendor: "openai", model: "a", content: "One" },
    { vendor: "google", model: "b", content: "Two" },
  ];
  const answer: ChatMessage = { role: "assistant", content: "Both", _wireText: "Both", council_responses };
  // With nothing changed since, the very same object has to come back; toBe compares identity, not
  // content.
  expect(asTakenAlong(answer)).toBe(answer);
  // The value joins vendor and model with a colon, so google:b finds the second council response,
  // and its text Two takes the place of Both.
  expect(asTakenAlong({ ...answer, continued_with: "google:b" })).toMatchObject({ content: "Two" });
  // The rewritten text wins over the content, and _wireText has to go with it, or the old text
  // Both would remain beside Short.
  expect(asTakenAlong({ ...answer, _rewritten: "Short" })).toMatchObject({
    content: "Short",
    _wireText: undefined,
  });
});

test("the stream buffer writes once for each frame, and never after it was cleared", () => {
  // Scheduled callbacks are only collected here, so the test decides when a frame happens by
  // taking out the oldest one and calling it.
  const frames: (() => void)[] = [];
  const flush = vi.fn();
  const buffer = createStreamTextBuffer({ flush, schedule: (callback) => frames.push(callback) });
  for (const piece of "abc") buffer.append(piece);
  frames.shift()?.();
  buffer.append("d");
  buffer.flush();
  buffer.append("e");
  // This runs a callback that was requested before the manual flush of "d". It is outdated by now
  // and must not write "e" early.
  frames.shift()?.();
  // Flattening the calls checks the texts and their number at once: three pieces in one write,
  // then "d" alone.
  expect(flush.mock.calls.flat()).toEqual(["abc", "d"]);
  buffer.clear();
  // The "e" was still waiting when the buffer was cleared, so a frame left in the queue must not
  // cause a third write.
  frames.shift()?.();
  expect(flush).toHaveBeenCalledTimes(2);
});

test("what arrives in a hidden tab, which draws no frames, does not wait until it is seen", () => {
  vi.useFakeTimers();
  // The stub takes the callback and never calls it, so flush can be reached only through a timer.
  // Fake timers have to be on before onNextFrame runs, or runAllTimers would not know of that
  // timer.
  vi.stubGlobal("requestAnimationFrame", () => 0);
  // Registered before the expectation, so the globals are restored even when the test fails and
  // don't leak into later tests.
  onTestFinished(() => {
    vi.unstubAllGlobals();
    vi.useRealTimers();
  });
  const flush = vi.fn();
  onNextFrame(flush);
  vi.runAllTimers();
  expect(flush).toHaveBeenCalledOnce();
});

test("a stage that both streams report keeps its place, its end and its duration", () => {
  const [start, end] = [
    { stage: "generate", status: "running", ts: 1000 },
    { stage: "generate", status: "done", ts: 1800 },
  ];
  const reports = [start, { stage: "save", ts: 1900 }, end, start, end];
  // The pending placeholder gives way to real stages, and since toMatchObject also compares array
  // lengths, a duplicate entry would fail. The second start, arriving after the end, must neither
  // set generate back to running nor move it behind save. The duration comes from the two ts
  // values: 1800 - 1000 = 800.
  expect(reports.reduce(applyStageReport, [PENDING_STAGE])).toMatchObject([
    { status: "done", duration_ms: 800 },
    { stage: "save" },
  ]);
  // The missing count of outgoing tokens shows as 0, and the cost keeps four decimals, since cents
  // would turn it into zero.
  expect(
    formatStageLog({ stage: "route", status: "done", duration_ms: 12, tokens_in: 40, cost: 0.0001 }),
  ).toBe("◎ Route to model · done · 12ms · 40↑ 0↓ · $0.0001");
});

const KEY = { api_key: "key" };
/**
 * A model without options counts as able to search the web: a search keeps gpt-4o with this
 * catalog and leaves the pin open with SEARCHLESS.
 */
const CATALOG = { models: [{ vendor: "openai", model_id: "gpt-4o" }] };
const SHARED = { ...CATALOG, keyless_allowed_models: ["mistral:small"] };
const SEARCHING = { ...DEFAULT_CHAT_PREFS, webSearch: true };
const SEARCHLESS = {
  models: [{ vendor: "openai", model_id: "gpt-4o", options: { web_search: { supported: false } } }],
};
const GROK = { default_model: { vendor: "xai", model_id: "grok" } };
/**
 * The model id has a colon of its own, so in ollama:qwen3:8b only the first colon parts vendor and
 * model.
 */
const QWEN = { default_model: { vendor: "ollama", model_id: "qwen3:8b" } };
const FREE = { default_model: { vendor: "openrouter", model_id: "openrouter/free" } };
const FREE_CATALOG = {
  models: [...CATALOG.models, { ...FREE.default_model, options: { web_search: { supported: false } } }],
};
const LOCAL = {
  models: [{ ...QWEN.default_model, options: { web_search: { supported: false } } }],
  keyless_allowed_models: ["ollama:qwen3:8b"],
  offers_local_models: true,
};

// The expected "auto" means that the choice is left open. The GROK rows show the order of
// preference: with an xai key the pin is xai:grok, with only an openai key and a shared model it
// is mistral:small, and if the only keyless model is a local one it is xai:grok again. An explicit
// a:b is taken although neither the keys nor the catalog know it.
test.each<[string, Partial<PinFacts>, string]>([
  ["follows the keys", {}, "openai:gpt-4o"],
  ["is left open when the key's default is not offered", { vendorKeys: { google: KEY } }, "auto"],
  ["is left open for favourites", { account: { favorite_vendors: ["xai"] } }, "auto"],
  ["is left open under a tight budget", { budgetMode: "constrained" }, "auto"],
  ["stays for a web search", { prefs: SEARCHING }, "openai:gpt-4o"],
  ["is left open for a web search that it can't make", { prefs: SEARCHING, catalog: SEARCHLESS }, "auto"],
  ["is left open for an AI mode", { account: { ...GROK, ai_preference: "solo:openai" } }, "auto"],
  ["is the shared key's without keys", { vendorKeys: {}, catalog: SHARED }, "mistral:small"],
  ["is the account's default", { account: GROK, vendorKeys: { xai: KEY }, catalog: SHARED }, "xai:grok"],
  ["is the shared key's when that default has no key", { account: GROK, catalog: SHARED }, "mistral:small"],
  [
    "is no model on this computer where there are keys",
    { account: GROK, catalog: { ...CATALOG, keyless_allowed_models: ["ollama:qwen3:8b"] } },
    "xai:grok",
  ],
  [
    "is the default on this computer while that is away, whatever keys are shared",
    { account: QWEN, catalog: { ...SHARED, offers_local_models: true } },
    "ollama:qwen3:8b",
  ],
  [
    "is a model of the service's computer where the default is in its user's window",
    {
      account: QWEN,
      catalog: { ...SHARED, models: [{ vendor: "ollama", model_id: "small" }], offers_local_models: true },
    },
    "ollama:small",
  ],
  [
    "is the default on this computer for a web search, too",
    { account: QWEN, prefs: SEARCHING, catalog: LOCAL },
    "ollama:qwen3:8b",
  ],
  [
    "is the free default for a web search, too",
    { account: FREE, vendorKeys: { openrouter: KEY, openai: KEY }, prefs: SEARCHING, catalog: FREE_CATALOG },
    "openrouter:openrouter/free",
  ],
  [
    "is the user's own choice",
    { account: GROK, prefs: { ...DEFAULT_CHAT_PREFS, modelPin: "a:b", modelPinExplicit: true } },
    "a:b",
  ],
  ["is the free router's", { account: GROK, freeRouter: true }, "openrouter:openrouter/free"],
])("the model pin %s", (_, facts, pin) => {
  const usual = {
    prefs: DEFAULT_CHAT_PREFS,
    freeRouter: false,
    account: null,
    budgetMode: null,
  };
  // The facts come last and the spread is shallow, so a row's vendorKeys or catalog replaces the
  // usual one as a whole: the row with a google key has no openai key any more.
  const all = { ...usual, vendorKeys: { openai: KEY }, catalog: CATALOG, ...facts };
  expect(settleModelPin(all, { composerPrivacy: "smart", usualModel: null })).toBe(pin);
});

// A fourth entry in a row is the conversation's usual model; rows without one get
// openai:gpt-4o-mini from the default parameter.
test.each<[string, Partial<PinFacts>, string, string?]>([
  ["keeps the model that it began with", {}, "openai:gpt-4o-mini"],
  ["gets the default where that model has lost its key", { vendorKeys: { xai: KEY } }, "xai:grok"],
  [
    "stays on this computer, whatever keys there are and whatever the account prefers",
    { account: { favorite_vendors: ["xai"] } },
    "ollama:qwen3:8b",
    "ollama:qwen3:8b",
  ],
  ["is routed where the account routes", { account: { favorite_vendors: ["xai"] } }, "auto"],
])("a conversation %s", (_, facts, pin, usualModel = "openai:gpt-4o-mini") => {
  const further = [
    { vendor: "openai", model_id: "gpt-4o-mini" },
    { vendor: "ollama", model_id: "qwen3:8b" },
  ];
  const catalog = { models: [...CATALOG.models, ...further] };
  const usual = { prefs: DEFAULT_CHAT_PREFS, freeRouter: false, account: GROK, budgetMode: null, catalog };
  const keys = { vendorKeys: { openai: KEY, xai: KEY } };
  const settings = { composerPrivacy: "smart", usualModel } as const;
  // A row's account replaces GROK entirely, so the favourites come without a default model. That
  // gives "auto" for gpt-4o-mini, while the local qwen3:8b stays.
  expect(settleModelPin({ ...usual, ...keys, ...facts }, settings)).toBe(pin);
});

// A tight budget leaves the pin open in the first table, yet still means a single model here; only
// the account's preference brings a council.
test.each<[string, Partial<PinFacts>, string, string]>([
  ["one model", {}, "auto", "single"],
  ["one model where one is picked", {}, "openai:gpt-4o", "single"],
  ["one model where the budget is tight", { budgetMode: "constrained" }, "auto", "single"],
  [
    "a council where the account wants one",
    { account: { ai_preference: "multi-manual" } },
    "auto",
    "council",
  ],
])("auto is expected to be %s", (_, facts, pin, mode) => {
  const usual = { prefs: DEFAULT_CHAT_PREFS, freeRouter: false, account: null, budgetMode: null };
  const all = { ...usual, vendorKeys: {}, catalog: null, ...facts };
  expect(expectMode(all, "auto", pin)).toBe(mode);
});

// The code and status outweigh the wording: "API key" in a message proves nothing with
// budget_exceeded or status 500. Where a router reports for another vendor, the inner one,
// anthropic, is blamed, and a message that names nobody yields "configured vendor".
test.each([
  [403, undefined, "openrouter: anthropic says Forbidden", "anthropic"],
  [400, undefined, "Incorrect API key provided", "configured vendor"],
  [403, "keyless_model_not_allowed", "Add an API key", undefined],
  [402, "budget_exceeded", "The budget of the project “API keys” is used up", undefined],
  [403, "provider_auth", "OpenAI does not accept the API key", "openai"],
  [500, undefined, "Invalid API key", undefined],
  [400, undefined, "The prompt is too long", undefined],
])("status %i with code %s and %j is a failure of %s", (status, code, message, vendor) => {
  expect(detectVendorAuthFailure(new ApiError({ status, code, message }))?.vendor).toBe(vendor);
});

test("a missing key is a locked vault when the saved keys are locked", () => {
  const missing = new ApiError({ status: 402, code: "byok_key_missing", message: "" });
  // The same error leads to two remedies: unlocking when saved keys are locked, otherwise the page
  // where vendors are set up.
  expect(toCapViolation(missing, true)?.action?.primary?.kind).toBe("unlock");
  expect(toCapViolation(missing, false)?.action?.primary?.target_web).toBe("/app/vendors");
  // An overlong message is replaced by the general sentence, not cut.
  expect(cleanFailureText(new Error("x".repeat(200)))).toBe(
    "Something went wrong. Please try again in a moment.",
  );
});

test("who answered in another's place, and why, is said in words", () => {
  const causes = ["provider_unavailable", "provider_broke_off", "provider_empty_response"].map((reason) =>
    fallbackReason({ fallback: { from: "openai", to: "anthropic", reason } }),
  );
  expect(causes).toEqual([
    "OpenAI -> Anthropic (it has problems right now)",
    "OpenAI -> Anthropic (it broke off)",
    "OpenAI -> Anthropic (it gave no answer)",
  ]);
  // Browsers reject fetch with a TypeError when the network fails, so there is no status to go by.
  expect(cleanFailureText(new TypeError("Failed to fetch"))).toMatch(/^Corvane can't be reached/);
});

test("that another model stands in for a retired one is told once in a conversation", () => {
  const reply = { model_switched: { previous_vendor: "openai:gpt-4o", new_vendor: "openai:gpt-6-luna" } };
  expect(findNotice(reply, null)).toMatch(/^Switched from gpt-4o /);
  expect(findNotice(reply, "openai:gpt-4o")).toMatch(/^Switched from gpt-4o /);
  // The second argument already equals the new model, so the switch is old news. With null or the
  // retired model it is still told.
  expect(findNotice(reply, "openai:gpt-6-luna")).toBeUndefined();
});

test("that a stand-in has no web search doesn't hide why it had to stand in", () => {
  const fallback = { from: "openai", to: "mistral", reason: "provider_quota" };
  // Both notices are joined by a line break, the cause first.
  expect(findNotice({ vendor: "mistral", fallback, unsearched: true }, null)).toMatch(
    /^The balance or a limit at OpenAI is used up.*\nMistral.* has no web search/,
  );
});

test("only /ai at the start is a command, and the resolver can't choose how its model is asked", () => {
  // An empty string is a command without text, while null means no command at all. Case is
  // ignored, a line break separates as well as a space, and outer spaces are trimmed.
  expect(["/ai", "/AI\nrename  ", "/aim high", "ask /ai"].map(parseAiCommand)).toEqual([
    "",
    "rename",
    null,
    null,
  ]);
  const request = { purpose: "command_resolution", prompt: "p", mode: "debate" };
  // The mode is dropped silently, whereas a purpose other than command_resolution throws.
  expect(commandModelRequest(request)).toEqual({ purpose: "command_resolution", prompt: "p" });
  expect(() => commandModelRequest({ purpose: "chat", prompt: "p" })).toThrow("invalid model request");
  expect(
    formatCommandResult({
      status: "rejected",
      processing: { location: "cloud", provider: "openai", cost_usd: null },
    }),
  ).toBe(
    "This request cannot be used as a command.\nProcessed in the cloud by openai; estimated cost unavailable.",
  );
});

// Rows with several facts fix the priority: compact-disabled beats a critical budget, and both a
// tight budget and locked keys beat onboarding. A projected cost of 0.05 alone brings no banner.
test.each([
  [{ projectedCostUsd: 0.05 }, null],
  [{ compactDisabled: true, budgetMode: "critical" }, "compact-disabled"],
  [{ budgetMode: "constrained", showOnboardingBanner: true }, "soft-limit"],
  [{ areKeysLocked: true, showOnboardingBanner: true }, "keys-locked"],
  [{ budgetMode: "normal", showOnboardingBanner: true, hasEndpoints: true }, "onboarding-repo-import"],
])("the one banner for %j is %s", (facts, kind) => expect(pickComposerBanner(facts)).toBe(kind));

test("vendors are grouped in their order, pinned ones first", () => {
  const models = ["acme", "groq", "openai"].map((vendor) => ({ vendor, model_id: "m" }));
  const labels = (pinned?: string) =>
    groupModelsByVendor(models, (vendor) => vendor === pinned).map(({ label }) => label);
  // The input order acme, groq, openai doesn't matter. Pinning moves Acme to the front, and the
  // others keep their order among themselves.
  expect([labels(), labels("acme")]).toEqual([
    ["OpenAI", "Groq", "Acme"],
    ["Acme", "OpenAI", "Groq"],
  ]);
});
