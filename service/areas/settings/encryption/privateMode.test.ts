/** What the service can still read of a conversation in Private mode, with all of its own keys. */
import { expect, test } from "vitest";
import { createProgramTurns } from "../../../services/conversations/programTurns.ts";
import { createEncryption } from "../../../services/encryption.ts";
import { newProof } from "../../../testing/testCloud.ts";
import { attachment, keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";

const scene = setUpChatScene();
const WORD = "unmistakable";

/**
 * Reads each cell of each table, opens with the service's own keys what they can open, and returns
 * the names of the tables in which the word turns up. It thus finds what the service could read,
 * not just what lies there in plain text.
 */
function listTablesThatHoldTheWord(accountId: string): string[] {
  const { db } = scene.cloud;
  const open = (cell: unknown) => {
    try {
      return scene.cloud.use(createEncryption).decrypt(accountId, cell as Buffer);
    } catch {
      // What does not decrypt for this account is searched as it stands, so plain text is found as
      // well.
      return String(cell);
    }
  };
  const tables = db.prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all();
  // Raw rows are arrays of cells, so one flat() gives all the cells of the table.
  return tables.filter((table) =>
    db.prepare(`SELECT * FROM "${table}"`).raw().all().flat().map(open).join().includes(WORD),
  );
}

test("a conversation that goes on in Private mode leaves no word, in any mode of the chat", async () => {
  const user = await scene.newUser();
  // The word stands in the prompt, an address, the answer that is asked for, the earlier messages
  // and an attachment with its name, so each of these ways into the database is tried.
  const turn = {
    prompt: `Tell me of ${WORD} geese, and write to ${WORD}@example.org [[say: They are ${WORD}.]]`,
    context: [
      { role: "user", content: `An ${WORD} question` },
      { role: "assistant", content: `An ${WORD} answer` },
    ],
    endpoints: keysFor("openai", "anthropic"),
    attachments: [attachment(`${WORD}.txt`, "text/plain", `An ${WORD} file`)],
    attachment_memory: true,
  };
  await user.ask(turn);
  // Proves that the search works: before the switch the word has to be found, or the empty lists
  // below would mean nothing.
  expect(listTablesThatHoldTheWord(user.id)).toEqual(
    expect.arrayContaining(["attached_texts", "turn_notes"]),
  );

  // A vendor key that is kept before the switch; enabling Private mode has to drop it.
  await user.put("/v1/byok/openai/kept", keysFor("openai").openai);
  const encryption_salt = newProof().argon2Salt;
  await user.post("/v1/user/encryption/enable", {
    encryption_salt,
    recovery_code_hashes: Array(8).fill("ab".repeat(32)),
  });
  expect((await user.get("/v1/byok/kept")).body.kept, "a key that the service could open").toEqual([]);
  // The upload bears the same salt as the enabling. Its blob is no real ciphertext, and the
  // service takes it all the same.
  const encrypted = {
    conversationId: "s1",
    tool: "dw-web",
    encrypted: true,
    blob: "sealed",
    encryption_salt,
  };
  expect((await user.post("/v1/sync/upload", encrypted)).status).toBe(200);
  for (const more of [
    { mode: "auto", verify_level: "full" },
    { mode: "council" },
    { mode: "drift" },
    { prompt_options: { web_search: true }, stream: true },
  ]) {
    expect((await user.ask({ ...turn, ...more })).status).toBe(200);
    // Empty also means that the switch has cleared what the first turn left in attached_texts and
    // turn_notes. The message names the mode that failed.
    expect(listTablesThatHoldTheWord(user.id), JSON.stringify(more)).toEqual([]);
  }
});

test("a browser and a program that have missed the switch leave nothing readable", async () => {
  const user = await scene.newUser();
  await user.post("/v1/user/encryption/enable", {
    encryption_salt: newProof().argon2Salt,
    recovery_code_hashes: Array(8).fill("ab".repeat(32)),
  });
  // The word and its space are 13 characters, so this makes about 1.3 million. The count of
  // conversation_pieces at the end shows that no part of the refused upload stayed behind.
  const blob = JSON.stringify({ messages: [{ role: "user", content: `${WORD} `.repeat(100_000) }] });
  expect((await user.post("/v1/sync/upload", { tool: "dw-web", encrypted: false, blob })).status).toBe(409);
  const question = { role: "user", content: "Hi" } as const;
  const turn = { accountId: user.id, program: "Editor", messages: [question], answer: "Hello" };
  // Calls the service directly, as no browser is involved. It has to return without throwing
  // although nothing of the turn is kept.
  scene.cloud.use(createProgramTurns)(turn);
  expect((await user.get("/v1/sync/delta?since=0")).body.conversations).toEqual([]);
  expect(scene.cloud.db.prepare("SELECT count(*) FROM conversation_pieces").pluck().get()).toBe(0);
});
