/**
 * Texts in which several people write at once. Each letter is known by its writer and its number, so it keeps its
 * neighbours whatever arrives beside it, also where two people write the same words. What somebody writes in one go
 * stays in one piece.
 */
import { isEqual, listEdits } from "./edits.ts";

/** Letters that a page wrote one after the other: its id, the first one's number, and how many they are. */
export type Stretch = readonly [writer: string, first: number, count: number];

export interface Words {
  readonly text: string;
  readonly letters: readonly Stretch[];
}

/** A page, and how many letters it has written. */
export interface Writer {
  readonly id: string;
  written: number;
}

const COUNT_MAX = 2 ** 32;
/** Keeps a merge short whatever somebody sends. */
const STRETCHES_MAX = 2_000;

function isStretch(value: unknown): value is Stretch {
  if (!Array.isArray(value) || value.length !== 3) return false;
  const [writer, first, count] = value;
  const isCounted = Number.isInteger(first) && first >= 0 && Number.isInteger(count) && count > 0;
  return typeof writer === "string" && writer.length <= 64 && isCounted && first + count < COUNT_MAX;
}

/** Nobody writes a letter twice. */
function areApart(letters: readonly Stretch[]): boolean {
  const sorted = letters.toSorted(([one, first], [other, second]) =>
    one === other ? first - second : one < other ? -1 : 1,
  );
  return sorted.every(([writer, first], at) => {
    const [previous, start, count] = sorted[at - 1] ?? [];
    return previous !== writer || (start ?? 0) + (count ?? 0) <= first;
  });
}

/** The letters come from other people's browsers. A text without its own, or with too many pieces, counts as written at once. */
export function readWords(text: string, letters: unknown): Words {
  const isKnown =
    Array.isArray(letters) &&
    letters.length <= STRETCHES_MAX &&
    letters.every(isStretch) &&
    areApart(letters);
  const count = isKnown ? letters.reduce((sum, [, , length]: Stretch) => sum + length, 0) : -1;
  if (count === text.length) return { text, letters: letters as Stretch[] };
  return { text, letters: text ? [["", 0, text.length]] : [] };
}

function join(stretches: readonly Stretch[]): Stretch[] {
  const joined: Stretch[] = [];
  for (const [writer, first, count] of stretches) {
    const last = joined.at(-1);
    if (last?.[0] === writer && last[1] + last[2] === first)
      joined[joined.length - 1] = [writer, last[1], last[2] + count];
    else joined.push([writer, first, count]);
  }
  return joined;
}

/** Where each stretch of a text ends: a merge looks many of them up. */
const knownEnds = new WeakMap<readonly Stretch[], readonly number[]>();

function endsOf(letters: readonly Stretch[]): readonly number[] {
  let length = 0;
  const ends = knownEnds.get(letters) ?? letters.map(([, , count]) => (length += count));
  knownEnds.set(letters, ends);
  return ends;
}

/** The first in ascending order that lies behind a place, or else their number. */
function findBehind(place: number, count: number, endOf: (at: number) => number): number {
  let [low, high] = [0, count];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (endOf(middle) <= place) low = middle + 1;
    else high = middle;
  }
  return low;
}

function slice(letters: readonly Stretch[], from: number, to: number): Stretch[] {
  const ends = endsOf(letters);
  const sliced: Stretch[] = [];
  for (let at = findBehind(from, ends.length, (one) => ends[one] ?? 0); at < letters.length; at++) {
    const [writer, first, count] = letters[at] as Stretch;
    const begin = (ends[at] ?? 0) - count;
    if (begin >= to) break;
    const [start, end] = [Math.max(from, begin), Math.min(to, begin + count)];
    if (start < end) sliced.push([writer, first + start - begin, end - start]);
  }
  return sliced;
}

/** What was typed ends at the caret, which tells one "l" of "hello" from the other. */
function findTyped(from: string, to: string, caret: number) {
  const end = from.length - (to.length - caret);
  if (end < 0 || caret > to.length || from.slice(end) !== to.slice(caret)) return undefined;
  let start = 0;
  while (start < Math.min(end, caret) && from[start] === to[start]) start++;
  if (start > 0 && /[\ud800-\udbff]/.test(from[start - 1] ?? "")) start--;
  return [{ start, end, toStart: start, toEnd: caret }];
}

/** The words after their writer has changed them to the text. */
export function writeWords(words: Words, text: string, writer: Writer, caret?: number): Words {
  const edits = (caret !== undefined && findTyped(words.text, text, caret)) || listEdits(words.text, text);
  const letters: Stretch[] = [];
  let at = 0;
  for (const { start, end, toStart, toEnd } of edits) {
    letters.push(...slice(words.letters, at, start));
    if (toEnd > toStart) letters.push([writer.id, writer.written, toEnd - toStart]);
    writer.written += toEnd - toStart;
    at = end;
  }
  return { text, letters: join([...letters, ...slice(words.letters, at, words.text.length)]) };
}

/** Letters that lie side by side in one text, and where the first of them lies in another, if they do there too. */
interface Piece {
  readonly stretch: Stretch;
  readonly at: number;
  readonly place: number | undefined;
}

/** Looks up the letters of one text in others. */
function createFinder(letters: readonly Stretch[]) {
  const runs = new Map<string, { first: number; end: number; place: number }[]>();
  let length = 0;
  for (const [writer, first, count] of letters) {
    const own = runs.get(writer) ?? [];
    runs.set(writer, own);
    own.push({ first, end: first + count, place: length });
    length += count;
  }
  for (const own of runs.values()) own.sort((one, other) => one.first - other.first);

  /** The run that holds the letter, or else the next one. */
  const findRun = (own: { first: number; end: number; place: number }[], letter: number) =>
    own[findBehind(letter, own.length, (at) => own[at]?.end ?? 0)];

  return function locate(others: readonly Stretch[], start = 0): Piece[] {
    const pieces: Piece[] = [];
    let at = start;
    for (const [writer, first, count] of others) {
      const [own, end] = [runs.get(writer) ?? [], first + count];
      for (let letter = first; letter < end; ) {
        const run = findRun(own, letter);
        const isHeld = run !== undefined && run.first <= letter;
        const next = Math.min(end, (isHeld ? run.end : run?.first) ?? end);
        const place = isHeld ? run.place + letter - run.first : undefined;
        pieces.push({ stretch: [writer, letter, next - letter], at, place });
        at += next - letter;
        letter = next;
      }
    }
    return pieces;
  };
}

/** Behind what else the writer of the letter before this place has added there. The pieces are all of the text's. */
function passContinuation(place: number, { letters }: Words, pieces: readonly Piece[]): number {
  const [neighbour] = slice(letters, place - 1, place)[0] ?? [];
  let end = place;
  for (const { stretch, at, place: oldPlace } of pieces)
    if (at === end && oldPlace === undefined && stretch[0] === neighbour) end += stretch[2];
  return end;
}

/** Where the end of a selection lies after the text has changed: behind the letter that it lay behind. */
export function moveEnd(end: number, from: Words, to: Words): number {
  const pieces = createFinder(to.letters)(slice(from.letters, 0, end));
  const last = pieces.findLast(({ place }) => place !== undefined);
  return last ? (last.place ?? 0) + last.stretch[2] : 0;
}

/**
 * Where a caret stands after the text has changed. It stays behind the same letter, and passes what the writer of that
 * letter has added there: whoever types next would cut their word in two.
 */
export function moveCaret(caret: number, from: Words, to: Words): number {
  const place = moveEnd(caret, from, to);
  return passContinuation(place, to, createFinder(from.letters)(to.letters));
}

/** Both sides' changes of one text. Undefined when the letters of the three don't belong together. */
export function mergeWords(before: Words, theirs: Words, mine: Words): Words | undefined {
  if (before.text === theirs.text && isEqual(before.letters, theirs.letters)) return mine;
  const [inOld, inTheirs, inMine] = [before, theirs, mine].map(({ letters }) => createFinder(letters)) as [
    ReturnType<typeof createFinder>,
    ReturnType<typeof createFinder>,
    ReturnType<typeof createFinder>,
  ];
  const [theirPieces, myPieces] = [inOld(theirs.letters), inOld(mine.letters)];
  const isSame = (text: string, other: string) => (piece: Piece) =>
    piece.place === undefined ||
    other.startsWith(text.slice(piece.at, piece.at + piece.stretch[2]), piece.place);
  const belongTogether =
    theirPieces.every(isSame(theirs.text, before.text)) &&
    myPieces.every(isSame(mine.text, before.text)) &&
    inTheirs(mine.letters).every(isSame(mine.text, theirs.text));
  if (!belongTogether) return undefined;

  /** What both have exchanged for the same comes once. */
  function isDoubled(added: string, at: number, place: number): boolean {
    const left = inOld(slice(mine.letters, at - 1, at))[0]?.place ?? -1;
    const replaced = slice(before.letters, left + 1, left + 2);
    const isGone = (locate: typeof inMine) => locate(replaced)[0]?.place === undefined;
    const isNew = inOld(slice(theirs.letters, place, place + added.length)).every(
      (piece) => piece.place === undefined,
    );
    return (
      replaced.length > 0 &&
      isGone(inMine) &&
      isGone(inTheirs) &&
      isNew &&
      theirs.text.startsWith(added, place)
    );
  }

  const parts: Words[] = [];
  let reached = 0;
  /** Takes over the others' text up to a place, without what was removed here. */
  function keepTo(end: number): void {
    if (end <= reached) return;
    for (const { stretch, at, place: oldPlace } of inOld(slice(theirs.letters, reached, end), reached))
      for (const piece of inMine([stretch], at))
        if (piece.place !== undefined || oldPlace === undefined)
          parts.push({
            text: theirs.text.slice(piece.at, piece.at + piece.stretch[2]),
            letters: [piece.stretch],
          });
    reached = end;
  }

  let place = 0;
  for (const { stretch, at, place: oldPlace } of myPieces) {
    for (const piece of inTheirs([stretch], at)) {
      if (piece.place !== undefined) place = piece.place + piece.stretch[2];
      if (piece.place !== undefined || oldPlace !== undefined) continue;
      const text = mine.text.slice(piece.at, piece.at + piece.stretch[2]);
      const [neighbour] = slice(theirs.letters, place - 1, place)[0] ?? [];
      if (neighbour !== stretch[0]) place = passContinuation(place, theirs, theirPieces);
      if (isDoubled(text, piece.at, place)) continue;
      keepTo(place);
      parts.push({ text, letters: [piece.stretch] });
    }
  }
  keepTo(theirs.text.length);
  return {
    text: parts.map(({ text }) => text).join(""),
    letters: join(parts.flatMap(({ letters }) => letters)),
  };
}
