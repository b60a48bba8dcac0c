/**
 * Shared documents as updates that merge in any order. What came in is brought together into the document's
 * present state, without what was written over, and cut into pieces that a line can carry.
 */
import * as Y from "yjs";

/** In base64 it stays below what a window accepts in one update. */
const PIECE_MAX_BYTES = 1_000_000;

function varUint(value: number): number[] {
  const bytes: number[] = [];
  let rest = value;
  for (; rest > 0x7f; rest = Math.floor(rest / 0x80)) bytes.push((rest % 0x80) | 0x80);
  return [...bytes, rest];
}

/** Larger numbers do not come back the same from every encoding that an update goes through. */
const COUNT_MAX = 2 ** 32;
/** A participant, a count and a range, each at its longest. */
const DELETION_MAX_BYTES = 16;

const isRange = (client: number, clock: number, length: number) =>
  length > 0 && client < COUNT_MAX && clock + length < COUNT_MAX;

/** A text under a key of a map, or what is left of texts that were written over. */
function isEntry(struct: Y.Item | Y.GC | Y.Skip): boolean {
  if (!isRange(struct.id.client, struct.id.clock, struct.length)) return false;
  if (!(struct instanceof Y.Item)) return struct instanceof Y.Skip;
  const { id, origin, rightOrigin, parent, parentSub, content } = struct;
  const isText = content instanceof Y.ContentAny && struct.length === 1 && typeof content.arr[0] === "string";
  const hasPlace = origin
    ? isRange(origin.client, origin.clock, 1) && (origin.client !== id.client || origin.clock < id.clock)
    : typeof parent === "string" && parentSub !== null;
  return hasPlace && !rightOrigin && (isText || content instanceof Y.ContentDeleted);
}

const SKIP = 10;
/** What was deleted, and plain values. */
const CONTENTS = [1, 8];
/** The sign before a plain value that is a text. */
const TEXT = 119;

/**
 * Ends at the first part that no whiteboard has, before it is made: a small update can hold whole documents by the
 * hundred thousand, and to make them would hold up everybody else.
 */
class WhiteboardDecoder extends Y.UpdateDecoderV1 {
  override readInfo(): number {
    const info = super.readInfo();
    if (info !== SKIP && !CONTENTS.includes(info & 31)) throw new Error("A whiteboard has no such part.");
    return info;
  }
  override readAny(): unknown {
    const { arr, pos } = this.restDecoder;
    if (arr[pos] !== TEXT) throw new Error("A whiteboard holds only texts.");
    return super.readAny();
  }
}

/**
 * Whether the bytes are an update that every participant can apply, whatever came before it. Much that can be read
 * fails to apply, or grows together beyond any piece, so only what a whiteboard is made of passes.
 */
export function isUpdate(update: Uint8Array): boolean {
  try {
    const { structs, ds } = Y.decodeUpdateV2(update, WhiteboardDecoder);
    const areRanges = ([client, ranges]: [number, readonly { clock: number; len: number }[]]) =>
      ranges.every(({ clock, len }) => isRange(client, clock, len));
    return structs.every(isEntry) && [...ds.clients].every(areRanges);
  } catch {
    return false;
  }
}

/** Changes that follow each other in one participant's work, as an update of their own. */
function encodeRun(structs: readonly (Y.Item | Y.GC | Y.Skip)[]): Uint8Array {
  const [first] = structs;
  if (!first) return new Uint8Array();
  const encoder = new Y.UpdateEncoderV1();
  for (const struct of structs) struct.write(encoder as never, 0);
  const { client, clock } = first.id;
  const head = [1, ...varUint(structs.length), ...varUint(client), ...varUint(clock)];
  const noDeletions = [0];
  return Buffer.concat([Buffer.from(head), encoder.toUint8Array(), Buffer.from(noDeletions)]);
}

function split(state: Uint8Array, maxBytes: number): Uint8Array[] {
  const { structs, ds } = Y.decodeUpdate(state);
  const pieces: Uint8Array[] = [];
  let run: (Y.Item | Y.GC | Y.Skip)[] = [];
  let bytes = 0;
  const finish = () => {
    if (run.length > 0) pieces.push(encodeRun(run));
    run = [];
    bytes = 0;
  };
  for (const struct of structs) {
    const size = encodeRun([struct]).length;
    if (run[0] && (run[0].id.client !== struct.id.client || bytes + size > maxBytes)) finish();
    run.push(struct);
    bytes += size;
  }
  finish();
  const deletions = [...ds.clients].flatMap(([client, ranges]) =>
    ranges.map(({ clock, len }) => ({ client, clock, len })),
  );
  const inOnePiece = Math.floor(maxBytes / DELETION_MAX_BYTES);
  for (let at = 0; at < deletions.length; at += inOnePiece) {
    const some = deletions.slice(at, at + inOnePiece);
    const noChanges = 0;
    const numbers = [
      noChanges,
      some.length,
      ...some.flatMap(({ client, clock, len }) => [client, 1, clock, len]),
    ];
    pieces.push(Buffer.from(numbers.flatMap(varUint)));
  }
  return pieces;
}

/** The same document in as few updates as fit the size, for a participant that starts from nothing. */
export function compact(updates: readonly Uint8Array[], maxBytes = PIECE_MAX_BYTES): Uint8Array[] {
  if (updates.length === 0) return [];
  const document = new Y.Doc();
  // Read as a map, so that values that were written over are let go.
  document.transact(() => {
    for (const update of updates) Y.applyUpdate(document, update);
  });
  const state = Y.encodeStateAsUpdate(document);
  document.destroy();
  return state.length <= maxBytes ? [state] : split(state, maxBytes);
}
