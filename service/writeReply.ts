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

  async function* writePieces(accountId: string, reply: object): AsyncGenerator<Buffer> {
    const entries = writeEntries(reply);
    const writePiece = () => {
      let piece = "";
      for (let next = entries.next(); !next.done; next = entries.next()) {
        piece += next.value;
        if (piece.length >= PIECE_LENGTH) break;
      }
      return Buffer.from(piece);
    };
    for (;;) {
      await turns.take(accountId);
      const piece = turns.count(accountId, writePiece);
      if (piece.length === 0) return;
      yield piece;
    }
  }

  return function writeReply(c: Context, accountId: string, reply: object): Response {
    const isLong = Object.values(reply).some((value) => Array.isArray(value) && value.length >= LONG_LIST);
    if (Array.isArray(reply) || !isLong) return c.json(reply);
    return c.body(ReadableStream.from(writePieces(accountId, reply)), {
      headers: { "content-type": "application/json" },
    });
  };
}
