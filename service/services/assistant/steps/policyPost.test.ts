/*
 * Runs one redaction rule over the same canned model answer through the chat, the panel and the
 * program endpoints, whole and streamed. Pattern matching is made endless in the test's own
 * thread, so a redacted answer shows that the search was finished in the worker thread. A second
 * rule then checks that a redirect's text reaches the model.
 */
import { RE2JS } from "re2js";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";

test("a slow pattern searches answers in a thread, whole or as they come, in a chat, of a panel and for a program", async () => {
  const vendors = await startTestVendors(() => "The geese are slow.");
  onTestFinished(() => vendors.stop());
  // The thread loads its own copy of re2js, which the spy below does not touch.
  const cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
    heavyThread: new URL("../../heavyWork/thread.ts", import.meta.url),
  });
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  // The rule acts on the answer: "The geese are slow." has to come out as "The X are slow."
  const policy = {
    meta: { tesk: "0.3.0", kind: "policy", id: "@me/geese", version: "1.0.0" },
    enforce: "post",
    rules: [
      { type: "pattern", params: { regex: "geese" }, on_match: [{ action: "redact", replacement: "X" }] },
    ],
  };
  // JSON is also valid YAML, so the policy needs no YAML writer.
  expect((await user.post("/v1/dwp/import", { yaml: JSON.stringify(policy) })).status).toBe(200);

  // In the service's own thread the search never ends by itself.
  const match = vi.spyOn(RE2JS.prototype, "matcher").mockImplementation(() => {
    for (;;);
  });
  onTestFinished(() => match.mockRestore());
  const question = { prompt: "Hi", mode: "single", session_id: "s1" };
  const chat = await user.post("/v1/orchestrate", question);
  expect([chat.status, chat.body.answer]).toEqual([200, "The X are slow."]);
  // The same session_id makes this a later question of the same chat.
  const streamed = await user.post("/v1/orchestrate", { ...question, prompt: "And now?", stream: true });
  expect(streamed.text).toContain('data: {"text":"The X are slow."}');
  const panel = await user.post("/v1/research", { prompt: "Hi", mode: "pipeline" });
  expect([panel.status, panel.body.answer]).toEqual([200, "The X are slow."]);
  const { key } = (await user.post("/v1/api-keys", { label: "Tool" })).body;
  const program = cloud.browser({ authorization: `Bearer ${key}` });
  const messages = [{ role: "user", content: "Hi" }];
  // Three paths, each with and without streaming, make six requests. Reading the raw text lets one
  // check serve both forms, but a streamed sentence must then arrive unbroken.
  for (const [path, asked] of [
    ["/v1/chat/completions", { messages }],
    ["/v1/messages", { messages, max_tokens: 99 }],
    ["/v1/responses", { input: "Hi" }],
  ] as const)
    for (const stream of [false, true]) {
      const { text } = await program.post(path, { model: "gpt-5.4", stream, ...asked });
      expect(text, `${path} ${stream}`).toContain("The X are slow.");
    }

  // What a rule tells the model is searched like all that leaves.
  const onMatch = [{ action: "redirect", alternative: "Greet back." }];
  // This one acts before the answer, on the prompt "Hi".
  const telling = {
    meta: { ...policy.meta, id: "@me/greeting" },
    enforce: "pre",
    rules: [{ type: "pattern", params: { regex: "Hi" }, on_match: onMatch }],
  };
  expect((await user.post("/v1/dwp/import", { yaml: JSON.stringify(telling) })).status).toBe(200);
  expect((await user.post("/v1/orchestrate", question)).status).toBe(200);
  // The newest question that the vendor received is the one just asked.
  expect(vendors.questions.at(-1)?.system).toContain("Greet back.");
});
