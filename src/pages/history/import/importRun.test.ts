import { expect, it } from "vitest";
import { EXPORT_READERS } from "#common/imports/readExport.ts";
import { startTestService } from "#tests/testService.tsx";
import { deriveConversationId } from "../../../lib/history/record.ts";
import { uploadConversation } from "../../../lib/history/upload.ts";
import { importStore, runImport } from "./importRun.ts";
import { toRecord } from "./records.ts";

const read = (title: string, ...questions: string[]) => {
  const turns = questions.map((message) => ({ role: "human", message }));
  const conversations = [{ title, created_at: "2026-01-01T10:00:00Z", turns }];
  return EXPORT_READERS.copilot({ conversations }).map(toRecord);
};

it("knows a conversation without an id of its own again: when it has grown, and as earlier versions named it", async () => {
  const { account } = await startTestService();
  const bringIn = async (...records: ReturnType<typeof read>) => {
    await runImport(records, { label: "Copilot", notes: [] });
    return importStore.getState().result?.imported;
  };
  const early = read("Early", "Who?", "Why?", "Where?");
  for (const record of early)
    await uploadConversation(record, { conversationId: await deriveConversationId(record, account.id) });
  expect(await bringIn(...early, ...read("Geese", "Who?", "Why?", "Where?"))).toBe(1);
  expect(await bringIn(...early, ...read("Geese", "Who?", "Why?", "Where?", "When?"))).toBe(1);
  expect((await account.get("/v1/sync/search")).body.hits).toHaveLength(2);
});
