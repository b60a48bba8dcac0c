import { afterAll, beforeAll, expect, test } from "vitest";
import type { VendorId } from "#common/vendors.ts";
import { writeRequest } from "../request.ts";
import { startTestVendors, TEST_KEY, type TestVendors } from "./testVendors.ts";

let vendors: TestVendors;
beforeAll(async () => {
  vendors = await startTestVendors();
});
afterAll(() => vendors.stop());

/**
 * It has no parameters, so the check of a function's schema does not refuse it first.
 */
const TOOL = { type: "function", function: { name: "read" } };
const say = (content: unknown, role = "user") => ({ role, content });
const call = (id: string) => ({
  role: "assistant",
  tool_calls: [{ id, type: "function", function: { name: "read", arguments: "{}" } }],
});
const gif = { inlineData: { mimeType: "image/gif", data: "R0lG" } };
const webp = { type: "image_url", image_url: { url: "data:image/webp;base64,UklG" } };

/** What the application must never send, as every test here takes it for granted that the stand-ins would refuse it. */
test.each<[VendorId, string, object, number, string]>([
  ["openai", "gpt-5", {}, 404, "does not exist"],
  ["openai", "gpt-5.4", { temperature: 0.2 }, 400, "'temperature' is not supported"],
  ["openai", "gpt-5.4", { max_tokens: 9 }, 400, "Use 'max_completion_tokens'"],
  ["openai", "gpt-6-luna", { tools: [TOOL] }, 400, "Please use /v1/responses"],
  ["openai", "gpt-6.1-sol", { tools: [TOOL], reasoning_effort: "none" }, 400, "does not support 'none'"],
  ["anthropic", "claude-sonnet-5-5", { thinking: { type: "enabled" } }, 400, "thinking.type.adaptive"],
  ["anthropic", "claude-sonnet-5-5", { tool_choice: { type: "any" } }, 400, "tool_choice"],
  ["anthropic", "claude-sonnet-5-5", { messages: [say("Hi"), say("I", "assistant")] }, 400, "prefill"],
  ["anthropic", "claude-sonnet-5-5", { messages: [say("  ")] }, 400, "non-whitespace"],
  ["google", "gemini-2.5-pro", {}, 404, "no longer available"],
  ["google", "gemini-3.8-flash", { contents: [{ role: "user", parts: [gif] }] }, 400, "image/gif"],
  ["xai", "grok-4.7", { messages: [say([webp])] }, 400, "image/webp"],
  [
    "mistral",
    "mistral-medium-latest",
    { messages: [say("Go"), call("a1b2c3d4e"), { role: "tool", tool_call_id: "a1b2c3d4e" }, say("And?")] },
    400,
    "Unexpected role 'user' after role 'tool'",
  ],
  ["mistral", "mistral-medium-latest", { messages: [say("Go"), call("call_1")] }, 400, "length of 9"],
  ["cohere", "command-a-03-2025", { stop: ["x"] }, 422, "'stop'"],
  ["cohere", "command-a-03-2025", { tool_choice: "required" }, 422, "REQUIRED"],
  ["azure", "gpt", {}, 404, "Resource not found"],
])("%s refuses for %s: %j", async (vendor, model, wrong, status, words) => {
  const { url, headers, body } = writeRequest({
    connection: { vendor, credential: TEST_KEY, deployment: "gpt", apiVersion: "2026-01-01" },
    modelId: model,
    question: { turns: [{ role: "user", parts: [{ kind: "text", text: "Hi" }] }], tools: [], stop: [] },
    isStream: false,
    origin: vendors.origins[vendor],
  });
  // The fields replace those of the same name whole: a row with `messages` drops the written
  // conversation.
  const ask = (more: object) =>
    fetch(url, { method: "POST", headers, body: JSON.stringify({ ...body, ...more }) });
  const refused = await ask(wrong);
  expect([refused.status, await refused.text()]).toEqual([status, expect.stringContaining(words)]);
  // A row without changes is refused for its model or version, so it has no good request to
  // compare with.
  if (Object.keys(wrong).length > 0) expect((await ask({})).status).toBe(200);
  // A refused question is not recorded, so at most the unchanged one is here.
  expect(vendors.questions.splice(0).length).toBeLessThan(2);
});
