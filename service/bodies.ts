/** Receives what people send. Large bodies wait for room in the memory, and are read in a thread. */
import type { Context } from "hono";
import type { ServiceContext } from "./context.ts";
import { readJson } from "./requests.ts";
import { createHeavyWork } from "./services/heavyWork/heavyWork.ts";
import { type Question, readQuestion } from "./services/heavyWork/tasks.ts";

/** A smaller one is read faster than it is sent to another thread. In bytes or characters. */
export const LARGE_BODY = 512 * 1_024;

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
  const heavyWork = use(createHeavyWork);

  return {
    /** Answers with what parses the body: many arrive together, and are parsed one by one. */
    async receive(c: Context, accountId: string): Promise<() => unknown> {
      const body = await readBody(c);
      if (typeof body === "string") return () => readJson(body);
      const value = await heavyWork.run(accountId, "readJson", body);
      return () => value;
    },

    /** A program's question to a model, as it came and as a value. */
    async receiveQuestion(c: Context, accountId: string): Promise<Question> {
      const body = await readBody(c);
      return typeof body === "string" ? readQuestion(body) : heavyWork.run(accountId, "readQuestion", body);
    },
  };
}
