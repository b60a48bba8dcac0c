/**
 * Reads vault files as a stream. The store writes them in one fixed form, so their parts can be found without
 * parsing tens of megabytes, and a change can copy what stays the same. A file in another form is `UnusualForm`;
 * the caller then parses it as ordinary JSON.
 */
import { constants } from "node:buffer";
import type { VaultEntry, VaultEnvelope } from "../types.ts";
import { canonicalHead, checkEnvelope, type VaultHead } from "./envelope.ts";

export class UnusualForm extends Error {}

const HEAD_END = Buffer.from(',"bundles":[');
const QUOTE = 0x22;
const COMMA = 0x2c;
const LONGEST_TEXT = constants.MAX_STRING_LENGTH;

/** Where the parts lie in the file and how many entries they have, set once the reading has come that far. */
export interface Places {
  headEnd?: number;
  bundlesEnd?: number;
  bundleCount?: number;
  factsEnd?: number;
  factCount?: number;
  indexStart?: number;
  indexEnd?: number;
}

/** What a scan keeps in memory beside the head and the ids. */
export interface Kept {
  readonly entries: boolean;
  /** An index of more characters than this is passed over, and reads as null. */
  readonly indexLength: number;
  /** Sees each entry whole, also those that are not kept. */
  readonly look?: Look;
  /** Reads no further than the vault goes: more may follow in an export. */
  readonly vaultOnly?: boolean;
}

export type EntryKind = "bundles" | "factDeltas";
export type Look = (entry: VaultEntry, head: VaultHead, kind: EntryKind) => void;

export const IDS_ONLY: Kept = { entries: false, indexLength: 0 };

export interface Scan {
  readonly places: Places;
  /** Known once the pieces fed so far hold it. */
  readonly head: VaultHead | undefined;
  /** Whether the file holds an index, kept or not. */
  readonly hasIndex: boolean;
  readonly isDone: boolean;
  feed(piece: Buffer): void;
  /** Call after the last piece. Ciphertexts are empty unless the scan keeps entries. */
  finish(): VaultEnvelope;
}

export function startScan(kept: Kept): Scan {
  const places: Places = {};
  let head: VaultHead | undefined;
  let hasIndex = false;
  let piece: Buffer = Buffer.alloc(0);
  let at = 0;
  /** Place in the file of the piece's first byte. */
  let base = 0;

  /** Waits for the next piece once this one is used up. */
  function* more(): Generator<undefined, void, Buffer> {
    while (at === piece.length) {
      base += piece.length;
      at = 0;
      piece = yield;
    }
  }

  function* literal(text: string): Generator<undefined, void, Buffer> {
    for (let index = 0; index < text.length; index++) {
      if (at === piece.length) yield* more();
      if (piece[at++] !== text.charCodeAt(index)) throw new UnusualForm();
    }
  }

  /** Text up to the closing quotation mark, which is taken too; null for one longer than `maxLength`. */
  function* string(maxLength: number): Generator<undefined, string | null, Buffer> {
    let text: string | null = "";
    for (;;) {
      if (at === piece.length) yield* more();
      const end = piece.indexOf(QUOTE, at);
      const stop = end === -1 ? piece.length : end;
      if (text !== null && text.length + stop - at > maxLength) text = null;
      if (text !== null) {
        // Looked at piece by piece: a search in the whole text would first join its megabytes, in one long pause.
        const part = piece.toString("latin1", at, stop);
        if (part.includes("\\")) throw new UnusualForm();
        text += part;
      }
      at = stop;
      if (end === -1) continue;
      at++;
      return text;
    }
  }

  function* entries(kind: EntryKind): Generator<undefined, VaultEntry[], Buffer> {
    const found: VaultEntry[] = [];
    yield* more();
    if (piece[at] !== 0x7b) return found;
    for (;;) {
      yield* literal('{"id":"');
      const id = yield* string(LONGEST_TEXT);
      if (id === null || !/^[\w-]*$/.test(id)) throw new UnusualForm();
      yield* literal(',"ciphertext":"');
      const ciphertext = (yield* string(kept.entries || kept.look ? LONGEST_TEXT : 0)) ?? "";
      yield* literal("}");
      if (head) kept.look?.({ id, ciphertext }, head, kind);
      found.push({ id, ciphertext: kept.entries ? ciphertext : "" });
      yield* more();
      if (piece[at] !== COMMA) return found;
      at++;
    }
  }

  function* readHead(): Generator<undefined, VaultHead, Buffer> {
    let seen: Buffer = Buffer.alloc(0);
    for (;;) {
      yield* more();
      seen = seen.length === 0 ? piece : Buffer.concat([seen, piece]);
      const end = seen.indexOf(HEAD_END);
      if (end === -1) {
        if (!seen.subarray(0, 18).equals(Buffer.from('{"layoutVersion":1'))) throw new UnusualForm();
        at = piece.length;
        // The piece's memory is used again, so what is kept of it must be a copy.
        if (seen === piece) seen = Buffer.from(piece);
        continue;
      }
      const text = `${seen.toString("utf8", 0, end)}}`;
      let value: unknown;
      try {
        value = JSON.parse(text);
      } catch {
        throw new UnusualForm();
      }
      const checked = canonicalHead(checkEnvelope({ ...(value as object), bundles: [], factDeltas: [] }));
      if (JSON.stringify(checked) !== text) throw new UnusualForm();
      places.headEnd = end;
      at = end + HEAD_END.length - base;
      return checked;
    }
  }

  function* read(): Generator<undefined, VaultEnvelope, Buffer> {
    head = yield* readHead();
    const bundles = yield* entries("bundles");
    places.bundlesEnd = base + at;
    places.bundleCount = bundles.length;
    yield* literal('],"factDeltas":[');
    const factDeltas = yield* entries("factDeltas");
    places.factsEnd = base + at;
    places.factCount = factDeltas.length;
    yield* literal('],"indexBlob":');
    yield* more();
    places.indexStart = base + at;
    let indexBlob: string | null = null;
    if (piece[at] === QUOTE) {
      at++;
      hasIndex = true;
      indexBlob = yield* string(kept.indexLength);
    } else yield* literal("null");
    places.indexEnd = base + at;
    const vault = { ...head, bundles, factDeltas, indexBlob };
    if (kept.vaultOnly) return vault;
    yield* literal("}");
    if (at !== piece.length) throw new UnusualForm();
    return vault;
  }

  const reading = read();
  let step = reading.next();
  return {
    places,
    get head() {
      return head;
    },
    get hasIndex() {
      return hasIndex;
    },
    get isDone() {
      return step.done === true;
    },
    feed(next) {
      if (step.done) throw new UnusualForm();
      step = reading.next(next);
    },
    finish() {
      if (step.done) return step.value;
      throw new UnusualForm();
    },
  };
}
