/** Nearest neighbours in a database that lives in memory alone: no vector and no text reaches the disk by it. */
import Database from "better-sqlite3";
import { getLoadablePath } from "sqlite-vec";
import { DEFAULT_DIMENSIONS } from "#node/embedding.ts";
import type { VectorEngine } from "./types.ts";

/** The extension refuses to look for more neighbours than this. */
const MOST_NEIGHBOURS = 4_096;

/**
 * Narrows the numbers to 32-bit floats, four bytes each, which is the form that a `float[n]`
 * column takes. The buffer may be used whole because `Float32Array.from` has just made it for this
 * vector alone.
 */
const bytesOf = (vector: readonly number[]) => Buffer.from(Float32Array.from(vector).buffer);

/** Fails where the extension cannot be loaded. */
export function createSqliteVecEngine({
  dimensions = DEFAULT_DIMENSIONS,
  extensionPath = getLoadablePath(),
} = {}): VectorEngine {
  const db = new Database(":memory:");
  try {
    db.loadExtension(extensionPath);
    // The two tables share their ids: `chunk_map.id` is the rowid of the same chunk in
    // `vec_chunks`. Nothing in the schema enforces this, so the statements below must keep both in
    // step.
    db.exec(`
      CREATE TABLE chunk_map (
        id INTEGER PRIMARY KEY AUTOINCREMENT, source_id TEXT NOT NULL, chunk_index INTEGER NOT NULL);
      CREATE INDEX chunk_map_source ON chunk_map (source_id);
      CREATE VIRTUAL TABLE vec_chunks USING vec0(embedding float[${dimensions}] distance_metric=cosine);
    `);
  } catch (failure) {
    db.close();
    throw failure;
  }

  const insertChunk = db.prepare("INSERT INTO chunk_map (source_id, chunk_index) VALUES (?, ?)");
  const insertVector = db.prepare("INSERT INTO vec_chunks (rowid, embedding) VALUES (?, ?)");
  const idsOf = db.prepare<[string], number>("SELECT id FROM chunk_map WHERE source_id = ?").pluck();
  const deleteVector = db.prepare("DELETE FROM vec_chunks WHERE rowid = ?");
  const deleteChunks = db.prepare("DELETE FROM chunk_map WHERE source_id = ?");
  const neighbours = (filter = "") =>
    db.prepare<unknown[], { sourceId: string; chunkIndex: number; distance: number }>(`
      SELECT source_id AS sourceId, chunk_index AS chunkIndex, distance
      FROM vec_chunks JOIN chunk_map ON chunk_map.id = vec_chunks.rowid
      WHERE embedding MATCH ? AND k = ? ${filter} ORDER BY distance
    `);
  const searchAll = neighbours();
  // The condition stands inside the nearest-neighbour query, so the `k` rows are chosen among this
  // source's own. Filtering afterwards could leave fewer, or none, when other sources lie nearer.
  const searchSource = neighbours("AND vec_chunks.rowid IN (SELECT id FROM chunk_map WHERE source_id = ?)");

  // A vector of zeros has no direction, so its cosine distance to anything is undefined. Such
  // chunks are left out, and such queries find nothing.
  const isUsable = (vector: readonly number[]) =>
    vector.length === dimensions && vector.some((value) => value !== 0);

  // Vectors go first, since their ids can only be looked up while the rows of `chunk_map` still
  // exist.
  const remove = db.transaction((sourceId: string) => {
    for (const id of idsOf.all(sourceId)) deleteVector.run(BigInt(id));
    deleteChunks.run(sourceId);
  });
  // Called in here, `remove` joins the outer transaction, so a failing insert also brings the
  // source's old rows back.
  const upsert = db.transaction((sourceId: string, chunks: Parameters<VectorEngine["upsert"]>[1]) => {
    remove(sourceId);
    for (const { chunkIndex, vector } of chunks) {
      if (!isUsable(vector)) continue;
      const { lastInsertRowid } = insertChunk.run(sourceId, chunkIndex);
      // The extension takes whole numbers only in this form.
      insertVector.run(BigInt(lastInsertRowid), bytesOf(vector));
    }
  });

  return {
    name: "sqlite-vec",
    upsert,
    remove,
    search(vector, { limit = 5, sourceId } = {}) {
      const count = Math.min(limit, MOST_NEIGHBOURS);
      if (count < 1 || !isUsable(vector)) return [];
      const rows =
        sourceId === undefined
          ? searchAll.all(bytesOf(vector), count)
          : searchSource.all(bytesOf(vector), count, sourceId);
      // The extension gives cosine distance: 0.25 becomes a score of 0.75, and anything beyond 1 a
      // negative score, which is not filtered out here.
      return rows.map(({ distance, ...chunk }) => ({ ...chunk, score: 1 - distance }));
    },
    close: () => void db.close(),
  };
}
