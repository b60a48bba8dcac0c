/**
 * Replies that bring conversations as they were saved. Large ones are opened and written in a thread: some 60 MB would
 * hold up everybody else for seconds.
 */
import { randomUUID } from "node:crypto";
import type { ServiceContext } from "../../context.ts";
import { type Arrival, createByteRoom, streamInRoom } from "../byteRoom.ts";
import { createEncryption } from "../encryption.ts";
import { createHeavyWork } from "../heavyWork/heavyWork.ts";
import { type ConversationRow, createConversations } from "./conversations.ts";

interface ReadBlob {
  readonly blob: string;
  readonly revision: string;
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
    const release = () => {
      for (const free of releases) free();
    };
    const departure: Arrival = {};
    let length = 0;

    async function read({ id }: ConversationRow): Promise<ReadBlob | undefined> {
      const row = conversations.find(accountId, id);
      if (!row) return undefined;
      if (!conversations.isLarge(row)) {
        const stored = conversations.readBlob(accountId, row);
        length += stored.blob.length;
        return stored;
      }
      releases.push(await byteRoom.enter(accountId, conversations.sizeOf(row), departure));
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
      if (sealed.size === 0) {
        release();
        return reply;
      }
      const [words, bodies, key] = [[...sealed.keys()], [...sealed.values()], encryption.keyOf(accountId)];
      const json = await heavyWork.run(accountId, "writeReply", reply, key, words, ...bodies);
      return new Response(streamInRoom(json, { departure, release }), {
        headers: { "Content-Type": "application/json" },
      });
    } catch (failure) {
      release();
      throw failure;
    }
  };
}
