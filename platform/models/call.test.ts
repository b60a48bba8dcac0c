/*
 * Puts questions through callVendor and acceptsKey to local test vendors and checks the answers,
 * the requests that arrived and the error codes. The wording of a question decides how the test
 * vendor reacts, so a test picks a failure by what it asks. Where a test needs another server, it
 * replaces the vendor's origin or fetch itself.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestVendors, TEST_KEY } from "../../core/shared/vendors/testing/testVendors.ts";
import { acceptsKey, callVendor, type VendorConnection } from "./call.ts";
import { VENDOR_IDS, type VendorId } from "./vendors.ts";

let vendors: Awaited<ReturnType<typeof startTestVendors>>;

beforeAll(async () => {
  vendors = await startTestVendors(async ({ turns }) => {
    const asked = turns.at(-1)?.content ?? "";
    // "status 401" answers with 401, the number after the first seven characters. The body repeats
    // the key, so that a refusal quoting the vendor's reason, as for 400, shows whether the key
    // was cut out.
    if (asked.startsWith("status"))
      return { status: Number(asked.slice(7)), body: { message: `no ${TEST_KEY}` } };
    if (asked === "slow") await new Promise((resolve) => setTimeout(resolve, 300));
    return asked === "nothing" ? "" : "Twelve grey geese 🪿 fly.";
  });
});
afterAll(() => vendors.stop());

const connectionTo = (vendor: VendorId): VendorConnection => ({
  vendor,
  credential: TEST_KEY,
  ...(vendor === "azure" && { endpoint: "https://x.test/", deployment: "my gpt", apiVersion: "2026-01-01" }),
});
const ask = (vendor: VendorId, content: string, options: object = {}) =>
  callVendor({
    connection: connectionTo(vendor),
    messages: [{ role: "user", content }],
    origins: vendors.origins,
    ...options,
  });

// The opening answer must be dropped and the two user messages in a row joined by a blank line, so
// that the turns begin with the user and alternate.
test.each(VENDOR_IDS)("%s answers whole and in pieces, with its counts", async (vendor) => {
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

  const pieces: string[] = [];
  const streamed = await ask(vendor, "How many?", { onText: (piece: string) => pieces.push(piece) });
  expect(pieces).toEqual(["Twelve ", "grey ", "geese ", "🪿 ", "fly."]);
  // The latency differs between runs and is levelled out. Text, model, counts and cost must be the
  // same streamed or whole.
  expect({ ...streamed, latencyMs: 0 }).toEqual({ ...whole, latencyMs: 0 });
});

test("the price is that of the model that answered", async () => {
  // 1,000 tokens in at $1 and 100 out at $5 a million.
  const { costUsd } = await ask("anthropic", "How many?", { modelId: "claude-haiku-4-5" });
  // That is $0.001 for the question and $0.0005 for the answer.
  expect(costUsd).toBeCloseTo(0.0015, 8);
});

test.each([
  ["status 401", "PROVIDER_AUTH"],
  ["status 429", "PROVIDER_RATE_LIMITED"],
  ["status 503", "PROVIDER_UNAVAILABLE"],
  ["status 400", "PROVIDER_REFUSED"],
  ["nothing", "PROVIDER_EMPTY_RESPONSE"],
])("%s reads as %s and never shows the key", async (asked, code) => {
  // The catch turns the rejection into a value whose message can be read. An answer instead of a
  // failure has no code and fails the next check.
  const failure = await ask("openai", asked).catch((thrown) => thrown);
  expect(failure).toMatchObject({ code });
  expect(failure.message).not.toContain(TEST_KEY);
});

test("a model that refuses the settings of an answer is asked without them", async () => {
  const asked: object[] = [];
  // Refuses with 400 while a temperature is set. callVendor reads that as PROVIDER_REFUSED and
  // asks a second time without temperature and maxTokens, hence two recorded bodies. A rate limit
  // is not such a refusal and is passed on.
  const picky: typeof fetch = async (_url, init) => {
    const body = JSON.parse(String(init?.body));
    asked.push(body);
    if (body.temperature !== undefined) return Response.json({ error: { message: "no" } }, { status: 400 });
    return Response.json({ choices: [{ message: { content: "Twelve." } }] });
  };
  const answer = await ask("openai", "How many?", { temperature: 0, maxTokens: 300, fetch: picky });
  expect(answer.text).toBe("Twelve.");
  expect(asked[0]).toMatchObject({ temperature: 0, max_completion_tokens: 300 });
  expect(asked).toHaveLength(2);
  await expect(ask("openai", "status 429", { temperature: 0 })).rejects.toMatchObject({
    code: "PROVIDER_RATE_LIMITED",
  });
});

test("a silent vendor, an unreachable one and an unsafe address each say so", async () => {
  await expect(ask("openai", "slow", { timeoutMs: 50 })).rejects.toMatchObject({ code: "PROVIDER_TIMEOUT" });
  // Plain HTTP is allowed to a loopback host, so this one fails only at the connection. The next
  // address is turned down before a request is sent.
  await expect(ask("openai", "hello", { origins: { openai: "http://127.0.0.1:9" } })).rejects.toMatchObject({
    code: "PROVIDER_UNAVAILABLE",
  });
  await expect(ask("openai", "hello", { origins: { openai: "http://example.com" } })).rejects.toMatchObject({
    code: "PROVIDER_INSECURE_URL",
  });
});

test("a key is tried out", async () => {
  const { origins } = vendors;
  expect(await acceptsKey(connectionTo("google"), { origins })).toBe(true);
  // Of the failures, acceptsKey takes only an empty answer or a rate limit as proof of a good key.
  expect(await acceptsKey({ ...connectionTo("google"), credential: "wrong" }, { origins })).toBe(false);
});
