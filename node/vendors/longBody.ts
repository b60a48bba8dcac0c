/**
 * The bodies of requests to vendors. One with pictures weighs up to 40 MB: written as a whole it would hold up everybody
 * else, so its long texts are encoded a piece at a time.
 */
import { randomUUID } from "node:crypto";
import { createPoliteYielder } from "../yielder.ts";

export type Body = string | readonly Uint8Array[];

const PIECE = 256 * 1_024;
const isFirstHalf = (code: number) => code >= 0xd800 && code < 0xdc00;

function* cut(text: string): Generator<string> {
  for (let at = 0; at < text.length; ) {
    const end = at + PIECE;
    // The two halves of a sign stay together.
    const next = isFirstHalf(text.charCodeAt(end - 1)) ? end + 1 : end;
    yield text.slice(at, next);
    at = next;
  }
}

async function encode(pieces: Iterable<string>): Promise<Uint8Array[]> {
  const yieldIfDue = createPoliteYielder();
  const encoded: Uint8Array[] = [];
  for (const piece of pieces) {
    encoded.push(Buffer.from(piece));
    await yieldIfDue();
  }
  return encoded;
}

/** As `JSON.stringify`, but for half an emoji, as cut texts have it: vendors refuse the whole request with it. */
export async function writeJson(value: unknown): Promise<Body> {
  const [mark, long] = [randomUUID(), [] as string[]];
  const json = JSON.stringify(value, (_, part) => {
    if (typeof part !== "string") return part;
    const text = part.toWellFormed();
    if (text.length <= PIECE) return text;
    long.push(text);
    return mark;
  });
  if (long.length === 0) return json;
  function* list(): Generator<string> {
    for (const [at, between] of json.split(mark).entries()) {
      yield* cut(between);
      for (const piece of cut(long[at] ?? "")) yield JSON.stringify(piece).slice(1, -1);
    }
  }
  return encode(list());
}

/** The pieces of each long body, by the stream that sends them. */
const streamed = new WeakMap<object, readonly Uint8Array[]>();

/** The text of what `fetch` is given as a body, for the list of what leaves the computer. A stream stays unread. */
export function readBody(body: unknown): string | undefined {
  if (typeof body === "string") return body;
  const pieces = streamed.get(Object(body));
  return pieces && Buffer.concat(pieces).toString();
}

/** What `fetch` is given for the body, and the headers that go with it. */
export async function prepareBody(
  body: Body,
): Promise<{ headers?: Record<string, string>; init: RequestInit }> {
  const pieces = typeof body === "string" && body.length > 4 * PIECE ? await encode(cut(body)) : body;
  if (typeof pieces === "string") return { init: { body: pieces } };
  const length = pieces.reduce((sum, piece) => sum + piece.length, 0);
  const stream = ReadableStream.from(pieces);
  streamed.set(stream, pieces);
  return {
    headers: { "content-length": String(length) },
    init: { body: stream, duplex: "half" },
  };
}
