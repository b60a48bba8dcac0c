/** Receives what people send. Large bodies wait for room in the memory, and are read in a thread. */
import type { Context } from "hono";
import type { Endpoint } from "#common/api/contract.ts";
import type { ServiceContext } from "./context.ts";
import { readJson } from "./requests.ts";
import { createEncryption } from "./services/encryption.ts";
import { createHeavyWork } from "./services/heavyWork/heavyWork.ts";
import { type Question, readQuestion, type SealedConversation } from "./services/heavyWork/tasks.ts";

/** A smaller one is read faster than it is sent to another thread. In bytes or characters. */
export const LARGE_BODY = 512 * 1_024;

const SEALED_BLOB = "sealedBlob";
/** The body's `blob` where that was large: in its place the body has a word without meaning. */
export const sealedBlobOf = (c: Context): SealedConversation | undefined => c.get(SEALED_BLOB);

export const lengthOf = ({ req }: Context): number => Number(req.header("content-length"));

/** Large ones come in one piece, which moves to a thread without being copied. */
async function readBody(c: Context): Promise<string | ArrayBuffer> {
  const { body, bodyUsed } = c.req.raw;
  const length = lengthOf(c);
  if (length >= LARGE_BODY && body && !bodyUsed) {
    const bytes = new Uint8Array(new ArrayBuffer(length));
    let at = 0;
    for await (const piece of body) {
      bytes.set(piece, at);
      at += piece.length;
    }
    return bytes.buffer;
  }
  const text = await c.req.text();
  // Its sender has not said how long it is.
  return text.length >= LARGE_BODY ? new TextEncoder().encode(text).buffer : text;
}

export function createBodies({ use }: ServiceContext) {
  const [heavyWork, encryption] = [use(createHeavyWork), use(createEncryption)];

  return {
    /** Answers with what parses the body: many arrive together, and are parsed one by one. */
    async receive(c: Context, accountId: string, { sealsBlob }: Endpoint): Promise<() => unknown> {
      const body = await readBody(c);
      if (typeof body === "string") return () => readJson(body);
      if (!sealsBlob) {
        const read = await heavyWork.run(accountId, "readJson", body);
        return () => read;
      }
      const key = encryption.keyOf(accountId);
      const { value, sealed, head } = await heavyWork.run(accountId, "readUpload", body, key);
      if (sealed && head) c.set(SEALED_BLOB, { sealed, head } satisfies SealedConversation);
      return () => value;
    },

    /** A program's question to a model, as it came and as a value. */
    async receiveQuestion(c: Context, accountId: string): Promise<Question> {
      const body = await readBody(c);
      return typeof body === "string" ? readQuestion(body) : heavyWork.run(accountId, "readQuestion", body);
    },
  };
}
