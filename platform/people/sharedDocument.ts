/**
 * Shared documents as updates that merge in any order. What came in is brought together into the document's
 * present state, without what was written over, and cut into pieces that a line can carry.
 */
import * as Y from "yjs";

/** In base64 it stays below what a window accepts in one update. */
export const PIECE_MAX_BYTES = 1_000_000;

function varUint(value: number): number[] {
  const bytes: number[] = [];
  let rest = value;
  for (; rest > 0x7f; rest = Math.floor(rest / 0x80)) bytes.push((rest % 0x80) | 0x80);
  return [...bytes, rest];
}

/** Whether the bytes are an update that every participant can apply. */
export function isUpdate(update: Uint8Array): boolean {
  try {
    Y.decodeUpdate(update);
    return true;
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
  const { structs } = Y.decodeUpdate(state);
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
  // What is left of the state beyond all changes are the deletions.
  return [...pieces, Y.diffUpdate(state, Y.encodeStateVectorFromUpdate(state))];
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
