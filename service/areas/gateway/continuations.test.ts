/** What was hidden keeps its placeholder from one request of a conversation to the next, at the vendor too. */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { beforeAll, expect, test } from "vitest";
import { asRecord } from "#common/normalise.ts";
import { at } from "#node/vendors/fields.ts";
import type { TestVendors } from "#node/vendors/testing/testVendors.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import type { TestCloud } from "../../testing/testCloud.ts";
import { createContinuations } from "./continuations.ts";
import { startGateway } from "./testing/startGateway.ts";

let vendors: TestVendors;
let cloud: TestCloud;
let key: string;

// Vitest runs a function that beforeAll returns as the teardown, so the gateway stops once the
// tests here are through. They share it, and with it whatever it has remembered, which is why ids
// and seals must differ between them.
beforeAll(async () => {
  const gateway = await startGateway(["openai", "anthropic"]);
  ({ vendors, cloud, key } = gateway);
  return gateway.stop;
});

/**
 * Gives back the raw text, since a streamed answer is no JSON. The status is checked here, so a
 * refused request fails at once and not at a later comparison.
 */
async function send(path: string, body: object): Promise<string> {
  const reply = await cloud.request(`http://127.0.0.1:4000${path}`, {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify(body),
  });
  expect(reply.status).toBe(200);
  return reply.text();
}
const ask = async (path: string, body: object) => JSON.parse(await send(path, body));
/**
 * The body as the vendor got it, with placeholders where the secrets stood.
 */
const lastSent = () => vendors.questions.at(-1)?.body;

test("a program that sends only what is new, and names the answer before, never gets one secret in place of another", async () => {
  const proceed = async (id: string, text: string, body: object) => {
    // The answer has to be queued before the question goes out. Its id is the name under which the
    // gateway keeps what was hidden.
    vendors.answerNext({ text, extra: { id } });
    const answer = asRecord(await ask("/v1/responses", { model: "gpt-6-luna", ...body }));
    return at(answer, "output", 1, "content", 0, "text");
  };
  // Names no earlier answer, but is kept because `store` is not false: resp_1 now stands for
  // barn-Door7 as [PASSWORD_1].
  await proceed("resp_1", "Noted", { input: "The old password is barn-Door7" });
  const both = "[PASSWORD_1] became [PASSWORD_2]";
  const next = { previous_response_id: "resp_1", input: "The new password is gate-Post8. Name both." };
  expect(await proceed("resp_2", both, next)).toBe("barn-Door7 became gate-Post8");
  const last = { previous_response_id: "resp_2", input: "Once more." };
  // This input holds no secret at all. Both values come from what was kept under resp_2, so a
  // resumed secret must be kept again along with the new one.
  expect(await proceed("resp_3", both, last)).toBe("barn-Door7 became gate-Post8");

  // After a restart the service knows nothing of what the vendor still does.
  const unknown = { previous_response_id: "resp_0", input: "The third password is hay-Loft9." };
  // Nothing was kept under resp_0, so both placeholders come back as they are. Revealing hay-Loft9
  // for one of them would pass it off as an older password.
  expect(await proceed("resp_4", both, unknown)).toBe(both);
});

test("a model's own thoughts and a new secret leave the vendor's cache of the conversation valid", async () => {
  // This signature has 4 characters and a seal needs at least 40, so nothing is remembered by it.
  // The numbering must hold by the order of the conversation alone.
  const thought = {
    type: "thinking",
    thinking: "They use [PASSWORD_1] and [PASSWORD_2].",
    signature: "c2ln",
  };
  const messages = [
    { role: "user", content: "My password is barn-Door7" },
    { role: "assistant", content: [thought, { type: "text", text: "Noted" }] },
    { role: "user", content: "Another password is gate-Post8" },
  ];
  // Some packages write the instructions behind the conversation.
  const request = { model: "claude-sonnet-5-5", max_tokens: 100 };
  const system = "The server's password is hay-Loft9";
  await ask("/v1/messages", { ...request, messages: messages.slice(0, 1), system });
  const first = lastSent();
  expect(first?.system).toContain("[PASSWORD_1]");
  await ask("/v1/messages", { ...request, messages, system });
  // A vendor's cache holds only while the beginning stays the same, so gate-Post8 may not shift
  // the numbers given before it. The empty objects match any message, but the list must have
  // exactly three.
  expect(lastSent()).toMatchObject({
    system: first?.system,
    messages: [at(first, "messages", 0), {}, {}],
  });
});

test.each([false, true])(
  "what a model has planned holds for the same secret once the program's notes name another one, streamed: %s",
  async (stream) => {
    // 48 characters and the word "true" or "false" make 52 or 53, within the 40 to 200 of a seal.
    // The ending also keeps the two runs from sharing one.
    const signature = `${"c2ln".repeat(12)}${stream}`;
    const thought = { type: "thinking", thinking: "I need [PASSWORD_1] next.", signature };
    const content = [thought, { type: "text", text: "One moment" }];
    const sealed = { type: "content_block_delta", index: 0, delta: { type: "signature_delta", signature } };
    const request = { model: "claude-sonnet-5-5", max_tokens: 100 };
    const question = { role: "user", content: "My password is barn-Door7" };
    vendors.answerNext({ text: "One moment", ...(stream ? { events: [sealed] } : { extra: { content } }) });
    await send("/v1/messages", { ...request, stream, messages: [question] });

    vendors.answerNext("[PASSWORD_1]");
    const messages = [question, { role: "assistant", content }, { role: "user", content: "Go on" }];
    // Instructions are numbered before the messages, so without the remembered seal gate-Post8
    // would become [PASSWORD_1], and the model's plan would point to the wrong secret.
    const system = "The other password is gate-Post8";
    expect(at(await ask("/v1/messages", { ...request, messages, system }), "content", 1, "text")).toBe(
      "barn-Door7",
    );
    expect(lastSent()?.system).toBe("The other password is [PASSWORD_2]");
  },
);

test("what a coding tool's agent tells another one, sealed, names the same secret there", async () => {
  const sealed = `gAAAAAB${"c2ln".repeat(12)}`;
  const input = [JSON.stringify({ task: "write", message: sealed })];
  // With `store` false nothing is kept under the answer's id, which leaves the seal as the only
  // way back to barn-Door7.
  const asked = { model: "gpt-6-luna", store: false };
  // The arguments are JSON within JSON, so the seal follows an escaped quote there. It comes back
  // below as a plain `encrypted_content`, and both spellings must give the same name.
  vendors.answerNext({ text: "", call: { id: "c1", name: "spawn_agent", input } });
  await ask("/v1/responses", { ...asked, input: "The gate's password is barn-Door7" });

  vendors.answerNext("[PASSWORD_1]");
  const told = { type: "agent_message", content: [{ type: "encrypted_content", encrypted_content: sealed }] };
  // A file that it has read may hold what only looks like one.
  const notes = {
    role: "developer",
    content: `The old password is gate-Post8, {"a":"gAAAA${"x1".repeat(20)}"}`,
  };
  // The look-alike in the notes is the last seal in the request. Nothing is kept under it, so the
  // search goes back to the real one.
  const answer = await ask("/v1/responses", { ...asked, input: [told, notes] });
  expect(JSON.stringify(answer)).toContain("barn-Door7");
  expect(lastSent()?.input).toMatchObject([
    told,
    { content: expect.stringContaining("The old password is [PASSWORD_2], ") },
  ]);
});

test("what was hidden is remembered without the question and the answer in which it stood", () => {
  setFlagsFromString("--expose-gc");
  // The flag counts only for contexts made after it was set, so `gc` is fetched from a new one.
  const collectGarbage: () => void = runInNewContext("gc");
  const measure = () => {
    collectGarbage();
    return process.memoryUsage().heapUsed;
  };
  const { open } = createContinuations();
  const before = measure();
  const filler = () => Buffer.alloc(500_000, "a").toString();
  for (let at = 10; at < 30; at++) {
    // V8 may let such a cut point into the long string it came from, which would then stay in
    // memory as long as the cut does.
    const value = `${filler()} The gate opens with barn-Door${at}`.slice(-30);
    const hidden = [{ label: "Password", token: "[PASSWORD_1]", value }];
    const screen = { hidesAny: () => true, listHidden: () => hidden } as Partial<Screen> as Screen;
    // Each round has its own seal of 50 characters, so twenty entries stay. The seal too is cut
    // out of a long string.
    open("ada", "messages", {}).keepThought(screen, `{"signature":"${at}${"c2ln".repeat(12)}"}${filler()}`);
  }
  // Twenty rounds with two strings of 500,000 characters make about 20 MB, and holding on to just
  // one of the two would still leave 10 MB.
  expect(measure() - before).toBeLessThan(5_000_000);
});
