/** Reads a write-ahead log as SQLite would, without opening the database beside it. */
import { closeSync, fstatSync, openSync, readFileSync, readSync } from "node:fs";

const HEAD_SIZE = 32;
const FRAME_HEAD_SIZE = 24;
/** Its last bit says in which byte order the sums are made. */
const MAGIC = 0x377f0682;

type Sums = readonly [number, number];

function addSums([first, second]: Sums, words: Buffer, isBigEndian: boolean): Sums {
  for (let at = 0; at < words.length; at += 8) {
    first = (first + second + (isBigEndian ? words.readUInt32BE(at) : words.readUInt32LE(at))) >>> 0;
    second = (second + first + (isBigEndian ? words.readUInt32BE(at + 4) : words.readUInt32LE(at + 4))) >>> 0;
  }
  return [first, second];
}

interface Changes {
  readonly pageSize: number;
  /** How many pages the database has after them. */
  readonly pageCount: number;
  readonly pages: ReadonlyMap<number, Buffer>;
}

/** What the log's finished transactions leave of each page, or nothing where SQLite would find no transaction either. */
function readChanges(log: Buffer): Changes | undefined {
  if (log.length < HEAD_SIZE || (log.readUInt32BE(0) & ~1) !== MAGIC) return undefined;
  const isBigEndian = (log.readUInt32BE(0) & 1) === 1;
  const pageSize = log.readUInt32BE(8);
  const salts = log.subarray(16, 24);
  let sums = addSums([0, 0], log.subarray(0, 24), isBigEndian);
  const areSumsAt = (at: number) => log.readUInt32BE(at) === sums[0] && log.readUInt32BE(at + 4) === sums[1];
  if (pageSize < 512 || pageSize % 8 !== 0 || !areSumsAt(24)) return undefined;

  let pageCount = 0;
  const pages = new Map<number, Buffer>();
  let unfinished: [number, Buffer][] = [];
  const frameSize = FRAME_HEAD_SIZE + pageSize;
  for (let at = HEAD_SIZE; at + frameSize <= log.length; at += frameSize) {
    const page = log.subarray(at + FRAME_HEAD_SIZE, at + frameSize);
    sums = addSums(addSums(sums, log.subarray(at, at + 8), isBigEndian), page, isBigEndian);
    // What follows is left over from before the log began anew, or was cut off.
    if (!salts.equals(log.subarray(at + 8, at + 16)) || !areSumsAt(at + 16)) break;
    unfinished.push([log.readUInt32BE(at), page]);
    const countAfterwards = log.readUInt32BE(at + 4);
    if (countAfterwards === 0) continue;
    pageCount = countAfterwards;
    for (const [number, content] of unfinished) pages.set(number, content);
    unfinished = [];
  }
  return pageCount > 0 ? { pageSize, pageCount, pages } : undefined;
}

/** Whether the database holds all that its log would write into it: then the log can do no harm, wherever it comes from. */
export function isWrittenBack(databaseFile: string, logFile: string): boolean {
  const changes = readChanges(readFileSync(logFile));
  if (!changes) return true;
  const { pageSize, pageCount, pages } = changes;
  const database = openSync(databaseFile, "r");
  try {
    if (fstatSync(database).size !== pageCount * pageSize) return false;
    const stored = Buffer.alloc(pageSize);
    for (const [number, page] of pages) {
      if (number > pageCount) continue;
      readSync(database, stored, 0, pageSize, (number - 1) * pageSize);
      if (!stored.equals(page)) return false;
    }
    return true;
  } finally {
    closeSync(database);
  }
}
