/*
 * Sends questions through `callVendor` and keys through `tryKey`, mostly to test vendors that
 * listen on this computer, and checks what comes back as well as what went out. The vendors start
 * once and are shared by the tests: `answerNext` queues replies, `questions` records what arrived,
 * and with nothing queued the callback given at the start answers. Replies must be queued before
 * the call that uses them, and since the default reply succeeds, a rejection after a single queued
 * refusal also proves that nobody asked twice. Where timing or the exact address matters, a test
 * passes its own `fetch` instead.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { VENDOR_IDS, type VendorId } from "#common/vendors.ts";
import { callVendor, type FailedCall } from "./call.ts";
import { supports, takesFile } from "./capabilities.ts";
import { tryKey } from "./keyCheck.ts";
import { AZURE_VERSION } from "./testing/sampleModels.ts";
import { startTestVendors, TEST_KEY } from "./testing/testVendors.ts";
import type { VendorConnection } from "./vendors.ts";

let vendors: Awaited<ReturnType<typeof startTestVendors>>;

beforeAll(async () => {
  // The default reply depends on the newest turn alone, so a test picks the behaviour by its
  // question: "status 503" fails with that status, "slow" holds the answer back, "nothing" gives
  // an empty text, and other words get the sentence about geese.
  vendors = await startTestVendors(async ({ turns }) => {
    const asked = turns.at(-1)?.content ?? "";
    // "status " is seven characters long, so `slice(7)` of "status 401" leaves "401". The body
    // repeats the key on purpose: without it, the later check that no message shows the key would
    // prove nothing.
    if (asked.startsWith("status"))
      return { status: Number(asked.slice(7)), body: { message: `no ${TEST_KEY}` } };
    // These 300 ms must stay well above the 50 ms of the timeout test, and they give the tests
    // that stop a question the time to do so before its first word.
    if (asked === "slow") await new Promise((resolve) => setTimeout(resolve, 300));
    return asked === "nothing" ? "" : "Twelve grey geese 🪿 fly.";
  });
  // This must be the model that `connectionTo` names for Ollama.
  vendors.localModels.push({ name: "qwen3:8b" });
});
afterAll(() => vendors.stop());

/**
 * The least that a connection needs to be usable. Ollama also needs a model, and Azure an address,
 * a deployment and a version. The space in "my gpt" matters: the test of Azure's addresses expects
 * it as `my%20gpt` in the path and unchanged in the body.
 */
const connectionTo = (vendor: VendorId): VendorConnection => ({
  vendor,
  credential: TEST_KEY,
  ...(vendor === "ollama" && { models: [{ modelId: "qwen3:8b" }] }),
  ...(vendor === "azure" && { endpoint: "https://x.test/", deployment: "my gpt", apiVersion: AZURE_VERSION }),
});
/**
 * The options are spread last, so they replace what stands above them. Tests with a whole
 * conversation pass "" as the content and their own `messages`, and the one for Azure's addresses
 * sets `origins` to undefined in the same way.
 */
const ask = (vendor: VendorId, content: string, options: object = {}) =>
  callVendor({
    connection: connectionTo(vendor),
    messages: [{ role: "user", content }],
    origins: vendors.origins,
    ...options,
  });

const checkKey = async (...asked: Parameters<typeof tryKey>) => (await tryKey(...asked)).check;

test.each(VENDOR_IDS)("%s answers whole and in pieces, with its counts", async (vendor) => {
  // Breaks two rules of a tidy conversation at once: it opens with the assistant, and two turns of
  // the user follow each other. What arrives must begin with the user and alternate, so the
  // opening is dropped and the two turns become "First\n\nSecond".
  const earlier = [
    { role: "assistant", content: "An opening that no question led to." },
    { role: "user", content: "First" },
    { role: "user", content: "Second" },
    { role: "assistant", content: "Reply" },
    { role: "user", content: "How many?" },
  ] as const;
  const whole = await ask(vendor, "", { messages: earlier, system: "Be brief." });
  expect(whole).toMatchObject({
    vendor,
    text: "Twelve grey geese 🪿 fly.",
    inputTokens: 1_000,
    outputTokens: 100,
  });
  expect(vendors.questions.at(-1)).toMatchObject({
    system: "Be brief.",
    turns: [
      { role: "user", content: "First\n\nSecond" },
      { role: "assistant", content: "Reply" },
      { role: "user", content: "How many?" },
    ],
  });

  // Asking with `onText` may change how the text is delivered but not the result, so both results
  // are compared as a whole. The latency differs from call to call and is set to 0 on both sides.
  // The emoji is in the text to show that a character of several bytes survives the cutting into
  // pieces.
  const pieces: string[] = [];
  const streamed = await ask(vendor, "How many?", { onText: (piece: string) => pieces.push(piece) });
  expect(pieces).toEqual(["Twelve ", "grey ", "geese ", "🪿 ", "fly."]);
  expect({ ...streamed, latencyMs: 0 }).toEqual({ ...whole, latencyMs: 0 });
});

test.each(VENDOR_IDS)("%s is held to the limit and the temperature of an answer", async (vendor) => {
  // The first call only finds out which model the vendor gets by default, because `supports`
  // decides by model whether a temperature may be sent. The numbers are then looked for in the raw
  // body, since the vendors name and nest these fields differently; 0.31 and 777 are unlikely to
  // turn up there by chance.
  const { modelId } = await ask(vendor, "How many?", { temperature: 0.31, maxBilledTokens: 777 });
  const settings = supports({ vendor, modelId }, "temperature") ? ["777", "0.31"] : ["777"];
  for (const setting of settings) expect(vendors.questions.at(-1)?.raw).toContain(setting);
});

test("the price is that of the model that answered", async () => {
  // 1,000 tokens in at $1 and 100 out at $5 a million.
  const { costUsd } = await ask("anthropic", "How many?", { modelId: "claude-haiku-4-5" });
  // 1,000 tokens at $1 a million make $0.001 and 100 at $5 make $0.0005, together $0.0015.
  expect(costUsd).toBeCloseTo(0.0015, 8);
});

test.each([
  ["status 401", "PROVIDER_AUTH"],
  ["status 429", "PROVIDER_RATE_LIMITED"],
  ["status 503", "PROVIDER_UNAVAILABLE"],
  ["status 400", "PROVIDER_REFUSED"],
  ["nothing", "PROVIDER_EMPTY_RESPONSE"],
])("%s reads as %s and never shows the key", async (asked, code) => {
  // The `catch` turns the rejection into a value, so that its code and its message can both be
  // looked at. Should the call succeed, the answer lands here instead and fails the comparison, as
  // it has no `code`.
  const failure = await ask("openai", asked).catch((thrown) => thrown);
  expect(failure).toMatchObject({ code });
  expect(failure.message).not.toContain(TEST_KEY);
});

test("a model that refuses the settings of an answer is asked without them", async () => {
  const asked: object[] = [];
  // Refuses for as long as a temperature is in the body. The call must therefore drop the
  // temperature to get through, while the limit of 300 tokens, to which nobody objected, has to be
  // in both requests.
  const picky: typeof fetch = async (_url, init) => {
    const body = JSON.parse(String(init?.body));
    asked.push(body);
    if (body.temperature !== undefined)
      return Response.json({ error: { message: "Unsupported value: 'temperature'" } }, { status: 400 });
    return Response.json({ choices: [{ message: { content: "Twelve." } }] });
  };
  const answer = await ask("mistral", "How many?", {
    temperature: 0,
    maxTokens: 300,
    fetch: picky,
  });
  expect(answer.text).toBe("Twelve.");
  expect(asked[0]).toMatchObject({ temperature: 0, max_tokens: 300 });
  expect(asked).toHaveLength(2);
  expect(asked[1]).toMatchObject({ max_tokens: 300 });
  // A refusal for another reason must keep its own code, even though the question carried a
  // setting that could have been dropped.
  await expect(ask("openai", "status 429", { temperature: 0 })).rejects.toMatchObject({
    code: "PROVIDER_RATE_LIMITED",
  });
});

test.each<[VendorId, number, string, number[]]>([
  ["groq", 413, "Request too large: Limit 8000, Requested 10000, please reduce it", [6, 7, 8, 9, 10]],
  [
    "cerebras",
    400,
    "Please reduce the length of the messages. Current length is 9000 while limit is 8192",
    [4, 5, 6, 7, 8, 9, 10],
  ],
  ["mistral", 400, "The prompt is too long.", [8, 9, 10]],
  [
    "cohere",
    400,
    "too many tokens: size limit exceeded by 41324 tokens. Try using fewer inputs.",
    [8, 9, 10],
  ],
  [
    "together",
    422,
    "`inputs` tokens + `max_new_tokens` must be <= 131073. Given: 140000 `inputs` tokens",
    [8, 9, 10],
  ],
])(
  "%s: a long conversation goes on with its newest messages where the key may ask less at once",
  async (vendor, status, message, kept) => {
    // Eleven messages of about 3,900 characters each (280 times 14), with the user's at the even
    // places. Each begins with its place, which later tells the kept ones apart. For Groq five are
    // kept, 6 to 10, so `leftOut` is 11 - 5 = 6. The kept part begins with an even number in each
    // row, that is, with a turn of the user.
    const messages = Array.from({ length: 11 }, (_, at) => ({
      role: at % 2 ? "assistant" : "user",
      content: `${at}: ${"Oak and pine. ".repeat(280)}`,
    }));
    const refusal = { status, body: { error: { message } } };
    vendors.answerNext(refusal);
    expect(await ask(vendor, "", { messages })).toMatchObject({ leftOut: messages.length - kept.length });
    const turns = vendors.questions.at(-1)?.turns ?? [];
    // `parseInt` stops at the colon, so "6: Oak and pine." reads as 6.
    expect(turns.map(({ content }) => Number.parseInt(content, 10))).toEqual(kept);
    // The same refusal of one short question must come through as it is, because there are no
    // earlier messages to leave out. It is queued once, so a second attempt would have got the
    // default answer and the promise would not reject.
    vendors.answerNext(refusal);
    await expect(ask(vendor, "How many?")).rejects.toMatchObject({ code: "PROVIDER_REFUSED" });
  },
);

test.each([
  "This model's maximum context length is 32768 tokens. However, you requested 32800 tokens (300 in the messages, 32500 in the completion).",
  "Please reduce the length of the messages or completion. Current length is 32800 while limit is 8192",
])("a short question is not too long because there is no room for so long an answer: %s", async (message) => {
  // Both messages count the room for the answer in. In the first, 300 tokens of messages and
  // 32,500 for the completion make 32,800, which is 32 too many for 32,768. Shortening the
  // conversation would not help here, so the question goes out again unchanged and without a
  // limit.
  vendors.answerNext({ status: 400, body: { error: { message } } }, "Twelve.");
  expect(await ask("cerebras", "How many?", { maxTokens: 500 })).toMatchObject({ text: "Twelve." });
  expect(vendors.questions.at(-1)?.raw).not.toContain("max_tokens");
});

test("a key that may ask little at once still gets parts of a long text, with the answer to it", async () => {
  const message = "Request too large: Limit 8000, Requested 8299, please reduce it";
  vendors.answerNext({ status: 413, body: { error: { message } } });
  // The long text is the first message, about 28,000 characters. Dropping the oldest messages
  // would lose exactly what the last two are about, so the text must stay in part: its beginning
  // is kept, a note says that something was left out, and the short turns after it arrive whole.
  const messages = [
    { role: "user", content: `Sum this up. ${"Oak and pine. ".repeat(2_000)}` },
    { role: "assistant", content: "It is about trees." },
    { role: "user", content: "Make it shorter." },
  ];
  await ask("groq", "", { messages });
  const [text, ...others] = (vendors.questions.at(-1)?.turns ?? []).map(({ content }) => content);
  expect(text).toMatch(/^Sum this up\..*left out/s);
  expect(others).toEqual(["It is about trees.", "Make it shorter."]);
});

test("Claude: the same where the key's limit for a minute is free and still too small", async () => {
  const messages = Array.from({ length: 11 }, (_, at) => ({
    role: at % 2 ? "assistant" : "user",
    content: `${at}: ${"Oak and pine. ".repeat(280)}`,
  }));
  const message =
    "This request would exceed your organization's rate limit of 10,000 input tokens per minute.";
  // The same refusal in two situations, told apart by what remains of the limit. With 10,000 of
  // 10,000 free, waiting cannot make room and the conversation must be shortened. With 2,000 free,
  // other questions have used up the minute, so waiting helps and the user is told for how long.
  const refuse = (remaining: string) => ({
    status: 429,
    headers: {
      "retry-after": "43",
      "anthropic-ratelimit-input-tokens-limit": "10000",
      "anthropic-ratelimit-input-tokens-remaining": remaining,
    },
    body: { type: "error", error: { type: "rate_limit_error", message } },
  });
  vendors.answerNext(refuse("10000"));
  expect(await ask("anthropic", "", { messages })).toMatchObject({ leftOut: expect.any(Number) });
  vendors.answerNext(refuse("2000"));
  await expect(ask("anthropic", "", { messages })).rejects.toThrow("asks to wait 43 seconds");
});

test("a silent vendor, an unreachable one and an unsafe address each say so", async () => {
  await expect(ask("openai", "slow", { timeoutMs: 50 })).rejects.toMatchObject({ code: "PROVIDER_TIMEOUT" });
  // Nothing is expected to listen on this port, so the connection itself fails. Plain HTTP is
  // accepted here because the address is on this computer; the next case uses it for another host
  // and is turned down with a code of its own.
  await expect(ask("openai", "hello", { origins: { openai: "http://127.0.0.1:9" } })).rejects.toMatchObject({
    code: "PROVIDER_UNAVAILABLE",
  });
  await expect(ask("openai", "hello", { origins: { openai: "http://example.com" } })).rejects.toMatchObject({
    code: "PROVIDER_INSECURE_URL",
  });
});

test("a key is tried out", async () => {
  const { origins } = vendors;
  expect(await checkKey(connectionTo("google"), { origins })).toBe("accepted");
  expect(await checkKey({ ...connectionTo("google"), credential: "wrong" }, { origins })).toBe("refused");
  // The reply begins and then never ends. The first text is proof enough that the key works, so
  // the check must not wait for the rest or count the silence against the key.
  vendors.answerNext({ text: "OK.", ending: "stall" });
  expect(await checkKey(connectionTo("google"), { origins })).toBe("accepted");
  // A web page in the vendor's place says nothing about the key, so the result is neither
  // "accepted" nor "refused". The same goes for an address that nobody answers.
  vendors.answerNext({ contentType: "text/html", pieces: ["<title>Harbour Hotel WiFi</title>"] });
  expect(await checkKey(connectionTo("google"), { origins })).toBe("unchecked");
  const nowhere = { google: "http://127.0.0.1:9" };
  expect(await checkKey(connectionTo("google"), { origins: nowhere })).toBe("unchecked");
  // Whoever has got the vendor's list has a good key, unless everybody gets it.
  for (const [vendor, models, check] of [
    ["anthropic", [{ modelId: "claude-sonnet-5-5" }], "accepted"],
    ["anthropic", undefined, "unchecked"],
    ["openrouter", [{ modelId: "google/gemini-3.5-flash" }], "unchecked"],
  ] as const) {
    // A busy vendor leaves the key undecided, and then the list of models in the connection
    // decides. Anthropic's counts as proof and OpenRouter's does not, although both hold a model.
    vendors.answerNext({ status: 529 });
    expect(await checkKey({ ...connectionTo(vendor), models }, { origins })).toBe(check);
  }
});

// Azure is not among them: the table of refusals further down expects PROVIDER_REFUSED for a
// deployment that does not exist.
test.each(VENDOR_IDS.filter((vendor) => vendor !== "azure"))(
  "%s: a model that is gone is told apart, and says nothing against the key",
  async (vendor) => {
    const gone = ask(vendor, "How many?", { modelId: "a-retired-one" });
    await expect(gone).rejects.toMatchObject({ code: "PROVIDER_MODEL_GONE" });
    if (vendor === "ollama") return;
    // With the list emptied in place, no model can be found to try the key on, and the key must
    // still be accepted. The vendors are shared, so the `reset` afterwards matters to the tests
    // that follow.
    vendors.liveModels[vendor].length = 0;
    expect(await checkKey(connectionTo(vendor), { origins: vendors.origins })).toBe("accepted");
    vendors.reset();
  },
);

const PROTOCOLS = ["openai", "anthropic", "google", "cohere"] as const;
/**
 * Asks for the answer in pieces and ignores them, for tests in which only the way of delivery
 * counts.
 */
const STREAMED = { onText: () => {} };

test.each(PROTOCOLS)("%s: a cut answer is marked, and a broken one fails", async (vendor) => {
  for (const options of [{}, STREAMED]) {
    // Two kinds of ending. With "length" and "filtered" the vendor says that it stopped, so the
    // text is returned and marked in `cut`. With "break" and "eof" the answer just ends, so the
    // call fails although some text has arrived. It is not asked again either: one reply is
    // queued, and a second request would have succeeded.
    for (const ending of ["length", "filtered"] as const) {
      vendors.answerNext({ text: "Twelve grey", ending });
      expect(await ask(vendor, "How many?", options)).toMatchObject({ text: "Twelve grey", cut: ending });
    }
    for (const ending of ["break", "eof"] as const) {
      vendors.answerNext({ text: "Twelve grey", ending });
      await expect(ask(vendor, "How many?", options)).rejects.toMatchObject({ code: "PROVIDER_BROKE_OFF" });
    }
  }
});

test("a stream that falls silent is given up, and what it wrote is accounted for", async () => {
  const failed: FailedCall[] = [];
  vendors.answerNext({ text: "Twelve grey geese", ending: "stall" });
  const options = { ...STREAMED, idleTimeoutMs: 300, onFailedCall: (call: FailedCall) => failed.push(call) };
  await expect(ask("openai", "How many?", options)).rejects.toMatchObject({ code: "PROVIDER_TIMEOUT" });
  expect(await vendors.questions.at(-1)?.outcome).toBe("aborted");
  // No count came from the vendor, so both are estimates. They fit four characters a token,
  // rounded up: "How many?" has 9 characters and gives 3, "Twelve grey geese" has 17 and gives 5.
  expect(failed).toMatchObject([{ code: "PROVIDER_TIMEOUT", inputTokens: 3, outputTokens: 5 }]);
});

test("what was read before the answer broke off and was asked for again is accounted for too", async () => {
  const failed: FailedCall[] = [];
  // The first reply breaks off before any text, so it may be asked for again unnoticed. The vendor
  // had already reported 1,000 tokens read, though, and these are reported through `onFailedCall`,
  // apart from the counts of the answer that succeeds.
  vendors.answerNext({ text: [], ending: "break" }, "Twelve.");
  const answer = await ask("anthropic", "How many?", {
    onFailedCall: (call: FailedCall) => failed.push(call),
  });
  expect(answer).toMatchObject({ text: "Twelve.", inputTokens: 1_000 });
  expect(failed).toMatchObject([{ code: "PROVIDER_BROKE_OFF", inputTokens: 1_000 }]);
});

test("a question that is stopped before its first word is accounted for with what its vendor has read", async () => {
  const failed: FailedCall[] = [];
  const stop = new AbortController();
  // Taken before the question is sent, so that its arrival cannot be missed. Stopping earlier
  // would test something else: only what has reached the vendor can have been read and must be
  // paid for.
  const asked = vendors.nextQuestion();
  const options = { signal: stop.signal, onFailedCall: (call: FailedCall) => failed.push(call) };
  const answer = ask("openai", "slow", options);
  await asked;
  stop.abort();
  await expect(answer).rejects.toThrow();
  expect(failed).toMatchObject([{ code: "ABORTED", inputTokens: 1, outputTokens: 0 }]);
  expect(failed[0]?.costUsd).toBeGreaterThan(0);
});

test("a stopped answer is accounted for with the files that its vendor has read", async () => {
  const failed: FailedCall[] = [];
  const stop = new AbortController();
  const asked = vendors.nextQuestion();
  const pdf = {
    name: "guide.pdf",
    mediaType: "application/pdf",
    base64: "JVBERg==",
    text: "grey geese ".repeat(800),
  };
  const photo = { name: "homework.png", mediaType: "image/png", base64: "iVBORw==" };
  const answer = ask("openai", "", {
    messages: [{ role: "user", content: "slow", files: [pdf, photo] }],
    signal: stop.signal,
    onFailedCall: (call: FailedCall) => failed.push(call),
  });
  await asked;
  stop.abort();
  await expect(answer).rejects.toThrow();
  // The word "slow" gives 1 token. The PDF's text has 11 times 800, or 8,800 characters, which
  // make 2,200 at four characters a token. Another 3,000 come on top for the PDF and the photo,
  // which makes 5,201 in all.
  expect(failed).toMatchObject([{ inputTokens: 1 + 2_200 + 2 * 1_500 }]);
});

test("a stream can still be stopped after a garbage collection", async () => {
  // Set while the process runs, the flag does not add `gc` to the global object that is already
  // there. A new context does get it, so the function is fetched from one.
  setFlagsFromString("--expose-gc");
  const collectGarbage: () => void = runInNewContext("gc");
  const stop = new AbortController();
  // `setImmediate` lets `onText` return first, so that the call is waiting for its next piece when
  // the collection runs. The collection has to come before the abort: if nothing but a weak
  // reference tied the caller's signal to the request, the link would be gone by then and the
  // stalled stream would go on.
  const onText = () =>
    void setImmediate(() => {
      collectGarbage();
      stop.abort();
    });
  vendors.answerNext({ text: "Twelve", ending: "stall" });
  await expect(ask("openai", "How many?", { onText, signal: stop.signal })).rejects.toThrow();
  expect(await vendors.questions.at(-1)?.outcome).toBe("aborted");
});

const choice = (message: object) => ({ choices: [{ message, finish_reason: "stop" }] });

// The code cannot be read from the status alone. Among these rows, 429 stands for a used-up quota,
// a question that is too large and a plain rate limit, and 200 can carry a refusal or a broken
// answer. Waits are rounded up, so that nobody comes back too early: 13m32.5s becomes 14 minutes
// and 43.2s becomes 44 seconds. In the flagged row the words "invalid model" belong to the user's
// question and must not be taken for the vendor's reason.
test.each<[VendorId, number, object, string, string]>([
  [
    "openai",
    429,
    { error: { code: "insufficient_quota", message: "Check your plan." } },
    "QUOTA",
    "Check your plan.",
  ],
  [
    "anthropic",
    400,
    { error: { message: "You have reached your specified API usage limits." } },
    "QUOTA",
    "usage limits",
  ],
  [
    "openai",
    429,
    { error: { message: "Request too large for gpt-6.1-sol: Limit 30000, Requested 34000." } },
    "REFUSED",
    "Requested 34000",
  ],
  ["google", 429, { error: { message: "Your prepayment credits are depleted." } }, "QUOTA", "depleted"],
  ["openrouter", 403, { error: { message: "Key limit exceeded (total limit)." } }, "QUOTA", "Key limit"],
  [
    "openrouter",
    429,
    { error: { message: "Rate limit exceeded: free-models-per-day. Add 10 credits to unlock 1000 a day" } },
    "QUOTA",
    "go on tomorrow",
  ],
  [
    "openai",
    401,
    { error: { message: "You have insufficient permissions. Missing scopes: model.request." } },
    "REFUSED",
    "model.request",
  ],
  [
    "openai",
    429,
    { error: { code: "billing_not_active", message: "Your account is not active." } },
    "QUOTA",
    "not active",
  ],
  [
    "groq",
    429,
    { error: { message: "Rate limit reached. Please try again in 13m32.5s." } },
    "RATE_LIMITED",
    "asks to wait 14 minutes before",
  ],
  ["google", 429, [{ error: { message: "Please retry in 43.2s." } }], "RATE_LIMITED", "wait 44 seconds"],
  [
    "openai",
    403,
    { error: { message: "Your organization must be verified to use the model `gpt-6.1-sol`." } },
    "MODEL_GONE",
    "must be verified",
  ],
  [
    "groq",
    403,
    { error: { message: "Blocked at the project level.", code: "model_permission_blocked_project" } },
    "MODEL_GONE",
    "project level",
  ],
  [
    "openrouter",
    403,
    { error: { message: "Flagged.", metadata: { flagged_input: "What is an invalid model?" } } },
    "REFUSED",
    "Flagged.",
  ],
  ["openai", 403, { error: { message: "Not in your country." } }, "REFUSED", "Not in your country."],
  [
    "openai",
    403,
    { error: { message: "No access to this model." } },
    "MODEL_GONE",
    "No access to this model.",
  ],
  [
    "xai",
    403,
    { code: "No permission", error: "Your API key does not have permission to access the model grok-4.7" },
    "MODEL_GONE",
    "to access the model",
  ],
  // The vendor says no more than that one of the two is wrong.
  ["azure", 401, { error: { code: "401", message: "Wrong key or endpoint." } }, "AUTH", "stored address"],
  [
    "azure",
    404,
    { error: { code: "DeploymentNotFound", message: "The API deployment does not exist." } },
    "REFUSED",
    "deployment",
  ],
  ["openai", 200, choice({ content: null, refusal: "I can't help." }), "REFUSED", "I can't help."],
  ["google", 200, { promptFeedback: { blockReason: "PROHIBITED_CONTENT" } }, "REFUSED", "PROHIBITED_CONTENT"],
  [
    "openrouter",
    200,
    { choices: [{ message: { content: "Half" }, error: { code: 502 } }] },
    "BROKE_OFF",
    "error",
  ],
  ["cohere", 200, { finish_reason: "ERROR", message: { content: [{ text: "Half" }] } }, "BROKE_OFF", "ERROR"],
])("%s, status %i: the vendor's reason is passed on", async (vendor, status, body, code, reason) => {
  // Each reply is queued once, so these rows also show that none of the failures is tried again:
  // the second request would have got the default answer. The codes in the table stand without
  // their common prefix.
  vendors.answerNext({ status, body });
  await expect(ask(vendor, "Why?")).rejects.toMatchObject({
    code: `PROVIDER_${code}`,
    message: expect.stringContaining(reason),
  });
});

test("of a refusal without end, only the beginning is read", async () => {
  let pieces = 0;
  // Offers 1,000 pieces of 10,000 bytes, 10 MB in all, and produces a piece only when the reader's
  // side pulls. `pieces` thus shows how much was really taken: fewer than 20 means less than
  // 200,000 bytes, and the beginning still reaches the message.
  const refuse: typeof fetch = async () => {
    const body = new ReadableStream({
      pull(controller) {
        controller.enqueue(Buffer.from("No geese. ".repeat(1_000)));
        if (++pieces === 1_000) controller.close();
      },
    });
    return new Response(body, { status: 400 });
  };
  await expect(ask("openai", "Why?", { fetch: refuse })).rejects.toThrow("refused the question: No geese.");
  expect(pieces).toBeLessThan(20);
});

test("an answer of countless values is refused before they are read, whole and as one event", async () => {
  // Each `{}` is two characters and a comma in JSON, so this weighs only about 600 kB but would
  // become 200,000 objects once parsed. A limit on bytes alone could let it pass. It is tried as a
  // whole body and inside one event of a stream, because the two are read in different ways.
  const extra = { padding: Array(200_000).fill({}) };
  const whole = { status: 200, body: { ...choice({ content: "Three." }), ...extra } };
  for (const answer of [whole, { text: "Three.", extra }]) {
    vendors.answerNext(answer);
    await expect(ask("openai", "How many?")).rejects.toThrow("The vendor's answer is too large.");
  }
});

test("a hotel's sign-in page in a vendor's place is named", async () => {
  // The title is split between two pieces, so it can only be named if the pieces are joined before
  // it is looked for.
  const pieces = ["<html><head><title>Harbour Hotel", " WiFi</title></head></html>"];
  vendors.answerNext({ contentType: "text/html; charset=utf-8", pieces });
  await expect(ask("openai", "How many?")).rejects.toThrow(
    "A web page came in its place: Harbour Hotel WiFi",
  );
});

test("what keeps a model on this computer from answering is said in its server's words", async () => {
  const error = "model requires more system memory (5.6 GiB) than is available (3.1 GiB)";
  vendors.localModels.push({ name: "qwen3:8b" });
  // Here `error` is a bare string and not an object with a `message`. Although the status is 500,
  // the code is PROVIDER_REFUSED and the question is not repeated.
  vendors.answerNext({ status: 500, body: { error } });
  await expect(ask("ollama", "How many?")).rejects.toMatchObject({
    code: "PROVIDER_REFUSED",
    message: `Ollama refused the question: ${error}`,
  });
});

test("content that is a list of chunks is read without its thinking", async () => {
  const content = [
    { type: "thinking", thinking: [{ text: "Hm." }] },
    { type: "text", text: "Twelve." },
  ];
  vendors.answerNext({ status: 200, body: choice({ content }) });
  expect((await ask("mistral", "How many?")).text).toBe("Twelve.");
});

test.each([
  ["one piece", ["<think>\nGeese? Hm.\n</think>\n\nThree geese."], "Three geese."],
  ["many pieces", ["\n<th", "ink>Ge", "ese?</th", "ink>", "\n", "\n Three", " geese."], "Three geese."],
  ["no thoughts, but a tag", ["<think> is ", "a tag."], "<think> is a tag."],
  ["no thoughts", ["<th> is a cell."], "<th> is a cell."],
])(
  "thoughts that a model writes into its answer are paid for, and not shown: %s",
  async (_, text, answer) => {
    // Text that may be the start of a `<think>` tag has to be held back until it is clear what it
    // is: "\n<th" could still become either. A tag that is never closed is ordinary text and must
    // come out in full. The joined pieces are compared as well as the result, because a thought
    // that was once shown cannot be taken back. The 100 tokens include the thoughts.
    vendors.answerNext({ text });
    const shown: string[] = [];
    const options = { onText: (piece: string) => shown.push(piece) };
    expect(await ask("groq", "How many?", options)).toMatchObject({ text: answer, outputTokens: 100 });
    expect(shown.join("")).toBe(answer);
  },
);

test("a model that takes no system's turn reads the instructions in the question", async () => {
  // The router's own message says nothing useful. The model's reason is JSON within a string, so
  // it must be parsed a second time before it can be recognised or shown.
  const raw = JSON.stringify({ error: { message: "Developer instruction is not enabled for this model" } });
  vendors.answerNext({
    status: 400,
    body: { error: { message: "Provider returned error", metadata: { raw } } },
  });
  await ask("openrouter", "How many?", { system: "Be brief." });
  expect(vendors.questions.at(-1)).toMatchObject({
    system: "",
    turns: [{ role: "user", content: "Be brief.\n\nHow many?" }],
  });
  vendors.answerNext({
    status: 400,
    body: { error: { message: "Provider returned error", metadata: { raw } } },
  });
  // Without a system text there is nothing to move into the question, so the same refusal reaches
  // the caller, in the inner words and not the router's.
  await expect(ask("openrouter", "How many?")).rejects.toThrow("Developer instruction is not enabled");
});

test.each([
  ["claude-sonnet-5-5", 0.01177],
  // Its words cost five times as much after so long a question.
  ["claude-haiku-5-5", 0.00544],
])(
  "an answer of %s that breaks off costs no more for what the vendor had cached",
  async (modelId, costUsd) => {
    // The tokens read from the cache stand beside `input_tokens` and not within them, so the total
    // is 10 + 100,000 = 100,010. The 2 output tokens were counted at the start of the stream and
    // are out of date when it breaks off. The text counts instead: 700 characters at four a token
    // make 175.
    const usage = { input_tokens: 10, cache_read_input_tokens: 100_000, output_tokens: 2 };
    const events = [
      { type: "message_start", message: { model: modelId, usage } },
      { type: "content_block_delta", index: 0, delta: { type: "text_delta", text: "Geese. ".repeat(100) } },
      { type: "error", error: { type: "api_error", message: "Internal server error" } },
    ];
    // The pieces are sent as they are written here, so each needs the `data: ` and the blank line
    // that ends an event.
    vendors.answerNext({
      contentType: "text/event-stream",
      pieces: events.map((event) => `data: ${JSON.stringify(event)}\n\n`),
    });
    const failed: FailedCall[] = [];
    const onFailedCall = (call: FailedCall) => void failed.push(call);
    await expect(ask("anthropic", "How many?", { modelId, onFailedCall })).rejects.toThrow("broke off");
    // Uncached, Sonnet's would be $0.20.
    expect(failed).toMatchObject([
      { inputTokens: 100_010, outputTokens: 175, costUsd: expect.closeTo(costUsd, 5) },
    ]);
  },
);

test("a router's refusal of this question does not retire the model", async () => {
  // The status is 404 and the words speak of "this model", yet what is refused is the picture.
  // PROVIDER_MODEL_GONE would be wrong, as the model still answers other questions.
  const message = "No endpoints found that support image input for this model";
  vendors.answerNext({ status: 404, body: { error: { message, code: 404 } } });
  await expect(ask("openrouter", "Which bird?")).rejects.toMatchObject({
    code: "PROVIDER_REFUSED",
    message: expect.stringContaining(message),
  });
});

/**
 * A wait of one millisecond lets the repeated attempts run at full speed.
 */
const BUSY = { status: 529, headers: { "retry-after-ms": "1" } };

test("a busy moment is waited for, and where waiting won't help nobody waits", async () => {
  const failed: FailedCall[] = [];
  // Measures how many requests really reached the vendors during one call, whether it succeeded or
  // not. The calls must run one after the other, or their requests would be counted together.
  const count = async (asked: Promise<unknown>) => {
    const before = vendors.questions.length;
    const outcome = await asked.catch((failure) => failure);
    return { outcome, asked: vendors.questions.length - before };
  };
  const options = { onFailedCall: (call: FailedCall) => failed.push(call) };
  vendors.answerNext(BUSY, { ...BUSY, status: 503 });
  expect(await count(ask("anthropic", "How many?", options))).toMatchObject({
    outcome: { text: "Twelve grey geese 🪿 fly." },
    asked: 3,
  });
  expect(failed).toEqual([]);

  // Three busy replies are as many as a call puts up with: the third is final. With two, as above,
  // the third request gets its answer, and the two refusals are not reported as failed calls,
  // since nothing was read.
  vendors.answerNext(BUSY, BUSY, BUSY);
  expect(await count(ask("anthropic", "How many?"))).toMatchObject({
    outcome: { code: "PROVIDER_UNAVAILABLE" },
    asked: 3,
  });
  // A limit of 0 means that this key may not use the model at all, so one request is enough and
  // the message speaks of billing instead of a wait.
  const billing = "Quota exceeded for metric: free_tier_requests, limit: 0, model: gemini-4-argon";
  vendors.answerNext({ status: 429, body: { error: { message: billing } } });
  expect(await count(ask("google", "How many?"))).toMatchObject({
    outcome: { code: "PROVIDER_QUOTA", message: expect.stringContaining("only with billing") },
    asked: 1,
  });
  // The day's questions are used up, whatever the words say.
  const daily = {
    message: "You exceeded your current quota. limit: 20, model: gemini-3.8-flash. Please retry in 0.1s.",
    details: [{ violations: [{ quotaId: "GenerateRequestsPerDayPerProjectPerModel-FreeTier" }] }],
  };
  vendors.answerNext({ status: 429, headers: {}, body: { error: daily } });
  expect(await count(ask("google", "How many?"))).toMatchObject({
    outcome: { code: "PROVIDER_QUOTA", message: expect.stringContaining("no more questions today") },
    asked: 1,
  });
  // The stream opens normally and then carries an error before any text. Nothing has been shown
  // yet, so it is treated like a busy moment and asked again.
  const late = { text: [], events: [{ error: { message: "Overloaded" } }], ending: "eof" as const };
  vendors.answerNext(late, "Twelve.");
  expect(await count(ask("anthropic", "How many?"))).toMatchObject({
    outcome: { text: "Twelve." },
    asked: 2,
  });
  // An hour is too long to wait within a call, so the failure is handed over at once.
  vendors.answerNext({ status: 429, headers: { "retry-after": "3600" } });
  expect(await count(ask("google", "How many?"))).toMatchObject({
    outcome: { code: "PROVIDER_RATE_LIMITED" },
    asked: 1,
  });
});

test.each([
  ["https://a.openai.azure.com/", undefined, "https://a.openai.azure.com/openai/v1/chat/completions"],
  [
    "https://a.openai.azure.com/openai/deployments/x/chat/completions?api-version=1",
    "2025-04-01-preview",
    "https://a.openai.azure.com/openai/deployments/my%20gpt/chat/completions?api-version=2025-04-01-preview",
  ],
  [
    "https://a.services.ai.azure.com/api/projects/geese",
    "",
    "https://a.services.ai.azure.com/openai/v1/chat/completions",
  ],
  ["https://ai.acme.test/team/openai/v1", "", "https://ai.acme.test/team/openai/v1/chat/completions"],
])("Azure's endpoint may be pasted as %s, with the version %s", async (endpoint, apiVersion, address) => {
  const asked: { url: string; body: string }[] = [];
  // Answers in place of the network, since these addresses are not to be reached. `origins` is
  // undefined below so that the address comes from the pasted endpoint. A bare host or a project's
  // page leads to `/openai/v1`, a path that already ends in it is kept, and an old deployment's
  // address gets the connection's own deployment and version: `x` becomes `my%20gpt`, and version
  // 1 becomes the one given.
  const send = async (url: unknown, init?: RequestInit) => {
    asked.push({ url: String(url), body: String(init?.body) });
    return Response.json({ choices: [{ message: { content: "Twelve." }, finish_reason: "stop" }] });
  };
  const connection = { ...connectionTo("azure"), endpoint, apiVersion };
  await ask("azure", "How many?", { connection, origins: undefined, fetch: send });
  expect(asked).toMatchObject([{ url: address, body: expect.stringContaining('"model":"my gpt"') }]);
});

const NO_STREAM = { error: { message: "Your organization must be verified to stream this model." } };

test("an account that may not have a stream gets its answer whole", async () => {
  // The account may not stream, which is no reason to fail: the question goes out again for a
  // whole answer. The caller asked for pieces and must still get the text through `onText`, here
  // as one piece.
  vendors.answerNext({ status: 400, body: NO_STREAM }, "Twelve.");
  const pieces: string[] = [];
  expect((await ask("openai", "How many?", { onText: (piece: string) => pieces.push(piece) })).text).toBe(
    "Twelve.",
  );
  expect(pieces).toEqual(["Twelve."]);
});

// The `$` in the second pattern matters: with the search off, nothing may follow the first
// sentence, as advice to turn it off would mislead.
test.each([
  [true, /next question\. .*turn web search off/],
  [false, /next question\.$/],
])("Google's refusal of a free key names the web search, if it was on: %s", async (webSearch, words) => {
  const body = { error: { message: "You exceeded your current quota, please check your plan." } };
  vendors.answerNext({ status: 429, body });
  await expect(ask("google", "How many?", { webSearch })).rejects.toMatchObject({
    code: "PROVIDER_RATE_LIMITED",
    message: expect.stringMatching(words),
  });
});

test.each([
  "This model is only supported in v1/responses and not in v1/chat/completions.",
  "This is not a chat model and thus not supported in the v1/chat/completions endpoint. Did you mean to use v1/completions?",
])("a model that takes OpenAI's newer form alone answers in it: %s", async (message) => {
  for (const vendor of ["openai", "azure"] as const) {
    // A 404 usually suggests that the model is gone. These words say instead that it wants another
    // form, so the call changes the protocol and asks again.
    vendors.answerNext({ status: 404, body: { error: { message } } }, "Twelve.");
    expect((await ask(vendor, "How many?")).text).toBe("Twelve.");
    // Left out, either keeps the conversation for weeks.
    expect(vendors.questions.at(-1)).toMatchObject({ protocol: "responses", body: { store: false } });
  }
});

test.each([
  [9, { text: "Twelve." }],
  [11, { code: "PROVIDER_TIMEOUT" }],
])(
  "a whole answer, of which nothing comes before its end, is waited for: after %i minutes",
  async (minutes, outcome) => {
    // Only these two are replaced, so promises and the reading of bodies go on in real time. The
    // real timers are put back when the test finishes, even if it fails.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    // Turns a stream down at once, which forces the way with a whole answer. Then it moves the
    // clock itself: the call's own timer fires during the advance if it is due. A real `fetch`
    // would reject on the abort, so this one has to look at the signal by hand. The limit
    // therefore lies between 9 and 11 minutes.
    const think: typeof fetch = async (_url, init) => {
      if (JSON.parse(String(init?.body)).stream) return Response.json(NO_STREAM, { status: 400 });
      await vi.advanceTimersByTimeAsync(minutes * 60_000);
      init?.signal?.throwIfAborted();
      return Response.json(choice({ content: "Twelve." }));
    };
    const answer = ask("openai", "How many?", { fetch: think });
    expect(await answer.catch((failure) => failure)).toMatchObject(outcome);
  },
);

test("a vendor that sends nothing while its model thinks is waited for", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const think: typeof fetch = async (_url, init) => {
    // Three minutes pass before the vendor sends anything at all. The wait for a first sign must
    // be longer than that, because a thinking model can look just like a dead connection.
    await vi.advanceTimersByTimeAsync(3 * 60_000);
    init?.signal?.throwIfAborted();
    return Response.json(choice({ content: "Twelve." }));
  };
  expect(await ask("openai", "How many?", { fetch: think })).toMatchObject({ text: "Twelve." });
});

test("no limit goes out unless one is set, and then the thoughts come on top", async () => {
  const sent = async (vendor: VendorId, options: object) => {
    await ask(vendor, "How many?", options);
    return vendors.questions.at(-1)?.raw ?? "";
  };
  expect(await sent("openai", {})).not.toMatch(/max_/);
  // Some 5,000 tokens, which Fireworks writes for a question with a limit alone.
  vendors.answerNext("goose ".repeat(3_500));
  expect(await ask("fireworks", "How many?")).not.toHaveProperty("cut");
  // This model's thoughts count against the limit that is sent, so 32,000 are added to the 500
  // wanted for the text. The Mistral model below gets its 500 as they are.
  expect(await sent("openai", { modelId: "gpt-6-luna", maxTokens: 500 })).toContain(
    '"max_completion_tokens":32500',
  );
  expect(await sent("mistral", { modelId: "mistral-large-latest", maxTokens: 500 })).toContain(
    '"max_tokens":500',
  );
  // Ducks fill the limit with whole pieces.
  for (const [word, options] of [
    ["goose ", {}],
    ["goose ", STREAMED],
    ["duck ", STREAMED],
  ] as const) {
    // The limit that is sent has room for thoughts, so the vendor may write more text than was
    // wanted and the call must cut it itself. It does so at five characters a token: 100 tokens
    // keep 500 characters. That falls inside a "goose " (1,200 characters in all) but exactly
    // between two ducks, where no piece is left half used.
    vendors.answerNext(word.repeat(200));
    const answer = await ask("openai", "How many?", { modelId: "gpt-6-luna", maxTokens: 100, ...options });
    expect(answer).toMatchObject({ cut: "length", text: expect.stringMatching(/^.{500}$/) });
  }
  // 100 times 5 characters fill the 500 exactly. Reaching the limit is not yet a cut; something
  // must have been left out.
  vendors.answerNext("duck ".repeat(100));
  const whole = await ask("openai", "How many?", { modelId: "gpt-6-luna", maxTokens: 100 });
  expect(whole).not.toHaveProperty("cut");
  // Its first event counts one token, and its last is not waited for.
  vendors.answerNext(`${"goose ".repeat(200)}`);
  const ended = await ask("anthropic", "How many?", { maxTokens: 100, ...STREAMED });
  expect(ended.outputTokens).toBeGreaterThan(100);
});

test("a run's limit that is more than a model can write goes down until the model takes it", async () => {
  const message = "max tokens must be less than or equal to 8000, the maximum output for this model";
  const refusal = { status: 400, body: { message } };
  // Two refusals and then an answer, so the third request decides. Its limit of 8,000 is what
  // halving gives: 32,000, 16,000, 8,000. The vendor's limit is a property of the model, so the
  // call lowers its own instead of failing.
  vendors.answerNext(refusal, refusal, "Twelve.");
  expect((await ask("cohere", "How many?", { maxBilledTokens: 32_000 })).text).toBe("Twelve.");
  expect(vendors.questions.at(-1)?.raw).toContain('"max_tokens":8000');
});

test("with little credit left at a router, the answer is as long as that covers", async () => {
  // The refusal says how many tokens the credit still covers. With 12,000 the question goes out
  // again with that limit, although the caller set none. With 40 no useful answer would fit, so
  // the call reports the quota and does not ask again.
  const refuse = (covered: number) => ({
    status: 402,
    body: {
      error: {
        message: `This request requires more credits, or fewer max_tokens. You requested up to 64000 tokens, but can only afford ${covered}.`,
      },
    },
  });
  vendors.answerNext(refuse(12_000), "Twelve.");
  expect((await ask("openrouter", "How many?")).text).toBe("Twelve.");
  expect(vendors.questions.at(-1)?.raw).toContain('"max_tokens":12000');
  vendors.answerNext(refuse(40));
  await expect(ask("openrouter", "How many?")).rejects.toMatchObject({ code: "PROVIDER_QUOTA" });
});

test("xAI's reasoning, which it counts beside the completion, is paid for", async () => {
  // The 1,000 tokens of reasoning are not part of the 5, so the output is 1,005. Counting only the
  // completion would make the answer look almost free.
  const usage = {
    prompt_tokens: 10,
    completion_tokens: 5,
    completion_tokens_details: { reasoning_tokens: 1_000 },
  };
  vendors.answerNext({ text: "Twelve.", extra: { usage } });
  const answer = await ask("xai", "How many?", { modelId: "grok-4.3" });
  expect(answer.outputTokens).toBe(1_005);
  expect(answer.costUsd).toBeCloseTo(0.002525, 9);
});

test("thoughts are counted once in xAI's searching answer, and a count that is left open changes nothing", async () => {
  // In this form the 900 are already within the 1,000, unlike in the test above, and adding them
  // would charge them twice.
  const output_tokens_details = { reasoning_tokens: 900 };
  vendors.answerNext({
    text: "Twelve.",
    extra: {
      response: {
        status: "completed",
        usage: { input_tokens: 10, output_tokens: 1_000, output_tokens_details },
      },
    },
  });
  expect(await ask("xai", "How many?", { webSearch: true, system: "Be brief." })).toMatchObject({
    inputTokens: 10,
    outputTokens: 1_000,
    reasoningTokens: 900,
  });
  // It knows no "instructions".
  expect(vendors.questions.at(-1)?.raw).toContain('"input":[{"role":"system","content":"Be brief."}');
  // A null is no count and must not replace one that is known: the 1,000 tokens read were reported
  // at the start, and the 50 written come in the first of the two events. The stream ends with
  // "eof" and still counts as complete, since a stop reason has arrived.
  const usage = { input_tokens: null, cache_read_input_tokens: null, output_tokens: 50 };
  const end = { type: "message_delta", delta: { stop_reason: "end_turn" }, usage };
  vendors.answerNext({
    text: "Twelve.",
    events: [end, { ...end, usage: { output_tokens: null } }],
    ending: "eof",
  });
  expect(await ask("anthropic", "How many?", STREAMED)).toMatchObject({
    inputTokens: 1_000,
    outputTokens: 50,
  });
});

test.each<[VendorId, object, object, string, string]>([
  [
    "openai",
    { webSearch: true },
    { type: "error", code: "x", message: "Out of geese" },
    "BROKE_OFF",
    "Out of geese",
  ],
  [
    "openai",
    { webSearch: true },
    { type: "response.failed", response: { status: "failed", error: { message: "Out of geese" } } },
    "BROKE_OFF",
    "Out of geese",
  ],
  [
    "xai",
    { webSearch: true },
    { type: "response.refusal.delta", delta: "Not geese" },
    "REFUSED",
    "Not geese",
  ],
  [
    "anthropic",
    {},
    {
      type: "message_delta",
      delta: { stop_reason: "refusal", stop_details: { category: "bio", explanation: "Not geese" } },
    },
    "REFUSED",
    "Not geese",
  ],
])("%s %o: a stream that fails or declines says why", async (vendor, options, event, code, reason) => {
  // The refusals are queued once, as nobody asks again after them. A failure before the first word
  // takes three replies; with fewer, the default answer would come and the call would succeed.
  const failed = { text: [], events: [event], ending: "eof" as const };
  // Before the first word it is asked again twice.
  vendors.answerNext(...(code === "BROKE_OFF" ? [failed, failed, failed] : [failed]));
  await expect(ask(vendor, "Why?", { ...options, ...STREAMED })).rejects.toMatchObject({
    code: `PROVIDER_${code}`,
    message: expect.stringContaining(reason),
  });
});

const GEESE = { url: "https://a.test/geese", title: "Geese" };
/**
 * Has no title, so it is listed by its address alone.
 */
const BARE = { url: "https://b.test" };
const cited = (source: object) => ({ type: "url_citation", ...source });
const grounding = {
  groundingChunks: [GEESE, BARE].map(({ url, ...more }) => ({ web: { uri: url, ...more } })),
};

/** What switches the search on, where, and how the sources come with a whole answer and with a stream. */
test.each<[VendorId, string, object, object, object]>([
  [
    "anthropic",
    "anthropic",
    { type: "web_search_20250305", name: "web_search" },
    { content: [{ type: "text", text: "Twelve.", citations: [GEESE, BARE] }] },
    { type: "content_block_delta", delta: { type: "citations_delta", citation: GEESE } },
  ],
  [
    "openai",
    "responses",
    { type: "web_search" },
    {
      output: [
        { content: [{ type: "output_text", text: "Twelve.", annotations: [GEESE, BARE].map(cited) }] },
      ],
    },
    { type: "response.output_text.annotation.added", annotation: cited(GEESE) },
  ],
  [
    "google",
    "google",
    { google_search: {} },
    { candidates: [{ content: { parts: [{ text: "Twelve." }] }, groundingMetadata: grounding }] },
    {
      candidates: [{ groundingMetadata: { groundingChunks: [{ web: { uri: GEESE.url, title: "Geese" } }] } }],
    },
  ],
  [
    "openrouter",
    "openai",
    { type: "openrouter:web_search" },
    {
      choices: [
        { message: { content: "Twelve.", annotations: [GEESE, BARE].map((one) => ({ url_citation: one })) } },
      ],
    },
    { choices: [{ delta: { annotations: [{ url_citation: GEESE }] } }] },
  ],
  [
    "perplexity",
    "responses",
    { type: "web_search" },
    {
      output: [
        { type: "search_results", results: [GEESE, BARE] },
        { content: [{ type: "output_text", text: "Twelve." }] },
      ],
    },
    { response: { output: [{ type: "search_results", results: [GEESE] }] } },
  ],
])(
  "%s searches the web when asked to, and its sources stand under the answer",
  async (vendor, form, tool, whole, event) => {
    const options = {
      webSearch: true,
      modelId: vendor === "openrouter" ? "openai/gpt-6.1-sol" : undefined,
    };
    // The first reply is a whole answer, the second a stream that carries the same source twice.
    // It may be listed only once, which is why the streamed text ends after number 1.
    vendors.answerNext({ status: 200, body: whole }, { text: "Twelve.", events: [event, event] });
    const answer = await ask(vendor, "How many?", options);
    expect(answer.text).toBe("Twelve.\n\nSources:\n\n1. Geese: https://a.test/geese\n2. https://b.test");
    expect(vendors.questions.at(-1)).toMatchObject({ protocol: form, body: { tools: [tool] } });
    // Left out, OpenAI keeps the conversation for weeks.
    if (vendor === "openai") expect(vendors.questions.at(-1)?.body.store).toBe(false);

    // The sources are not part of what the model writes, so they have to go through `onText` at
    // the end as well, or a reader of the stream would never see them.
    let streamed = "";
    await ask(vendor, "How many?", { ...options, onText: (piece: string) => (streamed += piece) });
    expect(streamed).toBe("Twelve.\n\nSources:\n\n1. Geese: https://a.test/geese");
    if (vendor === "perplexity") return;
    await ask(vendor, "How many?");
    expect(vendors.questions.at(-1)?.body).not.toHaveProperty("tools");
  },
);

test.each<[VendorId, object]>([
  ["openai", { type: "response.output_item.added", item: { type: "web_search_call" } }],
  [
    "anthropic",
    { type: "content_block_start", content_block: { type: "server_tool_use", name: "web_search" } },
  ],
])(
  "%s: an answer that is stopped after a search is accounted for with what was found",
  async (vendor, search) => {
    const failed: FailedCall[] = [];
    const stop = new AbortController();
    vendors.answerNext({ text: "There", events: [search], ending: "stall" });
    const answer = ask(vendor, "How many?", {
      webSearch: true,
      signal: stop.signal,
      // Waits 200 ms after a piece, so that the event of the search, which follows the text, has
      // been read before the stop.
      onText: () => void setTimeout(() => stop.abort(), 200),
      onFailedCall: (call: FailedCall) => failed.push(call),
    });
    await expect(answer).rejects.toThrow();
    // The question itself is about 3 tokens, so nearly all of this is an estimate for the pages
    // that the vendor has read on its own. They are charged even though the answer never came.
    expect(failed[0]?.inputTokens).toBeGreaterThan(10_000);
    expect(failed[0]?.costUsd).toBeGreaterThan(0.01);
  },
);

test("a model that searches after its first words may think about what it has found", async () => {
  const search = { type: "response.output_item.added", item: { type: "web_search_call" } };
  // The silence lasts 1,500 ms, three times the allowed 500. The call survives it because a search
  // was announced before; without one, a stream that falls silent is given up.
  const holdUntil = new Promise((resolve) => setTimeout(resolve, 1_500));
  vendors.answerNext({ text: "I'll look them up.", events: [search], holdUntil });
  const answer = await ask("openai", "How many?", { webSearch: true, idleTimeoutMs: 500 });
  expect(answer.text).toBe("I'll look them up.");
});

test("what a model says before it searches is a paragraph of its own", async () => {
  const say = (text: string) => ({ type: "content_block_delta", delta: { type: "text_delta", text } });
  const search = {
    type: "content_block_start",
    content_block: { type: "server_tool_use", name: "web_search" },
  };
  // Only the search starts a new paragraph. The pieces before it are joined directly, and so are
  // those after it, so a boundary between two pieces must not be taken for one.
  const events = [say(" them up."), search, say("There are"), say(" twelve.")];
  vendors.answerNext({ text: "I'll look", events });
  expect((await ask("anthropic", "How many?", { webSearch: true })).text).toBe(
    "I'll look them up.\n\nThere are twelve.",
  );
});

test.each(VENDOR_IDS)(
  "%s gets the pictures and PDFs that its model reads, in its own form",
  async (vendor) => {
    // The default model is asked for first, because `takesFile` decides by model. A vendor whose
    // model takes neither kind is expected to get no files.
    const { modelId } = await ask(vendor, "How many?");
    const files = [
      { mediaType: "image/png", base64: "cGljdHVyZQ==" },
      { mediaType: "application/pdf", base64: "cGRm" },
    ].filter((file) => takesFile({ vendor, modelId }, file));
    // Makes sure that the filter has not emptied the list everywhere, which would let the
    // comparison below pass without a single file.
    if (vendor === "openai") expect(files).toHaveLength(2);
    const named = files.map((file) => ({ ...file, name: "geese" }));
    await ask(vendor, "", { messages: [{ role: "user", content: "What is this?", files: named }] });
    expect(vendors.questions.at(-1)).toMatchObject({ files, turns: [{ content: "What is this?" }] });
  },
);

test.each([false, true])(
  "OpenAI reads from its name that a file is a PDF (webSearch: %s)",
  async (webSearch) => {
    // One name has no ending and must get one; the other has it in capitals and must not become
    // "Geese.PDF.pdf". Both runs matter, since the search switches OpenAI to its other form of
    // request.
    const files = ["document", "Geese.PDF"].map((name) => ({
      name,
      mediaType: "application/pdf",
      base64: "cGRm",
    }));
    await ask("openai", "", { webSearch, messages: [{ role: "user", content: "What is this?", files }] });
    const names = vendors.questions.at(-1)?.raw.match(/(?<="filename":")[^"]+/g);
    expect(names).toEqual(["document.pdf", "Geese.PDF"]);
  },
);

test.each<[VendorId, string, object, string[]]>([
  ["mistral", "mistral-medium-latest", { temperature: 0.2, top_p: 0.9 }, ["reasoning_effort"]],
  ["openai", "gpt-5.4", { reasoning_effort: "high" }, ["temperature", "top_p"]],
  [
    "anthropic",
    "claude-sonnet-5-5",
    { output_config: { effort: "high" }, max_tokens: 64_000 },
    ["temperature"],
  ],
  [
    "google",
    "gemini-3.8-flash",
    { generationConfig: { topP: 0.9, thinkingConfig: { thinkingLevel: "high" } } },
    [],
  ],
  ["cohere", "command-a-03-2025", { p: 0.9 }, ["top_p"]],
])("%s %s gets the settings that it takes", async (vendor, modelId, sent, leftOut) => {
  // The rows get the same four wishes, and each model must receive just those it can take, under
  // its vendor's names: top-p is `p` for Cohere and `topP` for Google, and `gpt-5.4` gets the
  // effort without temperature or top-p.
  await ask(vendor, "How many?", { modelId, temperature: 0.2, topP: 0.9, reasoning: "high" });
  const body = vendors.questions.at(-1)?.body;
  expect(body).toMatchObject(sent);
  // `toMatchObject` overlooks additional fields, so what must not be sent has to be checked by
  // name.
  for (const name of leftOut) expect(body).not.toHaveProperty(name);
});
