/** What earlier versions remembered of a conversation's words goes, once it is encrypted. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "#node/database.ts";
import { uploadConversation } from "../../../areas/history/testing/conversations.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";
import { createAssertions } from "../assertions.ts";
import { createMemoryStore, type MemoryRow } from "../store.ts";

test("the quotes of chats that an earlier version has seen encrypted are forgotten", async () => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-memories-"));
  const db = openDatabase(folder, "cloud.sqlite");
  const first = startTestCloud({ db });
  const ada = await register(first, "ada@example.org");
  const remember = async (id: string) => {
    await uploadConversation(ada, { id });
    const finding = {
      quote: "said in the chat",
      kind: "fact",
      names: [],
      topics: [],
      confidence: 1,
    } as const;
    const told = { origin: "conversation", content: `Ida lives in ${id}.`, sourceId: id, finding } as const;
    return first.use(createAssertions).remember(ada.id, told).memory_id;
  };
  const [sealed, open] = [await remember("Porto"), await remember("Lagos")];
  await first.close();
  db.exec("UPDATE conversations SET encrypted = 1 WHERE id = 'Porto'");
  db.exec("DELETE FROM rewritings");

  const cloud = startTestCloud({ db });
  onTestFinished(async () => {
    await cloud.close();
    db.close();
    rmSync(folder, { recursive: true });
  });
  const store = cloud.use(createMemoryStore);
  const quoteOf = (id: string) =>
    store.stateOf(store.find(id) as MemoryRow).words.sources.map(({ evidence_json }) => evidence_json);
  await expect.poll(() => quoteOf(sealed)).toEqual([undefined]);
  expect(quoteOf(open)).toEqual(["said in the chat"]);
});
