/**
 * Replies that bring conversations as they were saved. Large ones are opened and written in a thread: some 60 MB would
 * hold up everybody else for seconds.
 */
import { randomUUID } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import type { ServiceContext } from "../../context.ts";
import { createByteRoom } from "../byteRoom.ts";
import { createEncryption } from "../encryption.ts";
import { createHeavyWork } from "../heavyWork/heavyWork.ts";
import { type ConversationRow, createConversations } from "./conversations.ts";

interface ReadBlob {
  readonly blob: string;
  readonly revision: string;
}

const PIECE_BYTES = 512 * 1_024;

/** As a whole, the bytes would be copied at once. */
function streamPieces(bytes: ArrayBuffer): ReadableStream<Uint8Array> {
  let at = 0;
  return new ReadableStream({
    async pull(controller) {
      await setImmediate();
      const piece = new Uint8Array(bytes, at, Math.min(PIECE_BYTES, bytes.byteLength - at));
      at += piece.length;
      controller.enqueue(piece);
      if (at === bytes.byteLength) controller.close();
    },
  });
}

export interface Blobs {
  /** Undefined when the conversation was removed meanwhile. */
  read(row: ConversationRow): Promise<ReadBlob | undefined>;
  /** Of all that were read so far. */
  length(): number;
}

export function createBlobReplies({ use }: ServiceContext) {
  const [conversations, encryption] = [use(createConversations), use(createEncryption)];
  const [heavyWork, byteRoom] = [use(createHeavyWork), use(createByteRoom)];

  /** `collect` puts the reply together with what it reads from `blobs`. */
  return async function answer<Reply>(
    accountId: string,
    collect: (blobs: Blobs) => Promise<Reply>,
  ): Promise<Reply | Response> {
    /** By the word that stands in the reply until it is written. */
    const sealed = new Map<string, ArrayBuffer>();
    const releases: (() => void)[] = [];
    let length = 0;

    async function read({ id }: ConversationRow): Promise<ReadBlob | undefined> {
      const row = conversations.find(accountId, id);
      if (!row) return undefined;
      if (!conversations.isLarge(row)) {
        const stored = conversations.readBlob(accountId, row);
        length += stored.blob.length;
        return stored;
      }
      releases.push(await byteRoom.enter(accountId, conversations.sizeOf(row)));
      const body = await conversations.readSealed(row);
      // It was saved anew while it was read.
      if (!body) return read(row);
      const blob = randomUUID();
      sealed.set(blob, body.sealed);
      length += body.sealed.byteLength;
      return { blob, revision: body.revision };
    }

    try {
      const reply = await collect({ read, length: () => length });
      if (sealed.size === 0) return reply;
      const [words, bodies, key] = [[...sealed.keys()], [...sealed.values()], encryption.keyOf(accountId)];
      const json = await heavyWork.run(accountId, "writeReply", reply, key, words, ...bodies);
      return new Response(streamPieces(json), { headers: { "Content-Type": "application/json" } });
    } finally {
      for (const release of releases) release();
    }
  };
}
