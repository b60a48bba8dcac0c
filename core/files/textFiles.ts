/**
 * The files whose text counts: in a folder source code, Markdown and plain text, and by itself a PDF too.
 * Folders come from anywhere, so a file counts by where it really lies: a link may lead
 * to somebody's keys, and a pipe never ends.
 */
import { isUtf8 } from "node:buffer";
import { constants, type Dirent } from "node:fs";
import { access, open, readdir, realpath, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { decodeCodePage } from "#common/decodeText.ts";
import { readSavedMail } from "#node/documents/savedMail.ts";
import { CodedError } from "#node/errors.ts";
import { isCredentialFolder, isSensitivePath } from "#node/sensitivePaths.ts";
import { isDiskFolder } from "./listTree.ts";

/** Of all added folders together: each question looks whether one of them has changed. */
export const MAX_FILES = 10_000;
export const MAX_FILE_BYTES = 512 * 1024;

const SKIP_DIRS = [".git", "node_modules", "dist", "build", "release", ".venv", "target"];
/** Where disks and sync programs keep what was deleted or replaced. It would answer beside the files as they are now. */
const holdsEarlierFiles = (name: string) =>
  isDiskFolder(name) || /^(?:[#@]recycle|[#~.]snapshots?|\.stversions)$/i.test(name);
/** In the user's home: among it the desktop's trash and the earlier versions that editors keep. */
const PROGRAMS_OWN = [".cache", ".config", ".local"];
const CODE = /.\.(?:[cm]?js|jsx|tsx?|py|go|rs)$/is;

const NOTE = /.\.(?:md|markdown|txt)$/is;
const PDF = /.\.pdf$/is;

/** Whether the daemon can find definitions in the file. */
export const isCode = (path: string): boolean => CODE.test(path);

/** Of a path that does not exist only the name counts. */
export async function leadsToSecrets(path: string): Promise<boolean> {
  return isSensitivePath(path) || isSensitivePath(await realpath(path).catch(() => path));
}

/** A link leads anywhere. Of all else in a folder, the folder's own place tells where it lies. */
async function isAllowed(path: string, realPath: string, isLink: boolean): Promise<boolean> {
  return isLink ? !(await leadsToSecrets(path)) : !isSensitivePath(path) && !isSensitivePath(realPath);
}

async function isSmallFile(path: string): Promise<boolean> {
  const info = await stat(path).catch(() => undefined);
  return info?.isFile() === true && info.size <= MAX_FILE_BYTES;
}

/** What a folder holds besides the files that are read. */
export interface LeftOut {
  /** Of other kinds, or closed to this user. */
  others: number;
  /** Texts for which there was no room. */
  tooMany: number;
}

interface TextFilesOptions {
  readonly most?: number;
  /** The caller looks at each file itself, and leaves out what is large or none. */
  readonly areSizesUnchecked?: boolean;
  /** Is filled. Without it the walk ends with the last file that is read. */
  readonly leftOut?: LeftOut;
}

/** Many projects have a folder that belongs to another user, such as a database's. */
const listReadable = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);

/**
 * Depth first, and only as far as the caller goes on asking. Hidden folders come last: programs keep more files there than
 * a user writes in years, and would leave no room for those.
 */
export async function* textFiles(
  root: string,
  { most = MAX_FILES, leftOut, areSizesUnchecked = false }: TextFilesOptions = {},
): AsyncGenerator<string> {
  let left = most;
  const isText = async (entry: Dirent, folder: string, realFolder: string) =>
    (isCode(entry.name) || NOTE.test(entry.name)) &&
    (await isAllowed(join(folder, entry.name), join(realFolder, entry.name), entry.isSymbolicLink())) &&
    (areSizesUnchecked || (await isSmallFile(join(folder, entry.name))));
  const hidden: [folder: string, realFolder: string][] = [];
  async function* visit(folder: string, realFolder: string): AsyncGenerator<string> {
    for (const entry of await listReadable(folder)) {
      if (left === 0 && !leftOut) return;
      const { name } = entry;
      if (entry.isDirectory()) {
        const places = [join(folder, name), join(realFolder, name)] as [string, string];
        if (SKIP_DIRS.includes(name) || isCredentialFolder(name)) continue;
        if (holdsEarlierFiles(name) || PROGRAMS_OWN.some((own) => places.includes(join(homedir(), own))))
          continue;
        if (name.startsWith(".")) hidden.push(places);
        else yield* visit(...places);
      } else if (await isText(entry, folder, realFolder)) {
        if (left > 0) {
          left--;
          yield join(folder, name);
        } else if (leftOut) leftOut.tooMany++;
      } else if (leftOut) leftOut.others++;
    }
  }
  yield* visit(root, await realpath(root).catch(() => root));
  // Grows as it is gone through.
  for (const places of hidden) yield* visit(...places);
}

async function readPdf(path: string, bytes: Buffer, maxLength: number | undefined): Promise<string> {
  // Its library is large, and few questions need it.
  const { PdfError, readPdfText } = await import("#node/documents/pdfText.ts");
  try {
    return (await readPdfText(bytes, maxLength === undefined ? {} : { maxLength })).text;
  } catch (failure) {
    if (!(failure instanceof PdfError)) throw failure;
    throw new CodedError(failure.code, `“${basename(path)}” ${failure.reason}.`);
  }
}

/**
 * Pictures, archives and programs. Text in an older encoding has strange letters too: in Czech every seventh, while
 * of packed data it is nearly every second.
 */
function isBinary(text: string): boolean {
  const start = text.slice(0, 4_096);
  return start.includes("\0") || start.split("\uFFFD").length > start.length / 3 + 1;
}

/** For a file that the user adds by itself: fails with a sentence when there is nothing in it to read. */
export function requireText(path: string, text: string): void {
  if (text.trim() !== "" && !isBinary(text)) return;
  throw new CodedError(
    "NO_TEXT",
    `“${basename(path)}” holds no text that Corvane can read. Text, Markdown, source code and PDFs can be added.`,
  );
}

const MAX_ADDED_BYTES = 16 * 1024 * 1024;

/** For what the user adds: fails with a sentence for what is gone, no file, or too large. True for a folder. */
export async function checkAdded(path: string): Promise<boolean> {
  const info = await stat(path).catch(() => undefined);
  const refuse = (reason: string) => new CodedError("NOT_READABLE", `“${basename(path)}” ${reason}`);
  if (info?.isDirectory()) {
    await access(path, constants.R_OK).catch(() => {
      throw refuse("belongs to another user, who keeps it closed.");
    });
    return true;
  }
  if (!info?.isFile()) throw refuse("cannot be read. It may have been moved or deleted.");
  if (info.size > MAX_ADDED_BYTES && !PDF.test(path))
    throw refuse("is too large. A text can have up to 16 megabytes.");
  return false;
}

/** In Russian or Greek, nearly all letters of an older text look strange until it is read in its code page. */
const isInOwnScript = (text: string) => /[^\P{L}\p{sc=Latin}]{3}/u.test(text);

/**
 * Some editors write UTF-16, and say so in the first two bytes. Older notes are in the code page of their
 * language. `bytes` may end amid a letter.
 */
function decode(bytes: Buffer): string {
  const read = (encoding: string) => new TextDecoder(encoding).decode(bytes, { stream: true });
  const mark = bytes.toString("hex", 0, 2);
  if (mark === "fffe" || mark === "feff") return read(mark === "fffe" ? "utf-16le" : "utf-16be");
  const text = read("utf-8");
  if (!text.includes("\uFFFD") || isUtf8(bytes)) return text;
  const seemsBinary = isBinary(text);
  // Pictures and archives are large, and are not read a second time.
  if (seemsBinary && text.includes("\0")) return text;
  const older = decodeCodePage(bytes);
  return !seemsBinary || isInOwnScript(older) ? older : text;
}

const readWritten = async (path: string, bytes: Buffer): Promise<string> =>
  (await readSavedMail(path, bytes)) ?? decode(bytes);

/** The file's text, or its first bytes as text. */
export async function readText(path: string, maxBytes?: number): Promise<string> {
  const real = await realpath(path);
  if (isSensitivePath(path) || isSensitivePath(real)) throw new Error("The file may not be read.");
  // A link or a pipe may have taken the file's place since.
  const file = await open(
    real,
    constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
  );
  try {
    if (!(await file.stat()).isFile()) throw new Error("Only files can be read.");
    if (PDF.test(real)) return await readPdf(path, await file.readFile(), maxBytes);
    if (maxBytes === undefined) return await readWritten(real, await file.readFile());
    const start = Buffer.allocUnsafe(maxBytes);
    const { bytesRead } = await file.read(start, 0, maxBytes, 0);
    return await readWritten(real, start.subarray(0, bytesRead));
  } finally {
    await file.close();
  }
}
