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
  const { localModel, ...summary } = head;
  expect([...fresh.everything({ withUnlisted: true })]).toMatchObject([
    { summary, localModel, messages: [message] },
  ]);
});
