import { RE2JS } from "re2js";
import { expect, onTestFinished, test, vi } from "vitest";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";

test("a slow pattern searches a whole answer in a thread, in a chat, of a panel and for a program", async () => {
  const vendors = await startTestVendors(() => "The geese are slow.");
  onTestFinished(() => vendors.stop());
  const cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY },
    heavyThread: new URL("../../heavyWork/thread.ts", import.meta.url),
  });
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  const policy = {
    meta: { tesk: "0.3.0", kind: "policy", id: "@me/geese", version: "1.0.0" },
    enforce: "post",
    rules: [
      { type: "pattern", params: { regex: "geese" }, on_match: [{ action: "redact", replacement: "X" }] },
    ],
  };
  expect((await user.post("/v1/dwp/import", { yaml: JSON.stringify(policy) })).status).toBe(200);

  // In the service's own thread the search never ends by itself.
  const match = vi.spyOn(RE2JS.prototype, "matcher").mockImplementation(() => {
    for (;;);
  });
  onTestFinished(() => match.mockRestore());
  const chat = await user.post("/v1/orchestrate", { prompt: "Hi", mode: "single", session_id: "s1" });
  expect([chat.status, chat.body.answer]).toEqual([200, "The X are slow."]);
  const panel = await user.post("/v1/research", { prompt: "Hi", mode: "pipeline" });
  expect([panel.status, panel.body.answer]).toEqual([200, "The X are slow."]);
  const { key } = (await user.post("/v1/api-keys", { label: "Tool" })).body;
  const program = cloud.browser({ authorization: `Bearer ${key}` });
  for (const [path, asked] of [
    ["/v1/chat/completions", { messages: [{ role: "user", content: "Hi" }] }],
    ["/v1/responses", { input: "Hi" }],
  ] as const)
    expect((await program.post(path, { model: "gpt-5.4", ...asked })).text, path).toContain(
      "The X are slow.",
    );
});
