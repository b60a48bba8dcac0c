/** Receives what people send. Large bodies wait for room in the memory, and are read in a thread. */
import type { Context } from "hono";
import { type Endpoint, maxBodyBytesOf } from "#common/api/contract.ts";
import type { ServiceContext } from "./context.ts";
import { readJson } from "./requests.ts";
import { type Arrival, tooMuchAtOnce } from "./services/byteRoom.ts";
import { createEncryption } from "./services/encryption.ts";
import { createHeavyWork } from "./services/heavyWork/heavyWork.ts";
import { putLongTexts } from "./services/heavyWork/longTexts.ts";
import {
  type Question,
  readBase64,
  readQuestion,
  type SealedConversation,
} from "./services/heavyWork/tasks.ts";

/** A smaller one is read faster than it is sent to another thread. */
export const LARGE_BODY = 512 * 1_024;
/** Memory for a whole large body would have to be cleared at once, and everybody would wait for that. */
const PIECE_BYTES = 1_024 * 1_024;

const SEALED_BLOB = "sealedBlob";
/** The body's `blob` where that was large: in its place the body has a word without meaning. */
export const sealedBlobOf = (c: Context): SealedConversation | undefined => c.get(SEALED_BLOB);

const FILE = "file";
/** The file that the endpoint's `fileIn` names. A large one was decoded where the body was read. */
export const readFile = (c: Context, field: string): ArrayBuffer => c.get(FILE) ?? readBase64(field);

const WEIGHT = "weight";
/** The most that a body can weigh, called before it is read. Not every sender says how long it is. */
export function weighBody(c: Context, endpoint: Endpoint): number {
  const isUnannounced = c.req.header("transfer-encoding") !== undefined;
  const weight = isUnannounced ? maxBodyBytesOf(endpoint) : Number(c.req.header("content-length") ?? 0);
  c.set(WEIGHT, weight);
  return weight;
}

const ARRIVAL = "arrival";
/** For the room in the memory, which a large body takes before any of it is read. */
export function openArrival(c: Context): Arrival {
  const arrival: Arrival = {};
  c.set(ARRIVAL, arrival);
  return arrival;
}

/** Large ones come in pieces, which move to a thread without being copied. */
async function readBody(c: Context): Promise<string | ArrayBuffer[]> {
  const { body, bodyUsed } = c.req.raw;
  if (!(c.get(WEIGHT) >= LARGE_BODY) || !body || bodyUsed) return c.req.text();
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let free = 0;
  const reader = body.getReader();
  const arrival: Arrival = c.get(ARRIVAL) ?? {};
  let isCut = false;
  arrival.cut = () => {
    isCut = true;
    void reader.cancel().catch(() => {});
  };
  for (let next = await reader.read(); next.value; next = await reader.read()) {
    const arrived = next.value;
    for (let at = 0; at < arrived.length; ) {
      if (free === 0) free = pieces[pieces.push(new Uint8Array(PIECE_BYTES)) - 1]?.length ?? 0;
      const part = arrived.subarray(at, at + free);
      pieces.at(-1)?.set(part, PIECE_BYTES - free);
      at += part.length;
      free -= part.length;
    }
  }
  arrival.cut = undefined;
  if (isCut) {
    // The rest of it must not stand before the connection's next request.
    c.header("Connection", "close");
    throw tooMuchAtOnce();
  }
  arrival.weigh?.(pieces.length * PIECE_BYTES - free);
  const last = pieces.pop()?.slice(0, PIECE_BYTES - free) ?? new Uint8Array();
  if (pieces.length === 0 && last.length < LARGE_BODY) return new TextDecoder().decode(last);
  return [...pieces, last].map(({ buffer }) => buffer);
}

export function createBodies({ use }: ServiceContext) {
  const [heavyWork, encryption] = [use(createHeavyWork), use(createEncryption)];

  return {
    /** Answers with what parses the body: many arrive together, and are parsed one by one. */
    async receive(c: Context, accountId: string, { fileIn, sealsBlob }: Endpoint): Promise<() => unknown> {
      const body = await readBody(c);
      if (typeof body === "string") return () => readJson(body);
      if (fileIn) {
        const { value, file } = await heavyWork.run(accountId, "readWithFile", fileIn, ...body);
        c.set(FILE, file);
        return () => value;
      }
      if (!sealsBlob) {
        const read = await putLongTexts(await heavyWork.run(accountId, "readJson", ...body));
        return () => read;
      }
      const key = encryption.keyOf(accountId);
      const { value, sealed, head } = await heavyWork.run(accountId, "readUpload", key, ...body);
      if (sealed && head) c.set(SEALED_BLOB, { sealed, head } satisfies SealedConversation);
      return () => value;
    },

    /** A program's question to a model, as it came and as a value. `isGoogles` tells that it has Google's form. */
    async receiveQuestion(c: Context, accountId: string, isGoogles: boolean): Promise<Question> {
      const body = await readBody(c);
      return typeof body === "string"
        ? readQuestion(body, isGoogles)
        : heavyWork.run(accountId, "readQuestion", isGoogles, ...body);
    },
  };
}
