/*
 * Drives the chat provider's `send` against a test client that answers daemon commands from a
 * table and keeps what was sent. Apart from the last case, everything goes through one helper that
 * returns the finished turn beside the sent commands, so a case can look at either side. One side
 * is the request built from loose parameters, the other the result built from a loose reply. The
 * last cases cover failure: a missing prompt or answer rejects, while a failed recording still
 * leaves the answer standing.
 */
import { expect, test } from "vitest";
import type { Payload } from "../../bridge/contract.ts";
import { createTestClient } from "../testing/testClient.ts";
import { createChatRuntimeProvider } from "./chatRuntime.ts";

const SESSION = "6f1c2d3e-0000-4000-8000-000000000001";
const payload = (changes: object = {}) =>
  ({
    sessionId: SESSION,
    prompt: "Why?",
    messages: [],
    mode: "auto",
    contextEnabled: true,
    saveHistory: false,
    ...changes,
  }) as Payload<"chat.send">;

/**
 * `reply` is laid over a usable default, so `{}` still answers "Because." and a case that wants no
 * answer has to overwrite `content`. Without `context` the provider gets no context provider.
 */
async function send(changes: object, reply: object, context?: () => Promise<string>) {
  const daemon = createTestClient({ ORCHESTRATE_CHAT: { result: { content: "Because.", ...reply } } });
  const provider = createChatRuntimeProvider(
    daemon.client,
    context && { getContext: async () => ({ text: await context(), paths: [] }) },
  );
  return { turn: await provider.send(payload(changes)), sent: daemon.sent };
}

test("a turn carries its context and choice, and is recorded in two halves", async () => {
  const { turn, sent } = await send(
    { saveHistory: true, confirmOverLimit: true, model: { vendor: "v", modelId: "m" } },
    { vendor: "acme", model: "one" },
    async () => "notes",
  );
  expect(turn).toMatchObject({ content: "Because.", vendor: "acme", model: "one", mode: "auto" });
  // Vendor and model come from the reply ("acme", "one"), not from the choice in the request ("v",
  // "m"). The record says "smart" where the turn itself says "auto".
  const record = {
    raw_vendor: "acme",
    vendor_session_id: SESSION,
    client: "corvane-desktop",
    client_version: "0.1.0",
    mode: "smart",
    model: "one",
    project_id: "",
  };
  // `toEqual` passes over keys whose value is undefined, so fields such as `turn_id`, which have
  // no value in this turn, need not be listed.
  expect(sent).toEqual([
    [
      "ORCHESTRATE_CHAT",
      {
        prompt: "Why?",
        messages: [],
        mode: "auto",
        allow_context: true,
        save_history: true,
        session_id: SESSION,
        verify_level: "basic",
        confirm_over_limit: true,
        context_text: "notes",
        model: { vendor: "v", modelId: "m" },
      },
    ],
    ["CAPTURE", { ...record, payload_kind: "prompt", payload: "Why?" }],
    ["CAPTURE", { ...record, payload_kind: "response", payload: "Because." }],
  ]);
});

test("of the earlier messages the last hundred count, without the empty ones", async () => {
  // The cut comes before the filter: the last hundred are 50 to 149, and dropping the empty 147 to
  // 149 leaves 97. The other way round the list would start at "47". The role "system" comes out
  // as "user".
  const messages = Array.from({ length: 150 }, (_, at) => ({
    role: "system",
    content: at < 147 ? `${at}` : "",
  }));
  const { sent } = await send({ messages }, {});
  const carried = sent[0]?.[1].messages as { role: string; content: string }[];
  expect(carried).toHaveLength(97);
  expect(carried[0]).toEqual({ role: "user", content: "50" });
});

test("context that is switched off, empty or broken is not sent", async () => {
  // A function, so that the rejected promise comes into being inside the call that catches it.
  const broken = () => Promise.reject(new Error("no index"));
  for (const [changes, context] of [
    [{ contextEnabled: false }, async () => "notes"],
    [{}, async () => ""],
    [{}, broken],
  ] as const)
    expect((await send(changes, {}, context)).sent[0]?.[1]).not.toHaveProperty("context_text");
});

const model = { vendor: "v", modelId: "m" };
const replies: [string, object, object, object][] = [
  ["names fall back to the request", { model }, {}, { model: "m", vendor: "v" }],
  ["a model's prefix names its vendor", {}, { model: "acme:one" }, { model: "acme:one", vendor: "acme" }],
  ["nothing named", {}, {}, { model: "Driftwell managed", vendor: "auto" }],
  ["the older answer field", {}, { content: null, answer: "Old." }, { content: "Old." }],
  [
    "numbers: negative, wrong type, older names",
    {},
    { usage: { input_tokens: -5, output_tokens: "9", tokensOut: 9, costUsd: 2 }, latency_ms: 7 },
    { usage: { inputTokens: 0, outputTokens: 0, costUsd: 2, latencyMs: 7 } },
  ],
  [
    "stages under older names",
    {},
    { stages: [{ name: "Draft", message: "x", status: 1 }] },
    { trace: [{ label: "Draft", detail: "x", status: "" }] },
  ],
  [
    "context counts from the retrieval",
    {},
    { context_meta: { enabled: false }, retrieval: { retrieved_count: 2, total_tokens: 30 } },
    { context: { enabled: false, count: 2, tokens: 30, sources: [] } },
  ],
  [
    "a verification out of bounds",
    {},
    { verification: { score: 250, verdict: "sure", flags: [{ code: "" }, { code: "a" }] } },
    {
      verification: {
        level: "basic",
        verdict: "unknown",
        score: 100,
        autoUpgraded: false,
        flags: [{ code: "a", severity: "", details: "" }],
      },
    },
  ],
];
// Each row holds a title, changes to the request, changes to the reply and the expected part of
// the turn. `toMatchObject` ignores further fields but compares array lengths, so the single
// expected flag proves that the one with an empty code is gone.
test.each(replies)("%s", async (_, changes, reply, expected) => {
  expect((await send(changes, reply)).turn).toMatchObject(expected);
});

test("no prompt and no answer fail; a wrong answer is not replaced by the older field", async () => {
  await expect(send({ prompt: "  " }, {})).rejects.toThrow("Prompt is required.");
  // The number 5 is a value that is there, so the search stops at it and the turn counts as empty.
  // With `null`, as in the table above, "Old." would be used.
  await expect(send({}, { content: 5, answer: "Old." })).rejects.toThrow(
    "The model returned an empty response.",
  );
});

test("a turn that cannot be recorded still answers, and its second half is not sent", async () => {
  const daemon = createTestClient({
    ORCHESTRATE_CHAT: { result: { content: "Because." } },
    CAPTURE: new Error("disk full"),
  });
  const provider = createChatRuntimeProvider(daemon.client);
  expect((await provider.send(payload({ saveHistory: true, sessionId: "x" }))).content).toBe("Because.");
  expect(daemon.commands()).toEqual(["ORCHESTRATE_CHAT", "CAPTURE"]);
  // "x" is no UUID, so a random one takes its place. The 4 is the version digit that `randomUUID`
  // sets.
  expect(daemon.sent[1]?.[1].vendor_session_id).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4/);
});
