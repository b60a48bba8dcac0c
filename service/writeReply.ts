/** Writes a reply's JSON. Long lists, which can be megabytes, are written piece by piece, with the others in between. */
import type { Context } from "hono";
import type { ServiceContext } from "./context.ts";
import { createLoopTurns } from "./loopTurns.ts";

const LONG_LIST = 20;
const PIECE_LENGTH = 256 * 1_024;

export function createReplyWriter({ use }: ServiceContext) {
  const turns = use(createLoopTurns);

  /** As `JSON.stringify` would, one entry of a list after another. */
  function* writeEntries(reply: object): Generator<string> {
    let separator = "{";
    for (const [name, value] of Object.entries(reply)) {
      if (value === undefined) continue;
      yield `${separator}${JSON.stringify(name)}:`;
      separator = ",";
      if (!Array.isArray(value)) yield JSON.stringify(value) ?? "null";
      else {
        yield "[";
        for (const [at, entry] of value.entries())
          yield `${at > 0 ? "," : ""}${JSON.stringify(entry) ?? "null"}`;
        yield "]";
      }
    }
    yield "}";
  }

  /** The next piece, empty behind the last one. */
  function writePiece(entries: Iterator<string>): string {
    let piece = "";
    while (piece.length < PIECE_LENGTH) {
      const next = entries.next();
      if (next.done) break;
      piece += next.value;
    }
    return piece;
  }

  async function* writePieces(
    accountId: string,
    first: string,
    entries: Iterator<string>,
  ): AsyncGenerator<Buffer> {
    for (let piece = first; piece; piece = turns.count(accountId, () => writePiece(entries))) {
      yield Buffer.from(piece);
      await turns.take(accountId);
    }
  }

  return function writeReply(c: Context, accountId: string, reply: object): Response {
    const isLong = Object.values(reply).some((value) => Array.isArray(value) && value.length >= LONG_LIST);
    if (Array.isArray(reply) || !isLong) return c.json(reply);
    const entries = writeEntries(reply);
    const first = turns.count(accountId, () => writePiece(entries));
    const headers = { "content-type": "application/json" };
    // Most lists fit into one piece, and nobody has to wait for another turn with them.
    if (first.length < PIECE_LENGTH) return c.body(first, { headers });
    return c.body(ReadableStream.from(writePieces(accountId, first, entries)), { headers });
  };
}
