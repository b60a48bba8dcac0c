/** The notes and tasks of a whiteboard, and how they stand in its shared document: as JSON text under their id. */
import type * as Y from "yjs";
import { isRecord } from "#common/normalise.ts";
import { readWords, type Words } from "#common/people/letters.ts";

export interface DesktopWhiteboardBlock {
  readonly id: string;
  readonly type: "note" | "task";
  readonly title: string;
  readonly content: string;
  /** In pixels from the canvas's corner. */
  readonly x: number;
  readonly y: number;
  /** Who wrote which letters of the texts. Earlier versions left none. */
  readonly letters?: Readonly<Partial<Record<WrittenField, Words["letters"]>>>;
}

export type WrittenField = "title" | "content";

export const wordsOf = ({ letters, ...block }: DesktopWhiteboardBlock, field: WrittenField): Words =>
  readWords(block[field], letters?.[field]);

export const TITLE_MAX = 255;
/** However it is written, one block stays far below what one bridge call carries. */
export const CONTENT_MAX = 20_000;
export const BLOCKS_MAX = 500;
export const X_MAX = 2000;
export const Y_MAX = 1200;
const CORNER = 24;

const cut = (value: unknown, length: number) => (typeof value === "string" ? value.slice(0, length) : "");
function place(value: unknown, max: number): number {
  const number = Number(value);
  return Number.isFinite(number) ? Math.min(max, Math.max(0, number)) : CORNER;
}

export function normalizeWhiteboardBlock(value: unknown): DesktopWhiteboardBlock | undefined {
  const { id, type, title, content, x, y, letters } = (value ?? {}) as Record<string, unknown>;
  if (typeof id !== "string") return undefined;
  return {
    id: id.slice(0, 80),
    type: type === "task" ? "task" : "note",
    title: cut(title, TITLE_MAX),
    content: cut(content, CONTENT_MAX),
    x: place(x, X_MAX),
    y: place(y, Y_MAX),
    ...(isRecord(letters) && { letters }),
  };
}

/** A block's room with the space around it. */
const CELL = { width: 272, height: 216 };
const COLUMNS = 4;

/** The first place, row by row, that no other block lies on. */
function freePlace(others: readonly Pick<DesktopWhiteboardBlock, "x" | "y">[]) {
  for (let cell = 0; ; cell++) {
    const x = CORNER + (cell % COLUMNS) * CELL.width;
    const y = CORNER + Math.floor(cell / COLUMNS) * CELL.height;
    if (y > Y_MAX) return { x: CORNER, y: CORNER };
    const isTaken = others.some(
      (other) => Math.abs(other.x - x) < CELL.width && Math.abs(other.y - y) < CELL.height,
    );
    if (!isTaken) return { x, y };
  }
}

/** How far a block stands out from the one that it lies on, so that both titles can be read. */
const STEP = { x: 24, y: 56 };

/**
 * Where each block is drawn. Two people who add one at the same time, or while offline, have found the same place free,
 * and the upper one would hide the other. On a full board all new ones lie in one pile, which goes on at the other edge.
 */
export function spreadPiles(blocks: readonly Pick<DesktopWhiteboardBlock, "x" | "y">[]) {
  const heights = new Map<string, number>();
  return blocks.map(({ x, y }) => {
    const below = heights.get(`${x} ${y}`) ?? 0;
    heights.set(`${x} ${y}`, below + 1);
    return { left: (x + below * STEP.x) % (X_MAX + 1), top: (y + below * STEP.y) % (Y_MAX + 1) };
  });
}

export const newWhiteboardBlock = (
  type: DesktopWhiteboardBlock["type"],
  others: readonly DesktopWhiteboardBlock[] = [],
): DesktopWhiteboardBlock => ({
  id: crypto.randomUUID(),
  type,
  title: type === "task" ? "New task" : "New note",
  content: "",
  ...freePlace(others),
});

export function parseBlock(text: unknown): DesktopWhiteboardBlock | undefined {
  try {
    return normalizeWhiteboardBlock(JSON.parse(text as string));
  } catch {
    return undefined;
  }
}

/**
 * Reads the blocks when they are drawn. A key press anywhere changes one of them, so only what has changed since the
 * last drawing is parsed, and a block that stays in its place leaves the order alone.
 */
export function createBlockReader(map: Y.Map<string>) {
  const parsed = new Map<string, DesktopWhiteboardBlock | undefined>();
  const changed = new Set(map.keys());
  map.observe(({ keysChanged }) => {
    for (const key of keysChanged) changed.add(key as string);
  });
  let shown: DesktopWhiteboardBlock[] = [];

  function replaceInPlace(key: string): boolean {
    const before = parsed.get(key);
    const at = before ? shown.indexOf(before) : -1;
    const after = map.has(key) ? parseBlock(map.get(key)) : undefined;
    if (!before || !after || at < 0 || before.x !== after.x || before.y !== after.y) return false;
    parsed.set(key, after);
    shown = shown.with(at, after);
    return true;
  }

  return function read(): readonly DesktopWhiteboardBlock[] {
    const moved = [...changed].filter((key) => !replaceInPlace(key));
    changed.clear();
    if (moved.length === 0) return shown;

    for (const key of moved) parsed.delete(key);
    shown = [];
    for (const [key, text] of map.entries()) {
      if (!parsed.has(key)) parsed.set(key, parseBlock(text));
      const block = parsed.get(key);
      if (block && shown.length < BLOCKS_MAX) shown.push(block);
    }
    shown.sort((one, other) => one.y - other.y || one.x - other.x);
    return shown;
  };
}
