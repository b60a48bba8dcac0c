/**
 * The folders that the user has granted to work on this computer, and what an agent can do there: look, read
 * and write. Credentials and the repository's own records stay out of reach.
 */

import { isUtf8 } from "node:buffer";
import { randomUUID } from "node:crypto";
import { chmod, mkdir, readdir, readFile, rename, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { isTableName } from "#common/csv.ts";
import { decodeText } from "#common/decodeText.ts";
import { type HeldPassage, holdBackTricks } from "#common/knownTricks.ts";
import { asRecord, cutText, looseNumber } from "#common/normalise.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { RESULT_MAX } from "#node/agents/toolResult.ts";
import { refuseCommand } from "#node/commands.ts";
import { readSavedMail } from "#node/documents/savedMail.ts";
import { diskFullError, isDiskFull } from "#node/errors.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { isCredentialFile, isCredentialFolder } from "#node/sensitivePaths.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { createGrantStore, nameFolders } from "#node/workGrants.ts";
import { type FileChange, findChange } from "./fileChange.ts";

/** One read gives at most this much, measured as JSON, so that it reaches the model whole. */
const READ_MAX = RESULT_MAX - 1_000;
/** What files and folders of a repository usually have; the daemon's own are for their owner alone. */
const NEW_FILE_MODE = 0o644;
const NEW_FOLDER_MODE = 0o755;

/** What a run knows of a file: all of it must be known, and still hold, before the file is replaced as a whole. */
interface Knowledge {
  readonly digest: string;
  readonly length: number;
  /** How far it was read. */
  readonly upTo: number;
  /** Why the run has seen it otherwise than it is, and would write it back so. */
  readonly difference: string | undefined;
}
export type KnownFiles = Map<string, Knowledge>;

const refuseToReplace = (reason: string) => refuseCommand("NOT_KNOWN", `Nothing was written: ${reason}`);

/** Throws where the agent would destroy what it hasn't seen, such as what the user wrote while it was at work. */
function checkKnown(present: Buffer | undefined, known: Knowledge | undefined): void {
  if (!present || (present.length === 0 && !known)) return;
  if (!known)
    throw refuseToReplace("this file exists already, and what it holds would be lost. Read it first.");
  if (known.digest !== sha256Hex(present))
    throw refuseToReplace("this file was changed since you have read it. Read it again.");
  if (known.difference) throw refuseToReplace(`${known.difference} Leave it as it is, and say so.`);
  if (known.upTo < known.length)
    throw refuseToReplace(
      `you have seen only a part of this file, and the rest would be lost. Read on from offset ${known.upTo}.`,
    );
}

function findDifference(content: Buffer, piece: string): string | undefined {
  if (!isUtf8(content)) return "this file is in another encoding than UTF-8, and would lose letters.";
  const held: HeldPassage[] = [];
  holdBackTricks(piece, held);
  return held.length > 0 ? "a passage of this file was held back from you, and would be lost." : undefined;
}

/** Models write plain line ends and no byte order mark. Where the file had others, all of its lines would change. */
function keepForm(content: string, present: Buffer | undefined): string {
  const before = present?.toString("utf8") ?? "";
  const ends: readonly string[] = before.match(/\r?\n/g) ?? [];
  const isWindows = ends.length > 0 && ends.every((end) => end === "\r\n");
  const text = content.replace(/^\uFEFF/, "");
  const mark = (before === "" ? content : before).startsWith("\uFEFF") ? "\uFEFF" : "";
  return mark + (isWindows ? text.replace(/\r?\n/g, "\r\n") : text);
}

/** Names that promise something else than a plain text. */
const NO_PLAIN_TEXT = /\.(?:docx?|xlsx?|pptx?|od[tsp]|pdf|epub|zip|png|jpe?g|gif|webp)$/i;

const REASONS: Readonly<Record<string, string>> = {
  ENOENT: "There is no such file or folder.",
  ENOTDIR: "That is no folder.",
  EISDIR: "That is a folder.",
  EACCES: "The system does not allow that.",
  EROFS: "That disk can't be written.",
  ENAMETOOLONG: "That name is too long.",
};

/** The model has to know what is wrong. The system's own words would name the place of the folder. */
async function withReason<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (failure) {
    if (isDiskFull(failure)) throw diskFullError();
    const reason = REASONS[String(Object(failure).code)];
    throw reason ? refuseCommand("NOT_POSSIBLE", reason) : failure;
  }
}

/** An agent has not the steps for more, and whoever else asks the daemon would wait for it. */
const LARGEST = 32 * 1024 * 1024;

async function readWhole(file: string): Promise<Buffer> {
  const info = await stat(file);
  if (!info.isFile()) throw refuseCommand("NOT_A_FILE", "That is no file.");
  if (info.size > LARGEST)
    throw refuseCommand("TOO_LARGE", "That file is larger than 32 MB, which is too much for an agent.");
  return readFile(file);
}

const readPresent = (file: string) =>
  readWhole(file).catch((failure) => {
    if (failure.code === "ENOENT") return undefined;
    throw failure;
  });

async function ensureFolder(folder: string): Promise<void> {
  const firstMade = await mkdir(folder, { recursive: true });
  if (firstMade === undefined) return;
  for (let made = folder; made.length >= firstMade.length; made = dirname(made))
    await chmod(made, NEW_FOLDER_MODE);
}

/** Replaces the file at once, and keeps its mode. */
async function replaceFile(file: string, content: string): Promise<void> {
  await ensureFolder(dirname(file));
  const mode = await stat(file).then(
    (info) => info.mode & 0o777,
    () => NEW_FILE_MODE,
  );
  const temporary = `${file}.${randomUUID()}.part`;
  try {
    await writeFile(temporary, content, { flag: "wx" });
    await chmod(temporary, mode);
    await rename(temporary, file);
  } finally {
    await rm(temporary, { force: true });
  }
}

const LONGEST_HEAD = 1_000;

/** Above each further piece of a table. Without its head, nothing tells which of its columns holds passwords. */
function repeatHead(text: string): string {
  const [head = ""] = text.slice(0, LONGEST_HEAD + 1).split(/\r?\n/, 1);
  return head && head.length <= LONGEST_HEAD ? `${head}\n…\n` : "";
}

/** A model that puts a table's pieces together again may leave the heads in it that stood above them. */
const dropRepeatedHeads = (table: string, present: string): string =>
  [table, present]
    .map(repeatHead)
    .flatMap((head) => [head, head.replaceAll("\n", "\r\n")])
    .reduce((text, head) => text.replaceAll(`\n${head}`, "\n"), table);

const isOutOfReach = (parts: readonly string[]) =>
  parts.some((part) => part.toLowerCase() === ".git" || isCredentialFolder(part)) ||
  isCredentialFile(parts.at(-1) ?? "");

/** On a Mac, the "ü" in a file's name becomes two signs, which models write as one. */
async function findWritten(root: string, parts: readonly string[]): Promise<string[]> {
  const found: string[] = [];
  for (const part of parts) {
    const names = /[^\0-\x7f]/.test(part) ? await readdir(join(root, ...found)).catch(() => []) : [];
    const alike = names.filter((name) => name.normalize() === part.normalize());
    found.push(alike.includes(part) ? part : (alike[0] ?? part));
  }
  return found;
}

export type Repositories = ReturnType<typeof createRepositories>;

export function createRepositories() {
  let grants = createGrantStore();
  let enabled = false;
  const writes = createKeyedQueue();
  let granted: readonly { readonly id: string; readonly path: string; readonly label: string }[] = [];
  /** By name, the paths. Runs know a folder by a name that it once had, which must never come to mean another one. */
  const named = new Map<string, string>();
  function nameOnce(path: string, name: string): string {
    const written = name.normalize();
    let label = written;
    for (let count = 2; (named.get(label) ?? path) !== path; count++) label = `${written}-${count}`;
    named.set(label, path);
    return label;
  }

  /** "project/src/a.ts" names a file in the granted folder "project". */
  async function place(given: unknown): Promise<string> {
    const [name = "", ...parts] = cutText(given, 4_096)
      .split(/[/\\]+/)
      .filter(Boolean);
    const grant = granted.find(({ path }) => path === named.get(name.normalize()));
    if (!grant) throw refuseCommand("PATH_FORBIDDEN", "That path lies in none of the granted folders.");
    const resolveParts = async (within: readonly string[]) =>
      grants.resolveWithinGrant(grant.id, within.join("/")).catch(() => {
        throw refuseCommand("PATH_FORBIDDEN", "That path leads out of the granted folder.");
      });
    const root = await resolveParts([]);
    const real = await resolveParts(await findWritten(root, parts));
    // The real path counts: dots and links can lead an innocent name to a credential.
    if (isOutOfReach(parts) || isOutOfReach(relative(root, real).split(sep)))
      throw refuseCommand("PATH_FORBIDDEN", "Credentials and version control records are out of reach.");
    return real;
  }

  /** Where the text may go, and in which form. */
  async function checkWrite(file: string, content: unknown, known: KnownFiles) {
    if (typeof content !== "string")
      throw refuseCommand("NO_CONTENT", 'The whole text of the file goes into "content".');
    if (NO_PLAIN_TEXT.test(file))
      throw refuseCommand(
        "NOT_A_TEXT",
        "Only plain text can be written, and that name promises another kind of file. Take .md, .txt, .csv or .html, and say so in your answer.",
      );
    const present = await readPresent(file);
    // Who still wants it can write a new one, which the user is asked for.
    if (!present && known.delete(file))
      throw refuseToReplace("this file was moved or deleted since you have read it.");
    checkKnown(present, known.get(file));
    const before = present?.toString("utf8") ?? "";
    const text = keepForm(isTableName(file) ? dropRepeatedHeads(content, before) : content, present);
    return { text, change: findChange(before, text) };
  }

  return {
    enabled: () => enabled,
    names: () => (enabled ? granted.map(({ label }) => label) : []),

    /** Takes the place of everything that was granted before. */
    configure(repos: unknown, on: unknown): void {
      const given = Object.entries(asRecord(repos)).flatMap(([id, path]) =>
        typeof path === "string" && path !== "" ? { id, path, createdAt: "" } : [],
      );
      const names = nameFolders(given.map(({ path }) => path));
      granted = given.map((grant) => ({
        ...grant,
        label: nameOnce(grant.path, names.get(grant.path) ?? ""),
      }));
      grants = createGrantStore({ load: () => granted });
      enabled = on === true && granted.length > 0;
    },

    /** As many names as a model is told at once; `nextOffset` says with which one to go on. */
    list: (path: unknown, offset?: unknown) =>
      withReason(async () => {
        const found = await readdir(await place(path), { withFileTypes: true });
        const names = found.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort();
        const start = Math.floor(looseNumber(offset, 0, names.length));
        let end = start;
        for (let room = READ_MAX; end < names.length; end++) {
          room -= JSON.stringify(names[end]).length + 1;
          if (room < 0) break;
        }
        return { entries: names.slice(start, end), nextOffset: end < names.length ? end : undefined };
      }),
    /** A long file comes in pieces; `nextOffset` says where the next one begins. */
    read: (path: unknown, offset: unknown, known: KnownFiles) =>
      withReason(async () => {
        const file = await place(path);
        const content = await readWhole(file);
        const mail = await readSavedMail(file, content);
        const text = mail ?? decodeText(content);
        // Of a short PDF, no byte is a zero.
        if (text.includes("\0") || text.startsWith("%PDF-"))
          throw refuseCommand(
            "NOT_A_TEXT",
            "That file is no plain text, so you can't read it. It may hold text all the same: say in your answer that it was left out.",
          );
        const start = Math.floor(looseNumber(offset, 0, text.length));
        const head = start > 0 && isTableName(file) ? repeatHead(text) : "";
        let piece = text.slice(start, start + READ_MAX);
        while (JSON.stringify(head + piece).length > READ_MAX)
          piece = piece.slice(0, Math.floor(piece.length * 0.9));
        if (isTableName(file) && start + piece.length < text.length)
          piece = piece.slice(0, piece.lastIndexOf("\n") + 1) || piece;
        // A key stays in one piece, unless it is longer than one.
        piece = cutBeforeSecret(text.slice(start), piece.length) || piece;
        const end = start + piece.length;

        const digest = sha256Hex(content);
        const before = known.get(file);
        const earlier = before?.digest === digest ? before : undefined;
        // A piece after a gap does not count as read.
        const readUpTo = earlier?.upTo ?? 0;
        known.set(file, {
          digest,
          upTo: start <= readUpTo ? Math.max(readUpTo, end) : readUpTo,
          length: text.length,
          difference:
            earlier?.difference ??
            (mail === undefined
              ? findDifference(content, piece)
              : "this file is a saved mail, and would lose all that you can't read of it."),
        });
        return { content: head + piece, nextOffset: end < text.length ? end : undefined };
      }),
    /** What `write` would change. Fails where it would, so that nobody is asked for what can't be done. */
    checkWrite: (path: unknown, content: unknown, known: KnownFiles): Promise<FileChange | undefined> =>
      withReason(async () => (await checkWrite(await place(path), content, known)).change),
    write: (path: unknown, content: unknown, known: KnownFiles): Promise<void> =>
      withReason(async () => {
        const file = await place(path);
        // Of two agents that change one file, the second has to see what the first has written.
        await writes.run(file, async () => {
          const { text } = await checkWrite(file, content, known);
          await replaceFile(file, text);
          const { length } = text;
          known.set(file, { digest: sha256Hex(text), upTo: length, length, difference: undefined });
        });
      }),
  };
}
