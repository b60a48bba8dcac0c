import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { createProgramTurns } from "./programTurns.ts";

test.each([
  ["would hold up everybody", { messages: [], many: Array(100_001).fill(0) }],
  ["is as long", { messages: [{ role: "user", content: "a ".repeat(2_500_000) }] }],
  ["is no conversation", "Geese"],
  ["holds more than texts", { messages: [{ role: "user", content: [{ text: "Geese" }] }] }],
])("a program's turn is saved beside an upload that %s", async (_, upload) => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  const blob = JSON.stringify(upload);
  const body = { conversationId: "one", tool: "claude", title: "Geese", encrypted: false, blob };
  expect((await user.post("/v1/sync/upload", body)).status).toBe(200);
  const question = { role: "user", content: "How many?" } as const;
  const turn = { accountId: user.id, program: "Editor", messages: [question], answer: "Two." };
  cloud.use(createProgramTurns)({ ...turn, conversationId: "one" });

  expect((await user.get("/v1/sync/conversation/one")).body.blob).toBe(blob);
  const { hits } = (await user.get("/v1/sync/search")).body;
  const saved = hits.find(({ tool }: { tool: string }) => tool === "Editor");
  const { body: conversation } = await user.get(`/v1/sync/conversation/${saved.id}`);
  expect(JSON.parse(conversation.blob).messages).toMatchObject([question, { content: "Two." }]);
});
