/**
 * What left this computer. The network layer itself feeds the list, so no caller can forget to. The file holds
 * where a request went and never what it said. A poll gets one line a day there, which says that it stands for more.
 */
import { randomUUID } from "node:crypto";
import { appendFileSync, closeSync, fstatSync, mkdirSync, openSync, readSync } from "node:fs";
import { dirname } from "node:path";
import { isRecord, parseJson } from "#common/normalise.ts";
import { isPoll, isRepeatedPoll } from "#common/traceEntries.ts";
import type { TraceLedger, TraceLedgerEntry } from "#node/traceRequests.ts";
import type { EmitEvent } from "../bridge/eventBus.ts";

export type { Plane, TraceLedger, TraceLedgerEntry } from "#node/traceRequests.ts";

const LIMIT = 500;
/** So many more lines are read back than entries are kept, since the lines of a poll become one entry. */
const LINES_PER_ENTRY = 10;
const BLOCK = 64 * 1024;

/** The file grows for ever, so it is read from its end. */
function lastLines(filePath: string, count: number): { lines: string[]; isTorn: boolean } {
  const file = openSync(filePath, "r");
  try {
    let at = fstatSync(file).size;
    let tail = Buffer.alloc(0);
    let ends = 0;
    while (at > 0 && ends <= count) {
      const block = Buffer.alloc(Math.min(BLOCK, at));
      at -= block.length;
      readSync(file, block, 0, block.length, at);
      for (const byte of block) if (byte === 0x0a) ends++;
      tail = Buffer.concat([block, tail]);
    }
    const lines = tail.toString("utf8").split("\n");
    const isTorn = lines.pop() !== "";
    return { lines: lines.slice(-count), isTorn };
  } finally {
    closeSync(file);
  }
}

const dayOf = ({ timestamp }: TraceLedgerEntry) => String(timestamp).slice(0, 10);

function asEntry(line: string): TraceLedgerEntry[] {
  const entry = parseJson(line);
  if (!isRecord(entry) || typeof entry.id !== "string" || typeof entry.summary !== "string") return [];
  const { id, timestamp, destination, plane, summary } = entry as unknown as TraceLedgerEntry;
  return [{ id, timestamp, destination, plane, summary }];
}

export interface TraceLedgerOptions {
  /** Without it the list lasts as long as the process. */
  readonly filePath?: string;
  readonly emit?: EmitEvent;
  readonly now?: () => string;
  readonly limit?: number;
}

export function createTraceLedger({
  filePath,
  emit = () => undefined,
  now = () => new Date().toISOString(),
  limit = LIMIT,
}: TraceLedgerOptions = {}): TraceLedger & { forgetPreviews(): void } {
  const entries: TraceLedgerEntry[] = [];
  /** Answers the earlier entry of the same poll, whose place this one takes. */
  function add(entry: TraceLedgerEntry): TraceLedgerEntry | undefined {
    const repeated = isPoll(entry) ? entries.findLastIndex((earlier) => isRepeatedPoll(earlier, entry)) : -1;
    const [replaced] = repeated >= 0 ? entries.splice(repeated, 1) : [];
    entries.push(entry);
    if (entries.length > limit) entries.shift();
    return replaced;
  }
  /** A line that was cut off must not swallow the next one. */
  let isTorn = false;
  if (filePath !== undefined) {
    try {
      const stored = lastLines(filePath, limit * LINES_PER_ENTRY);
      for (const entry of stored.lines.flatMap(asEntry)) add(entry);
      isTorn = stored.isTorn;
    } catch {
      // Nothing has been recorded yet, or nothing can be read.
    }
  }

  function append(entry: TraceLedgerEntry): void {
    if (filePath === undefined) return;
    const fields = isPoll(entry) ? { ...entry, repeats: "not listed again on this day" } : entry;
    const line = `${isTorn ? "\n" : ""}${JSON.stringify(fields)}\n`;
    isTorn = true;
    mkdirSync(dirname(filePath), { recursive: true, mode: 0o700 });
    appendFileSync(filePath, line, { mode: 0o600 });
    isTorn = false;
  }

  /** A full disk or a window that is gone must not keep a request from being sent. */
  function attempt(step: () => void): void {
    try {
      step();
    } catch {}
  }

  return {
    record({ destination, plane, summary, preview }) {
      const written = { id: randomUUID(), timestamp: now(), destination, plane, summary };
      const entry = { ...written, ...(preview && { preview }) };
      const replaced = add(entry);
      if (!replaced || dayOf(replaced) !== dayOf(entry)) attempt(() => append(written));
      attempt(() => emit("system.traceEntryAdded", { ...entry }));
      return entry;
    },
    complete(id, status) {
      const at = entries.findLastIndex((entry) => entry.id === id);
      const entry = entries[at];
      if (entry) entries[at] = { ...entry, status };
    },
    /** For the next user of the window, who may see where requests went, but not what another one has asked. */
    forgetPreviews() {
      for (const [at, { preview: _, ...entry }] of entries.entries()) entries[at] = entry;
    },
    list: ({ limit: wanted = 100 } = {}) =>
      entries
        .slice(Math.max(0, entries.length - wanted))
        .reverse()
        .map((entry) => ({ ...entry })),
  };
}
