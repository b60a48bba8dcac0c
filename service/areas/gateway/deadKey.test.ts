import { expect, test } from "vitest";
import { ANSWERING_MODEL_HEADER } from "#common/api/gateway.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { setUpChatScene } from "../chat/testing/chatScene.ts";

const scene = setUpChatScene({ CORVANE_VENDOR_KEY_MISTRAL: `${TEST_KEY}-shared` });

test("where the service chooses the model, a team's key that fails leaves the answer to the next vendor", async () => {
  const user = await scene.newUser();
  const { id } = (await user.post("/v1/teams", { name: "Farm" })).body.team;
  await user.post(`/v1/teams/${id}/keys/google`, { key: "revoked" });
  const { key } = (await user.post("/v1/api-keys", { label: "Tool" })).body;
  const ask = (model: string) =>
    scene.cloud.request("http://127.0.0.1:4000/v1/chat/completions", {
      method: "POST",
      headers: { authorization: `Bearer ${key}` },
      body: JSON.stringify({ model, messages: [{ role: "user", content: "How many?" }] }),
    });
  const reply = await ask("corvane/auto");
  expect([reply.status, reply.headers.get(ANSWERING_MODEL_HEADER)]).toEqual([
    200,
    expect.stringMatching(/^mistral:/),
  ]);
  expect((await ask("google:gemini-3.8-flash")).status).toBe(503);
});
