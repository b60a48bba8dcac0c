/*
 * Gives archives built in memory to readExportFile and plain JSON text to readLargeExport, and
 * checks what they pick, refuse and keep. The archives come from a map of names to texts. Where a
 * test needs an archive that contradicts itself or has a forbidden name, it patches the finished
 * bytes, and so relies on the layout that the writer's options fix. Small numbers serve as file
 * contents, so that a result shows which entry was read.
 */
import { File as NodeFile } from "node:buffer";
import { TextReader, Uint8ArrayWriter, ZipWriter } from "@zip.js/zip.js";
import { expect, it } from "vitest";
import { readExportFile, readLargeExport } from "./exportFile.ts";

/** The test page's own files cannot be streamed. */
const File = NodeFile as unknown as typeof globalThis.File;

/**
 * Without zip64 and data descriptors, the sizes stand as 32-bit fields in the headers, where the
 * test on declared sizes overwrites them. Entries are added one after another, so their order in
 * the archive is that of the object.
 */
async function zipBytes(entries: Record<string, string>) {
  const writer = new ZipWriter(new Uint8ArrayWriter(), {
    useWebWorkers: false,
    zip64: false,
    dataDescriptor: false,
  });
  for (const [name, text] of Object.entries(entries)) await writer.add(name, new TextReader(text));
  return Buffer.from(await writer.close());
}
/**
 * The file name is in capitals, so these cases also cover an extension in upper case.
 */
const readZip = async (entries: Record<string, string>) =>
  readExportFile(new File([await zipBytes(entries)], "EXPORT.ZIP"));

// Numbered parts are joined by number: 9 comes before 010, although as text "010" would sort
// first, and the shared conversations are left out. A script's leading assignment is dropped, so
// "a = [2]" yields [2]. With no telling name, as in user.json beside messages.json, the first file
// is taken.
it.each<[Record<string, string>, unknown]>([
  [{ "a_conversations.json": "1", "x/Conversations.JSON": "2" }, 2],
  [
    { "shared_conversations.json": "[]", "conversations-010.json": '["B"]', "conversations-9.json": '["A"]' },
    ["A", "B"],
  ],
  [{ "user.json": "1", "chat_conversations_2024.json": "2" }, 2],
  [{ "user.json": "1", "messages.json": "2" }, 1],
  [{ "conversations.json": "1", "file-1-Wait...what.png": "" }, 1],
  [{ "billing.json": "1", "ttl/prod-grok-backend.json": "2" }, 2],
  [{ "data/account.js": "a = 1", "data/grok-chat-item.js": "a = [2]" }, [2]],
  [{ "Takeout/Search/MyActivity.json": "1", "Takeout/Gemini Apps/MyActivity.json": "2" }, 2],
])("picks the conversations of %j", async (entries, data) => {
  expect((await readZip(entries)).data).toEqual(data);
});

// Each text is only a part of the expected message. The five million spaces pack down to very
// little, which is what makes that archive suspicious by its ratio.
it.each<[string, Record<string, string>]>([
  ["leads out of its folder", { "conversations.json": "[]", "notes..json": "" }],
  ["holds no file with conversations", { "a.png": "" }],
  ["set My Activity to JSON", { "Takeout/Gemini Apps/MyActivity.html": "" }],
  ["set My Activity to JSON", { "Takeout/Meine Aktivitäten/Gemini-Apps/MeineAktivitäten.html": "" }],
  ["JSON parse error", { "conversations.json": "[" }],
  ["unpack to far more than its size", { "conversations.json": " ".repeat(5_000_000) }],
])("refuses with %s", async (message, entries) => {
  await expect(readZip(entries)).rejects.toThrow(message);
});

it.each(["../x.json", "/e/x.json", "di\\x.json"])("refuses the name %s in its own words", async (name) => {
  // Every forbidden name is as long as "abcd.json", nine characters, so lengths and offsets in the
  // archive still hold. Latin-1 maps each byte to one character and back without loss. The name
  // stands in the entry's own header and in the central directory, hence replaceAll.
  const bytes = (await zipBytes({ "abcd.json": "[]" })).toString("latin1").replaceAll("abcd.json", name);
  await expect(readExportFile(new File([Buffer.from(bytes, "latin1")], "a.zip"))).rejects.toThrow(
    "leads out of its folder",
  );
});

it("stops at an entry that is larger than it declares", async () => {
  const bytes = await zipBytes({ "conversations.json": `[${" ".repeat(5_000_000)}]` });
  // Offset 22 of the entry's header and offset 24 of its central directory record hold the
  // unpacked size. Both are set to 1000, so they agree with each other while the entry really
  // unpacks to 5,000,002 bytes.
  bytes.writeUInt32LE(1000, 22);
  bytes.writeUInt32LE(1000, bytes.lastIndexOf("PK\x01\x02") + 24);
  await expect(readExportFile(new File([bytes], "a.zip"))).rejects.toThrow();
});

it("reads the conversations beside any number of pictures", async () => {
  // The pictures come first in the archive, so the conversations have to be found behind 1,200
  // other entries.
  const pictures = Array.from({ length: 1_200 }, (_, at) => [`user/picture-${at}.png`, "p"]);
  const { data } = await readZip({ ...Object.fromEntries(pictures), "conversations.json": '["A"]' });
  expect(data).toEqual(["A"]);
});

// Fields that an import does not use, here exported_at and calls, are missing from the result,
// while a document that is a plain list comes back whole. Cutting the last nine characters takes
// the closing brackets of the last memory, its list and the document, which must fail instead of
// giving a partial result.
it("keeps of a large export of an account what an import needs, and refuses one that breaks off", async () => {
  const conversations = [{ id: "c", encrypted: true, blob: "b" }];
  const memories = [{ id: "m" }];
  const projects = [{ id: "p", memory_scope_id: "s" }];
  const text = JSON.stringify(
    { exported_at: "now", account: { encryption_salt: "s" }, projects, calls: [], conversations, memories },
    null,
    2,
  );
  const read = (part: string) => readLargeExport(new File([part], "export.json"));
  expect(await read(text)).toEqual({
    account: { encryption_salt: "s" },
    conversations,
    projects,
    memories,
  });
  expect(await read('[{"mapping":{}}]')).toEqual([{ mapping: {} }]);
  await expect(read(text.slice(0, -9))).rejects.toThrow("JSON parse error");
});
