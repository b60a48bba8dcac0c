/**
 * The encrypted bodies of conversations. What lies beyond the first piece of a large one is written and read a piece at a
 * time: as a whole it would hold up everybody else.
 */
import { createPoliteYielder } from "#node/yielder.ts";
import type { ServiceContext } from "../../context.ts";
import { IV_BYTES } from "../atRest.ts";
import { createErasure } from "../erasure.ts";
import { createGradualDeletion } from "../gradualDeletion.ts";

const PIECE_BYTES = 512 * 1_024;
/** Whoever has stored the pieces of a body saves the conversation right away, or not at all. */
const STAGED_MS = 5 * 60_000;

/** Tells a body's versions apart: each begins with a fresh random IV. */
export const revisionIn = (sealed: Buffer): string => sealed.toString("hex", 0, IV_BYTES).toUpperCase();

/** In the service's database, beside the table of the conversations, whose `revision` names the pieces. */
export function createBodies({ db, now, use }: ServiceContext) {
  const putStart = db.prepare("INSERT OR REPLACE INTO conversation_bodies VALUES (?, ?)");
  const start = db.prepare<[number], Buffer>("SELECT body FROM conversation_bodies WHERE key = ?").pluck();
  const startSize = db
    .prepare<[number], number>("SELECT length(body) FROM conversation_bodies WHERE key = ?")
    .pluck();
  const addPiece = db.prepare("INSERT INTO conversation_pieces VALUES (?, ?, ?)");
  const parts = db
    .prepare<[string], number>("SELECT part FROM conversation_pieces WHERE revision = ? ORDER BY part")
    .pluck();
  const piece = db
    .prepare<[string, number], Buffer>(
      "SELECT piece FROM conversation_pieces WHERE revision = ? AND part = ?",
    )
    .pluck();
  const unused = db
    .prepare<[], string>(
      `SELECT DISTINCT revision FROM conversation_pieces AS one
       WHERE NOT EXISTS (SELECT 1 FROM conversations WHERE revision = one.revision)`,
    )
    .pluck();
  // What was stored ahead when `unused` was read may have been saved since.
  const removePiece = db.prepare(
    `DELETE FROM conversation_pieces WHERE revision = $revision
       AND part = (SELECT min(part) FROM conversation_pieces WHERE revision = $revision)
       AND NOT EXISTS (SELECT 1 FROM conversations WHERE revision = $revision)`,
  );
  const repeat = use(createGradualDeletion);
  /** When the pieces were stored whose conversation is not saved yet. */
  const staged = new Map<string, number>();

  /** Removes what replaced and deleted conversations have left. */
  async function sweep(): Promise<void> {
    const yieldIfDue = createPoliteYielder();
    for (const revision of db.open ? unused.all() : []) {
      if ((staged.get(revision) ?? 0) > now() - STAGED_MS) continue;
      staged.delete(revision);
      await repeat(
        () => removePiece.run({ revision }).changes,
        () => db.open,
        yieldIfDue,
      );
    }
  }
  use(createErasure).addSweep(sweep);

  function* listPieces(key: number, revision: string | null): Generator<Buffer | undefined> {
    const others = revision ? parts.all(revision) : [];
    yield start.get(key);
    for (const part of others) yield piece.get(revision ?? "", part);
  }

  return {
    sweep,
    size: (key: number): number => startSize.get(key) ?? 0,

    /** Stores all but the first piece, so that `put` takes no longer than for a small body. */
    async stage(sealed: Buffer): Promise<void> {
      const yieldIfDue = createPoliteYielder();
      const revision = revisionIn(sealed);
      if (sealed.length > PIECE_BYTES) staged.set(revision, now());
      for (let at = PIECE_BYTES; at < sealed.length && db.open; at += PIECE_BYTES) {
        addPiece.run(revision, at / PIECE_BYTES, sealed.subarray(at, at + PIECE_BYTES));
        await yieldIfDue();
      }
    },
    /** For a body of which `stage` has stored the rest, or a small one. */
    put(key: number, sealed: Buffer): void {
      const isStaged = staged.delete(revisionIn(sealed));
      putStart.run(key, isStaged ? sealed.subarray(0, PIECE_BYTES) : sealed);
    },

    /** Of a whole body, or a little more. */
    wholeSize: (key: number, revision: string | null): number =>
      (startSize.get(key) ?? 0) + (revision ? parts.all(revision).length * PIECE_BYTES : 0),

    get(key: number, revision: string | null): Buffer {
      const pieces = [...listPieces(key, revision)].filter((one) => one !== undefined);
      return pieces.length === 1 && pieces[0] ? pieces[0] : Buffer.concat(pieces);
    },
    /** Undefined when the conversation was saved anew or removed meanwhile. */
    async open(key: number, revision: string | null): Promise<ArrayBuffer | undefined> {
      const yieldIfDue = createPoliteYielder();
      const pieces: Buffer[] = [];
      for (const one of listPieces(key, revision)) {
        if (!one) return undefined;
        pieces.push(one);
        await yieldIfDue();
      }
      const whole = new Uint8Array(new ArrayBuffer(pieces.reduce((sum, { length }) => sum + length, 0)));
      let at = 0;
      for (const one of pieces) {
        whole.set(one, at);
        at += one.length;
        await yieldIfDue();
      }
      return whole.buffer;
    },
  };
}
