/**
 * The index as one encrypted file. It grows with the user's conversations until no single text could hold it,
 * so it is built and read in pieces, with pauses between them.
 */
import { timingSafeEqual } from "node:crypto";
import {
  BOX_NONCE_BYTES,
  BOX_TAG_BYTES,
  type Bytes,
  boxInPieces,
  fromHex,
  randomBytes,
  toHex,
} from "#node/sodium.ts";
import { createYielder } from "#node/yielder.ts";

/**
 * An even number, so that a piece of hex digits never ends between the two digits of one byte;
 * `decrypt` would lose a digit there and reject the file.
 */
const PIECE = 64 * 1024;

/**
 * `sealIndex` writes these and `openIndex` finds the documents by them without parsing the whole,
 * so both must agree on them byte for byte.
 */
const OPENING = '{"documents":[';
const CLOSING = '],"lastIndexedAt":';
/** No text inside a document can hold this: its quotation marks are escaped there. */
const BETWEEN = '},{"sourceId":"';

export class UnreadableIndexError extends Error {
  override readonly name = "UnreadableIndexError";
  constructor() {
    super("Local retrieval index could not be decrypted; the key or file may be corrupt.");
  }
}

/**
 * The pieces are views on the same memory, so ciphering a piece changes `bytes` itself. Empty
 * bytes give no piece.
 */
function* piecesOf(bytes: Buffer): Generator<Buffer> {
  for (let at = 0; at < bytes.length; at += PIECE) yield bytes.subarray(at, at + PIECE);
}

/** The file's content. Each document is given as its JSON text. */
export async function sealIndex(
  documents: readonly Buffer[],
  lastIndexedAt: string | null,
  key: Bytes,
): Promise<Buffer> {
  const parts = documents.flatMap((json, at) => (at === 0 ? [json] : [Buffer.from(","), json]));
  const plain = [Buffer.from(OPENING), ...parts, Buffer.from(`${CLOSING}${JSON.stringify(lastIndexedAt)}}`)];
  const nonce = randomBytes(BOX_NONCE_BYTES);
  const head = `{"nonce":"${toHex(nonce)}","ciphertext":"`;
  const bytes = plain.reduce((sum, { length }) => sum + length, BOX_TAG_BYTES);
  // The memory comes unfilled: the head, the tag, two hex digits for each byte and the closing
  // `"}` together overwrite all of it.
  const file = Buffer.allocUnsafeSlow(head.length + 2 * bytes + 2);
  file.write(head, "latin1");
  const box = boxInPieces(nonce, key);
  const yieldIfDue = createYielder();
  // The tag stands before the ciphertext but is known only at the end, so its room is skipped here
  // and filled after the loop.
  let at = head.length + 2 * BOX_TAG_BYTES;
  for (const part of plain) {
    for (const piece of piecesOf(part)) {
      // A copy, since ciphering works in place and the caller's documents must stay readable.
      const sealed = Buffer.from(piece);
      box.cipher(sealed);
      box.authenticate(sealed);
      at += file.write(toHex(sealed), at, "latin1");
      await yieldIfDue();
    }
  }
  file.write(toHex(box.finish()), head.length, "latin1");
  file.write('"}', at, "latin1");
  return file;
}

async function decrypt(file: Buffer, key: Bytes): Promise<Buffer> {
  const head = /^\s*\{\s*"nonce"\s*:\s*"([0-9a-f]{48})"\s*,\s*"ciphertext"\s*:\s*"/i.exec(
    file.toString("latin1", 0, 200),
  );
  const tail = /"\s*\}\s*$/.exec(file.toString("latin1", Math.max(0, file.length - 100)));
  if (!head?.[1] || !tail) throw new UnreadableIndexError();
  const hex = file.subarray(head[0].length, file.length - tail[0].length);
  const sealed = Buffer.allocUnsafeSlow(hex.length >> 1);
  const yieldIfDue = createYielder();
  let length = 0;
  for (const piece of piecesOf(hex)) {
    length += sealed.write(piece.toString("latin1"), length, "hex");
    await yieldIfDue();
  }
  // A character that is no hex digit stops `write` early, so the length falls short, as it does
  // for an odd number of digits.
  if (length * 2 !== hex.length || length < BOX_TAG_BYTES) throw new UnreadableIndexError();

  const box = boxInPieces(fromHex(head[1]), key);
  const message = sealed.subarray(BOX_TAG_BYTES);
  for (const piece of piecesOf(message)) {
    // The tag covers the ciphertext, so a piece is authenticated before it is deciphered over
    // itself. Nothing is returned until the tag of the whole has matched.
    box.authenticate(piece);
    box.cipher(piece);
    await yieldIfDue();
  }
  if (!timingSafeEqual(box.finish(), sealed.subarray(0, BOX_TAG_BYTES))) throw new UnreadableIndexError();
  return message;
}

export interface OpenedIndex {
  /** The JSON text of each document. */
  readonly documents: Buffer[];
  readonly lastIndexedAt?: string;
}

/** Fails with an `UnreadableIndexError` when the content was changed or has another key. */
export async function openIndex(file: Buffer, key: Bytes): Promise<OpenedIndex> {
  const plain = await decrypt(file, key);
  const end = plain.lastIndexOf(CLOSING);
  if (end === -1 || plain.toString("utf8", 0, OPENING.length) !== OPENING) throw new UnreadableIndexError();
  const written: unknown = JSON.parse(plain.toString("utf8", end + CLOSING.length, plain.length - 1));
  const documents: Buffer[] = [];
  for (let start = OPENING.length; start < end; ) {
    const next = plain.indexOf(BETWEEN, start);
    // With `{"sourceId":"a"}` first of two, it starts at 14 and its closing brace is at 29: `stop`
    // becomes 30, and the next start, 31, skips the comma. This needs `sourceId` to be the first
    // field of each document.
    const stop = next === -1 ? end : next + 1;
    documents.push(plain.subarray(start, stop));
    start = stop + 1;
  }
  return { documents, ...(typeof written === "string" && { lastIndexedAt: written }) };
}
