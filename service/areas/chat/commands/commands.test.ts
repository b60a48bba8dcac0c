/*
 * Drives the command routes on a test cloud from sentence to stored setting. A sentence is
 * resolved to a proposed request, which is then executed with a confirmation and compared with the
 * state read back. A second sentence goes the longer way, where a model's reply is handed in with
 * the same prompt.
 */
import { afterAll, expect, test } from "vitest";
import { GPT_MINI } from "#node/vendors/testing/sampleModels.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";

const cloud = startTestCloud();
afterAll(() => cloud.close());

test("a sentence changes the shared settings after a confirmation; a model reads what is harder", async () => {
  const browser = await register(cloud, "a@example.org");
  const resolve = async (body: object) => (await browser.post("/v1/commands/resolve", body)).body;
  const { request } = await resolve({ prompt: `use ${GPT_MINI} from OpenAI` });
  // The proposal holds only commandId and args, so the protocol version and the confirmation that
  // execute demands are added here.
  const command = { protocolVersion: 1, confirmed: true, surface: "web", ...request };
  const { body } = await browser.post("/v1/commands/execute", command);
  expect(body.state).toMatchObject({ vendor: "openai", model: `openai:${GPT_MINI}`, revision: 1 });
  expect((await browser.get("/v1/commands/state")).body.state).toEqual(body.state);

  const prompt = "something cleverer, please";
  expect((await resolve({ prompt })).model_request.purpose).toBe("command_resolution");
  expect(await resolve({ prompt, provider_output: '{"strategy": "council"}' })).toMatchObject({
    status: "confirmation_required",
    request: { args: { strategy: "council" } },
  });
  expect(await resolve({ prompt, provider_output: "Hello." })).toMatchObject({ answer: "Hello." });
  const unknown = await browser.post("/v1/commands/execute", { ...command, args: { vendor: "nobody" } });
  expect(unknown.status).toBe(400);
});
