/** A program that was written for one vendor, answered by each of the others: nothing is lost on the way. */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { VENDOR_IDS, type VendorId } from "#common/vendors.ts";
import { firstModelOf } from "#node/vendors/chatModels.ts";
import { startTestVendors, TEST_KEY, type TestVendors } from "#node/vendors/testing/testVendors.ts";
import { createServersModels } from "../../services/assistant/vendorModels.ts";
import { register, startTestCloud, type TestCloud } from "../../testing/testCloud.ts";

let vendors: TestVendors;
let cloud: TestCloud;
let key: string;

/** Azure's deployments belong to one user, and no key of the service's own reaches them. */
const OTHERS = VENDOR_IDS.filter((vendor) => vendor !== "anthropic" && vendor !== "azure");
const LOCAL_MODEL = "qwen3:4b";

beforeAll(async () => {
  vendors = await startTestVendors();
  cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    env: Object.fromEntries(OTHERS.map((id) => [`CORVANE_VENDOR_KEY_${id.toUpperCase()}`, TEST_KEY])),
  });
  const user = await register(cloud, "ada@example.org");
  key = (await user.post("/v1/api-keys")).body.key;
});
afterAll(async () => {
  await cloud.close();
  await vendors.stop();
});
beforeEach(async () => {
  vendors.reset();
  vendors.localModels.push({ name: LOCAL_MODEL });
  await cloud.use(createServersModels).refresh();
});

const modelOf = (vendor: VendorId) => (vendor === "ollama" ? LOCAL_MODEL : firstModelOf({ vendor }));

/** Asks as a program for Anthropic's models does. */
const ask = async (vendor: VendorId, more: object = {}) =>
  cloud.request("http://127.0.0.1:4000/v1/messages", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({
      model: `${vendor}:${modelOf(vendor)}`,
      max_tokens: 1_000,
      messages: [{ role: "user", content: "How many?" }],
      ...more,
    }),
  });
const readLastCall = () => cloud.db.prepare("SELECT * FROM calls ORDER BY key DESC LIMIT 1").get();

test.each(OTHERS)("%s answers whole and in pieces, and its own counts are booked", async (vendor) => {
  for (const stream of [false, true]) {
    vendors.answerNext("Twelve grey geese");
    const reply = await (await ask(vendor, { stream })).text();
    const words = Array.from(reply.matchAll(/"text":"([^"]*)"/g), ([, word]) => word).join("");
    expect(words).toBe("Twelve grey geese");
    expect(reply).toContain('"stop_reason":"end_turn"');
    expect(readLastCall()).toMatchObject({ vendor, input_tokens: 1_000, output_tokens: 100, status: "ok" });
  }
});

test.each<[VendorId, object]>([
  ["openrouter", { choices: [{ message: { content: "Half" }, error: { code: 502 } }] }],
  ["groq", { choices: [{ message: { content: "Half" }, finish_reason: "a_new_failure" }] }],
  ["cohere", { finish_reason: "ERROR", message: { content: [{ type: "text", text: "Half" }] } }],
  ["google", { candidates: [{ content: { parts: [{ text: "Half" }] }, finishReason: "OTHER" }] }],
  ["perplexity", { object: "response", status: "failed", output: [] }],
])("%s: half an answer that ended in an error is not passed off as a whole one", async (vendor, body) => {
  vendors.answerNext({ status: 200, body });
  const reply = await ask(vendor);
  expect([reply.status, await reply.text()]).toEqual([502, expect.stringContaining("broke off")]);
  expect(readLastCall()).toMatchObject({ vendor, status: "error" });
});
