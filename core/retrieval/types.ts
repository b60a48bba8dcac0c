/** The on-device index as the rest of the core process sees it. */

/** The id of any other source is the path of a file or folder. */
export const CONVERSATION_SOURCE_PREFIX = "conversation:";

export interface RetrievalMatch {
  readonly sourceId: string;
  readonly sourceTitle: string;
  readonly chunkIndex: number;
  readonly text: string;
  /** Cosine similarity, above 0. */
  readonly score: number;
  /** What stands around the text in its document, when the query asked for it. */
  readonly before?: string;
  readonly after?: string;
  /** The day of a conversation, or its first and last one. */
  readonly saidOn?: string | undefined;
}

export interface RetrievalSource {
  readonly id: string;
  readonly title: string;
}

export interface NewDocument {
  readonly sourceId: string;
  /** The source id when left out. */
  readonly sourceTitle?: string | undefined;
  readonly text: string;
  /** The day of a conversation. */
  readonly saidOn?: string | undefined;
}

export interface QueryOptions {
  /** 5 when left out. */
  readonly limit?: number | undefined;
  /** Searches this source alone. */
  readonly sourceId?: string | undefined;
  /** At least so many characters of the document before and after each match, as far as there are any. */
  readonly surroundings?: number | undefined;
}

export interface IndexStats {
  readonly chunkCount: number;
  readonly sourceCount: number;
  readonly lastIndexedAt?: string;
  readonly engine: string;
}

export interface VectorStore {
  /** With `later`, the change waits for the next `save` or the next change without it. */
  addDocument(
    document: NewDocument,
    options?: { later?: boolean },
  ): Promise<{ indexed: true; changed: boolean; chunkCount: number }>;
  removeDocument(
    source: { readonly sourceId: string },
    options?: { later?: boolean },
  ): Promise<{ removed: boolean }>;
  /** Writes what is not written yet. */
  save(): Promise<void>;
  /** Best first, and always as many as there are. */
  query(text: string, options?: QueryOptions): Promise<RetrievalMatch[]>;
  listSources(): Promise<{ sourceId: string; contentHash: string }[]>;
  stats(): Promise<IndexStats>;
}

/** A nearest-neighbour search over the chunks' vectors. It is filled anew at every start. */
export interface VectorEngine {
  readonly name: string;
  /** Replaces all vectors of the source. */
  upsert(sourceId: string, chunks: readonly { chunkIndex: number; vector: readonly number[] }[]): void;
  remove(sourceId: string): void;
  search(
    vector: readonly number[],
    options?: { limit?: number; sourceId?: string | undefined },
  ): { sourceId: string; chunkIndex: number; score: number }[];
  close(): void;
}

/** Each source once, in the order in which the matches name it. */
export function dedupeSources(matches: readonly RetrievalMatch[]): RetrievalSource[] {
  const sources = new Map<string, RetrievalSource>();
  for (const { sourceId: id, sourceTitle: title } of matches)
    if (!sources.has(id)) sources.set(id, { id, title });
  return [...sources.values()];
}
