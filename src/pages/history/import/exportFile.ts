/** Reads an export file, bare or in a ZIP archive. An archive is checked by its directory before anything is unpacked. */
import type { Entry, FileEntry } from "@zip.js/zip.js";
import type { Item } from "#common/imports/conversation.ts";
import { parseCsv } from "#common/imports/copilot.ts";
import { isStoredConversation } from "#common/imports/corvane.ts";
import { findConversationEntries, HTML_ACTIVITY, isHtmlActivity } from "#common/imports/entries.ts";
import { parseAssignedJson } from "#common/imports/grok.ts";
import { splitJson } from "#common/imports/largeJson.ts";
import { isRecord, parseJson } from "#common/normalise.ts";

const MIB = 1024 * 1024;

/** Of what is read. The pictures beside the conversations in an archive stay packed, so they don't count. */
export const ZIP_IMPORT_LIMITS = {
  maxFileBytes: 500 * MIB,
  maxEntries: 1000,
  maxCompressionRatio: 500,
} as const;

export interface ExportFile {
  data: unknown;
  pickedFile: string;
}

/** A reason that its reader can do something about, in a whole sentence. A command or file name stands in backticks. */
export class ExportFileError extends Error {}

const TOO_LARGE =
  "This file is larger than a browser can read. To have its conversations in Corvane Desktop on this computer, use `dw import <path>`";
const UNPACK_IT = "Unpack it and choose its `conversations` files here, a few at a time.";
const NOT_SOUND =
  "so it may be damaged. Download the export again, or unpack it and choose its `conversations` files here.";

export const isZipFile = (file: File): boolean => /\.zip$/i.test(file.name);

function parseExport(name: string, text: string): unknown {
  if (/\.csv$/i.test(name)) return parseCsv(text);
  const data = /\.js$/i.test(name) ? parseAssignedJson(text) : parseJson(text);
  if (data === undefined) throw new Error("JSON parse error");
  return data;
}

/** Pictures are never read, and may be called "Wait...what.png". */
const isUnsafe = ({ filename }: Entry) =>
  /\.(?:json|csv|js)$/i.test(filename) && /\.\.|^\/|\\/.test(filename);

function chooseEntries(entries: readonly Entry[]): FileEntry[] {
  if (entries.some(isUnsafe))
    throw new ExportFileError(`This archive holds a file whose name leads out of its folder, ${NOT_SOUND}`);
  const files = entries.filter((entry): entry is FileEntry => !entry.directory);
  const names = files.map(({ filename }) => filename);
  const known = findConversationEntries(names);
  if (known.length > 0) return known.map((name) => files[names.indexOf(name)] as FileEntry);
  if (names.some(isHtmlActivity)) throw new ExportFileError(HTML_ACTIVITY);
  const firstJson = files.find(({ filename }) => /\.json$/i.test(filename));
  if (!firstJson)
    throw new ExportFileError(
      "This archive holds no file with conversations. Check that it is the export, and not another download.",
    );
  return [firstJson];
}

function checkSizes(chosen: readonly FileEntry[]): void {
  const sum = (sizes: number[]) => sizes.reduce((total, size) => total + size, 0);
  const unpacked = sum(chosen.map(({ uncompressedSize }) => uncompressedSize));
  const packed = sum(chosen.map(({ compressedSize }) => compressedSize));
  if (chosen.length > ZIP_IMPORT_LIMITS.maxEntries)
    throw new ExportFileError(
      `This archive holds ${chosen.length} files with conversations, more than can be read at once. ${UNPACK_IT}`,
    );
  if (unpacked > ZIP_IMPORT_LIMITS.maxFileBytes)
    throw new ExportFileError(
      `The conversations in this archive take ${Math.ceil(unpacked / MIB)} MB, and a browser can read 500 MB at once. ${UNPACK_IT}`,
    );
  if (packed > 0 && unpacked / packed > ZIP_IMPORT_LIMITS.maxCompressionRatio)
    throw new ExportFileError(`This archive would unpack to far more than its size, ${NOT_SOUND}`);
}

export async function readZipExport(file: File, onProgress?: (percent: number) => void): Promise<ExportFile> {
  const { BlobReader, TextWriter, ZipReader } = await import("@zip.js/zip.js");
  // The page's content policy allows no workers from blobs, and the names are checked below with our own words.
  const archive = new ZipReader(new BlobReader(file), {
    useWebWorkers: false,
    filenameValidation: "tolerant",
  });
  try {
    onProgress?.(0);
    const entries = await archive.getEntries().catch(() => {
      throw new Error("This is no whole zip archive.");
    });
    const chosen = chooseEntries(entries);
    checkSizes(chosen);

    const parts: unknown[] = [];
    for (const entry of chosen) {
      const text = await entry.getData(new TextWriter(), {
        checkSignature: true,
        onprogress: (done, total) =>
          onProgress?.(Math.round(((parts.length + done / (total || 1)) / chosen.length) * 100)),
      });
      parts.push(parseExport(entry.filename, text));
    }
    return { data: parts.length === 1 ? parts[0] : parts.flat(), pickedFile: chosen[0]?.filename ?? "" };
  } finally {
    await archive.close();
  }
}

/** From here on JSON is read piece by piece, since no browser holds a longer text. */
const LARGE_JSON = 100 * MIB;
/** Of the conversations alone. */
const MOST_CHARACTERS = 1024 * MIB;
const HEAD = 4_096;

async function* chunksOf(file: File, onProgress?: (percent: number) => void): AsyncGenerator<Uint8Array> {
  const reader = file.stream().getReader();
  let done = 0;
  let shown = -1;
  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    yield part.value;
    done += part.value.length;
    const percent = Math.floor((100 * done) / file.size);
    if (percent > shown) onProgress?.(percent);
    shown = percent;
  }
}

const isProject = ({ memory_scope_id: scope }: Item) => typeof scope === "string";

/**
 * An account's own export is mostly booked calls and events: of it only the conversations, the memories, the projects and
 * what opens the encrypted ones are kept. Of any other export the conversations.
 */
export async function readLargeExport(file: File, onProgress?: (percent: number) => void): Promise<unknown> {
  const head = await file.slice(0, HEAD).text();
  const isOwn = /^\s*\{\s*"exported_at"/.test(head);
  const names = isOwn ? ["conversations", "memories", "projects"] : undefined;
  const items: Item[] = [];
  let characters = 0;
  const pieces = splitJson(chunksOf(file, onProgress), names);
  let piece = await pieces.next();
  for (; !piece.done; piece = await pieces.next()) {
    characters += piece.value.length;
    if (characters > MOST_CHARACTERS) throw new ExportFileError(TOO_LARGE);
    const item = parseJson(piece.value);
    if (isRecord(item)) items.push(item);
  }
  if (!piece.value) throw new Error("JSON parse error");
  if (!isOwn) return items;
  const encryption_salt = /"encryption_salt": ?"([^"]+)"/.exec(head)?.[1];
  return {
    account: { encryption_salt },
    conversations: items.filter(isStoredConversation),
    projects: items.filter(isProject),
    memories: items.filter((item) => !isStoredConversation(item) && !isProject(item)),
  };
}

export async function readExportFile(
  file: File,
  onProgress?: (percent: number) => void,
): Promise<ExportFile> {
  if (isZipFile(file)) return readZipExport(file, onProgress);
  if (file.size > LARGE_JSON && /\.json$/i.test(file.name))
    return { data: await readLargeExport(file, onProgress), pickedFile: file.name };
  if (file.size > ZIP_IMPORT_LIMITS.maxFileBytes) throw new ExportFileError(TOO_LARGE);
  return { data: parseExport(file.name, await file.text()), pickedFile: file.name };
}
