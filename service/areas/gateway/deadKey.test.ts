/*
 * Checks when a failing vendor is replaced by another one and when its failure goes to the
 * program. Each test makes a user with an API key, queues or provokes a failure, and asks over the
 * gateway's chat route. The model `corvane/auto` leaves the choice to the service, while a named
 * model binds it to one vendor.
 */
import { expect, test } from "vitest";
import { ANSWERING_MODEL_HEADER } from "#common/api/gateway.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { type ChatUser, keysFor, setUpChatScene } from "../chat/testing/chatScene.ts";

const scene = setUpChatScene({ CORVANE_VENDOR_KEY_MISTRAL: `${TEST_KEY}-shared` });

async function startProgram(user: ChatUser) {
  const { key } = (await user.post("/v1/api-keys", { label: "Tool" })).body;
  return (model: string) =>
    scene.cloud.request("http://127.0.0.1:4000/v1/chat/completions", {
      method: "POST",
      headers: { authorization: `Bearer ${key}` },
      body: JSON.stringify({ model, messages: [{ role: "user", content: "How many?" }] }),
    });
}

test("where the service chooses the model, a team's key that fails leaves the answer to the next vendor", async () => {
  const user = await scene.newUser();
  const { id } = (await user.post("/v1/teams", { name: "Farm" })).body.team;
  await user.post(`/v1/teams/${id}/keys/google`, { key: "revoked" });
  const ask = await startProgram(user);
  const reply = await ask("corvane/auto");
  // The header names the model that really answered, which shows that the question moved on from
  // Google.
  expect([reply.status, reply.headers.get(ANSWERING_MODEL_HEADER)]).toEqual([
    200,
    expect.stringMatching(/^mistral:/),
  ]);
  // The same dead key, but the program has named the model itself, so no other vendor may step in
  // and it gets the failure.
  expect((await ask("google:gemini-3.8-flash")).status).toBe(503);
});

test("a busy vendor is left to the program, which reads how long to wait", async () => {
  const user = await scene.newUser();
  const ask = await startProgram(user);
  await user.post("/v1/byok/lend", { endpoints: keysFor("openai") });
  const body = { error: { message: "Slow down" } };
  scene.vendors.answerNext({ status: 429, body, headers: { "retry-after": "7" } });
  const refused = await ask("corvane/auto");
  // The waiting time must arrive unchanged, or the program would not know when to ask again.
  expect([refused.status, refused.headers.get("retry-after")]).toEqual([429, "7"]);
});

test("where a vendor has no room at the model that the service has chosen, its next one answers", async () => {
  const ask = await startProgram(await scene.newUser());
  const body = { object: "error", message: "Service tier capacity exceeded for this model." };
  // Two answers are queued: the first model asked gets the refusal, and the second question gets
  // "Twelve."
  scene.vendors.answerNext({ status: 429, body }, "Twelve.");
  expect((await ask("corvane/auto")).status).toBe(200);
  const [first, next] = scene.vendors.questions.map(({ model }) => model);
  expect(next).not.toBe(first);
});
