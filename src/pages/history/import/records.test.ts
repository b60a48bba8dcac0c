/*
 * Follows exports from a file or a parsed document through the reader of their vendor to the
 * finished records. What a reader returns goes through toRecord before it is summarized or gets an
 * id. The account's own export is checked by field names, so that a new field can't get lost
 * unnoticed. The ids are compared with fixed digests, as a changed derivation would no longer find
 * what is already stored.
 */
import { describe, expect, it } from "vitest";
import type { ExportVendor } from "#common/imports/conversation.ts";
import { detectExportVendor, EXPORT_READERS } from "#common/imports/readExport.ts";
import {
  type ConversationRecord,
  deriveConversationId,
  toHistoryMessage,
} from "../../../lib/history/record.ts";
import { readExportFile } from "./exportFile.ts";
import { summarizeImport, toRecord } from "./records.ts";

const TIME = "2026-01-02T10:00:00.000Z";

// Each row has a file name, the vendor, the text and the expected messages, with one inner list
// per conversation. The Copilot text has its answer before the question at the same time, and the
// question must still come out first. It also covers a byte order mark, doubled quotes and a line
// break within quotes.
it.each<[string, ExportVendor, string, string[][]]>([
  [
    "history.csv",
    "copilot",
    '\uFEFFConversation,Time,Author,Message\r\nT,2026-01-02T10:00:00,AI,"Yes, ""sure""\nthing"\r\nT,2026-01-02T10:00:00,Human,Can I?\r\n',
    [["user: Can I?", 'assistant: Yes, "sure"\nthing']],
  ],
  [
    "grok-chat-item.js",
    "grok",
    `window.YTD.grok_chat_item.part0 = [{"grokChatItem":{"chatId":"1","createdAt":"${TIME}","sender":{"name":"User"},"message":"a = b"}}]`,
    [["user: a = b"]],
  ],
])("a bare %s", async (name, vendor, text, expected) => {
  const { data } = await readExportFile(new File([text], name));
  // The vendor has to be told from the data alone, as the file name isn't passed on.
  expect(detectExportVendor(data)).toBe(vendor);
  expect(
    EXPORT_READERS[vendor](data).map(({ messages }) =>
      messages.map(({ role, content }) => `${role}: ${content}`),
    ),
  ).toEqual(expected);
});

it("converts Grok's times, keeps its id, and counts empty conversations", () => {
  // Milliseconds as a text, two objects deep: 1700000000000 is 22:13:20 UTC on 14 November 2023.
  const create_time = { $date: { $numberLong: "1700000000000" } };
  const records = EXPORT_READERS.grok({
    conversations: [{ conversation: { id: "c", create_time }, responses: [] }],
  }).map(toRecord);
  expect(records).toMatchObject([{ sourceId: "c", created_at: "2023-11-14T22:13:20.000Z" }]);
  expect(summarizeImport(records)).toMatchObject({ count: 1, messages: 0 });
});

/** An import takes the words, and what decides who may get them. All else stays in the file. */
const LEFT_BEHIND = {
  conversation: "capture_manifest id plane plane_move removed tek_version tool_chain undated",
  message: `attachments attribution blocked_by cache_hit can_continue context_meta continued_with council_responses
    latency_ms lone_answer missing_files mode model_calls picked_model policy_actions redactions routing_decision
    search_results stages timing trace trace_stages trace_text usage verification verify_result`,
};

it("an account's own export gives each stored field back, or it was decided not to", () => {
  const known = { role: "assistant", content: "Geese", _privacy: "private", canceled: true };
  const lists = { attachments: [{ name: "geese.txt" }], council_responses: [{ content: "Geese" }] };
  // Has every field that is asked for, also those of tomorrow.
  const whole = new Proxy({ ...known, ...lists }, { get: (has, name) => Reflect.get(has, name) ?? "geese" });
  // The proxy answers "geese" for any field it lacks, so a field that toHistoryMessage starts to
  // copy turns up here without a change to the test.
  const message = toHistoryMessage(whole);
  // The compiler asks for each field here.
  const conversation: Required<ConversationRecord> = {
    ...{ tek_version: "0.1", tool: "dw-web", sourceId: "s", exportedId: "e", title: "Geese", id: "c" },
    ...{ messages: [message], removed: ["m"], created_at: TIME, updated_at: TIME, undated: true },
    ...{ tool_chain: ["a"], plane: "cloud", plane_move: "a", capture_manifest: { content_hash: "a" } },
  };
  const item = { id: "c", tool: "dw-web", encrypted: false, blob: JSON.stringify(conversation) };
  const [read] = EXPORT_READERS.corvane([item]).map(toRecord);
  // Compares names and not values. Without a returned record, every field counts as lost. The
  // result is sorted, so the lists in LEFT_BEHIND must be in alphabetical order.
  const findLost = (stored: object, returned: object = {}) =>
    Object.keys(stored)
      .filter((name) => !(name in returned))
      .sort();
  const wordsOf = (text: string) => text.split(/\s+/);
  // Fails both ways: when a field is lost that isn't listed, and when a listed one comes back
  // after all.
  expect(
    { conversation: findLost(conversation, read), message: findLost(message, read?.messages[0]) },
    "read a new field in common/imports/corvane.ts, or add it to this list",
  ).toEqual({ conversation: wordsOf(LEFT_BEHIND.conversation), message: wordsOf(LEFT_BEHIND.message) });
});

describe("the id of an imported conversation", () => {
  // The given created_at replaces the record's own, which stands in for importing at another time.
  const idOf = (document: unknown, created_at?: string) => {
    const [record] = EXPORT_READERS.perplexity(document).map(toRecord);
    if (!record) throw new Error("No record");
    return deriveConversationId({ ...record, ...(created_at && { created_at }) }, "u1");
  };

  it("is the digest of user, tool and the export's id", async () => {
    const record = { tool: "claude", sourceId: "abc", title: null, messages: [], created_at: "" };
    // A different digest here means that a repeated import would add conversations again, since
    // runImport looks them up by these ids.
    expect(await deriveConversationId(record, "u1")).toBe("38c56b28-ccbe-508f-a801-f4e2010b86cb");
    const messages = ["Who?", "Why?", "Where?"].map((content) => ({ role: "user", content }));
    const unnamed = { tool: "copilot", title: "Geese", messages, created_at: "2026-01-01" };
    expect(await deriveConversationId(unnamed, "u1"), "without one").toBe(
      "6b0b4c1a-0619-54b3-af4c-754f22737d43",
    );
  });

  it("does not depend on the time of importing, yet tells undated conversations apart", async () => {
    const id = await idOf([{ query: "Hi", answer: "A" }], "2026-01-01");
    expect(await idOf([{ query: "Hi", answer: "A" }], "2027-01-01")).toBe(id);
    // The question and the time are the same as in the first, so the answer alone must make the
    // difference.
    expect(await idOf([{ query: "Hi", answer: "B" }], "2026-01-01")).not.toBe(id);
  });
});
