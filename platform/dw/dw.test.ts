/*
 * Imports small chat exports and compares what the history then holds with a short expected
 * conversation. Fixtures are written into one temporary folder, imported by path and read back
 * through spoken. The first tests call importHistory directly, on a database in memory that is new
 * for each test. The last one starts the command-line tool as a separate process and checks its
 * output and exit status.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { TextReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js";
import Database from "better-sqlite3";
import { afterAll, beforeEach, expect, test } from "vitest";
import { createHistory, type History } from "../daemon/services/history.ts";
import { importHistory } from "./imports/importHistory.ts";

const folder = mkdtempSync(join(tmpdir(), "dw-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

let history: History;
// The archive test takes in the same conversation c1 as the first export, and one that is known
// already is not written again. On a shared database its expected count of 1 could fail.
beforeEach(() => {
  history = createHistory(new Database(":memory:"));
});

/**
 * Strings and bytes are written as they are, which the JSON lines, the Markdown and the zip
 * archive need; other content becomes JSON.
 */
const file = (name: string, content: unknown) => {
  const path = join(folder, name);
  writeFileSync(
    path,
    typeof content === "string" || content instanceof Uint8Array ? content : JSON.stringify(content),
  );
  return path;
};
const spoken = () =>
  [...history.everything()].map(({ summary, messages }) => [
    summary.tool,
    summary.title,
    messages.map(({ role, content }) => `${role}: ${content}`),
  ]);

/**
 * JSON.stringify drops an undefined message, so DeepSeek's root node reaches the importer without
 * that field.
 */
const node = (id: string, parent: string | null, children: string[], message?: object) => ({
  id,
  parent,
  children,
  message,
});
/**
 * The question b has two answers. From current_node the parents lead d, b, a, so the discarded c
 * lies off the path and may not be imported, nor may the system text in a.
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
const talk = ["user: Why?", "assistant: Because."];
/**
 * Each row holds vendor, file name, content and expected messages. Several carry an awkward case:
 * Claude's answer has an empty text and its words in content, Gemini's escaped b tag must survive
 * while the real p tags go, DeepSeek's THINK fragment must not appear, and LibreChat marks the
 * user by a flag but the model by its sender.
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
test.each(exports)("an export of %s", async (vendor, name, content, messages) => {
  const report = await importHistory({ path: file(name, content), history });
  // No vendor is passed, so it has to be recognised from the file. The total of 2 leaves out
  // ChatGPT's system text and discarded answer.
  expect(report).toMatchObject({ vendor, written: 1, stats: { totalMessages: 2 }, findings: [] });
  // The Hermes lines carry no title; the first question is expected in its place, not the file's
  // name.
  const title = vendor === "hermes" ? "Why?" : "Geese";
  expect(spoken()).toEqual([[vendor, title, messages]]);
});

test("an archive, without credentials, once, and never again after a removal", async () => {
  const secret = `sk-${"a1B2".repeat(8)}`;
  const archive = new ZipWriter(new Uint8ArrayWriter());
  const keyed = JSON.stringify([chatgpt]).replace("Why?", `Is ${secret} safe? Ask ada@example.com.`);
  await archive.add("export/conversations.json", new TextReader(keyed));
  await archive.add("export/picture.png", new TextReader("not read"));
  const path = file("export.zip", await archive.close());

  // Only the key counts as a finding. The mail address is not reported and stays in the text.
  expect(await importHistory({ path, history })).toMatchObject({
    written: 1,
    findings: [{ label: "API key", count: 1 }],
  });
  expect(JSON.stringify(spoken())).not.toContain(secret);
  expect(JSON.stringify(spoken())).toContain("ada@example.com");
  expect(await importHistory({ path, history })).toMatchObject({ written: 0 });

  // Imported words cannot be found until indexNew has run. It returns 1 for this conversation of
  // two messages, and then the beginning "saf" is enough to find "safe".
  expect(history.search({ query: "safe", limit: 9 }).total).toBe(0);
  expect(history.indexNew()).toBe(1);
  expect(history.search({ query: "saf", limit: 9 }).total).toBe(1);
  expect(history.remove({ tool: "chatgpt" })).toBe(1);
  // The archive still holds the conversation, so 0 shows that the removal is remembered, not just
  // that the messages are gone.
  expect(await importHistory({ path, history })).toMatchObject({ written: 0 });
  expect(spoken()).toEqual([]);
});

test("the tool itself: a folder in, all three formats out, errors as the caller asked for them", () => {
  const home = join(folder, "home");
  const chats = join(folder, "chats");
  mkdirSync(chats);
  writeFileSync(join(chats, "one.json"), JSON.stringify([chatgpt]));
  // The quotes, comma and line feed are for the CSV check below: the field must be quoted, its
  // quotes doubled and the record ended by CR LF.
  writeFileSync(join(chats, "two.md"), 'A note with "quotes", commas\nand lines.');
  // Runs main.ts from source through tsx. The token file is set to lie in the temporary home,
  // since dataFolderOf puts the data beside the token.
  const dw = (...args: string[]) =>
    spawnSync(process.execPath, ["--import", "tsx", join(import.meta.dirname, "main.ts"), ...args], {
      encoding: "utf8",
      env: { ...process.env, DRIFTWELL_IPC_TOKEN_FILE: join(home, "ipc-token") },
    });
  expect(JSON.parse(dw("import", chats, "--json").stdout)).toMatchObject({ written: 2 });

  const exported = (format: string) => {
    const output = join(folder, `out.${format}`);
    expect(dw("history", "export", "--all", "--format", format, "--output", output)).toMatchObject({
      status: 0,
      stderr: "",
    });
    return readFileSync(output, "utf8");
  };
  expect(JSON.parse(exported("json"))).toMatchObject([
    { title: "Geese", messages: [{ content: "Why?" }, {}] },
    { tool: "markdown" },
  ]);
  expect(exported("csv")).toContain('"A note with ""quotes"", commas\nand lines."\r\n');
  expect(exported("markdown")).toContain("# Geese");

  const wrong = dw("import", join(folder, "missing"), "--json");
  expect(wrong.status).toBe(1);
  expect(JSON.parse(wrong.stderr).error).toContain("missing");
});
