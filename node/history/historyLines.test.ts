/*
 * Checks the round trip of an export: one history is filled, its lines are written out as buffers
 * and read into a fresh history or back into the same one. What arrives is compared with what went
 * in, both the content and which account gets to see it.
 */
import { expect, test } from "vitest";
import type { ConversationMessage, ExportedHead } from "./conversation.ts";
import { readLines, writeLines } from "./historyLines.ts";
import { openTestHistory } from "./testing/testHistory.ts";

test("an encrypted export brings back all that this computer knows of a conversation", async () => {
  // The compiler asks for each new field here.
  const head: Required<ExportedHead> = {
    ...{ id: "claude:geese", tool: "claude", title: "Geese", timestamp: 1_700_000_000_000 },
    ...{ source: "local", projectId: "barn", localModel: "qwen3" },
  };
  const message: Required<ConversationMessage> = {
    ...{ id: "m1", role: "user", content: "Where do the geese go?" },
    ...{ timestamp: "2026-01-02T10:00:00.000Z", searchable: false },
  };
  const [lost, fresh] = [openTestHistory().history, openTestHistory().history];
  lost.importConversation(head, [message]);
  async function* exported() {
    for (const line of writeLines(lost, new Set())) yield Buffer.from(line);
  }
  expect(await readLines(fresh, exported())).toMatchObject({ written: 1, messages: 1, damaged: 0 });
  // `everything` hands out the local model beside the summary, not within it, so the head is split
  // before the comparison.
  const { localModel, ...summary } = head;
  expect([...fresh.everything({ withUnlisted: true })]).toMatchObject([
    { summary, localModel, messages: [message] },
  ]);
});

test("an export of a computer that two people use gives neither the other one's chats, there or elsewhere", async () => {
  const [shared, fresh] = [openTestHistory().history, openTestHistory().history];
  const names = ["ines", "rui"];
  for (const name of names) {
    shared.followAccount(name);
    const head = {
      id: `claude:${name}`,
      tool: "claude",
      title: name,
      timestamp: 1,
      source: "local",
    } as const;
    shared.importConversation(head, [{ role: "user", content: `I am ${name}` }]);
  }
  // Gathered once, before anything is read back: a generator runs out after one pass, and both
  // histories need the same lines.
  const lines = [...writeLines(shared, new Set())];
  async function* exported() {
    for (const line of lines) yield Buffer.from(line);
  }
  for (const history of [shared, fresh]) {
    // Has to come before the reading, which hands new conversations to their exported owners only
    // if the account followed here is among those owners.
    history.followAccount("ines");
    await readLines(history, exported());
    for (const name of names) {
      history.followAccount(name);
      expect(history.list({ limit: 9 }).conversations.map(({ title }) => title)).toEqual([name]);
    }
  }
});
