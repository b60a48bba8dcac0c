/** One export of another assistant, read by the window and by the web app. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { readExport } from "#common/imports/readExport.ts";
import { createConversationHistoryProvider } from "#core/runtime/history/conversationHistory.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import { createHistory, type History } from "#node/history/history.ts";
import { importHistory } from "#node/history/imports/importHistory.ts";
import { uploadConversation } from "#service/areas/history/testing/conversations.ts";
import { newProof } from "#service/testing/testCloud.ts";
import { deriveConversationId } from "#src/lib/history/record.ts";
import { toRecord } from "#src/pages/history/import/records.ts";
import { startSignedIn } from "./testing/computers.ts";

/**
 * Gives one message as an object under its own id, so that several can be merged into a single
 * mapping. The parent names the message it follows, and null makes it the root.
 */
const said = (id: string, parent: string | null, role: string, text: string, time: number) => ({
  [id]: {
    id,
    parent,
    message: { author: { role }, create_time: time, content: { content_type: "text", parts: [text] } },
  },
});

/** The second answer to the question stands in for the first, which only the web app keeps. */
const chatGpt = (...later: string[]) => ({
  conversation_id: "geese",
  title: "Geese",
  create_time: 1_700_000_000,
  current_node: `later${later.length}`,
  mapping: Object.assign(
    said("ask", null, "user", "Do geese sleep? My key is sk-proj-4n8Xc0Lk2Qw9Zr7Tb5Yv3Hs1", 1_700_000_001),
    said("first", "ask", "assistant", "No.", 1_700_000_002),
    said("later0", "ask", "assistant", "They do.", 1_700_000_003),
    ...later.map((text, at) => said(`later${at + 1}`, `later${at}`, "user", text, 1_700_000_010 + at)),
  ),
});
/**
 * Gemini's export has no conversation and no id, only single activities. The word "Prompted"
 * belongs to the activity, not to the question, so the tests expect the title "Where do ducks
 * sleep?".
 */
const GEMINI = {
  header: "Gemini Apps",
  title: "Prompted Where do ducks sleep?",
  time: "2026-01-02T10:00:00.000Z",
  safeHtmlItem: [{ html: "<p>On the water.</p>" }],
};

/**
 * Signs a computer and a browser in to one account. Both ways of importing start from the same
 * exported objects, which lets a test compare what each of them leaves behind.
 */
async function start() {
  const { daemon, browser, signOut, signIn } = await startSignedIn();
  // Opens the daemon's own database file a second time, for one piece of work, so that a test
  // reaches the history without asking the daemon.
  async function inFile<Result>(work: (history: History) => Result): Promise<Awaited<Result>> {
    const db = openDatabase(dataFolderOf(daemon.tokenPath));
    try {
      // The await matters: without it, finally would close the database while asynchronous work
      // such as an import was still using it.
      return await work(createHistory(db));
    } finally {
      db.close();
    }
  }
  const { client } = daemon;
  const window = createConversationHistoryProvider(client);
  // Sorting makes the order of a list irrelevant, but expected rows have to be written in sorted
  // order too: "cloud" before "local", then by title.
  const rows = (list: readonly { source: string; title: string }[]) =>
    list.map(({ source, title }) => `${source} ${title}`).sort();
  return {
    ...{ browser, signOut, signIn, inFile },
    sync: daemon.syncAccount,
    remove: (id: string) => client.request("RETRACT_CONVERSATION", { id }),
    // Each call overwrites the same export.json, so an import sees just the objects of its own
    // call.
    importHere(...exported: object[]) {
      const path = join(daemon.folder, "export.json");
      writeFileSync(path, JSON.stringify(exported));
      return inFile((history) => importHistory({ path, history }));
    },
    // Takes the web app's steps one by one: read the export, turn each conversation into a record,
    // derive its id and upload it. An export that can't be read uploads nothing and gives no ids.
    async importOnWeb(...exported: object[]) {
      const ids: string[] = [];
      for (const conversation of readExport(exported)?.conversations ?? []) {
        const record = toRecord(conversation);
        const id = await deriveConversationId(record, browser.id);
        await uploadConversation(browser, { id, tool: record.tool, title: record.title ?? "", record });
        ids.push(id);
      }
      // The uploads went to the service alone. The computer learns of them by this sync, so a
      // listing straight afterwards already includes them.
      await daemon.syncAccount();
      return ids;
    },
    /** Each conversation as its source and title, from the list, a search, the readable export and a question's context. */
    async listAll() {
      const { conversations, total } = await window.list({});
      const listed = rows(conversations);
      // A duplicate that is left out of the list but still counted would show here.
      expect(total).toBe(listed.length);
      // Both questions contain "sleep", so the search has to find exactly what the list shows, and
      // nothing when the list is empty.
      expect(rows((await window.search({ query: "sleep" })).conversations)).toEqual(listed);
      const exported = await inFile((history) => [...history.everything()].map(({ summary }) => summary));
      expect(rows(exported)).toEqual(listed);
      // Repeated until it holds or time runs out, since the recall may catch up later than the
      // list.
      await vi.waitFor(async () => {
        const { excerpts } = await client.request("RECALL_CHATS", {
          question: "Where do geese and ducks sleep?",
        });
        const recalled = (excerpts as { id: string }[]).map(({ id }) => id);
        // Compares ids and not titles: a hidden local copy has the same title as the account's,
        // and would pass unnoticed otherwise.
        expect(recalled.sort()).toEqual(conversations.map(({ id }) => id).sort());
      });
      return listed;
    },
  };
}

// Runs once for each order of importing, because the result must not depend on which copy came
// first.
test.each(["here", "on the web"])("what is imported in both, first %s, is there once", async (first) => {
  const { importHere, importOnWeb, listAll, signOut, signIn, sync, inFile } = await start();
  const exported = [chatGpt(), GEMINI];
  if (first === "here") await importHere(...exported);
  for (const item of exported) await importOnWeb(item);
  if (first !== "here") await importHere(...exported);
  const [geese, ducks] = ["Geese", "Where do ducks sleep?"];
  expect(await listAll()).toEqual([`cloud ${geese}`, `cloud ${ducks}`]);

  // What only this computer has of it is not hidden.
  await importHere(chatGpt("Standing?"));
  // The local copy now ends with "Standing?", which the account's copy lacks, so both are listed.
  // Once the web has the longer chat as well, one row is left.
  expect(await listAll()).toEqual([`cloud ${geese}`, `cloud ${ducks}`, `local ${geese}`]);
  await importOnWeb(chatGpt("Standing?"));
  expect(await listAll()).toEqual([`cloud ${geese}`, `cloud ${ducks}`]);

  await signOut();
  // The local copies come back at sign-out, so they were hidden behind the account's and not
  // deleted.
  expect(await listAll()).toEqual([`local ${geese}`, `local ${ducks}`]);
  // Going back from later1 by its parents gives later1, later0 and ask, which makes three. The
  // message "first" lies on the other branch.
  expect(await inFile((history) => history.get("chatgpt:geese")?.messages)).toHaveLength(3);
  await signIn();
  await sync();
  expect(await listAll()).toEqual([`cloud ${geese}`, `cloud ${ducks}`]);
});

test("a chat that was imported in both is deleted in both, wherever that is asked for", async () => {
  const { browser, importHere, importOnWeb, listAll, remove, signOut, sync } = await start();
  await importHere(chatGpt(), GEMINI);
  const [geese] = await importOnWeb(chatGpt());
  const [ducks] = await importOnWeb(GEMINI);
  // One chat is deleted through the window, where the account's chats have the prefix "account:",
  // and the other on the web by its bare id.
  await remove(`account:${geese}`);
  await browser.delete(`/v1/threads/${ducks}`);
  await sync();
  expect(await listAll()).toEqual([]);
  expect((await browser.get("/v1/sync/search")).body.hits).toEqual([]);
  // A deletion outlasts the copy: importing the same chat again writes nothing and counts it as
  // kept out.
  expect(await importHere(chatGpt())).toMatchObject({ written: 0, keptOut: 1 });
  await signOut();
  expect(await listAll()).toEqual([]);
});

test("a chat from the account's own export is there once, also after its answer was rewritten on the web", async () => {
  const { browser, importHere, listAll, signOut, sync } = await start();
  const title = "Where do ducks sleep?";
  await uploadConversation(browser, { id: "ducks", title, answer: "In a tree." });
  await importHere(...(await browser.get("/v1/auth/export")).body.conversations);
  // The first round uploads the answer that was imported, the second a different one. The local
  // copy then still says "In a tree.", yet must be recognized as the same chat.
  for (const answer of ["In a tree.", "On the water."]) {
    await uploadConversation(browser, { id: "ducks", title, answer });
    await sync();
    expect(await listAll()).toEqual([`cloud ${title}`]);
  }
  await signOut();
  expect(await listAll()).toEqual([`local ${title}`]);
});

test("the account's own export brings a rewritten answer with its last version", async () => {
  const { browser, importHere, inFile } = await start();
  const answer = { role: "assistant", content: "In a tree.", _rewritten: "On the water." };
  await uploadConversation(browser, { id: "ducks", record: { messages: [answer] } });
  await importHere(...(await browser.get("/v1/auth/export")).body.conversations);
  // In the uploaded answer, "water" occurs only in the rewritten text, so a hit shows that the
  // import took that version over the content.
  const { conversations } = await inFile((history) => history.search({ query: "water", limit: 10 }));
  expect(conversations).toMatchObject([{ source: "local" }]);
});

test("an import is listed again once the account's own copy can be read nowhere but on the web", async () => {
  const { browser, importHere, importOnWeb, inFile, sync } = await start();
  await importHere(chatGpt());
  const [conversationId] = await importOnWeb(chatGpt());
  const encryption_salt = newProof().argon2Salt;
  await browser.post("/v1/user/encryption/enable", {
    encryption_salt,
    recovery_code_hashes: Array(8).fill("ab".repeat(32)),
  });
  // Uploads the same conversation id again, now as a sealed blob with the salt that encryption was
  // enabled with. The computer can't read that copy, so it must no longer hide the import.
  const encrypted = { tool: "chatgpt", encrypted: true, blob: "sealed", encryption_salt };
  expect((await browser.post("/v1/sync/upload", { conversationId, ...encrypted })).status).toBe(200);
  await sync();
  const titles = await inFile((history) => history.search({ query: "sleep", limit: 10 }).conversations);
  expect(titles).toMatchObject([{ source: "local", title: "Geese" }]);
});
