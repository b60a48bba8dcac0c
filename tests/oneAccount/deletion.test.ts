/**
 * Deleted means gone. Each case plants a word that stands nowhere else, deletes it in the way that a page offers, and looks
 * for it wherever something is kept: in every table of the service, whatever its name, in the account's export, on the
 * account's other computer, and in what the next question sends.
 */
import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { hashTerm } from "#node/recall/passageTables.ts";
import { indexTermsOf } from "#node/recall/words.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { assertMemory, remember } from "#service/areas/memory/testing/memories.ts";
import { createEncryption } from "#service/services/encryption.ts";
import type { MemoryWords } from "#service/services/memories/memoryState.ts";
import { createMemoryStore, prefixTerm } from "#service/services/memories/store.ts";
import { groupOf, PASSAGE_SECRET } from "#service/services/recall/textIndex.ts";
import { createScheduler } from "#service/services/scheduler.ts";
import { createBlindIndex } from "#service/services/search/blindIndex.ts";
import type { TestAccount, TestCloud } from "#service/testing/testCloud.ts";
import { toHistoryMessage } from "#src/lib/history/record.ts";
import { startSignedIn } from "./testing/computers.ts";

const WORD = "Quixalphine";
const ABOUT = "Which keeper looks after my geese in winter?";
const SAID = `${WORD} is the keeper who looks after my geese in winter`;

async function start() {
  const vendors = await startTestVendors(() => "Whoever has time.");
  onTestFinished(() => vendors.stop());
  const { cloud, daemon, browser } = await startSignedIn({ vendorOrigins: vendors.origins });
  vendors.learn(({ raw }) =>
    raw.includes(WORD)
      ? [false, true]
          .map((sensitive) => ({ text: sensitive ? `${WORD} is the keeper` : SAID, sensitive }))
          .map((fact) => JSON.stringify({ ...fact, quote: SAID, kind: "fact", confidence: 1, topic: "home" }))
          .join("\n")
      : "NONE",
  );

  /** As the web chat does it, with the upload that follows. */
  async function ask(prompt: string, id: string = randomUUID()): Promise<string> {
    const { body } = await browser.post("/v1/orchestrate", {
      ...{
        prompt,
        mode: "single",
        session_id: id,
        turn_idx: 0,
        endpoints: { openai: { api_key: TEST_KEY } },
      },
    });
    const answer = { ...body, role: "assistant", content: body.answer };
    const messages = [{ role: "user", content: prompt }, answer].map(toHistoryMessage);
    await uploadConversation(browser, { id, title: prompt, record: { messages } });
    return id;
  }
  async function rest() {
    cloud.clock.now += 61_000;
    await cloud.use(createScheduler).runDue();
  }

  return {
    ...{ cloud, browser, ask, rest },
    /** Where the word stands. */
    async findWord(): Promise<string[]> {
      await daemon.syncAccount();
      const files = readdirSync(daemon.folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath, entry.name));
      const places = [
        ...listTablesWith(cloud, WORD),
        ...(isIndexed(cloud, browser.id, WORD) ? ["the index"] : []),
        ...((await browser.get("/v1/auth/export")).text.includes(WORD) ? ["the export"] : []),
        ...(files.some((file) => readFileSync(file, "latin1").includes(WORD)) ? ["the other computer"] : []),
      ];
      await browser.post("/v1/orchestrate", {
        ...{ prompt: ABOUT, mode: "single", endpoints: { openai: { api_key: TEST_KEY } } },
        prompt_options: { unsaved: true },
      });
      if (vendors.questions.at(-1)?.raw.includes(WORD)) places.push("the next question");
      return places;
    },
  };
}
type Scene = Awaited<ReturnType<typeof start>>;

/** Reads the schema, so that a table which is added later is looked through by itself. */
function listTablesWith({ db, use }: TestCloud, word: string): string[] {
  const encryption = use(createEncryption);
  const accounts = db.prepare<[], string>("SELECT id FROM accounts").pluck().all();
  const openings = [
    ...accounts.map((id) => (value: Buffer) => encryption.decrypt(id, value)),
    encryption.decryptShared,
  ];
  function holds(value: unknown): boolean {
    if (typeof value !== "string" && !Buffer.isBuffer(value)) return false;
    const forms = [Buffer.from(value), ...(typeof value === "string" ? [Buffer.from(value, "base64")] : [])];
    const texts = forms.flatMap((form) => [
      form.toString(),
      ...openings.map((open) => {
        try {
          return open(form);
        } catch {
          return "";
        }
      }),
    ]);
    return texts.some((text) => text.toLowerCase().includes(word.toLowerCase()));
  }
  return db
    .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name")
    .pluck()
    .all()
    .filter((table) =>
      db
        .prepare<[], unknown[]>(`SELECT * FROM "${table}"`)
        .raw()
        .all()
        .some((row) => row.some(holds)),
    );
}

/** The indexes hold keyed hashes in place of words. */
function isIndexed({ db, use }: TestCloud, accountId: string, word: string): boolean {
  const secret = use(createEncryption).deriveSecret(PASSAGE_SECRET);
  const passageTerms = (["conversation", "source", "memory"] as const).flatMap((kind) =>
    indexTermsOf(word).map((term) => hashTerm(secret, groupOf(kind, accountId), term)),
  );
  const typed = use(createBlindIndex).tokensOf(accountId, [prefixTerm(word.toLowerCase())]);
  const matches = (table: string, terms: readonly string[]) =>
    db.prepare(`SELECT 1 FROM ${table} WHERE ${table} MATCH ?`).get(terms.join(" OR ")) !== undefined;
  return matches("passage_terms", passageTerms) || matches("memory_words", typed);
}

/** Every field that can hold a word of the user does. The type names those that are added later. */
const WORDS: MemoryWords = {
  summary: SAID,
  body: SAID,
  topics: [WORD.toLowerCase()],
  names: [{ name: WORD, type: "person" }],
  sources: [{ source_type: "assertion", authority: "user_assertion", relation: "new", evidence_json: SAID }],
  profileField: WORD,
};

const forgetLearned = (browser: TestAccount, ...conversation_ids: string[]) =>
  browser.post("/v1/tesk/memory/learned/of-deleted", { conversation_ids, erase: true });

test.each<[string, (scene: Scene) => Promise<() => Promise<unknown>>]>([
  [
    "a memory, which an answer has used",
    async ({ browser, cloud, ask }) => {
      const id = await remember(browser, SAID);
      const store = cloud.use(createMemoryStore);
      const row = store.find(id);
      if (row) store.revise(row, { words: WORDS }, { accountId: browser.id, action: "test", rationale: "" });
      await ask(ABOUT);
      return () => browser.delete(`/v1/tesk/memory/${id}`, { rationale: "User deleted this memory" });
    },
  ],
  [
    "a memory, which was corrected before,",
    async ({ browser }) => {
      const id = await remember(browser, `${WORD} feeds my geese in summer`);
      await assertMemory(browser, SAID, { intent: "correction", target_memory_id: id });
      return () => browser.delete(`/v1/tesk/memory/${id}`, { rationale: "User deleted this memory" });
    },
  ],
  [
    "a chat, with what was learned from it and what waits for a decision",
    async ({ browser, ask, rest }) => {
      const id = await ask(`${SAID}. Is that enough?`);
      await rest();
      return async () => {
        await browser.delete(`/v1/threads/${id}`);
        await forgetLearned(browser, id);
      };
    },
  ],
  [
    "a chat, with what was remembered from it by a decision,",
    async ({ browser, ask, rest }) => {
      const id = await ask(`${SAID}. Is that enough?`);
      await rest();
      for (const { id: review } of (await browser.get("/v1/tesk/memory/reviews")).body.reviews)
        await browser.post(`/v1/tesk/memory/reviews/${review}/decision`, { decision: "approve" });
      return async () => {
        await browser.delete(`/v1/threads/${id}`);
        await forgetLearned(browser, id);
      };
    },
  ],
  [
    "a selection of imported chats",
    async ({ browser, ask }) => {
      await uploadConversation(browser, { id: "import", tool: "chatgpt", question: SAID });
      await ask(ABOUT);
      await browser.post("/v1/tesk/memory/learning/imports", { tool: "chatgpt", vendor: "openai" });
      const state = async () => (await browser.get("/v1/tesk/memory/learning")).body.reading.state;
      await expect.poll(state).toBe("done");
      return async () => {
        await browser.delete("/v1/threads", { ids: ["import"] });
        await forgetLearned(browser, "import");
      };
    },
  ],
  [
    "notes of another assistant, one of them remembered,",
    async ({ browser }) => {
      const notes = [SAID, `${WORD} likes tea`];
      await browser.post("/v1/vendor-memory/notes", { vendor: "openai", notes });
      const [tea, keeper] = (await browser.get("/v1/vendor-memory")).body.entries;
      const id = await remember(browser, keeper.content);
      await browser.put(`/v1/vendor-memory/${keeper.id}`, { remembered: true });
      return async () => {
        await browser.delete(`/v1/vendor-memory/${tea.id}`);
        await browser.delete(`/v1/tesk/memory/${id}`, { rationale: "User deleted this memory" });
      };
    },
  ],
  [
    "a source",
    async ({ browser, ask }) => {
      const { id } = (await browser.post("/v1/sources", { type: "text", content: SAID })).body.source;
      await ask(ABOUT);
      return () => browser.delete(`/v1/sources/${id}`);
    },
  ],
])("%s leaves no word behind", async (_, plant) => {
  const scene = await start();
  const remove = await plant(scene);
  const places = await scene.findWord();
  expect(places).toEqual(expect.arrayContaining(["the export", "the next question"]));
  expect(places).toContain("the index");
  await remove();
  // The other computer wipes its files behind its answers.
  await expect.poll(() => scene.findWord()).toEqual([]);
});

test("a deleted fact leaves with no further question, though the chat in which it was said is kept", async () => {
  const { browser, ask, rest, findWord } = await start();
  const id = await ask(`${SAID}. Is that enough?`);
  await rest();
  const { learned } = (await browser.get(`/v1/tesk/memory/learned?conversation_id=${id}`)).body;
  expect(learned).toHaveLength(1);
  await browser.delete(`/v1/tesk/memory/${learned[0].memory_id}`, { rationale: "User deleted this memory" });
  const places = await findWord();
  expect(places).toContain("conversations");
  expect(places).not.toContain("the next question");
  // Nor is it learned again.
  await ask(`As I said, ${SAID}.`);
  await rest();
  expect((await browser.get("/v1/tesk/memory?status=active")).body.memories).toEqual([]);
});
