/** Reads an export file, bare or in a ZIP archive. An archive is checked by its directory before anything is unpacked. */
import type { Entry, FileEntry } from "@zip.js/zip.js";
import { parseCsv } from "#common/imports/copilot.ts";
import { findConversationEntries, hasHtmlActivity } from "#common/imports/entries.ts";
import { parseAssignedJson } from "#common/imports/grok.ts";
import { parseJson } from "#common/normalise.ts";

const MIB = 1024 * 1024;

export const ZIP_IMPORT_LIMITS = {
  maxFileBytes: 500 * MIB,
  maxEntries: 1000,
  maxUncompressedBytes: 4096 * MIB,
  maxCompressionRatio: 500,
} as const;

export interface ExportFile {
  data: unknown;
  pickedFile: string;
}

export const TAKEOUT_FORMAT_HINT = 'Under "Multiple formats", set My Activity to JSON';

/** The archive is sound, but Takeout was asked for the wrong format. */
export class HtmlTakeoutError extends Error {
  constructor() {
    super(`This export holds your activity as HTML. ${TAKEOUT_FORMAT_HINT}, then export again.`);
  }
}

export const isZipFile = (file: File): boolean => /\.zip$/i.test(file.name);

function parseExport(name: string, text: string): unknown {
  if (/\.csv$/i.test(name)) return parseCsv(text);
  const data = /\.js$/i.test(name) ? parseAssignedJson(text) : parseJson(text);
  if (data === undefined) throw new Error("JSON parse error");
  return data;
}

const declaredSize = (entries: readonly Entry[]) =>
  entries.reduce((sum, entry) => sum + (entry.uncompressedSize ?? 0), 0);

function checkArchive(entries: readonly Entry[], archiveBytes: number): void {
  if (entries.length > ZIP_IMPORT_LIMITS.maxEntries)
    throw new Error(`ZIP contains too many files (${entries.length}).`);
  if (entries.some(({ filename }) => /\.\.|^\/|\\/.test(filename)))
    throw new Error("Unsafe file in export — cannot continue.");
  const total = declaredSize(entries);
  if (total > ZIP_IMPORT_LIMITS.maxUncompressedBytes) throw new Error("too large for browser");
  if (archiveBytes > 0 && total / archiveBytes > ZIP_IMPORT_LIMITS.maxCompressionRatio)
    throw new Error("File looks corrupted — compression ratio is too high.");
}

function chooseEntries(entries: readonly Entry[]): FileEntry[] {
  const files = entries.filter((entry): entry is FileEntry => !entry.directory);
  const names = files.map(({ filename }) => filename);
  const known = findConversationEntries(names);
  if (known.length > 0) return known.map((name) => files[names.indexOf(name)] as FileEntry);
  if (hasHtmlActivity(names)) throw new HtmlTakeoutError();
  const firstJson = files.find(({ filename }) => /\.json$/i.test(filename));
  if (!firstJson) throw new Error("No conversations file found inside the download.");
  return [firstJson];
}

export async function readZipExport(file: File, onProgress?: (percent: number) => void): Promise<ExportFile> {
  if (file.size > ZIP_IMPORT_LIMITS.maxFileBytes) throw new Error("too large for browser");
  const { BlobReader, TextWriter, ZipReader } = await import("@zip.js/zip.js");
  // The page's content policy allows no workers from blobs, and the names are checked below with our own words.
  const archive = new ZipReader(new BlobReader(file), {
    useWebWorkers: false,
    filenameValidation: "tolerant",
  });
  try {
    onProgress?.(0);
    const entries = await archive.getEntries();
    checkArchive(entries, file.size);
    const chosen = chooseEntries(entries);
    if (declaredSize(chosen) > ZIP_IMPORT_LIMITS.maxFileBytes) throw new Error("too large for browser");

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

export async function readExportFile(
  file: File,
  onProgress?: (percent: number) => void,
): Promise<ExportFile> {
  if (isZipFile(file)) return readZipExport(file, onProgress);
  if (file.size > ZIP_IMPORT_LIMITS.maxFileBytes) throw new Error("File too large (max 500 MB)");
  return { data: parseExport(file.name, await file.text()), pickedFile: file.name };
}
