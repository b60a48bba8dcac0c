/**
 * Files and folders that the user adds to the local memory: the daemon indexes their code, the on-device index
 * answers questions about them, and chat turns carry their text as context.
 */
import { basename, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { clampNumber } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import { createKeyedQueue } from "#node/queue.ts";
import type { Message } from "#node/vendors/messages.ts";
import type { Provider } from "../bridge/providers.ts";
import { isReceived } from "../paths.ts";
import type { VectorStore } from "../retrieval/types.ts";
import { createVectorStore } from "../retrieval/vectorStore.ts";
import { createDriftwellIpcClient, type IpcClient } from "../runtime/driftwellIpcClient.ts";
import { beginnings, createContextPieces } from "./contextText.ts";
import {
  createFileRecall,
  type FileContext,
  type FilePassages,
  type FileRecall,
  LONGEST_KNOWN,
} from "./fileRecall.ts";
import { createIndexedPaths, type IndexedPathEntry, MAX_INDEXED_PATHS } from "./indexedPaths.ts";
import {
  checkAdded,
  isCode,
  leadsToSecrets,
  MAX_FILES,
  readText,
  requireText,
  textFiles,
} from "./textFiles.ts";
import { findWithinReach } from "./withinReach.ts";

type PathKind = "file" | "folder";

/** So long the user waits for the index of a folder's words; that of a very large one is finished behind the answer. */
const PREPARING_MS = 5_000;
/** On a busy computer one of thousands of answers is late, and would cost the whole folder. */
const DAEMON_PATIENCE_MS = 60_000;

export interface FilesProviderOptions {
  /** The native picker; nothing when the user cancels. */
  readonly choosePath: (kind: PathKind) => Promise<string | null | undefined>;
  readonly userDataPath: string;
  readonly client?: Pick<IpcClient, "request">;
  readonly store?: VectorStore;
  /** Whose account is signed in. */
  readonly findOwner?: () => string | undefined;
  /** Whether the user shares the path: it was picked for that, maybe before the last start. */
  readonly isShared?: (path: string) => Promise<boolean>;
}

export type FilesProvider = Provider<
  "files",
  "choosePath" | "addToIndex" | "removeFromIndex" | "listIndexed"
> & {
  /** Whether the user has picked the path since the start. */
  isPathPicked(path: string): boolean;
  /** Also of a path that can't be read now. */
  isAdded(path: string): Promise<boolean>;
  /** Whether another account has added the path, and the present one has not. */
  isOthers(path: string): Promise<boolean>;
  /** What the files that the user has added say about a question. */
  recall(question: string): Promise<FilePassages[]>;
  /** The same for a question that leaves this computer. `earlier` is what was said before it. */
  recallToSend(question: string, earlier?: readonly Message[]): Promise<FilePassages[]>;
  /** The same of one added path alone, once all of its files are read. */
  recallFrom(path: string, question: string): Promise<FilePassages[]>;
  /** The same as one text, for a chat turn. */
  getContext(question: string, earlier?: readonly Message[]): Promise<FileContext>;
  /** Puts back what the on-device index lacks of the added paths, and reads the files for the first question. */
  restoreDocuments(): Promise<void>;
};

const sensitive = () =>
  new CodedError("SENSITIVE_PATH", "That location holds credentials or system files and cannot be added.");

export function createFilesProvider({
  choosePath,
  userDataPath,
  client = createDriftwellIpcClient(),
  store = createVectorStore(),
  findOwner = () => undefined,
  isShared = async () => false,
}: FilesProviderOptions): FilesProvider {
  if (!choosePath) throw new Error("Files provider requires a native path chooser.");
  if (!userDataPath) throw new Error("Files provider requires a user data path.");
  const registry = createIndexedPaths(userDataPath);
  /** Two people may use one window: what one adds goes along with no question of the other's. */
  function isOthers(owner: string | undefined): boolean {
    const present = findOwner();
    return present !== undefined && owner !== undefined && owner !== present;
  }
  const fileRecall = createFileRecall(async () =>
    (await registry.load()).filter(({ owner }) => !isOthers(owner)),
  );
  /** The path that was asked about last, which often gets another question. */
  let asked: { path: string; recall: FileRecall } | undefined;
  const picked = new Set<string>();
  /** One change at a time: each rewrites the whole list. */
  const changes = createKeyedQueue();

  const addDocument = (path: string, text: string) =>
    store.addDocument({ sourceId: path, sourceTitle: basename(path), text });

  async function add(path: string): Promise<IndexedPathEntry> {
    const all = await registry.load();
    const earlier = all.find((entry) => entry.path === path);
    // What a second account adds too is for both.
    const owner = earlier ? !isOthers(earlier.owner) && earlier.owner : findOwner();
    const others = all.filter((entry) => entry.path !== path);
    if (others.length >= MAX_INDEXED_PATHS)
      throw new CodedError(
        "INDEX_FULL",
        `The local memory holds ${MAX_INDEXED_PATHS} files and folders. Remove one before you add another.`,
      );
    const room = MAX_FILES - others.reduce((sum, { fileCount }) => sum + fileCount, 0);
    if (room <= 0)
      throw new CodedError(
        "INDEX_FULL",
        `The local memory holds ${MAX_FILES.toLocaleString("en")} files. Remove a folder before you add more.`,
      );
    const isFolder = await checkAdded(path);
    const pieces = createContextPieces();
    let fileCount = 0;
    let symbolCount = 0;
    let isFull = false;
    let isCut = false;
    const leftOut = { others: 0, tooMany: 0 };
    for await (const file of isFolder ? textFiles(path, { most: room, leftOut }) : [path]) {
      // Further notes are read for the questions alone.
      if (isFull && !isCode(file)) {
        fileCount++;
        continue;
      }
      const source = await readText(file).catch((failure) => {
        if (!isFolder) throw failure;
      });
      if (source === undefined) {
        leftOut.others++;
        continue;
      }
      fileCount++;
      if (!isFolder) requireText(path, source);
      isCut = !isFolder && source.length > LONGEST_KNOWN;
      if (!isFolder || isCode(file)) {
        const code = { file_path: file, source };
        const { symbols } = await client.request("CODE_INDEX", code, DAEMON_PATIENCE_MS);
        symbolCount += clampNumber(symbols);
      }
      isFull = !pieces.add(file, source);
    }
    if (fileCount === 0)
      throw new CodedError(
        "NO_TEXT",
        "Nothing was added. From a folder, source code, Markdown and plain text count, and this one holds none. A PDF can be added by itself.",
      );
    await addDocument(path, pieces.text());
    const entry: IndexedPathEntry = {
      path,
      sourceType: isFolder ? "folder" : "file",
      indexedAt: new Date().toISOString(),
      fileCount,
      symbolCount,
      leftOutCount: leftOut.others,
      tooManyCount: leftOut.tooMany,
      ...(isCut && { isCut }),
      ...(owner && { owner }),
    };
    await registry.save([...others, entry]);
    return entry;
  }

  async function restore(): Promise<void> {
    const present = new Set((await store.listSources()).map(({ sourceId }) => sourceId));
    const missing = (await registry.load()).filter(({ path }) => !present.has(path));
    const within = await findWithinReach(missing.map(({ path }) => path));
    for (const entry of missing.filter(({ path }) => within.has(path))) {
      const pieces = createContextPieces();
      for await (const { file, text } of beginnings(entry)) pieces.add(file, text);
      if (pieces.count > 0) await addDocument(entry.path, pieces.text());
    }
  }

  return {
    async choosePath({ sourceType }) {
      if (sourceType !== "file" && sourceType !== "folder") throw new Error("Choose a file or folder.");
      const path = await choosePath(sourceType);
      if (!path) return { canceled: true, sourceType };
      if (await leadsToSecrets(resolve(path))) throw sensitive();
      picked.add(resolve(path));
      return { canceled: false, path, sourceType };
    },

    async addToIndex({ path: given }) {
      const path = resolve(given);
      if (!picked.has(path) && !isReceived(path) && !(await isShared(path)))
        throw new CodedError(
          "PATH_NOT_SELECTED",
          "Choose the file or folder in the picker before adding it.",
        );
      if (await leadsToSecrets(path)) throw sensitive();
      const { fileCount, leftOutCount, tooManyCount } = await changes.run("list", () => add(path));
      // A question waits only a moment for files, and the text of a large PDF takes longer.
      const prepared = fileRecall.prepare().catch(() => {});
      await Promise.race([prepared, wait(PREPARING_MS, undefined, { ref: false })]);
      return { indexed: true, fileCount, leftOutCount, tooManyCount };
    },

    async removeFromIndex({ path: given }) {
      const path = resolve(given);
      await changes.run("list", async () => {
        // By this list questions go. The index drops what is not in it when it opens, and the daemon has figures alone.
        await registry.save((await registry.load()).filter((entry) => entry.path !== path));
        await Promise.allSettled([
          store.removeDocument({ sourceId: path }),
          client.request("CODE_UNINDEX", { file_path: path }),
        ]);
      });
      return { indexed: false };
    },

    async listIndexed() {
      const entries = await registry.load();
      const within = await findWithinReach(entries.map(({ path }) => path));
      // Files come and go in a folder. Where not all had room, the figures of its adding belong together.
      const isCounted = ({ path, sourceType, tooManyCount, owner }: IndexedPathEntry) =>
        sourceType === "folder" && tooManyCount === 0 && within.has(path) && !isOthers(owner);
      const counts = await fileRecall.countFiles(entries.filter(isCounted).map(({ path }) => path));
      return {
        entries: entries.map(({ owner, ...entry }) => ({
          ...entry,
          fileCount: counts.get(entry.path) ?? entry.fileCount,
          ...(isOthers(owner) && { isOthers: true }),
          ...(!within.has(entry.path) && { isMissing: true }),
        })),
      };
    },

    isPathPicked: (path) => picked.has(resolve(path)),
    isOthers: async (path) =>
      (await registry.load()).some((entry) => resolve(entry.path) === resolve(path) && isOthers(entry.owner)),
    isAdded: async (path) => (await registry.load()).some((entry) => resolve(entry.path) === resolve(path)),

    recall: fileRecall.choose,
    recallToSend: fileRecall.chooseToSend,
    async recallFrom(given, question) {
      const path = resolve(given);
      if (asked?.path !== path) {
        const listOne = async () =>
          (await registry.load()).filter((entry) => entry.path === path && !isOthers(entry.owner));
        asked = { path, recall: createFileRecall(listOne) };
      }
      const { recall } = asked;
      await recall.prepare();
      return recall.choose(question);
    },
    async getContext(question, earlier) {
      const passages = await fileRecall.chooseToSend(question, earlier);
      return {
        text: passages.map(({ name, text }) => `--- ${name} ---\n${text}`).join("\n\n"),
        paths: passages.map(({ path }) => path),
      };
    },

    async restoreDocuments() {
      await changes.run("list", restore);
      await fileRecall.prepare();
    },
  };
}
