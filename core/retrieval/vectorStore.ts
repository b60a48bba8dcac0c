/**
 * The on-device index: texts in memory, searched by similarity, and kept as one encrypted file. A change that
 * could not be written or searched for yet is owed and made up for at the next one.
 */

import { cosineSimilarity, embedText } from "#node/embedding.ts";
import { type OwnerFs, writeOwnerFile } from "#node/ownerFiles.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { createYielder } from "#node/yielder.ts";
import {
  CHUNK_SIZE,
  chunkText,
  DEFAULT_CHUNK_OVERLAP,
  type IndexedDocument,
  surroundingsOf,
} from "./documents.ts";
import { openIndex, sealIndex } from "./indexFile.ts";
import type { RetrievalMatch, VectorEngine, VectorStore } from "./types.ts";

const KEY_BYTES = 32;

export interface VectorStoreOptions {
  /** Without it the index lives in memory only. */
  readonly storePath?: string | undefined;
  readonly encryptionKey?: Uint8Array | undefined;
  readonly embed?: (text: string) => number[];
  readonly chunkSize?: number;
  readonly chunkOverlap?: number;
  /** ISO 8601. */
  readonly now?: () => string;
  /** Without one, every chunk is compared. */
  readonly engine?: VectorEngine | undefined;
  /** Hears of every file that was written, with its content. */
  readonly onPersist?: (file: Buffer) => void;
  readonly fs?: OwnerFs;
}

export interface PersistentVectorStore extends VectorStore {
  /** Takes in a file's content, before anything else. Fails when it does not open under the key. */
  load(file: Buffer, fileKey: Uint8Array): Promise<void>;
  /** Encrypts the file anew. */
  changeKey(key: Uint8Array): Promise<void>;
}

interface StoredDocument {
  readonly sourceTitle: string;
  readonly contentHash: string;
  readonly saidOn?: string | undefined;
  readonly texts: readonly string[];
  /** All vectors in one array, when SQLite has no vector engine. */
  readonly vectors?: Float64Array;
  /** As the file holds it, so that a write costs no new text for what has not changed. */
  readonly json: Buffer;
}

export function createVectorStore(options: VectorStoreOptions = {}): PersistentVectorStore {
  const { storePath, engine, fs, onPersist, embed = embedText } = options;
  const { chunkSize = CHUNK_SIZE, chunkOverlap = DEFAULT_CHUNK_OVERLAP } = options;
  const { now = () => new Date().toISOString() } = options;
  // Replaced by changeKey, so save reads this variable at the start of each write instead of the
  // option it came from.
  let key = options.encryptionKey;
  // A store path without a key fails here too, since the length of a missing key is undefined and
  // that differs from 32. An index in memory may do without a key.
  if (storePath !== undefined && key?.length !== KEY_BYTES)
    throw new Error("A local retrieval index on disk requires a 32-byte encryption key.");

  const documents = new Map<string, StoredDocument>();
  let lastIndexedAt: string | undefined;
  // Ids whose entry in the map has changed while the engine may not know it yet. A set holds an id
  // once however often it changes, which is enough because settleEngine looks up the latest state.
  const owedToEngine = new Set<string>();
  // Counts changes, while written holds the count that the last successful write covered. The file
  // lags behind the map as long as written is below changes.
  let changes = 0;
  let written = 0;
  let writing: Promise<void> | undefined;

  // A new document is serialised here, while load hands over the bytes it read. With an engine the
  // vectors stay out of memory, apart from the copy inside json. Without one they are laid end to
  // end: three chunks of 4 numbers become 12 entries, and chunk 1 takes entries 4 to 7.
  function keep(document: IndexedDocument, json: Buffer = Buffer.from(JSON.stringify(document))): void {
    const { sourceId, sourceTitle, contentHash, chunks, saidOn } = document;
    documents.set(sourceId, {
      sourceTitle,
      contentHash,
      saidOn,
      texts: chunks.map(({ text }) => text),
      ...(!engine && { vectors: Float64Array.from(chunks.flatMap(({ vector }) => vector)) }),
      json,
    });
  }

  // Brings the engine in line with the map: an id that is still there is upserted, one that is
  // gone is removed. An id leaves the set after its engine call has returned, so a call that
  // throws keeps it and those after it owed. Deleting the current entry during the loop makes a
  // Set skip nothing.
  function settleEngine(): void {
    for (const sourceId of owedToEngine) {
      const stored = documents.get(sourceId);
      if (stored) engine?.upsert(sourceId, (JSON.parse(stored.json.toString()) as IndexedDocument).chunks);
      else engine?.remove(sourceId);
      owedToEngine.delete(sourceId);
    }
  }

  async function write(path: string, fileKey: Uint8Array): Promise<void> {
    // Taken together with the texts, before the first await. If changes is 3 here and a document
    // comes in during sealing, changes becomes 4 but written becomes 3, so save goes round again.
    // Reading the counter after the write would count that document as stored.
    const upTo = changes;
    const texts = [...documents.values()].map(({ json }) => json);
    const file = await sealIndex(texts, lastIndexedAt ?? null, fileKey);
    await writeOwnerFile(path, file, fs);
    // Reached once the file has been written. A failed write leaves written as it was, and the
    // next save tries again.
    written = upTo;
    onPersist?.(file);
  }

  /** Changes that come together share one write; each waits for one that holds it. */
  async function save(): Promise<void> {
    // Checked again after every write, because the one just awaited may have begun before this
    // caller's change. Without a path there is nothing to wait for. A failed write rejects for all
    // callers that await it.
    while (storePath !== undefined && key && written < changes) {
      // Whoever comes while a write runs joins it. The variable is cleared before the awaiting
      // callers go on, so the next round of the loop can start a fresh write.
      writing ??= write(storePath, key).finally(() => {
        writing = undefined;
      });
      await writing;
    }
  }

  // Scores the stored chunks one by one, those of a single source when one is named. Documents
  // kept without vectors are passed over, so this serves the store that has no engine.
  function* compare(
    vector: readonly number[],
    only?: string,
  ): Generator<{ sourceId: string; chunkIndex: number; score: number }> {
    for (const [sourceId, { texts, vectors }] of documents) {
      if (!vectors || (only !== undefined && sourceId !== only)) continue;
      for (let chunkIndex = 0; chunkIndex < texts.length; chunkIndex++) {
        // The query's length is the stride, so stored vectors must have the same length as the
        // query's. With 4 numbers each, chunk 2 is read from 8 up to 12.
        const start = chunkIndex * vector.length;
        const score = cosineSimilarity(vector, vectors.subarray(start, start + vector.length));
        yield { sourceId, chunkIndex, score };
      }
    }
  }

  return {
    async addDocument({ sourceId, sourceTitle = sourceId, text, saidOn }, { later = false } = {}) {
      if (typeof sourceId !== "string" || sourceId === "") throw new Error("sourceId is required");
      const contentHash = sha256Hex(text);
      const known = documents.get(sourceId);
      // An unknown source counts as changed because its hash is undefined. The same text with
      // another saidOn is indexed again.
      const changed = known?.contentHash !== contentHash || known.saidOn !== saidOn;
      if (changed) {
        lastIndexedAt = now();
        const chunks = chunkText(text, chunkSize, chunkOverlap).map((chunk, chunkIndex) => ({
          chunkIndex,
          text: chunk,
          vector: embed(chunk),
        }));
        keep({ sourceId, sourceTitle, contentHash, indexedAt: lastIndexedAt, chunks, saidOn });
        changes++;
        // Noted before the engine is called and struck off afterwards. If upsert throws, the
        // document is already in the map and its id stays owed, so the next add or remove makes up
        // for it.
        owedToEngine.add(sourceId);
        engine?.upsert(sourceId, chunks);
        owedToEngine.delete(sourceId);
      }
      const chunkCount = documents.get(sourceId)?.texts.length ?? 0;
      // Runs even when this document did not change, which gives earlier failures another try.
      settleEngine();
      // With later set the change stays in memory until some save runs, so many documents can
      // share one write.
      if (!later) await save();
      return { indexed: true, changed, chunkCount };
    },

    async removeDocument({ sourceId }, { later = false } = {}) {
      const removed = documents.delete(sourceId);
      if (removed) {
        changes++;
        owedToEngine.add(sourceId);
      }
      settleEngine();
      if (!later) await save();
      return { removed };
    },

    save,

    async load(file, fileKey) {
      // Opened before the map is touched, so a file that does not open leaves the store as it was.
      const index = await openIndex(file, fileKey);
      ({ lastIndexedAt } = index);
      const yieldIfDue = createYielder();
      // The bytes are kept as they were read, and changes is not raised, so loading by itself
      // causes no write.
      for (const json of index.documents) {
        const document = JSON.parse(json.toString()) as IndexedDocument;
        keep(document, json);
        engine?.upsert(document.sourceId, document.chunks);
        await yieldIfDue();
      }
    },

    async changeKey(next) {
      key = next;
      // No document changed, but the file must be written again under the new key. A write still
      // running with the old key covers a lower count, so save follows it with another.
      changes++;
      await save();
    },

    async query(text, { limit = 5, sourceId, surroundings = 0 } = {}) {
      // A negative limit must not reach slice, where -1 would mean all hits but the last.
      const count = Math.max(0, limit);
      const vector = embed(text);
      const hits = engine
        ? engine.search(vector, { limit: count, sourceId })
        : [...compare(vector, sourceId)].sort((a, b) => b.score - a.score).slice(0, count);
      return hits.flatMap((hit): RetrievalMatch[] => {
        const document = documents.get(hit.sourceId);
        const found = document?.texts[hit.chunkIndex];
        // An engine can still return a source that has left the map while its removal is owed.
        // Such hits are dropped, as are chunks that no longer exist and scores of zero, below zero
        // or NaN, so fewer matches than the limit can come back.
        if (!document || found === undefined || !(hit.score > 0)) return [];
        const { sourceTitle, texts } = document;
        const around = surroundingsOf(texts, hit.chunkIndex, surroundings, chunkOverlap);
        const { sourceId: id, chunkIndex, score } = hit;
        return [
          { sourceId: id, sourceTitle, chunkIndex, text: found, score, ...(surroundings > 0 && around) },
        ];
      });
    },

    listSources: async () => [...documents].map(([sourceId, { contentHash }]) => ({ sourceId, contentHash })),

    async stats() {
      let chunkCount = 0;
      for (const { texts } of documents.values()) chunkCount += texts.length;
      return {
        chunkCount,
        sourceCount: documents.size,
        ...(lastIndexedAt !== undefined && { lastIndexedAt }),
        engine: engine?.name ?? "exact",
      };
    },
  };
}
