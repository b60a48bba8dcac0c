/** One source's text as the index keeps it: cut into overlapping chunks, each with its vector. */
export const CHUNK_SIZE = 800;
export const DEFAULT_CHUNK_OVERLAP = 100;

export interface Chunk {
  readonly chunkIndex: number;
  readonly text: string;
  readonly vector: readonly number[];
}

/** The fields and their order are those of the file. */
export interface IndexedDocument {
  readonly sourceId: string;
  readonly sourceTitle: string;
  /** SHA-256 of the text as it was given. */
  readonly contentHash: string;
  readonly indexedAt: string;
  readonly chunks: readonly Chunk[];
  /** Only conversations have it. */
  readonly saidOn?: string | undefined;
}

export function chunkText(text: string, size = CHUNK_SIZE, overlap = DEFAULT_CHUNK_OVERLAP): string[] {
  const whole = text.replaceAll("\r\n", "\n").trim();
  if (whole === "") return [];
  const chunks: string[] = [];
  for (let start = 0; ; ) {
    const end = start + size;
    chunks.push(whole.slice(start, end));
    if (end >= whole.length) return chunks;
    start = Math.max(end - overlap, start + 1);
  }
}

/** The text around a chunk, as much as `length` characters need, put together from the chunks beside it. */
export function surroundingsOf(
  chunks: readonly string[],
  chunkIndex: number,
  length: number,
  overlap: number,
): { before: string; after: string } {
  let before = "";
  for (let at = chunkIndex - 1; at >= 0 && before.length < length; at--)
    before = (chunks[at]?.slice(0, -overlap || undefined) ?? "") + before;
  let after = "";
  for (let at = chunkIndex + 1; at < chunks.length && after.length < length; at++)
    after += chunks[at]?.slice(overlap) ?? "";
  return { before, after };
}
