/** A tool that is called with somebody's id must get that id, whoever's model has called it. */
import { beforeAll, expect, test } from "vitest";
import { firstModelOf } from "#node/vendors/chatModels.ts";
import type { TestVendors } from "#node/vendors/testing/testVendors.ts";
import type { TestCloud } from "../../testing/testCloud.ts";
import { markLongNumbers, restoreLongNumbers } from "./longNumbers.ts";
import { startGateway } from "./testing/startGateway.ts";

const VENDORS = ["openai", "anthropic", "google"] as const;
/**
 * Both ids lie beyond 9007199254740991, the largest whole number that a double holds exactly, so
 * parsing would turn 76561198012345678 into 76561198012345680. They stay in a string because a
 * number literal here would be rounded as well.
 */
const INPUT = '{"player":76561198012345678,"file":-8679921383154817045}';

let vendors: TestVendors;
let cloud: TestCloud;
let key: string;

beforeAll(async () => {
  const gateway = await startGateway(VENDORS);
  ({ vendors, cloud, key } = gateway);
  // Vitest runs a function returned from `beforeAll` once the file's tests are done, so this is
  // what stops the gateway.
  return gateway.stop;
});

const call = { name: "ban", arguments: INPUT };
/** In each, `INPUT` stands as a text where the vendor writes one, and else in the place of "@". */
const REPLIES = {
  openai: {
    choices: [
      {
        message: { tool_calls: [{ id: "c", type: "function", function: call }] },
        finish_reason: "tool_calls",
      },
    ],
  },
  anthropic: {
    content: [{ type: "tool_use", id: "c", name: "ban", input: "@" }],
    stop_reason: "tool_use",
  },
  google: {
    candidates: [
      { content: { parts: [{ functionCall: { name: "ban", args: "@" } }] }, finishReason: "STOP" },
    ],
  },
};
const user = "Ban them";
const QUESTIONS = {
  "/v1/chat/completions": {
    messages: [
      { role: "user", content: user },
      { role: "assistant", tool_calls: [{ id: "c", type: "function", function: call }] },
      { role: "tool", tool_call_id: "c", content: "Not yet" },
    ],
  },
  "/v1/messages": {
    max_tokens: 9_000,
    messages: [
      { role: "user", content: user },
      { role: "assistant", content: [{ type: "tool_use", id: "c", name: "ban", input: "@" }] },
      { role: "user", content: [{ type: "tool_result", tool_use_id: "c", content: "Not yet" }] },
    ],
  },
  "/v1beta/models/": {
    contents: [
      { role: "user", parts: [{ text: user }] },
      { role: "model", parts: [{ functionCall: { name: "ban", args: "@" }, thoughtSignature: "c2ln" }] },
      { role: "user", parts: [{ functionResponse: { name: "ban", response: { output: "Not yet" } } }] },
    ],
  },
};
/**
 * The quotes around "@" go with it, so `"input":"@"` becomes
 * `"input":{"player":76561198012345678,…}` with digits that were never a JavaScript number.
 */
const write = (value: object) => JSON.stringify(value).replaceAll('"@"', INPUT);

// Each of the three question forms meets each of the three vendors, nine cases in all, so the ids
// also have to survive translation between forms.
test.each(
  Object.entries(QUESTIONS).flatMap(([path, question]) =>
    VENDORS.map((vendor) => [path, vendor, question] as const),
  ),
)(
  "a program that asks at %s calls its tool with the very ids that a model of %s names",
  async (path, vendor, question) => {
    const model = firstModelOf({ vendor });
    vendors.answerNext({ contentType: "application/json", pieces: [write(REPLIES[vendor])] });
    // A path that ends in a slash takes the model in the address; the others name it in the body
    // below.
    const address = path.endsWith("/") ? `${path}${model}:generateContent` : path;
    const reply = await cloud.request(`http://127.0.0.1:4000${address}`, {
      method: "POST",
      headers: { authorization: `Bearer ${key}` },
      body: write({ ...question, ...(!path.endsWith("/") && { model }) }),
    });
    // Both directions are compared as raw text, since parsing them would round the very digits
    // under test.
    const [sent = "", told] = [vendors.questions.at(-1)?.raw, await reply.text()];
    // Where a form holds the arguments as a text, their quotes are escaped; without backslashes
    // both ways of writing match `INPUT`.
    for (const text of [sent, told]) expect(text.replaceAll("\\", "")).toContain(INPUT);
  },
);

test.each(["openai", "anthropic"] as const)(
  "an id that a tool has answered alone reaches a model of %s as a text",
  async (vendor) => {
    const address = `/v1beta/models/${firstModelOf({ vendor })}:generateContent`;
    // The result is swapped in after `write`, as a number in the object would already have been
    // rounded.
    await cloud.request(`http://127.0.0.1:4000${address}`, {
      method: "POST",
      headers: { authorization: `Bearer ${key}` },
      body: write(QUESTIONS["/v1beta/models/"]).replace(
        '{"output":"Not yet"}',
        '{"result":76561198012345678}',
      ),
    });
    expect(vendors.questions.at(-1)?.raw).toContain(String.raw`"{\"result\":76561198012345678}"`);
  },
);

test("only whole numbers that are too long are marked, and each comes back as it was", () => {
  // Only the id and -9007199254740993 qualify: the others are digits inside a string, a fraction
  // and an exponent. The escaped quote and the closing backslashes test that the ends of strings
  // are found.
  const json = String.raw`{"id":12345678901234567890,"a\"":"1234567890123456789","x":[0.12345678901234567,1e99,-9007199254740993],"t":"\\\\"}`;
  const parsed = JSON.parse(markLongNumbers(json));
  expect(parsed).toMatchObject({
    'a"': "1234567890123456789",
    x: [expect.any(Number), 1e99, expect.any(String)],
  });
  // Writing twice escapes the quotes around the marked id, and restoring must remove them together
  // with their backslashes.
  const inText = JSON.stringify({ text: JSON.stringify({ id: parsed.id }) });
  expect(restoreLongNumbers(inText)).toBe(String.raw`{"text":"{\"id\":12345678901234567890}"}`);
});
