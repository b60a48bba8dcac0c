/** Rewrites the stored states of earlier versions, whose words stood beside all else. */
import type { Database } from "#node/database.ts";
import type { MemoryState, MemoryWords } from "./memoryState.ts";

interface Sealed {
  readonly account_id: string;
  readonly state: Buffer;
}

/**
 * Here names is optional, since some stored states lack it.
 */
type EarlierState = Omit<MemoryState, "words" | "saidAt"> &
  Omit<MemoryWords, "names"> &
  Partial<Pick<MemoryWords, "names">>;

/**
 * Whatever is not one of the six word fields passes through unchanged. The flat shape has no
 * saidAt, so the caller works it out.
 */
export function nestState(earlier: EarlierState, saidAt: number): MemoryState {
  const { summary, body, topics, names = [], sources, profileField, ...state } = earlier;
  return { ...state, words: { summary, body, topics, names, sources, profileField }, saidAt };
}

/** What an imported chat said was said when that chat last changed. All else was said when it was written. */
export function nestWords(
  db: Database,
  {
    read,
    write,
  }: { read: (sealed: Sealed) => unknown; write: (accountId: string, state: MemoryState) => Buffer },
): void {
  const chatTime = db
    .prepare<[string, string], number>("SELECT updated_at FROM conversations WHERE account_id = ? AND id = ?")
    .pluck();
  // Ascending order matters twice: a wording's date is carried forward from the revision that
  // brought it, and the last state written to the memory must be the newest.
  const revisions = db.prepare<[number], Sealed & { number: number; created_at: number }>(
    "SELECT number, account_id, created_at, state FROM memory_revisions WHERE memory_key = ? ORDER BY number",
  );
  const putRevision = db.prepare("UPDATE memory_revisions SET state = ? WHERE memory_key = ? AND number = ?");
  const put = db.prepare("UPDATE memories SET state = ? WHERE key = ?");
  for (const key of db.prepare<[], number>("SELECT key FROM memories").pluck().all()) {
    let last: { text: string; saidAt: number } | undefined;
    for (const { number, created_at, ...sealed } of revisions.all(key)) {
      const earlier = read(sealed) as EarlierState;
      // The fallback to null always yields a string, so the first revision differs from the unset
      // last and gets a date.
      const text = JSON.stringify(earlier.body ?? null);
      // A revision that leaves the body alone keeps the earlier date: written at 100 and merely
      // pinned at 200, it was still said at 100.
      if (text !== last?.text) {
        const chat = earlier.sources.findLast(({ source_type }) => source_type === "conversation");
        const chatAt = chat?.source_id ? chatTime.get(sealed.account_id, chat.source_id) : undefined;
        // For a revision made at 100, a chat last changed at 50 gives 50, one continued until 150
        // gives 100, and one no longer found gives 100.
        last = { text, saidAt: Math.min(created_at, chatAt ?? created_at) };
      }
      const state = write(sealed.account_id, nestState(earlier, last.saidAt));
      putRevision.run(state, key, number);
      // The last one is the memory itself.
      put.run(state, key);
    }
  }
}
