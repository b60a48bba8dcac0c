/** Memories of earlier versions stay readable, with the day on which they were said. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "#node/database.ts";
import { uploadConversation } from "../../areas/history/testing/conversations.ts";
import { assertMemory, remember } from "../../areas/memory/testing/memories.ts";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { createEncryption } from "../encryption.ts";

// The rows are first written in the present shape, flattened by hand, and converted again when a
// second cloud starts on the same open database.
test("a memory whose words stood beside all else is read as before, and one from an old chat is as old as that", async () => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-memories-"));
  const db = openDatabase(folder, "cloud.sqlite");
  const first = startTestCloud({ db });
  const ada = await register(first, "ada@example.org");
  const record = { updated_at: "2023-05-01T00:00:00.000Z" };
  await uploadConversation(ada, { id: "old", tool: "chatgpt", record });
  const id = await remember(ada, "We live in Graz.");
  await assertMemory(ada, "We live in Linz.", { intent: "correction", target_memory_id: id });

  const { encryptJson, decryptJson } = first.use(createEncryption);
  for (const table of ["memories", "memory_revisions"]) {
    const put = db.prepare(`UPDATE ${table} SET state = ? WHERE rowid = ?`);
    const select = db.prepare<[], { rowid: number; state: Buffer }>(`SELECT rowid, state FROM ${table}`);
    for (const { rowid, state } of select.all()) {
      const { words, saidAt: _, ...rest } = decryptJson<{ words: object; saidAt: number }>(ada.id, state);
      const sources = [{ source_type: "conversation", source_id: "old" }];
      // The fields of words land beside the rest, and sources comes last so that the uploaded chat
      // replaces whatever was stored. With names undefined, nestState falls back to an empty list.
      put.run(encryptJson(ada.id, { ...rest, ...words, names: undefined, sources }), rowid);
    }
  }
  // Without this row, migrate takes the step as not yet run, so nestWords runs at the next start.
  db.exec("DELETE FROM schema_versions WHERE module = 'memory-state'");
  await first.close();

  const cloud = startTestCloud({ db });
  onTestFinished(async () => {
    await cloud.close();
    db.close();
    rmSync(folder, { recursive: true });
  });
  const again = cloud.browser();
  await again.post("/v1/auth/login", { email: ada.email, authKeyHex: ada.authKeyHex });
  const { memory } = (await again.get(`/v1/tesk/memory/${id}`)).body;
  // Both revisions cite the chat, which last changed before either was written, so its time wins
  // over theirs.
  expect(memory).toMatchObject({ body: "We live in Linz.", said_at: record.updated_at });
  // The first wording now exists only in the history, so this shows that older revisions were
  // converted too.
  await again.post(`/v1/tesk/memory/${id}/rollback`, { target_revision: 1 });
  expect((await again.get(`/v1/tesk/memory/${id}`)).body.memory.body).toBe("We live in Graz.");
});

test("what a deleted memory said is still known after an update has rewritten the words by which memories are found", async () => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-memories-"));
  const db = openDatabase(folder, "cloud.sqlite");
  onTestFinished(() => {
    db.close();
    rmSync(folder, { recursive: true });
  });
  const first = startTestCloud({ db });
  const ada = await register(first, "ada@example.org");
  // Deletion adds a revision and blanks the earlier states, so indexRevisedAnew visits this memory
  // but finds no wording left to index.
  await ada.delete(`/v1/tesk/memory/${await remember(ada, "We live in Graz.")}`);
  await first.close();
  // The row type lists each distinct term once. A temp table lives as long as its connection,
  // which both clouds share.
  db.exec("CREATE VIRTUAL TABLE temp.known_words USING fts5vocab('main', 'memory_words', 'row')");
  const readWords = () => db.prepare("SELECT term FROM known_words ORDER BY term").pluck().all();
  const before = readWords();
  db.exec("DELETE FROM schema_versions WHERE module = 'memory-words'");
  await startTestCloud({ db }).close();
  // This holds because indexWords returns early when all earlier states are deleted; otherwise
  // putWords would replace the entry with one lacking the old words.
  expect(readWords()).toEqual(before);
});
