/**
 * Brings together what two people made of one field at the same time, so that a text or a list keeps the words of
 * both. Each side is an edit of what its author saw.
 */
import * as Y from "yjs";

/** The fields in which people write. Any other, such as a colour, has one value, and the later one wins. */
const WRITTEN_FIELDS = new Set(["text", "code", "prompt", "label", "items", "comments"]);

const isEqual = (one: unknown, other: unknown) =>
  one === other ||
  (typeof one === "object" && typeof other === "object" && JSON.stringify(one) === JSON.stringify(other));
const isText = (value: unknown): value is string => typeof value === "string";
const isTrailSurrogate = (unit: unknown) => isText(unit) && /^[\udc00-\udfff]$/.test(unit);

/** What differs between two texts or lists: from `start` to the end of each. It never cuts a character in two. */
export function findChangedSpan(from: ArrayLike<unknown>, to: ArrayLike<unknown>) {
  let start = 0;
  while (start < Math.min(from.length, to.length) && isEqual(from[start], to[start])) start++;
  if (start > 0 && (isTrailSurrogate(from[start]) || isTrailSurrogate(to[start]))) start--;
  let [fromEnd, toEnd] = [from.length, to.length];
  while (fromEnd > start && toEnd > start && isEqual(from[fromEnd - 1], to[toEnd - 1])) {
    fromEnd--;
    toEnd--;
  }
  if (isTrailSurrogate(from[fromEnd]) && isTrailSurrogate(to[toEnd])) {
    fromEnd++;
    toEnd++;
  }
  return { start, fromEnd, toEnd };
}

const toEntry = (value: unknown) => (isText(value) ? new Y.Text(value) : value);

function editText(text: Y.Text, from: string, to: string): void {
  const { start, fromEnd, toEnd } = findChangedSpan(from, to);
  text.delete(start, fromEnd - start);
  text.insert(start, to.slice(start, toEnd));
}

/** Items that were written anew stay the same items, so that two people can write in one. */
function editList(list: Y.Array<unknown>, from: readonly unknown[], to: readonly unknown[]): void {
  const { start, fromEnd, toEnd } = findChangedSpan(from, to);
  let at = start;
  for (; at < Math.min(fromEnd, toEnd); at++) {
    const [entry, before, after] = [list.get(at), from[at], to[at]];
    if (entry instanceof Y.Text && isText(before) && isText(after)) editText(entry, before, after);
    else if (!isEqual(before, after)) {
      list.delete(at);
      list.insert(at, [toEntry(after)]);
    }
  }
  list.delete(at, fromEnd - at);
  list.insert(at, to.slice(at, toEnd).map(toEntry));
}

/** Page and service come to the same result, since the authors' numbers are fixed. */
function mergeLists(before: readonly unknown[], theirs: readonly unknown[], mine: readonly unknown[]) {
  const [origin, ...sides] = [before, theirs, mine].map((_, author) => {
    const document = new Y.Doc();
    document.clientID = author + 1;
    return document;
  });
  const listOf = (document: Y.Doc) => document.getArray("list");
  listOf(origin as Y.Doc).insert(0, before.map(toEntry));
  const state = Y.encodeStateAsUpdate(origin as Y.Doc);
  for (const [side, edited] of [theirs, mine].entries()) {
    const document = sides[side] as Y.Doc;
    Y.applyUpdate(document, state);
    document.transact(() => editList(listOf(document), before, edited));
    Y.applyUpdate(origin as Y.Doc, Y.encodeStateAsUpdate(document));
  }
  return listOf(origin as Y.Doc).toJSON() as unknown[];
}

export function mergeField(name: string, before: unknown, theirs: unknown, mine: unknown): unknown {
  if (isEqual(before, mine)) return theirs;
  if (isEqual(before, theirs) || isEqual(theirs, mine) || !WRITTEN_FIELDS.has(name)) return mine;
  const versions = [before, theirs, mine];
  if (versions.every(isText)) return mergeLists([before], [theirs], [mine])[0];
  if (versions.every(Array.isArray))
    return mergeLists(before as unknown[], theirs as unknown[], mine as unknown[]);
  return mine;
}
