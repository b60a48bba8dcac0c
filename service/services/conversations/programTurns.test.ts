/*
 * Checks what a program's turn does to a conversation that is already stored. One that can't be
 * continued must stay exactly as uploaded, with the turn saved beside it; one that an agent
 * continues must gain each step once, even though every request repeats the earlier ones.
 */
import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { createProgramTurns } from "./programTurns.ts";

// The second upload has 5,000,000 characters of content, for the size check that comes before a
// body is opened. "Geese" parses but is no record, and the last one has a list where a string is
// needed.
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
  // The new conversation has a random id, so it is found by its tool, which is the program's name.
  const saved = hits.find(({ tool }: { tool: string }) => tool === "Editor");
  const { body: conversation } = await user.get(`/v1/sync/conversation/${saved.id}`);
  expect(JSON.parse(conversation.blob).messages).toMatchObject([question, { content: "Two." }]);
});

test("an agent that begins as it did the night before has each of its steps saved once", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const user = await register(cloud, "ada@example.org");
  const keep = cloud.use(createProgramTurns);
  const question = { role: "user", content: "Check the backup." } as const;
  const nights = [
    ["I read the log.", "It ends early.", "The disk was full."],
    ["I read the log.", "It is whole.", "I count its files.", "All is well."],
  ];
  // The second night's first request matches only the start of what is stored, so question and
  // answer are added again. Its next one, compared from the newest stored question on, adds just
  // "It is whole."
  for (const steps of nights)
    for (const [at, answer] of steps.entries()) {
      const earlier = steps.slice(0, at).map((content) => ({ role: "assistant", content }) as const);
      keep({ accountId: user.id, program: "Cron", messages: [question, ...earlier], answer });
    }
  const { hits } = (await user.get("/v1/sync/search")).body;
  // Both nights share the question and first answer, from which the id is derived.
  expect(hits).toHaveLength(1);
  const { body } = await user.get(`/v1/sync/conversation/${hits[0].id}`);
  const saved = JSON.parse(body.blob).messages.map(({ content }: { content: string }) => content);
  expect(saved).toEqual(nights.flatMap((steps) => [question.content, ...steps]));
});
