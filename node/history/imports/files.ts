/** The documents behind the path that the user has picked: a file, a folder, an archive or a database. */
import { createReadStream } from "node:fs";
import { type FileHandle, open, readdir, readFile, stat } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import { Reader, TextWriter, ZipReader } from "@zip.js/zip.js";
import Database from "better-sqlite3";
import { decodeText } from "#common/decodeText.ts";
import { parseCsv } from "#common/imports/copilot.ts";
import { isHtmlActivity } from "#common/imports/entries.ts";
import { parseAssignedJson } from "#common/imports/grok.ts";
import { readLargeJson } from "#common/imports/largeJson.ts";
import { asRecord, parseJson } from "#common/normalise.ts";

export interface ImportDocument {
  readonly name: string;
  /** Parsed JSON or CSV, or the text of a Markdown file. */
  readonly value: unknown;
  readonly markdown: boolean;
}

const MARKDOWN = [".md", ".markdown", ".txt"];
const DATABASES = [".db", ".sqlite", ".sqlite3"];
/** From here on JSON is read piece by piece. Other files must fit into one text. */
const LARGE_JSON = 128 * 1024 * 1024;
const FILE_CAP = 500 * 1024 * 1024;

/**
 * JSON, or one JSON text on each line: then either many conversations or the messages of one. Undefined for a
 * damaged file, which must not keep the others in its folder from being read.
 */
function parse(source: string, skipsDamagedLines = false): unknown {
  const whole = parseJson(source);
  if (whole !== undefined) return whole;
  const lines = source.split("\n").filter((line) => line.trim() !== "");
  const parsed = lines.map(parseJson);
  // A tool that was stopped while it wrote leaves half a line, which must not cost the conversation around it.
  const items = skipsDamagedLines ? parsed.filter((item) => item !== undefined) : parsed;
  if (items.length === 0 || items.includes(undefined)) return undefined;
  return "role" in asRecord(items[0]) ? { messages: items } : items;
}

function parseRows(source: string): unknown {
  try {
    return parseCsv(source);
  } catch {
    return undefined;
  }
}

const PARSERS: Record<string, ((source: string) => unknown) | undefined> = {
  ".json": (source) => parse(source),
  ".jsonl": (source) => parse(source, true),
  ".csv": parseRows,
  ".js": parseAssignedJson,
};

function isDocument(name: string): boolean {
  const kind = extname(name).toLowerCase();
  // All data files of an archive from X are scripts; one of them holds the chats.
  if (kind === ".js") return /grok/i.test(basename(name));
  return kind in PARSERS || MARKDOWN.includes(kind);
}

/** What the user once gave to ChatGPT lies beside the conversations, and is none. Nor is a file's hidden twin from a Mac. */
const isPassedOver = (name: string) => name.startsWith(".") || /^file[-_][a-z0-9]{16,}[-.]/i.test(name);

function* fromText(path: string, content: string, { unreadable }: LeftOut): Generator<ImportDocument> {
  const source = content.replace(/^\uFEFF/, "");
  const kind = extname(path).toLowerCase();
  const name = basename(path, kind);
  const markdown = MARKDOWN.includes(kind);
  const value = markdown ? source : PARSERS[kind]?.(source);
  if (value !== undefined) yield { name, value, markdown };
  // What other programs call JSON may hold comments.
  else if (/conversations/i.test(name)) unreadable.push(basename(path));
}

const isLargeJson = (name: string, size: number) =>
  size > LARGE_JSON && extname(name).toLowerCase() === ".json";

async function* fromLargeJson(
  path: string,
  chunks: AsyncIterable<Uint8Array>,
  { unreadable }: LeftOut,
): AsyncGenerator<ImportDocument> {
  const onCutOff = () => void unreadable.push(basename(path));
  for await (const value of readLargeJson(chunks, { onCutOff }))
    yield { name: basename(path, extname(path)), value, markdown: false };
}

/** The databases of self-hosted assistants: chats as JSON in a column, or sessions with messages. */
function fromDatabase(path: string): unknown {
  const db = new Database(path, { readonly: true, fileMustExist: true });
  try {
    const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all();
    if (tables.includes("chat")) {
      // Other programs have a table of this name too.
      const rows = db.prepare<[], { chat?: unknown }>("SELECT * FROM chat").all();
      return rows.map((row) => ({ ...row, chat: parseJson(String(row.chat)) }));
    }
    if (tables.includes("sessions") && tables.includes("messages")) {
      const messages = db.prepare("SELECT * FROM messages WHERE session_id = ? ORDER BY id");
      const sessions = db.prepare<[], { id: unknown }>("SELECT * FROM sessions").all();
      return sessions.map((session) => ({
        ...session,
        id: String(session.id),
        messages: messages.all(session.id),
      }));
    }
    return undefined;
  } catch (failure) {
    // Other programs use the same endings, as in Thumbs.db.
    if ((failure as { code?: unknown }).code === "SQLITE_NOTADB") return undefined;
    throw failure;
  } finally {
    db.close();
  }
}

/** Reads an archive piece by piece: with their pictures, exports can be larger than the memory. */
class FileReader extends Reader<FileHandle> {
  readonly #file: FileHandle;

  constructor(file: FileHandle, size: number) {
    super(file);
    this.#file = file;
    this.size = size;
  }

  override async readUint8Array(offset: number, length: number): Promise<Uint8Array> {
    const bytes = new Uint8Array(Math.max(0, Math.min(length, this.size - offset)));
    await this.#file.read(bytes, 0, bytes.length, offset);
    return bytes;
  }
}

async function* fromArchive(path: string, size: number, leftOut: LeftOut): AsyncGenerator<ImportDocument> {
  const file = await open(path);
  const archive = new ZipReader(new FileReader(file, size));
  try {
    const entries = await archive.getEntries().catch(() => {
      throw new Error(`${basename(path)} is damaged, or no archive. Download it again.`);
    });
    for (const entry of entries) {
      if (entry.directory) continue;
      if (isHtmlActivity(entry.filename)) leftOut.html.push(basename(entry.filename));
      if (isPassedOver(basename(entry.filename)) || !isDocument(entry.filename)) continue;
      if (entry.encrypted)
        throw new Error(`${basename(path)} is protected by a password. Unpack it, and import its folder.`);
      if (isLargeJson(entry.filename, entry.uncompressedSize)) {
        const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
        const unpacked = entry.getData(writable);
        // The reading below fails with it.
        unpacked.catch(() => {});
        yield* fromLargeJson(entry.filename, readable, leftOut);
        await unpacked;
      } else if (entry.uncompressedSize > FILE_CAP) leftOut.tooLarge.push(basename(entry.filename));
      else yield* fromText(entry.filename, await entry.getData(new TextWriter()), leftOut);
    }
  } finally {
    await archive.close();
    await file.close();
  }
}

/** The names of files that were not read. */
export interface LeftOut {
  readonly tooLarge: string[];
  /** In a folder, they keep no other file from being read. */
  readonly unreadable: string[];
  /** Of Google's activity, which can be had as JSON. */
  readonly html: string[];
}

async function* documentsIn(folder: string, leftOut: LeftOut): AsyncGenerator<ImportDocument> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (isPassedOver(entry.name) || !(entry.isDirectory() || entry.isFile())) continue;
    try {
      yield* documentsAt(join(folder, entry.name), leftOut);
    } catch {
      leftOut.unreadable.push(entry.name);
    }
  }
}

/** Every document under the path. Links inside a folder are not followed. */
export async function* documentsAt(path: string, leftOut: LeftOut): AsyncGenerator<ImportDocument> {
  const info = await stat(path);
  if (info.isDirectory()) {
    yield* documentsIn(path, leftOut);
    return;
  }
  const kind = extname(path).toLowerCase();
  if (kind === ".zip") yield* fromArchive(path, info.size, leftOut);
  else if (DATABASES.includes(kind))
    yield { name: basename(path), value: fromDatabase(path), markdown: false };
  else if (isHtmlActivity(path.replaceAll("\\", "/"))) leftOut.html.push(basename(path));
  else if (!isDocument(path)) return;
  else if (isLargeJson(path, info.size)) yield* fromLargeJson(path, createReadStream(path), leftOut);
  else if (info.size > FILE_CAP) leftOut.tooLarge.push(basename(path));
  // Older notes are in the code page of their language; programs write their exports as UTF-8.
  else if (MARKDOWN.includes(kind)) yield* fromText(path, decodeText(await readFile(path)), leftOut);
  else yield* fromText(path, await readFile(path, "utf8"), leftOut);
}
