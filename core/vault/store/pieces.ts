/**
 * The vault file piece by piece, since a large one is longer than a text may be: as it is read, as it is written
 * whole, and as the old file with a change worked in.
 */
import type { FileHandle } from "node:fs/promises";
import { toBase64 } from "#node/sodium.ts";
import type { VaultEntry, VaultEnvelope } from "../types.ts";
import { canonical, canonicalHead, type VaultControl, type VaultHead } from "./envelope.ts";
import { type EntryKind, IDS_ONLY, type Places, type Scan, startScan } from "./scan.ts";

/** What a change adds or replaces; the rest of the file stays as it is. */
export interface VaultEdit {
  control?: VaultControl;
  bundles?: VaultEntry[];
  factDeltas?: VaultEntry[];
  /** The sealed index itself, which may be too long for a text. */
  indexBlob?: Buffer | string | null;
}

const PIECE = 1 << 20;

/** Has the next item made while the caller still works on this one. */
export async function* ahead<T>(source: AsyncGenerator<T, void>): AsyncGenerator<T, void> {
  const request = () => {
    const item = source.next();
    // Heard of when the item is asked for; until then a failure is no unhandled one.
    item.catch(() => undefined);
    return item;
  };
  let next = request();
  try {
    for (let item = await next; !item.done; item = await next) {
      next = request();
      yield item.value;
    }
  } finally {
    await next.catch(() => undefined);
    await source.return();
  }
}

/** Each piece's memory is used again for the third one after it: one is written, one scanned, one read. */
export async function* readPieces(file: FileHandle): AsyncGenerator<Buffer, void> {
  const memory: Buffer[] = [];
  try {
    // Most vaults are small, and large memory for each of them keeps the garbage collector busy. The byte more
    // than the file has leaves the last read short.
    const length = Math.min(PIECE, (await file.stat()).size + 1);
    for (let turn = 0, at = 0; ; turn++) {
      const into = memory[turn % 3] ?? Buffer.allocUnsafeSlow(length);
      memory[turn % 3] = into;
      const { bytesRead } = await file.read(into, 0, length, at);
      at += bytesRead;
      if (bytesRead > 0) yield into.subarray(0, bytesRead);
      if (bytesRead < length) return;
    }
  } finally {
    await file.close();
  }
}

const bytes = (text: string) => Buffer.from(text, "utf8");
const listed = (entries: readonly VaultEntry[]) => entries.map((entry) => JSON.stringify(entry)).join(",");
const headText = (head: VaultHead) => JSON.stringify(canonicalHead(head)).slice(0, -1);

/** An export of the vault has the sealed pieces of a history behind it. Earlier versions pass over them. */
export async function* writePieces(
  envelope: VaultEnvelope,
  history: AsyncIterable<string> | Iterable<string> = [],
): AsyncGenerator<Buffer, void> {
  const { bundles, factDeltas, indexBlob } = canonical(envelope);
  let text = headText(envelope);
  for (const [name, entries] of Object.entries({ bundles, factDeltas })) {
    text += `,"${name}":[`;
    for (const [index, entry] of entries.entries()) {
      text += (index === 0 ? "" : ",") + JSON.stringify(entry);
      if (text.length < PIECE) continue;
      yield bytes(text);
      text = "";
    }
    text += "]";
  }
  yield bytes(`${text},"indexBlob":`);
  yield bytes(JSON.stringify(indexBlob));
  let before = ',"history":[';
  for await (const sealed of history) {
    yield bytes(`${before}"${sealed}"`);
    before = ",";
  }
  yield bytes(before === "," ? "]}" : "}");
}

/** The file with each entry as `change` returns it, one at a time: the whole may be larger than the memory. */
export async function* replaced(
  source: AsyncGenerator<Buffer, void>,
  indexLength: number,
  change: (entry: VaultEntry, kind: EntryKind) => VaultEntry,
): AsyncGenerator<Buffer, void> {
  let text = "";
  let place: EntryKind | undefined;
  const moveTo = (kind: EntryKind, head: VaultHead) => {
    if (place === undefined) text += `${headText(head)},"bundles":[`;
    if (place !== "factDeltas" && kind === "factDeltas") text += `],"factDeltas":[`;
    const isFirst = place !== kind;
    place = kind;
    return isFirst;
  };
  const scan = startScan({
    ...IDS_ONLY,
    indexLength,
    look(entry, head, kind) {
      const isFirst = moveTo(kind, head);
      text += (isFirst ? "" : ",") + JSON.stringify(change(entry, kind));
    },
  });
  for await (const piece of source) {
    scan.feed(piece);
    if (text.length < PIECE) continue;
    yield bytes(text);
    text = "";
  }
  const vault = scan.finish();
  moveTo("factDeltas", vault);
  yield bytes(`${text}],"indexBlob":`);
  yield bytes(`${JSON.stringify(vault.indexBlob)}}`);
}

/** In groups of three bytes, which make four characters each. */
const BASE64_PIECE = 3 * 65_536;

function* indexText(indexBlob: Buffer | string | null): Generator<Buffer> {
  if (!Buffer.isBuffer(indexBlob)) return yield bytes(JSON.stringify(indexBlob));
  yield bytes('"');
  for (let at = 0; at < indexBlob.length; at += BASE64_PIECE)
    yield bytes(toBase64(indexBlob.subarray(at, at + BASE64_PIECE)));
  yield bytes('"');
}

/** The old file's pieces with the edit worked in, each change as soon as the scan has found its place. */
export async function* edited(
  first: Buffer,
  rest: AsyncGenerator<Buffer, void>,
  scan: Scan,
  edit: VaultEdit,
): AsyncGenerator<Buffer, void> {
  const { places } = scan;
  const appended = (entries: VaultEntry[] = [], before = 0) =>
    entries.length === 0 ? [] : [bytes((before === 0 ? "" : ",") + listed(entries))];
  /** In the order of the file: the old text between two places gives way to the new one. */
  const changes: { from: keyof Places; until: keyof Places; text: () => Iterable<Buffer> }[] = [
    { from: "bundlesEnd", until: "bundlesEnd", text: () => appended(edit.bundles, places.bundleCount) },
    { from: "factsEnd", until: "factsEnd", text: () => appended(edit.factDeltas, places.factCount) },
  ];
  const { indexBlob } = edit;
  if (indexBlob !== undefined) {
    changes.push({ from: "indexStart", until: "indexEnd", text: () => indexText(indexBlob) });
  }
  /** Place in the old file of the piece at hand, and the place up to which the old text is dealt with. */
  let base = 0;
  let done = 0;
  let replacing = false;
  if (edit.control && scan.head) {
    yield bytes(headText({ ...scan.head, ...edit.control }));
    done = places.headEnd ?? 0;
  }
  for (let piece = first; ; ) {
    const end = base + piece.length;
    for (let change = changes[0]; change !== undefined; change = changes[0]) {
      const from = places[change.from];
      const until = places[change.until];
      if (from === undefined) break;
      if (!replacing) {
        yield piece.subarray(done - base, from - base);
        yield* change.text();
      }
      replacing = until === undefined;
      done = until ?? end;
      if (replacing) break;
      changes.shift();
    }
    if (done < end) yield piece.subarray(done - base);
    done = base = end;
    const next = await rest.next();
    if (next.done) break;
    piece = next.value;
    scan.feed(piece);
  }
  scan.finish();
}
