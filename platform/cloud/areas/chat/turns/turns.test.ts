/** AI turns, what they cost, and what is shared of them. */
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestVendors, TEST_KEY } from "../../../../../core/shared/vendors/testing/testVendors.ts";
import { register, startTestCloud, type TestCloud, WEB } from "../../../testing/testCloud.ts";

/**
 * All tests in this file share one cloud and one signed-in account, and build on it in order.
 * Keys, spending limits and shared settings left by one test are still there for the next, which
 * is why the limits are reset at the end of their test.
 */
let vendors: Awaited<ReturnType<typeof startTestVendors>>;
let cloud: TestCloud;
let browser: Awaited<ReturnType<typeof register>>;

beforeAll(async () => {
  // The reply depends on the last turn of the question: a prompt of exactly "fail" is refused with
  // status 429, and other prompts get the fixed sentence.
  vendors = await startTestVendors(({ turns }) =>
    turns.at(-1)?.content === "fail" ? { status: 429 } : "It is a harbour.",
  );
  // The cloud needs the vendors' origins, so the vendors start first; the shutdown below goes the
  // other way round.
  cloud = startTestCloud({ vendorOrigins: vendors.origins });
  browser = await register(cloud, "a@example.org");
});
afterAll(async () => {
  await cloud.close();
  await vendors.stop();
});

const endpoints = { openai: { api_key: TEST_KEY } };
/**
 * The body is spread after the defaults, so a test can replace the prompt or the mode. Parsed
 * body, stream events and warning header are returned together, as a request with stream: true may
 * still be answered with plain JSON.
 */
const ask = async (body: object) => {
  const {
    text,
    body: json,
    headers,
  } = await browser.post("/v1/orchestrate", {
    prompt: "What?",
    mode: "single",
    ...body,
  });
  // With the m flag the pattern matches line by line, and each data line must hold one complete
  // JSON value. A reply without such lines gives an empty list.
  const events = [...text.matchAll(/^data: (.*)$/gm)].map(([, data = ""]) => JSON.parse(data));
  return { json, events, ignored: headers.get("x-dw-mode-warnings") };
};

test("a question is streamed from the vendor whose key came with it", async () => {
  // The trace is requested before the question and not awaited yet, so that it can follow the
  // stages while they happen. Its path names the session s1 that the question uses below. This
  // request does not go through the browser, so the cookie is set by hand.
  const trace = cloud.request(`${WEB}/v1/orchestrate/trace/s1`, {
    headers: { cookie: `corvane_session=${browser.cookies.get("corvane_session")}` },
  });
  const context = [
    { role: "user", content: "Look at this." },
    { role: "assistant", content: "Yes." },
  ];
  const pin = { model_pin: "openai:gpt-4o-mini", system_prompt: "Be brief." };
  const { events } = await ask({ endpoints, stream: true, session_id: "s1", context, prompt_options: pin });
  // The last event closes the stream and carries the totals instead of text, so it is cut off
  // before the pieces are joined.
  expect(
    events
      .slice(0, -1)
      .map(({ text }) => text)
      .join(""),
  ).toBe("It is a harbour.");
  // At least four events means three or more pieces of text before the closing one, so the answer
  // did not arrive in one block.
  expect(events.length).toBeGreaterThan(3);
  expect(events.at(-1)).toMatchObject({
    done: true,
    vendor: "openai",
    model: "openai:gpt-4o-mini",
    usage: { input_tokens: 1_000, output_tokens: 100, total_tokens: 1_100 },
  });
  expect(events.at(-1)).not.toHaveProperty("text");
  // The system prompt travels apart from the turns, and the new prompt comes after the two turns
  // of context.
  expect(vendors.questions.at(-1)).toMatchObject({
    system: "Be brief.",
    turns: [...context, { content: "What?" }],
  });
  const stages = await (await trace).text();
  // The s flag lets the dots run across line breaks, so other stages may stand between "running"
  // and "done". Without the m flag the caret holds only at the very start, where the opening
  // comment line must be.
  expect(stages).toMatch(
    /^:\n\nevent: stage\ndata: .*"running".*\n\nevent: stage\ndata: .*"done".*\n\nevent: close\n/s,
  );
});

test("a later request without keys still has them, until the sign-out", async () => {
  await ask({ endpoints });
  expect((await ask({})).json.vendor).toBe("openai");
  // The sign-out happens in a second browser of the same account. The first one then lacks its
  // keys too, so they are dropped for the account and not just for one session.
  const again = cloud.browser();
  await again.post("/v1/auth/login", browser);
  await again.post("/v1/auth/logout");
  const { json } = await ask({});
  expect(json.error).toBe("byok_key_missing");
});

test("what an answer leaves out is said: attachments, and a model without a key", async () => {
  // The pinned model belongs to a vendor for which no key came along, so the answer falls back to
  // the one vendor that has a key.
  const { json, ignored } = await ask({
    endpoints,
    prompt_options: { model_pin: "anthropic:claude", web_search: true },
  });
  expect(json.fallback).toEqual({ from: "anthropic", to: "openai", reason: "no_vendor_key" });
  expect(ignored).toBe("param_ignored:web_search");
});

test.each([
  [{ endpoints, prompt: "fail", stream: true }, "provider_rate_limited"],
  [{ endpoints: { openai: { api_key: "wrong" } }, stream: true }, "provider_auth"],
])("a vendor's refusal ends the stream with its code", async (body, code) => {
  // The comparison is exact: the closing event holds the error code alone, without usage or a done
  // mark.
  expect((await ask(body)).events.at(-1)).toEqual({ error: code });
});

test("spending limits ask first, or refuse", async () => {
  // A millionth of a dollar lies below the estimate for the question, which makes the limit bite
  // at once.
  const limits = { per_message_usd: 0.000001, on_limit: "ask" };
  await browser.send("PUT", "/v1/account/spend-limits", limits);
  const { json } = await ask({ endpoints, stream: true });
  // The request for confirmation arrives as a JSON body although a stream was asked for, so it is
  // read from json and not from events.
  expect(json).toMatchObject({ type: "confirmation_required", estimated_cost_cents: expect.any(Number) });
  const confirmed = { endpoints, stream: true, confirm_token: json.confirm_token };
  expect((await ask(confirmed)).json.answer).toBe("It is a harbour.");
  // A token is good for one turn: the same request sent again is met with a new request for
  // confirmation.
  expect((await ask(confirmed)).json.type).toBe("confirmation_required");
  const { body } = await browser.send("PUT", "/v1/account/spend-limits", { per_day_usd: 0 });
  // The amount is above zero because earlier turns were charged to this account. Under a daily
  // limit of zero the next question is refused outright.
  expect(body.spent_today_usd).toBeGreaterThan(0);
  expect((await ask({ endpoints })).json.error).toBe("budget_exceeded");
  await browser.send("PUT", "/v1/account/spend-limits", {});
});

test("a sentence changes the shared settings after a confirmation; a model reads what is harder", async () => {
  const resolve = async (body: object) => (await browser.post("/v1/commands/resolve", body)).body;
  const { request } = await resolve({ prompt: "use gpt-4o-mini from OpenAI" });
  // The request that came out of the sentence is spread into the envelope, so what is executed is
  // what was resolved.
  const command = { protocolVersion: 1, confirmed: true, surface: "web", ...request };
  const { body } = await browser.post("/v1/commands/execute", command);
  expect(body.state).toMatchObject({ vendor: "openai", model: "openai:gpt-4o-mini", revision: 1 });
  expect((await browser.get("/v1/commands/state")).body.state).toEqual(body.state);

  const prompt = "something cleverer, please";
  // A sentence that cannot be resolved directly comes back as a request for a model. The caller
  // returns the model's words as provider_output: JSON with settings becomes a command to confirm,
  // other text a plain answer.
  expect((await resolve({ prompt })).model_request.purpose).toBe("command_resolution");
  expect(await resolve({ prompt, provider_output: '{"strategy": "council"}' })).toMatchObject({
    status: "confirmation_required",
    request: { args: { strategy: "council" } },
  });
  expect(await resolve({ prompt, provider_output: "Hello." })).toMatchObject({ answer: "Hello." });
  // The new args replace the resolved ones as a whole, so only the unknown vendor is sent.
  const unknown = await browser.post("/v1/commands/execute", { ...command, args: { vendor: "nobody" } });
  expect(unknown.status).toBe(400);
});

test("a shared answer loses personal details, and a private one is only shared on purpose", async () => {
  const receipt = {
    mode: "council",
    privacy_mode: "private",
    prompt: "Write to jane@example.org",
    synthesized_answer: "Dear jane@example.org",
    council_responses: [{ vendor: "openai", content: "jane@example.org" }],
  };
  expect((await browser.post("/v1/shares/receipt", receipt)).status).toBe(409);
  const { share_id } = (await browser.post("/v1/shares/receipt", { ...receipt, confirm_public_share: true }))
    .body;
  // A new browser without a session reads the share. The whole text is searched, which covers the
  // prompt, the answer and the council's responses in one check.
  const { body, text } = await cloud.browser().get(`/v1/shares/receipt/${share_id}`);
  expect(body).toMatchObject({ mode: "council", attribution_url: WEB });
  expect(text).not.toContain("jane@");
});

test("vendor keys are only stored encrypted", async () => {
  const store = (key_blob: string) => browser.post("/v1/byok/openai", { key_blob, label: "OpenAI" });
  expect((await store("sk-in-clear")).status).toBe(400);
  expect((await store('{"iv":"00ff","ciphertext":"0a0b"}')).status).toBe(200);
  expect((await browser.get("/v1/byok")).body.vendors).toHaveLength(1);
  // A vendor without a stored key is answered with an empty object, not with an error.
  expect((await browser.get("/v1/byok/google")).body).toEqual({});
  expect((await browser.post("/v1/byok/validate", { vendor: "openai", key: TEST_KEY })).body.valid).toBe(
    true,
  );
  expect((await browser.post("/v1/byok/validate", { vendor: "openai", key: "wrong" })).body.valid).toBe(
    false,
  );
});
