/*
 * Tests the history functions and the built command line tool. The first kind calls import, search
 * and recall directly on a fresh in-memory database, the second starts dw as a child process with
 * a home folder of its own. Both put their input into one temporary folder, which lasts for the
 * whole run, so a later test can overwrite a file of the same name. To look behind the tool's
 * output, a test opens the database that belongs to the ipc-token path which the child got through
 * its environment.
 */
import { execFile, execFileSync, spawnSync } from "node:child_process";
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { TextReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js";
import Database from "better-sqlite3";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { writePullState } from "#daemon/services/accountHistory/pullState.ts";
import { createDocuments } from "#daemon/services/documents.ts";
import { createPrivacy, type Privacy } from "#daemon/services/privacy.ts";
import { buildPrograms } from "#daemon/testing/testPrograms.ts";
import { dataFolderOf, openDatabase } from "#node/database.ts";
import {
  createBackupKey,
  listBackupFiles,
  prepareBackupFolder,
  writeBackup,
} from "#node/history/backupFolder.ts";
import { createHistory, type History } from "#node/history/history.ts";
import type { HistoryFilter } from "#node/history/historyReader.ts";
import { createHistoryRecall } from "#node/history/historyRecall.ts";
import { readBackupFolder } from "#node/history/imports/backup.ts";
import { importHistory } from "#node/history/imports/importHistory.ts";
import { startSignedIn } from "#tests/oneAccount/testing/computers.ts";

/**
 * One folder serves the whole run, and its removal at the end also takes the homes, exports and
 * built programs inside it.
 */
const folder = mkdtempSync(join(tmpdir(), "dw-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

let programs: ReturnType<typeof buildPrograms>;
// Building happens once, before the first test. Tests that start dw share the result and must not
// change it.
beforeAll(() => {
  programs = buildPrograms(join(folder, "programs"));
});

let db: Database.Database;
let history: History;
// A new database in memory for each test keeps conversations, and the marks that removals leave,
// from reaching the next one.
beforeEach(() => {
  db = new Database(":memory:");
  history = createHistory(db);
});

/**
 * Strings and bytes are written as they are, anything else as JSON. A second call with the same
 * name overwrites the file, which several tests use to put a newer export in the place of an older
 * one.
 */
const file = (name: string, content: unknown) => {
  const path = join(folder, name);
  writeFileSync(
    path,
    typeof content === "string" || content instanceof Uint8Array ? content : JSON.stringify(content),
  );
  return path;
};
/**
 * Reduces the history to tool, title and lines like "user: Why?". Ids, times and sources are left
 * out, so tests that depend on them have to ask the history itself.
 */
const spoken = () =>
  [...history.everything()].map(({ summary, messages }) => [
    summary.tool,
    summary.title,
    messages.map(({ role, content }) => `${role}: ${content}`),
  ]);

/**
 * An entry of a message tree, linked both to its parent and to its children. Without a message it
 * can serve as a bare root.
 */
const node = (id: string, parent: string | null, children: string[], message?: object) => ({
  id,
  parent,
  children,
  message,
});
/**
 * The tree forks at b. Going back from the current node d leads over b to a, so the discarded
 * answer c lies off the path, and a is a system message. That leaves the two messages that the
 * tests expect.
 */
const chatgpt = {
  id: "c1",
  title: "Geese",
  create_time: 1_700_000_000.5,
  current_node: "d",
  mapping: {
    a: node("a", null, ["b"], { author: { role: "system" }, content: { parts: ["hidden"] } }),
    b: node("b", "a", ["c", "d"], {
      author: { role: "user" },
      content: { parts: ["Why?"] },
      create_time: 1_700_000_000,
    }),
    c: node("c", "b", [], { author: { role: "assistant" }, content: { parts: ["A discarded try."] } }),
    d: node("d", "b", [], { author: { role: "assistant" }, content: { parts: ["Because."] } }),
  },
};
/**
 * What a reader should get out of nearly every sample below, whatever shape the export has.
 */
const talk = ["user: Why?", "assistant: Because."];
/**
 * A row holds the expected tool, the file name, the content and the expected messages. The test
 * does not tell the import which tool it is, so it has to be recognised from the file.
 */
const exports: [string, string, unknown, string[]][] = [
  ["chatgpt", "conversations.json", [chatgpt], talk],
  [
    "claude",
    "claude.json",
    [
      {
        uuid: "u",
        name: "Geese",
        chat_messages: [
          { sender: "human", text: "Why?" },
          { sender: "assistant", text: "", content: [{ type: "text", text: "Because." }] },
        ],
      },
    ],
    talk,
  ],
  [
    "gemini",
    "activity.json",
    [
      {
        header: "Gemini Apps",
        title: "Prompted Geese",
        time: "2026-01-02T03:04:05Z",
        safeHtmlItem: [{ html: "<p>Because &lt;b&gt;.</p>" }],
      },
    ],
    ["user: Geese", "assistant: Because <b>."],
  ],
  [
    "deepseek",
    "deepseek.json",
    [
      {
        id: "d",
        title: "Geese",
        mapping: {
          root: node("root", null, ["1"]),
          1: node("1", "root", ["2"], { fragments: [{ type: "REQUEST", content: "Why?" }] }),
          2: node("2", "1", [], {
            fragments: [
              { type: "THINK", content: "hm" },
              { type: "RESPONSE", content: "Because." },
            ],
          }),
        },
      },
    ],
    talk,
  ],
  [
    "grok",
    "grok.json",
    {
      conversations: [
        {
          conversation: { id: "g", title: "Geese" },
          responses: [
            { response: { sender: "human", message: "Why?" } },
            { response: { sender: "ASSISTANT", message: "Because." } },
          ],
        },
      ],
    },
    talk,
  ],
  [
    "perplexity",
    "p.json",
    { threads: [{ title: "Geese", entries: [{ query: "Why?", answer: "Because." }] }] },
    talk,
  ],
  [
    "open-webui",
    "webui.json",
    [
      {
        id: "w",
        title: "Geese",
        chat: {
          history: {
            messages: { a: { role: "user", content: "Why?" }, b: { role: "assistant", content: "Because." } },
          },
        },
      },
    ],
    talk,
  ],
  [
    "librechat",
    "libre.json",
    {
      conversationId: "l",
      title: "Geese",
      messages: [
        { isCreatedByUser: true, text: "Why?" },
        { sender: "GPT", text: "Because." },
      ],
    },
    talk,
  ],
  [
    "hermes",
    "Geese.jsonl",
    '{"role":"user","content":"Why?"}\n{"role":"assistant","content":"Because."}\n',
    talk,
  ],
  ["markdown", "Geese.md", "# Geese\n\n**You:**\n\nWhy?\n\n## Assistant\n\nBecause.\n", talk],
];
// Besides the messages this checks the report: one conversation written, two messages counted and
// no credentials found.
test.each(exports)("an export of %s", async (vendor, name, content, messages) => {
  const report = await importHistory({ path: file(name, content), history });
  expect(report).toMatchObject({ vendor, written: 1, stats: { totalMessages: 2 }, findings: [] });
  // The hermes sample has no title inside, so its first question becomes the title, and not the
  // file's name.
  const title = vendor === "hermes" ? "Why?" : "Geese";
  expect(spoken()).toEqual([[vendor, title, messages]]);
});

const TIME = "2026-01-02T10:00:00.000Z";
/**
 * An entry of this form carries one message. The shared chatId is what makes a question and its
 * answer one conversation.
 */
const xItem = (name: string, message: string) => ({
  grokChatItem: { chatId: "1", createdAt: TIME, sender: { name }, message },
});
/**
 * Puts a THINK fragment before the real one. The expected talk has no "hm", so a reader that joins
 * all fragments fails here.
 */
const fragment = (parent: string, type: string, content: string) => ({
  parent,
  message: {
    fragments: [
      { type: "THINK", content: "hm" },
      { type, content },
    ],
  },
});

// These rows keep the file names and folders of a delivered export. Columns are the expected tool,
// the expected title, the path inside the archive and the content.
test.each<[string, string, string, unknown]>([
  [
    "claude",
    "Geese",
    "conversations.json",
    [
      {
        uuid: "c",
        name: "Geese",
        chat_messages: [
          { sender: "human", text: "", attachments: [{ extracted_content: "Why?" }] },
          {
            sender: "assistant",
            text: "This block is not supported on your current device yet.",
            content: [{ type: "tool_use", name: "artifacts", input: { content: "Because." } }],
          },
        ],
      },
    ],
  ],
  [
    "gemini",
    "Why?",
    "Takeout/Gemini Apps/MyActivity.json",
    [
      { header: "Gemini Apps", title: "Gave feedback", time: TIME },
      {
        header: "Gemini Apps",
        title: "Prompted Why?",
        time: TIME,
        safeHtmlItem: [{ html: "<p>Because.</p>" }],
      },
    ],
  ],
  [
    "grok",
    "Geese",
    "prod-grok-backend.json",
    {
      conversations: [
        {
          conversation: { conversation_id: "g", title: "Geese" },
          responses: [
            { sender: "Human", message: "Why?" },
            { sender: "grok-3", message: "Because." },
          ],
        },
      ],
    },
  ],
  [
    "grok",
    "Why?",
    "data/grok-chat-item.js",
    `window.YTD.grok_chat_item.part0 = ${JSON.stringify([xItem("User", "Why?"), xItem("Agent", "Because.")])}`,
  ],
  [
    "deepseek",
    "Why?",
    "conversations.json",
    [
      {
        id: "d",
        mapping: {
          root: { message: null },
          1: fragment("root", "REQUEST", "Why?"),
          2: fragment("1", "RESPONSE", "Because."),
        },
      },
    ],
  ],
  [
    "copilot",
    "Geese",
    "copilot-activity-history.csv",
    `\uFEFFConversation,Time,Author,Message\r\nGeese,${TIME},AI,"Because."\r\nGeese,${TIME},Human,Why?\r\n`,
  ],
  [
    "perplexity",
    "Geese",
    "conversations.json",
    {
      conversations: [
        { context_uuid: "p", context_title: "Geese", entries: [{ query: "Why?", answer: "Because." }] },
      ],
    },
  ],
])("an export as %s delivers it (%s, %s), packed and then bare", async (vendor, title, name, content) => {
  // The two rows that are no JSON, a script assignment and a CSV table, come as finished strings
  // and must not be encoded once more.
  const source = typeof content === "string" ? content : JSON.stringify(content);
  const archive = new ZipWriter(new Uint8ArrayWriter());
  // The quote is left open on purpose: a neighbouring table that can't be parsed must not stop the
  // import of the conversations.
  await archive.add("billing.csv", new TextReader('"never closed'));
  await archive.add(
    "file-8Ns2bMYkzJd3Qw7RtY-notes.txt",
    new TextReader("What the user gave to the assistant"),
  );
  await archive.add(name, new TextReader(source));
  // Both forms go into the same history, the archive first. As the expectation after the second is
  // still a single conversation, the bare file also has to be recognised as known. Its folder is
  // dropped, so the importer can't rely on the path there.
  for (const path of [file("delivered.zip", await archive.close()), file(basename(name), source)]) {
    await importHistory({ path, history });
    expect(spoken()).toEqual([[vendor, title, talk]]);
  }
});

test("of an account's export, the encrypted conversations are left out and counted, and its memories named", async () => {
  // The blob holds plain JSON even where encrypted is true. The flag alone must therefore decide
  // what is left out.
  const stored = (encrypted: boolean) => ({
    id: `c-${encrypted}`,
    tool: "dw-web",
    title: "Geese",
    encrypted,
    blob: JSON.stringify({ messages: [{ role: "user", content: "Why?" }] }),
  });
  // Writes the same file anew for each set of conversations.
  const importOf = (...conversations: object[]) =>
    importHistory({ path: file("export.json", JSON.stringify({ conversations })), history });
  const report = { written: 1, encrypted: 1, fromAccount: true };
  // One of each kind: the plain one is written, the encrypted one counted.
  expect(await importOf(stored(true), stored(false))).toMatchObject(report);
  // With nothing but encrypted conversations the import fails with the reason, rather than
  // reporting zero.
  await expect(importOf(stored(true))).rejects.toThrow("end-to-end encrypted");
});

test("no export doubles the account's chats on a computer that has them, or brings back one that was removed", async () => {
  const messages = [{ role: "user", content: "Why?" }];
  // The history's id has a prefix that the account's own export lacks: account:c1 here is c1
  // there. The import has to see both as one conversation.
  const head = { id: "account:c1", tool: "dw-web", title: "Geese", timestamp: 1, source: "cloud" } as const;
  const stored = { ...head, id: "c1", encrypted: false, blob: JSON.stringify({ messages }) };
  // Three files: the account's form, the window's form of the same chat, and a private chat in the
  // window's form.
  const exports = [
    file("account.json", { conversations: [stored] }),
    file("window.json", [{ ...head, messages }]),
    file("private.json", [{ ...head, id: "private:2", tool: "corvane-desktop", messages }]),
  ];
  // The private chat is not in the history, so its id has to be passed in for the import to know
  // that this computer has it.
  const present = new Set(["private:2"]);
  history.append(head, messages);
  for (const path of exports)
    expect(await importHistory({ path, history, present })).toMatchObject({ written: 0 });
  // The private chat was not stored here, yet removing its id has to leave a mark as well.
  for (const id of [head.id, "private:2"]) history.remove({ id });
  // No present ids are passed this time, so the marks of the removals are what holds the three
  // files back.
  for (const path of exports)
    expect(await importHistory({ path, history })).toMatchObject({ written: 0, keptOut: 1 });
  expect(spoken()).toEqual([]);
});

test("an archive, without credentials, once, and again after a removal", async () => {
  // Built from a repeated piece, so it has the form of a key without being one.
  const secret = `sk-${"a1B2".repeat(8)}`;
  const archive = new ZipWriter(new Uint8ArrayWriter());
  // The question gets two sensitive things at once: a key, which the import must take out, and an
  // e-mail address, which must stay in the stored text.
  const keyed = JSON.stringify([chatgpt]).replace("Why?", `Is ${secret} safe? Ask ada@example.com.`);
  await archive.add("export/conversations.json", new TextReader(keyed));
  await archive.add("export/picture.png", new TextReader("not read"));
  const path = file("export.zip", await archive.close());

  // The findings name the kind of credential and how often it occurred, without its value.
  expect(await importHistory({ path, history })).toMatchObject({
    written: 1,
    findings: [{ label: "OpenAI API key", count: 1 }],
  });
  expect(JSON.stringify(spoken())).not.toContain(secret);
  expect(JSON.stringify(spoken())).toContain("ada@example.com");
  expect(await importHistory({ path, history })).toMatchObject({ written: 0 });

  // The beginning of a word is enough: "saf" finds "safe".
  expect(history.search({ query: "saf", limit: 9 }).total).toBe(1);
  // Removing by tool clears the whole group and leaves no mark on the single conversation, so the
  // next import writes and indexes it again.
  expect(history.remove({ tool: "chatgpt" })).toBe(1);
  expect(await importHistory({ path, history })).toMatchObject({ written: 1, indexed: 1 });
  expect(spoken()).toEqual([["chatgpt", "Geese", [expect.stringContaining("safe?"), "assistant: Because."]]]);

  // Whoever clears all of it wants it back. What was removed by itself stays away, although each export has it.
  history.remove({ id: "chatgpt:c1" });
  // After a removal by id the same archive brings nothing back, and the report counts it under
  // keptOut.
  expect(await importHistory({ path, history })).toMatchObject({ written: 0, keptOut: 1 });
  expect(spoken()).toEqual([]);
});

test("in a folder of downloads, a damaged or protected file keeps no export from being read", async () => {
  const downloads = join(folder, "downloads");
  // The password covers the entry inside, so the file is a valid archive whose content can't be
  // read.
  const locked = new ZipWriter(new Uint8ArrayWriter(), { password: "secret" });
  await locked.add("notes.txt", new TextReader("Nobody reads this."));
  mkdirSync(downloads);
  file("downloads/a.zip", "no archive");
  file("downloads/b.zip", await locked.close());
  const reads = importHistory({ path: downloads, history });
  // While the folder holds nothing readable, the import fails and gives the reason. The same two
  // files are merely listed once an export lies beside them.
  await expect(reads).rejects.toThrow("it is damaged, or protected by a password");
  file("downloads/z.json", [chatgpt]);
  // Nine characters short, this is still recognisable as an export, and has to be reported as
  // unreadable.
  file("downloads/conversations-001.json", JSON.stringify([chatgpt]).slice(0, -9));
  // Comments make this invalid JSON too, but it belongs to another program and is missing from the
  // expected list. Reporting each such file would bury the exports that are really damaged.
  file("downloads/tsconfig.json", "{ /* of another program */ }");
  // Sorted, since the order in which the files are read is not part of the promise.
  const { written, unreadable } = await importHistory({ path: downloads, history });
  expect([written, unreadable.toSorted()]).toEqual([1, ["a.zip", "b.zip", "conversations-001.json"]]);
  // Named by itself, the protected archive gets advice on what to do.
  await expect(importHistory({ path: join(downloads, "b.zip"), history })).rejects.toThrow("Unpack it");
});

test("an export of the window's vault says where it is read, also in a folder with others", async () => {
  const backups = join(folder, "backups");
  mkdirSync(backups);
  file("backups/Personal.crvvault.json", { layoutVersion: 1, vaultId: "v", bundles: [] });
  // A vault alone is an error that names the right place to import it. With a readable export
  // beside it, the same file moves into the report's vaults and the rest is imported.
  await expect(importHistory({ path: backups, history })).rejects.toThrow("“Import file”");
  file("backups/z.json", [chatgpt]);
  const report = { written: 1, vaults: ["Personal.crvvault.json"] };
  expect(await importHistory({ path: backups, history })).toMatchObject(report);
});

test("a Gemini export in HTML is refused with the way to one that can be read", async () => {
  const archive = new ZipWriter(new Uint8ArrayWriter());
  // This file is in the archive's usual place, but in a format that the import does not read. The
  // error has to name the setting that produces JSON.
  await archive.add("Takeout/My Activity/Gemini Apps/MyActivity.html", new TextReader("<p>Why?</p>"));
  const path = file("takeout.zip", await archive.close());
  await expect(importHistory({ path, history })).rejects.toThrow("set My Activity to JSON");
});

test("a newer export adds what is new to a known conversation, and only what the user saw", async () => {
  // The first import stores the two messages up to node d. What follows is measured against them.
  await importHistory({ path: file("old.json", [chatgpt]), history });
  // Shortens the nodes below, and more adds fields beside author and content, such as a recipient.
  const said = (role: string, text: string, more = {}) => ({
    author: { role },
    content: { parts: [text] },
    ...more,
  });
  // Five nodes continue from d to i. A message addressed to a tool, the tool's result and the
  // recap of the reasoning were not part of the visible talk, so e and i remain.
  const mapping = {
    ...chatgpt.mapping,
    e: node("e", "d", [], said("user", "And on AWS?")),
    f: node("f", "e", [], said("assistant", '{"query":"AWS"}', { recipient: "web" })),
    g: node("g", "f", [], said("tool", "Ten results")),
    h: node("h", "g", [], {
      author: { role: "assistant" },
      content: { content_type: "reasoning_recap", content: "Thought for 4s" },
    }),
    i: node("i", "h", [], said("assistant", "我想去东京旅行")),
  };
  const path = file("new.json", [{ ...chatgpt, mapping, current_node: "i" }]);
  // The whole conversation has four visible messages, but the report counts the two that were
  // added.
  expect(await importHistory({ path, history })).toMatchObject({ written: 1, stats: { totalMessages: 2 } });
  expect(spoken()).toEqual([
    ["chatgpt", "Geese", [...talk, "user: And on AWS?", "assistant: 我想去东京旅行"]],
  ]);
  // A model without embeddings: recall then has to find the passage by its words.
  const model = { embed: async () => undefined, close() {} };
  const recall = createHistoryRecall({ db, history, model, log: console.error, leavesIndexing: true });
  // The second query stands inside a sentence without spaces. An index that splits at spaces alone
  // would hold the sentence as one word and miss it.
  for (const query of ["AWS", "东京"]) {
    expect(history.search({ query, limit: 9 }).total, query).toBe(1);
    expect(await recall.choose({ question: query }), query).toMatchObject([
      { passage: expect.stringContaining(query) },
    ]);
  }
});

test("a chat that was saved as Markdown once more, and has gone on since, is not doubled, nor back after its removal", async () => {
  // Saves a chat as speaker labels and text on alternate lines. Called twice with Geese.md, it
  // replaces the file as a second save would.
  const save = (name: string, ...more: string[]) =>
    file(name, ["You:", "Why?", "AI:", "Because.", ...more].join("\n"));
  const all = [...talk, "user: And now?", "assistant: Still."];
  await importHistory({ path: save("Geese.md"), history });
  // This chat opens with the same two messages as Geese.md. A shared beginning must therefore not
  // be enough to take one for the other.
  await importHistory({ path: save("Swans.md", "You:", "And them?"), history });
  const path = save("Geese.md", "You:", "And now?", "AI:", "Still.");
  // The first round adds the two new messages to the known chat, the second finds nothing new.
  for (const written of [1, 0]) expect(await importHistory({ path, history })).toMatchObject({ written });
  const swans = ["markdown", "Swans", [...talk, "user: And them?"]];
  expect(spoken().toSorted()).toEqual([["markdown", "Geese", all], swans]);
  // The id is looked up by title because an export in Markdown brings none of its own.
  const geese = history.list({ limit: 9 }).conversations.find(({ title }) => title === "Geese");
  history.remove({ id: geese?.id ?? "" });
  // The longer file still counts as the removed chat, though an earlier, shorter save was what
  // first brought it.
  expect(await importHistory({ path, history })).toMatchObject({ keptOut: 1 });
  expect(spoken()).toEqual([swans]);
});

test("a session that a hook has captured is not doubled by its tool's own file, which has more of it", async () => {
  // Takes a single digit, so the seconds must stay between 0 and 9.
  const at = (second: number) => `2026-01-02T10:00:0${second}.000Z`;
  const head = { id: "claude-code:s", tool: "claude-code", title: "Geese", timestamp: 1 } as const;
  // The first text becomes the user's and the others the assistant's, all at the same time. This
  // is what a hook knows at the end of a turn.
  const capture = (second: number, ...said: string[]) =>
    history.append(
      { ...head, source: "capture" },
      said.map((content, index) => ({ role: index ? "assistant" : "user", content, timestamp: at(second) })),
    );
  const line = (type: string, second: number, content: string) =>
    JSON.stringify({ type, sessionId: "s", timestamp: at(second), message: { content } });
  // The file has the question at second 0 and the answer at 2, while the capture below puts both
  // at 3. Comparing times alone would add them again.
  const lines = [
    ...[line("user", 0, "Why?"), line("assistant", 1, "I'll look."), line("assistant", 2, "Because.")],
    ...[line("user", 4, "Go on"), line("assistant", 5, "Not captured.")],
  ];
  capture(3, "Why?", "Because.");
  for (let time = 0; time < 2; time++)
    await importHistory({ path: file("s.jsonl", lines.join("\n")), history });
  const all = [...talk, "user: Go on", "assistant: Not captured."];
  expect(spoken()).toEqual([["claude-code", "Geese", all]]);
});

test("a session that a hook has captured from its middle on gets its beginning where it belongs", async () => {
  const at = (second: number) => `2026-01-02T10:00:0${second}.000Z`;
  const line = (type: string, second: number, content: string) =>
    JSON.stringify({ type, sessionId: "s", timestamp: at(second), message: { content } });
  // The session starts at second 0, two messages before the hook began to capture.
  const lines = [
    ...[line("user", 0, "Use Postgres"), line("assistant", 1, "Done.")],
    ...[line("user", 3, "No, SQLite"), line("assistant", 4, "Changed.")],
  ];
  // The captured times differ from the file's in both directions: 2 instead of 3 for the question,
  // 5 instead of 4 for the answer. The words have to show that they are the same messages.
  history.append(
    { id: "claude-code:s", tool: "claude-code", title: "Geese", timestamp: 1, source: "capture" },
    [
      { role: "user", content: "No, SQLite", timestamp: at(2) },
      { role: "assistant", content: "Changed.", timestamp: at(5) },
    ],
  );
  await importHistory({ path: file("s.jsonl", lines.join("\n")), history });
  // Appending the missing beginning at the end would give the right messages in the wrong order,
  // which this list would show.
  const all = ["user: Use Postgres", "assistant: Done.", "user: No, SQLite", "assistant: Changed."];
  expect(spoken()).toEqual([["claude-code", "Geese", all]]);
  // Messages that are put in front have to enter the search index as well.
  expect(history.search({ query: "Postgres", limit: 1 }).total).toBe(1);
});

// Both directions are tried, because the shift moves the same written time once forward and once
// back.
test.each([
  ["Europe/Berlin", "America/New_York"],
  ["America/New_York", "Europe/Berlin"],
])("an export without time zones doubles nothing after a journey from %s to %s", async (from, to) => {
  // The answer stands before the question, so the reader has to order the rows by time.
  const rows = ["AI,2026-01-01T10:00:05,Because.", "Human,2026-01-01T10:00:00,Why?"];
  const write = (...lines: string[]) =>
    file(
      "copilot.csv",
      ["Author,Time,Message,Conversation", ...lines.map((line) => `${line},Geese`)].join("\n"),
    );
  // Registered before the zone is changed, so it is put back even when the test fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("TZ", from);
  await importHistory({ path: write(...rows), history });
  // Without a zone, 10:00 in January means 09:00 UTC in Berlin but 15:00 UTC in New York.
  // Comparing such instants would take the same rows for new ones six hours apart.
  vi.stubEnv("TZ", to);
  // The added row repeats the question nine minutes later. It is a message of its own and must not
  // be dropped as a duplicate of the first.
  await importHistory({ path: write("Human,2026-01-01T10:09:00,Why?", ...rows), history });
  expect(spoken()).toEqual([["copilot", "Geese", [...talk, "user: Why?"]]]);
});

/**
 * The question has two answers as children. The expected talk has the last one, so "Old." counts
 * as replaced.
 */
const nested = [
  {
    isCreatedByUser: true,
    text: "Why?",
    children: [
      { sender: "GPT", text: "Old." },
      { sender: "GPT", text: "Because.", content: [], children: [] },
    ],
  },
];
/**
 * Lines such as "model:" look like a speaker's label. The note has no speakers and must stay one
 * message, code block included.
 */
const yamlNote = "# Geese\n\nMy settings:\n\n```yaml\nmodel:\n  name: x\n```\n\nDone.";
// The rows cover two names for a nested tree, a byte order mark, a note with settings, a text in
// Latin-1 and a chat with front matter. In the last, what precedes the first label is kept as a
// message of the user.
test.each<[name: string, content: unknown, messages: string[]]>([
  ["tree.json", { conversationId: "l", title: "Geese", messagesTree: nested }, talk],
  ["children.json", { conversationId: "l", title: "Geese", messages: nested }, talk],
  ["marked.json", `\uFEFF${JSON.stringify([chatgpt])}`, talk],
  ["note.md", yamlNote, [`user: ${yamlNote}`]],
  ["old.txt", Buffer.from("# Geese\n\nGänse über Köln", "latin1"), ["user: # Geese\n\nGänse über Köln"]],
  [
    "Geese.md",
    "---\nmodel:\n---\nFrom Monday.\n\nUser:\nWhy?\n\nAI:\nBecause.",
    ["user: ---\nmodel:\n---\nFrom Monday.", ...talk],
  ],
])("%s is read whole, also beside other programs' .db files", async (name, content, messages) => {
  // The folder is imported as a whole, so each row needs its own, or it would read the others'
  // files too.
  const path = mkdtempSync(join(folder, "export-"));
  file(join(basename(path), name), content);
  // Just the ending says database here, and opening it as one would fail.
  file(join(basename(path), "Thumbs.db"), "no database at all".repeat(99));
  // A real SQLite database, but with another program's table. Neither of the two .db files may
  // bring a conversation or stop the import.
  new Database(join(path, "chat.db")).exec("CREATE TABLE chat (guid); INSERT INTO chat VALUES (1)").close();
  await importHistory({ path, history });
  expect(spoken()).toEqual([[expect.any(String), "Geese", messages]]);
});

test("the window's own export comes back under its tools, and what was private is recalled for no question", async () => {
  const said = (content: string) => [{ role: "user", content }];
  // This chat goes from the history into the file and comes back, so it has to be recognised as
  // present in each of the three imports.
  const head = { id: "editor:0", tool: "editor", title: "Old", timestamp: 100, source: "capture" } as const;
  history.append(head, [{ role: "user", content: "Still here" }]);
  const path = file("history.json", [
    ...[...history.everything()].map(({ summary, messages }) => ({ ...summary, messages })),
    {
      ...{ id: "account:1", tool: "dw-web", title: "Geese", source: "cloud", timestamp: 200 },
      messages: said("Grey geese fly."),
    },
    {
      ...{ id: "private:2", tool: "corvane-desktop", title: "Debt", source: "local", timestamp: 300 },
      messages: said("My bank debt."),
    },
  ]);
  // On its own computer the private chat is named as present, so of the three conversations the
  // account's is the one to write.
  const present = new Set(["private:2"]);
  expect(await importHistory({ path, history, present }), "on its own computer").toMatchObject({
    written: 1,
  });
  // Without that list the private chat is new and gets written. A further import then finds
  // nothing.
  expect(await importHistory({ path, history })).toMatchObject({ written: 1 });
  expect(await importHistory({ path, history })).toMatchObject({ written: 0 });
  expect(spoken()).toEqual([
    ["editor", "Old", ["user: Still here"]],
    ["dw-web", "Geese", ["user: Grey geese fly."]],
    ["corvane-desktop", "Debt", ["user: My bank debt."]],
  ]);
  const model = { embed: async () => undefined, close() {} };
  const recall = createHistoryRecall({ db, history, model, log: console.error, leavesIndexing: true });
  // Both chats hold words of their question, so the private one is held back by its origin and not
  // by a poor match.
  expect(await recall.choose({ question: "Where do grey geese fly?" })).toHaveLength(1);
  expect(await recall.choose({ question: "How large is my bank debt?" })).toEqual([]);
});

test("a chat that was imported from the window's export is not doubled when a paired device sends it", async () => {
  const head = { id: "corvane-desktop:3", tool: "corvane-desktop", title: "Geese", source: "local" } as const;
  // The messages carry ids. They are what the import and the paired device have in common.
  const messages = [
    { id: "q", role: "user", content: "Which geese?" },
    { id: "q:answer", role: "assistant", content: "Grey ones." },
  ];
  await importHistory({ path: file("history.json", [{ ...head, messages }]), history });
  // A device sends messages one at a time. Each one must meet its imported twin, or the chat would
  // have four messages.
  for (const message of messages) history.appendShared({ ...head, timestamp: 1 }, [message]);
  expect(spoken()).toEqual([["corvane-desktop", "Geese", ["user: Which geese?", "assistant: Grey ones."]]]);
});

test("an older export of a private chat takes away nothing that a newer one brought", async () => {
  // Writes an export of the same chat with the given messages, so two calls give a newer and an
  // older state.
  const exported = (...said: string[]) =>
    file("history.json", [
      {
        ...{ id: "private:2", tool: "corvane-desktop", title: "Debt", source: "local" },
        messages: said.map((content) => ({ role: "user", content })),
      },
    ]);
  expect(await importHistory({ path: exported("My bank debt.", "All paid."), history })).toMatchObject({
    written: 1,
  });
  // The older export holds a part of what is stored. The import may add to a conversation but not
  // cut it down to the file's length.
  expect(await importHistory({ path: exported("My bank debt."), history })).toMatchObject({ written: 0 });
  expect(spoken()).toEqual([["corvane-desktop", "Debt", ["user: My bank debt.", "user: All paid."]]]);
  // The chat is stored under the tool's prefix, so private:2 has become corvane-desktop:2. Both of
  // its messages are marked as not searchable, which keeps them out of recall.
  expect(history.get("corvane-desktop:2")?.messages.map(({ searchable }) => searchable)).toEqual([
    false,
    false,
  ]);
});

test("a later export of another computer's window brings what its chats have got since, and its own computer nothing", async () => {
  const head = {
    id: "corvane-desktop:3",
    tool: "corvane-desktop",
    title: "Geese",
    source: "capture",
  } as const;
  // The first message contains something like a key, which the import takes out. The stored text
  // then differs from the exported one, so a comparison of words would not recognise it in the
  // next export.
  const said = [`My key is sk-${"a1B2".repeat(8)}`, "Which geese?"].map((content, at) => ({
    ...{ id: `q${at}`, role: "user", content, timestamp: `2026-12-0${at + 1}T08:00:00.000Z` },
  }));
  // The count cuts the list: 1 gives the earlier export, 2 the later one under the same name.
  const exported = (count: number) => file("history.json", [{ ...head, messages: said.slice(0, count) }]);
  // Each round brings one more message. That there are two at the end, not three, shows that the
  // first was recognised again.
  for (const count of [1, 2])
    expect(await importHistory({ path: exported(count), history })).toMatchObject({ written: 1 });
  expect(history.get(head.id)?.messages).toHaveLength(2);

  history.remove({ id: head.id });
  // Now the conversation is put in directly, as on the computer where it took place, and the
  // export has nothing to add to it.
  history.append({ ...head, timestamp: 1 }, said);
  expect(await importHistory({ path: exported(2), history })).toMatchObject({ written: 0 });
});

test("what stays with a model on this computer takes no other chat's place in a search for a vendor", async () => {
  // The two chats differ in a single word, and the question below repeats the one that must stay
  // here. It is therefore the best match.
  for (const id of ["here", "elsewhere"])
    history.append({ id, tool: "cli", title: "Geese", timestamp: 1, source: "local" }, [
      { role: "user", content: `Which geese live ${id}?` },
    ]);
  history.keepHere("here", "qwen3:8b");
  const model = { embed: async () => undefined, close() {} };
  const recall = createHistoryRecall({ db, history, model, log: console.error, leavesIndexing: true });
  // The limit is 1, so there is one place to win.
  const search = async (staysHere?: boolean) =>
    (await recall.search("Which geese live here?", 1, { staysHere })).map(({ id }) => id);
  // Without a filter the best match takes the place. With false it must give way to the other
  // chat. Filtering after the limit was applied would leave the second list empty.
  expect([await search(), await search(false)]).toEqual([["here"], ["elsewhere"]]);
});

test("the list goes on page by page under its filters, and counts all that match", () => {
  // Three chats share the time 500 and two the time 100, so a page of two ends between chats of
  // the same time. Going on by time alone would skip or repeat some.
  for (let at = 0; at < 5; at++)
    history.append(
      { id: `c${at}`, tool: "cli", title: `Chat ${at}`, timestamp: at < 3 ? 500 : 100, source: "capture" },
      [{ role: "user", content: "Geese" }],
    );
  // It is the newest and has no messages. The filter for the source must keep it out of the pages
  // and of the total.
  history.append({ id: "x", tool: "editor", title: "Other", timestamp: 900, source: "local" }, []);
  // The list and the search must page alike, so both run through the same loop.
  for (const find of [
    history.list,
    (filter: HistoryFilter) => history.search({ ...filter, query: "geese" }),
  ]) {
    const ids: string[] = [];
    // Nothing is counted up here. Pages of 2, 2 and 1 fill the five ids and end the loop.
    for (let after: HistoryFilter["after"]; ids.length < 5; ) {
      const page = find({ limit: 2, source: "capture", from: 50, after });
      // The total is that of all matches under the filter, on the last page as on the first, and
      // does not shrink with the cursor.
      expect(page.total).toBe(5);
      ids.push(...page.conversations.map(({ id }) => id));
      // The last conversation of a page is the mark after which the next one starts.
      after = page.conversations.at(-1);
    }
    expect(ids).toEqual(["c0", "c1", "c2", "c3", "c4"]);
  }
});

test("an archive of more than 2 GiB is read from its file", async () => {
  const archive = new ZipWriter(new Uint8ArrayWriter());
  await archive.add("conversations.json", new TextReader(JSON.stringify([chatgpt])));
  // A hole in front of the archive takes no room on the disk.
  const path = file("large.zip", "");
  // 2,300,000,000 bytes are more than 2 GiB, which is 2,147,483,648. That rules out reading the
  // file into one piece and makes the import read it in parts.
  truncateSync(path, 2_300_000_000);
  // A ZIP archive is found through the directory at its end, so it can still be read with other
  // bytes in front.
  appendFileSync(path, await archive.close());
  expect(await importHistory({ path, history })).toMatchObject({ written: 1 });
  // Cleared at once, because a tool that copies the folder might write the hole out in full.
  rmSync(path);
});

/**
 * Runs the built tool to its end and returns status and output. The home decides where settings
 * and database lie, so calls with the same home build on each other. Input is empty by default,
 * which ends the standard input at once. As spawnSync blocks this process, nothing that runs in it
 * can answer the tool meanwhile.
 */
const dw = (args: string[], options: { home: string; input?: string; cwd?: string }) =>
  spawnSync(join(programs.folder, "dw"), args, {
    encoding: "utf8",
    input: options.input ?? "",
    cwd: options.cwd,
    env: {
      ...programs.env,
      HOME: options.home,
      XDG_CONFIG_HOME: "",
      DRIFTWELL_IPC_TOKEN_FILE: join(options.home, "ipc-token"),
    },
  });

test("every word on the command line counts, or the tool says so", () => {
  const home = join(folder, "words");
  mkdirSync(home);
  const notes = ["one", "two"].map((name) => file(`${name}.md`, `# ${name}\n\nThe swans are ${name}.`));
  // Two files that can be imported, followed by a path that does not exist.
  const { status, stdout, stderr } = dw(["import", ...notes, join(home, "missing")], { home });
  // The failure of the third path sets the status to 1, although the first two were imported and
  // reported under their names.
  expect([status, stdout.match(/: Imported 1 of 1/g)?.length]).toEqual([1, 2]);
  expect(stderr).toContain("There is no file or folder");
  const output = ["--output", join(home, "missing", "out.json")];
  // Each row is a mistake and a piece of the message it must cause. The routine command takes two
  // words, so the second file is the one too many, and "constructor" must not pass as a format
  // because objects inherit it.
  for (const [args, reason] of [
    [["import", ...notes, "--vendr", "markdown"], "There is no option --vendr."],
    [["routine", "import", ...notes], "two.md” is too much here."],
    [["publish", "missing.yml"], "There is no file missing.yml."],
    [["history", "export", "--format", "json", ...output], "There is no folder"],
    [["history", "export", "--format", "json", "--output", home], "is a folder."],
    [["history", "export", "--format", "constructor", ...output], "Choose a format"],
  ] as const)
    expect(dw([...args], { home }), reason).toMatchObject({
      status: 1,
      stderr: expect.stringContaining(reason),
    });
});

test("the tool starts where no Node.js is on the path, as in the desktop's menu", () => {
  // The folder becomes the whole search path. It has links to the two programs that the starter
  // may use, so a call of node, or of anything else, by its bare name would fail.
  const path = mkdtempSync(join(folder, "path-"));
  for (const program of ["dirname", "readlink"])
    symlinkSync(execFileSync("which", [program], { encoding: "utf8" }).trim(), join(path, program));
  // PATH comes after the spread, or the value from the programs' environment would win.
  const env = { ...programs.env, PATH: path };
  expect(spawnSync(join(programs.folder, "dw"), ["--help"], { env }).status).toBe(0);
});

test("the tool imports Claude Code's sessions by that name, and says what to do for an editor it can't read", () => {
  const home = join(folder, "coder");
  const project = join(home, ".claude", "projects", "geese");
  mkdirSync(project, { recursive: true });
  // More goes to the top level of the record, where isMeta is expected.
  const line = (type: string, content: unknown, more = {}) =>
    JSON.stringify({ type, sessionId: "s", timestamp: TIME, message: { content }, ...more });
  // Two of the five lines are part of the talk. The tool's own note, a tool result that is filed
  // under the user and a line that was cut off in writing are left out.
  const lines = [
    line("user", "A note of the tool's own", { isMeta: true }),
    line("user", "Why?"),
    line("user", [{ type: "tool_result", content: "A file" }]),
    line("assistant", [{ type: "text", text: "Because." }]),
    line("assistant", "Half a li").slice(0, -9),
  ];
  writeFileSync(join(project, "s.jsonl"), lines.join("\n"));
  // Another file in the sessions' folder must not be counted, as "1 of 1" below shows.
  writeFileSync(join(project, "notes.md"), "No session");

  expect(dw(["import", "claude-code"], { home }).stdout).toContain(
    "1 of 1 claude-code conversations with 2 messages",
  );
  expect(dw(["import", "claude-code"], { home }).stdout).toContain("Nothing is new");
  // A known editor gets a way out instead of the plain message that there is no such file.
  expect(dw(["import", "cursor"], { home }).stderr).toContain("Save its chats as Markdown");
});

test("the tool itself: a folder in, all three formats out, errors as the caller asked for them", () => {
  const home = join(folder, "home");
  const chats = join(folder, "chats");
  mkdirSync(chats);
  writeFileSync(join(chats, "one.json"), JSON.stringify([chatgpt]));
  // Cut off in the middle of a title. The folder's other two files have to be imported all the
  // same.
  writeFileSync(join(chats, "half.json"), '{"title": "Gee');
  // Quotes, a comma and a line break in one text are the cases in which a CSV cell needs quoting.
  writeFileSync(join(chats, "two.md"), 'A note with "quotes", commas\nand lines.');
  expect(JSON.parse(dw(["import", chats, "--json"], { home }).stdout)).toMatchObject({ written: 2 });

  // Exports in one format and returns the file's text. An empty standard error is part of the
  // check.
  const exported = (format: string) => {
    const output = join(folder, `out.${format}`);
    expect(
      dw(["history", "export", "--all", "--format", format, "--output", output], { home }),
    ).toMatchObject({
      status: 0,
      stderr: "",
    });
    return readFileSync(output, "utf8");
  };
  // The empty object matches any message, so this asks for exactly two without naming the second.
  expect(JSON.parse(exported("json"))).toMatchObject([
    { title: "Geese", messages: [{ content: "Why?" }, {}] },
    { tool: "markdown" },
  ]);
  // The cell is enclosed in quotes and those inside are doubled. The line break in the text stays
  // a plain one, while the row ends with a carriage return and a line feed.
  expect(exported("csv")).toContain('"A note with ""quotes"", commas\nand lines."\r\n');
  expect(exported("markdown")).toContain("# Geese");

  const [link, kept, pipe] = ["link", "kept.json", "pipe"].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  writeFileSync(kept, "An earlier export");
  symlinkSync(kept, link);
  // A named pipe exists but is no regular file. Opening it for writing would wait for a reader, so
  // the refusal has to come first.
  execFileSync("mkfifo", [pipe]);
  const exportTo = (output: string) =>
    dw(["history", "export", "--all", "--format", "json", "--output", output], { home });
  // The message names the file behind the link, and that file has the new content in place of the
  // earlier export.
  expect(exportTo(link).stdout).toContain(kept);
  expect(readFileSync(kept, "utf8")).toContain("Geese");
  expect(exportTo(pipe).stderr).toContain("is no file");

  // Whoever asks for JSON gets errors as JSON too, on the standard error and with status 1.
  const wrong = dw(["import", join(folder, "missing"), "--json"], { home });
  expect(wrong.status).toBe(1);
  expect(JSON.parse(wrong.stderr).error).toContain("missing");
});

test("an export says of how many of the account's chats it has the title alone, and that more are on their way", () => {
  const home = join(folder, "titles");
  // The database is opened at the place where the tool looks for it, so both use the same one
  // during the test.
  const db = openDatabase(dataFolderOf(join(home, "ipc-token")));
  const kept = createHistory(db);
  const head = { tool: "dw-web", title: "Geese", timestamp: 1, source: "cloud" } as const;
  // A copy without messages is how a chat appears of which the title alone is known. With one such
  // chat out of two, the export reports 1.
  kept.append({ ...head, id: "account:1" }, []);
  kept.append({ ...head, id: "account:2" }, [{ role: "user", content: "Which geese?" }]);
  const args = ["history", "export", "--format", "json", "--output", join(folder, "titles.json")];
  expect(dw(args, { home }).stdout).toContain("what was said in 1 end-to-end encrypted conversation:");
  // The last field says that the account has more to send. The other three just complete the
  // state.
  const state = { cursor: 2, isEndToEnd: false, isManualOnly: false, hasMore: true };
  writePullState(createDocuments(db), state);
  expect(dw(args, { home }).stdout).toContain("have not reached this computer yet");
  // The same two facts as in the sentences above, in the form for programs.
  expect(JSON.parse(dw([...args, "--json"], { home }).stdout)).toEqual({ encrypted: 1, isFetching: true });
});

test("what a model on one computer has answered stays marked as such on the next one", () => {
  // The first computer has the chat, the second gets it through an exported file, the third
  // through dump and restore.
  const homes = ["old", "imported", "restored"].map((name) => join(folder, name));
  // The defaults satisfy the compiler, for which an element of an array may be undefined.
  const [old = "", imported = "", restored = ""] = homes;
  const openHistory = (home: string) => createHistory(openDatabase(dataFolderOf(join(home, "ipc-token"))));
  const head = { id: "corvane-desktop:1", tool: "corvane-desktop", title: "Geese", timestamp: 1 } as const;
  openHistory(old).append({ ...head, source: "capture" }, [{ role: "user", content: "Which geese?" }]);
  // Sets the mark that has to survive both ways to another computer.
  openHistory(old).keepHere(head.id, "qwen3:8b");
  const output = join(folder, "old.json");
  // The window adds what was said in private.
  const said = { ...head, id: "private:2", source: "local", localModel: "qwen3:8b" };
  const input = JSON.stringify([{ ...said, messages: [{ role: "user", content: "My bank debt?" }] }]);
  // With --stdin the private chat joins those of the history in the same file, so the import below
  // has two marks to take over.
  dw(["history", "export", "--all", "--format", "json", "--output", output, "--stdin"], { home: old, input });
  dw(["import", output], { home: imported });
  // The import files the private chat under its tool, so the mark is found by the new id.
  expect(openHistory(imported).findLocalModel("corvane-desktop:2")).toBe("qwen3:8b");
  // The dump is made first and its output becomes the input of the restore.
  dw(["history", "restore"], { home: restored, input: dw(["history", "dump"], { home: old }).stdout });
  // The same chat is looked up in the three homes, and each has to name the model.
  expect(homes.map((home) => openHistory(home).findLocalModel(head.id))).toEqual(Array(3).fill("qwen3:8b"));
});

test("the tool reads a backup folder, with its key alone", async () => {
  const home = join(folder, "restored");
  const backup = join(folder, "backup");
  const key = createBackupKey();
  // This is the content that writeBackup seals with the key, and one user message is enough to
  // tell whether it could be read.
  const blob = JSON.stringify({ messages: [{ role: "user", content: "Why?" }] });
  await prepareBackupFolder(backup);
  await writeBackup(backup, key, { id: "geese", tool: "corvane", title: "Geese", updated_at: TIME, blob });

  // The input is not a terminal here, so the tool gives advice instead of asking for the key.
  expect(dw(["import", backup], { home }).stderr).toContain("Add --key with your backup key");
  expect(dw(["import", backup, "--key", "wrong"], { home }).stderr).toContain("does not open the backup");
  expect(dw(["import", backup, "--key", key], { home }).stdout).toContain("Imported 1 of 1");
  // Also tries the form with an equals sign. The folder was read before, yet written is 1 again,
  // so this number does not count new conversations alone.
  const report = dw(["import", backup, `--key=${key}`, "--json"], { home }).stdout;
  expect(JSON.parse(report)).toEqual({ written: 1, unreadable: 0 });
  // On the command line other users of the computer would see the key. In a terminal the tool asks for it.
  const env = { ...programs.env, DRIFTWELL_IPC_TOKEN_FILE: join(home, "ipc-token") };
  const command = `"${join(programs.folder, "dw")}" import "${backup}"`;
  // The script program gives the tool a terminal of its own, without which it would not ask. The
  // key comes as typed input and ends with the line break that submits it.
  const asked = spawnSync("script", ["-qec", command, "/dev/null"], { env, input: `${key}\n` });
  expect([asked.status, String(asked.stdout)]).toEqual([0, expect.stringContaining("Imported 1 of 1")]);
});

test("a backup folder of last year takes nothing from what a later one has brought", async () => {
  const key = createBackupKey();
  // The newer backup is read first, so the older one, which lacks the answer, arrives when the
  // history already has more.
  for (const [year, said] of [
    [2026, ["Why?", "Because."]],
    [2025, ["Why?"]],
  ] as const) {
    const backup = join(folder, `backup-${year}`);
    // Both years' messages name a local model, and the vendor marks where it ran.
    const answer = { role: "user", vendor: "ollama", model: "qwen3:8b" };
    const blob = JSON.stringify({ messages: said.map((content) => ({ ...answer, content })) });
    const conversation = { id: "geese", tool: "corvane", title: "Geese", blob };
    await prepareBackupFolder(backup);
    await writeBackup(backup, key, { ...conversation, updated_at: `${year}-05-01T10:00:00.000Z` });
    await readBackupFolder(history, backup, await listBackupFiles(backup), key);
  }
  expect(spoken()).toEqual([["corvane", "Geese", ["user: Why?", "user: Because."]]]);
  // The mark has to be taken from the messages, since the conversation itself has no field for it.
  expect(history.findLocalModel("backup:geese"), "no vendor gets it").toBe("qwen3:8b");
});

test("a backup folder doubles no chat of a signed-in computer, and brings back none that was removed", async () => {
  const [backup, key] = [join(folder, "backup-again"), createBackupKey()];
  const messages = [{ role: "user", content: "Why?" }];
  const conversation = {
    tool: "corvane",
    title: "Geese",
    updated_at: TIME,
    blob: JSON.stringify({ messages }),
  };
  await prepareBackupFolder(backup);
  // Three copies of one chat under different ids, one for each fate: present through the account,
  // removed later, and missing here.
  for (const id of ["here", "removed", "lost"]) await writeBackup(backup, key, { ...conversation, id });
  const read = async () => readBackupFolder(history, backup, await listBackupFiles(backup), key);
  const head = {
    id: "account:here",
    tool: "corvane",
    title: "Geese",
    timestamp: 1,
    source: "cloud",
  } as const;
  // The account's copy has the id account:here, while the backup knows it as here. The import must
  // match the two.
  history.append(head, messages);
  // The chat that the account has brought is not written, so two of the three remain.
  expect(await read()).toEqual({ written: 2, unreadable: 0 });
  history.remove({ id: "backup:removed" });
  // This second reading is the real check: the chat removed in between must not return.
  await read();
  expect(history.listIds("").toSorted()).toEqual(["account:here", "backup:lost"]);
});

test("developer tools are set up beside what their settings hold, and use the history", () => {
  const home = join(folder, "developer");
  // The sample has a comment and a trailing comma, which JSON.parse would refuse. Installing must
  // cope with both and keep the comment.
  const zed = join(home, ".config", "zed", "settings.json");
  const claude = join(home, ".claude", "settings.json");
  mkdirSync(join(home, ".config", "zed"), { recursive: true });
  mkdirSync(join(home, ".claude"));
  writeFileSync(zed, '{\n  // mine\n  "theme": "One",\n}\n');
  // The user has a hook for the same event already, so the tool's own has to be added and not put
  // in its place.
  writeFileSync(
    claude,
    JSON.stringify({ hooks: { Stop: [{ hooks: [{ type: "command", command: "mine" }] }] } }),
  );
  // Turns the tool's list into pairs of detected and configured, by id.
  const states = () => {
    const { integrations } = JSON.parse(dw(["--json", "install-hook", "--list"], { home }).stdout);
    return Object.fromEntries(
      integrations.map((tool: { id: string; detected: boolean; configured: boolean }) => [
        tool.id,
        [tool.detected, tool.configured],
      ]),
    );
  };
  // The two tools whose folders exist are detected, and cursor-mcp is not.
  expect(states()).toMatchObject({
    zed: [true, false],
    "claude-code": [true, false],
    "cursor-mcp": [false, false],
  });
  // Cursor is set up though it was not detected, because it is named. The hook is installed twice,
  // and the second time must add nothing.
  for (const args of [
    ["mcp", "install", "zed", "--local"],
    ["mcp", "install", "cursor", "--local"],
    ["install-hook", "claude-code"],
    ["install-hook", "claude-code"],
  ])
    expect(dw(args, { home })).toMatchObject({ status: 0, stderr: "" });
  expect(states()).toMatchObject({
    zed: [true, true],
    "claude-code": [true, true],
    "cursor-mcp": [true, true],
    vscode: [false, false],
  });
  expect(readFileSync(zed, "utf8")).toMatch(/\/\/ mine[\s\S]*"theme": "One"[\s\S]*"corvane"/);
  const readHooks = () => JSON.parse(readFileSync(claude, "utf8")).hooks.Stop;
  // One hook of the user and one of the tool, in spite of the double installation.
  expect(readHooks()).toHaveLength(2);
  // The application has moved since: its old hook would fail, or keep each prompt twice.
  const [mine, own] = readHooks();
  const command = '"/opt/earlier/dw" capture claude-code';
  // The outdated hook differs from the current one in its path. It stands first, so the check
  // below also shows that the other two keep their order.
  const moved = [{ hooks: [{ type: "command", command }] }, mine, own];
  writeFileSync(claude, JSON.stringify({ hooks: { Stop: moved } }));
  expect(dw(["install-hook", "claude-code"], { home }).status).toBe(0);
  expect(readHooks()).toEqual([mine, own]);

  // Settings that can't be parsed are refused with a message and stay as they are, since writing
  // them anew would lose what they hold.
  writeFileSync(zed, "{ broken");
  expect(dw(["mcp", "install", "zed", "--local"], { home })).toMatchObject({
    status: 1,
    stderr: expect.stringContaining("nothing was changed"),
  });
  expect(readFileSync(zed, "utf8")).toBe("{ broken");

  // The empty folder is enough for this tool to be detected, so that "all" includes it.
  mkdirSync(join(home, ".gemini"));
  const all = dw(["hooks", "install", "all"], { home });
  // The broken settings are reported under the name of their tool and make the whole command fail.
  expect([all.status, all.stderr]).toEqual([1, expect.stringMatching(/^zed: .*nothing was changed/)]);
  writeFileSync(zed, "{}");
  expect(dw(["hooks", "install", "all"], { home }).status).toBe(0);
  // Installing for all means those that are detected, and vscode remains untouched.
  expect(states()).toMatchObject({ zed: [true, true], gemini: [true, true], vscode: [false, false] });
  // Settings that can't be read, such as an administrator's, hide no other tool.
  const gemini = join(home, ".gemini", "settings.json");
  rmSync(gemini);
  // A folder in the place of the settings file makes reading fail whatever the user's rights are.
  // The tool then counts as not configured, and the list still has the others.
  mkdirSync(gemini);
  expect(states()).toMatchObject({ zed: [true, true], gemini: [true, false] });

  // The key and the session below are both 32 hexadecimal characters. One must be hidden from the
  // AI tool and the other must reach it unchanged, so length and alphabet can't decide.
  const key = "7a1e7d6c5b4a39281706f5e4d3c2b1ff";
  const session = "e9c291478a7c10a050aa8d96ca780d46";
  const kept = openDatabase(dataFolderOf(join(home, "ipc-token")));
  // Four messages, of which the first may be passed on with its key replaced. The second is not
  // searchable, and the last two fall under the retired facts that follow.
  createHistory(kept).append(
    { id: "agent:1", tool: "agent", title: "My oldest goose is called Ruth", timestamp: 1, source: "local" },
    [
      { role: "user", content: `Count the geese with the API key ${key}`, timestamp: "" },
      { role: "user", content: "Said in private", searchable: false },
      { role: "user", content: "My oldest goose is called Ruth", timestamp: "" },
      { role: "user", content: "The geese of Leiden are grey", timestamp: "" },
    ],
  );
  // This entry matches by its wording, which is also the conversation's title, so the title must
  // be withheld as well.
  const retired = { wording: "My oldest goose is called Ruth", present: "", said_in: [], until: null };
  // This one has no wording but a topic, written in small letters, while the message has it with a
  // capital.
  const never = { wording: "", present: "", said_in: [], until: null, topic: "leiden" };
  createDocuments(kept).set("retired-facts", [retired, never]);
  const local = { id: "corvane-desktop:1", tool: "corvane-desktop", title: "Geese", timestamp: 1 } as const;
  const said = [{ role: "user", content: "Which geese stay with the local model?", timestamp: "" }];
  createHistory(kept).append({ ...local, source: "capture" }, said);
  // The chat stays with the local model, so neither the search nor a direct reading by id may hand
  // it out.
  createHistory(kept).keepHere(local.id, "qwen3:8b");
  const event = { session_id: session, hook_event_name: "UserPromptSubmit", prompt: "Name three geese." };
  // The standard output has to stay empty when a hook runs.
  expect(dw(["capture", "claude-code"], { home, input: JSON.stringify(event) })).toMatchObject({
    status: 0,
    stdout: "",
  });
  const client = { capabilities: {}, clientInfo: { name: "editor", version: "1" } };
  // Six messages, but the notification has no id and gets no answer, so five replies come back.
  const requests = [
    { id: 1, method: "initialize", params: { protocolVersion: "2025-03-26", ...client } },
    { method: "notifications/initialized" },
    { id: 2, method: "tools/call", params: { name: "search_history", arguments: { query: "which geese" } } },
    { id: 3, method: "resources/list" },
    { id: 4, method: "tools/call", params: { name: "read_conversation", arguments: { id: "agent:1" } } },
    { id: 5, method: "tools/call", params: { name: "read_conversation", arguments: { id: local.id } } },
  ];
  const input = requests.map((request) => `${JSON.stringify({ jsonrpc: "2.0", ...request })}\n`).join("");
  // Feeds all requests at once and reads one reply per line. Sorting by id gives them a fixed
  // order, as the replies may come in another.
  const serve = () =>
    dw(["mcp", "serve"], { home, input })
      .stdout.trim()
      .split("\n")
      .map((line) => JSON.parse(line))
      .sort((one, other) => one.id - other.id);
  const replies = serve();
  // Looks through all the replies together, so the key may not slip out through a title or a
  // passage found by the search either.
  expect(JSON.stringify(replies)).not.toContain(key);
  expect(JSON.stringify(replies)).not.toMatch(/with the local model|Said in private|Ruth|Leiden/);
  // The session id arrives whole, since the AI tool needs it for a later read_conversation.
  expect(replies[1].result.content[0].text).toContain(`id: claude-code:${session}\n`);
  // The bracket in the fourth reply begins what stands in place of the key. The code -32601 is
  // JSON-RPC's for an unknown method.
  expect(replies).toMatchObject([
    { id: 1, result: { protocolVersion: "2025-03-26" } },
    { id: 2, result: { content: [{ text: expect.stringContaining("Name three geese.") }] } },
    { id: 3, error: { code: -32_601 } },
    { id: 4, result: { content: [{ text: expect.stringContaining("Count the geese with the API key [") }] } },
    { id: 5, result: { isError: true } },
  ]);
  createPrivacy({ documents: createDocuments(kept), now: Date.now }).changeOwn({ localPrivateMode: true });
  kept.close();
  // In private mode the search and the first reading, which both worked before, now return errors.
  // The other replies are left open here, as the last one was an error already.
  expect(serve()).toMatchObject([{}, { result: { isError: true } }, {}, { result: { isError: true } }, {}]);
});

test("an AI tool reads one placeholder for one person, whichever call brings them", () => {
  const home = mkdtempSync(join(folder, "home-"));
  const kept = openDatabase(dataFolderOf(join(home, "ipc-token")));
  const names = ["ada", "bob"];
  // Two conversations, each with one address of its own.
  for (const name of names)
    createHistory(kept).append({ id: name, tool: "agent", title: name, timestamp: 1, source: "local" }, [
      { role: "user", content: `Write to ${name}@example.org`, timestamp: "" },
    ]);
  kept.close();
  const client = { capabilities: {}, clientInfo: { name: "editor", version: "1" } };
  // The position in the list becomes the request's id. Three calls take 0 to 2, which leaves 9
  // free for the first request.
  const read = (id: string, at: number) => ({
    id: at,
    method: "tools/call",
    params: { name: "read_conversation", arguments: { id } },
  });
  const requests = [
    { id: 9, method: "initialize", params: { protocolVersion: "2025-03-26", ...client } },
    { method: "notifications/initialized" },
    ...[...names, "ada"].map(read),
  ];
  const input = requests.map((request) => `${JSON.stringify({ jsonrpc: "2.0", ...request })}\n`).join("");
  const { stdout } = dw(["mcp", "serve"], { home, input });
  // The calls read the first address, the second, and the first again, so the numbers are 1, 2 and
  // 1, sorted here. Counting anew for each call would give 1 three times.
  expect(stdout.match(/EMAIL_ADDRESS_\d/g)?.sort()).toEqual(
    [1, 1, 2].map((number) => `EMAIL_ADDRESS_${number}`),
  );
});

test("a routine is written to start from, never over another, and handed to the runtime", () => {
  const home = join(folder, "routines");
  mkdirSync(home);
  // The command writes into the current folder and reads from there, so it has to run inside the
  // home.
  const inHome = (args: string[]) => dw(args, { home, cwd: home });
  expect(inHome(["routine", "new", "@me/goose-report"])).toMatchObject({ status: 0, stderr: "" });
  // The file exists by now, and the second attempt must fail instead of overwriting it.
  expect(inHome(["routine", "new", "@me/goose-report"]).status).toBe(1);
  const imported = inHome(["routine", "import", "goose-report.dwn.yml"]);
  // No daemon runs for this home, so this goes the way of the local store. The name in the message
  // is made from the id in the file.
  expect(imported).toMatchObject({ status: 0, stdout: expect.stringContaining("Goose report is imported") });
  // An id without its owner's part is refused, with an example of the right form.
  expect(inHome(["routine", "new", "geese"]).stderr).toContain("@me/my-routine");
});

test("a routine that is imported beside a signed-in daemon joins the account", async () => {
  const { daemon, browser } = await startSignedIn();
  const path = file("brief.yml", 'meta: {kind: routine, id: "@me/brief"}\nprompt: Brief me');
  // A shell may have another temporary folder than the desktop, in which it would look for the daemon in vain.
  const env = { ...programs.env, DRIFTWELL_IPC_TOKEN_FILE: daemon.tokenPath, TMPDIR: daemon.folder };
  // Runs the tool without blocking this process, and more can change the environment for a single
  // call.
  const importIt = (more = {}) =>
    promisify(execFile)(join(programs.folder, "dw"), ["routine", "import", path], {
      env: { ...env, ...more },
    });
  expect((await importIt()).stdout).toContain("Brief is imported into your account");
  // The account's service lists the routine with a runner, which is the computer that will execute
  // it.
  expect((await browser.get("/v1/routines")).body.routines).toMatchObject([
    { runner: { name: expect.any(String) } },
  ]);

  // A version beside the account's would run too, and take the place of all later ones.
  const whileStopped = importIt({ DRIFTWELL_IPC_ENDPOINT: join(daemon.folder, "none") });
  // The address leads nowhere, while the token file still points to the daemon's data. The tool
  // therefore takes its local way and finds the account's routine in the copied list.
  await expect(whileStopped).rejects.toThrow("Your account has the routine");
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  // Private mode does not lift the refusal when the daemon itself is asked.
  await expect(importIt()).rejects.toThrow("Your account has the routine");
  // After one import and two refusals there is still one routine.
  expect((await daemon.client.request("LIST_ROUTINES")).routines).toHaveLength(1);
});

test("a published document is signed and waits for review, and needs an account", async () => {
  const { daemon, browser } = await startSignedIn();
  const path = file(
    "herons.dwg.yml",
    'meta: {tesk: 0.3.0, kind: guideline, id: "@me/herons", version: 1.0.0} # mine\nshape: {instructions: Mention herons.}',
  );
  // The tool gets the daemon's address and its token file directly, so it does not have to look
  // for them.
  const env = {
    ...programs.env,
    DRIFTWELL_IPC_ENDPOINT: daemon.endpoint,
    DRIFTWELL_IPC_TOKEN_FILE: daemon.tokenPath,
  };
  const publish = () => promisify(execFile)(join(programs.folder, "dw"), ["publish", path], { env });
  expect((await publish()).stdout).toBe("herons is submitted, signed, and waits for review.\n");
  // The text of the document can be found in the account's export, so it reached the service and
  // not just the daemon.
  expect((await browser.get("/v1/auth/export")).text).toContain("Mention herons.");
  // The service's own reason has to come through, not the general advice to sign in.
  await expect(publish()).rejects.toThrow("waiting for review already");
  // A fresh home has no running daemon, and there the advice is right.
  expect(dw(["publish", path], { home: mkdtempSync(join(folder, "home-")) }).stderr).toContain(
    "sign in first",
  );
});

// The last column is the number of conversations that the history has after one event.
test.each([
  ["paused capture", (privacy: Privacy) => privacy.pauseCapture(true), 0],
  ["private memory", (privacy: Privacy) => privacy.changeOwn({ cloudMode: "private" }), 0],
  ["active capture", (privacy: Privacy) => privacy.pauseCapture(false), 1],
])("a developer tool's hook obeys %s", (_, set, kept) => {
  const home = mkdtempSync(join(folder, "home-"));
  const db = openDatabase(dataFolderOf(join(home, "ipc-token")));
  // The settings are written to the database that the tool opens afterwards, since no daemon runs
  // here to be asked.
  set(createPrivacy({ documents: createDocuments(db), now: Date.now }));
  const input = JSON.stringify({ session_id: "s", prompt: "Name three geese." });
  // The status is 0 even when nothing is kept, as a hook that fails would disturb the developer
  // tool.
  expect(dw(["capture", "gemini"], { home, input }).status).toBe(0);
  expect(createHistory(db).list({ limit: 1 }).total).toBe(kept);
  db.close();
});

test("a captured answer of Gemini CLI stands once and whole, though its event repeats the pieces", () => {
  const home = mkdtempSync(join(folder, "home-"));
  const said = (type: string, content: unknown) => ({ type, content });
  // The transcript has an earlier turn, and within the last one a remark and a tool result filed
  // under the user. From the last turn the question and the final answer are to be kept.
  const lines = [
    { sessionId: "s", kind: "main" },
    said("user", [{ text: "Name a duck." }]),
    said("gemini", "Donald."),
    said("user", [{ text: "And a goose?" }]),
    said("gemini", "I look."),
    said("user", [{ functionResponse: { name: "read_file", response: { output: "Ruth" } } }]),
    said("gemini", "It is called Ruth."),
    { $set: { lastUpdated: "2026-12-31T03:08:58.192Z" } },
  ];
  const transcript = file("session.jsonl", lines.map((line) => `${JSON.stringify(line)}\n`).join(""));
  // This transcript ends with the question, as if the answer had not been written yet.
  const behind = file("behind.jsonl", JSON.stringify(said("user", [{ text: "A swan?" }])));
  const event = { session_id: "s", hook_event_name: "AfterAgent" };
  // Three events of one session. The first repeats parts of its answer, which the transcript has
  // whole. The second has no transcript and the third a late one, so both of their answers must
  // come from the event.
  for (const more of [
    {
      transcript_path: transcript,
      prompt: "And a goose?",
      prompt_response: "It is called Ruth. calle d Ruth. ",
    },
    { transcript_path: "", prompt: "Thanks", prompt_response: "Bye." },
    // Its transcript may be behind.
    { transcript_path: behind, prompt: "A swan?", prompt_response: "Sven." },
  ])
    expect(dw(["capture", "gemini"], { home, input: JSON.stringify({ ...event, ...more }) }).status).toBe(0);
  const kept = openDatabase(dataFolderOf(join(home, "ipc-token")));
  const contents = createHistory(kept)
    .get("gemini:s")
    ?.messages.map(({ content }) => content);
  kept.close();
  // Two messages per event in the order of the events. The earlier turn is missing, and the
  // repeated pieces are gone.
  expect(contents).toEqual(["And a goose?", "It is called Ruth.", "Thanks", "Bye.", "A swan?", "Sven."]);
});
