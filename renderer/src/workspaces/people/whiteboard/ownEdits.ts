/**
 * Of two versions of a block that were written at the same moment, the shared document keeps one. Whose version it drops
 * puts back what they typed themselves, over the version that was kept, so that the words of both stand there.
 */
import * as Y from "yjs";
import { mergeWords, moveCaret, type Words, type Writer, writeWords } from "#common/people/letters.ts";
import { mergeField } from "#common/people/mergeFields.ts";
import { type DesktopWhiteboardBlock, parseBlock, type WrittenField, wordsOf } from "./blocks.ts";

const WRITTEN_FIELDS: readonly WrittenField[] = ["title", "content"];

/** Blocks as they stand in the document. */
interface Edit {
  readonly before: string;
  readonly after: string;
}

export interface Typing {
  /** The block as it was drawn when the user typed. Others may have changed it since. */
  readonly seen?: DesktopWhiteboardBlock;
  /** It stands behind what was typed. */
  readonly caret?: number | undefined;
}

interface History {
  /** What was typed here, one key press each. */
  edits: Edit[];
  /** The block's versions that this participant has seen, and how many of the edits each of them holds. */
  versions: { readonly id: Y.ID; readonly count: number }[];
  /** What was put back at once, as one edit that stands for those from the key's number up to `to`. */
  readonly putBack: Map<number, { readonly to: number; readonly edit: Edit }>;
}

/** Older edits are kept as one. */
const MAX_EDITS = 200;

function joinEdits(edits: readonly Edit[]): Edit[] {
  const joined: Edit[] = [];
  for (const edit of edits) {
    const last = joined.at(-1);
    if (last?.after === edit.before) joined[joined.length - 1] = { before: last.before, after: edit.after };
    else joined.push(edit);
  }
  return joined;
}

/** What was written over a version that is let go gets the edits once more, rather than none. */
function shorten({ edits, versions, putBack }: History): History {
  const half = MAX_EDITS / 2;
  const old = joinEdits(edits.slice(0, half));
  const isKept = (count: number) => count === 0 || count >= half;
  const move = (count: number) => count && count - half + old.length;
  return {
    edits: [...old, ...edits.slice(half)],
    versions: versions
      .filter(({ count }) => isKept(count))
      .map(({ id, count }) => ({ id, count: move(count) })),
    putBack: new Map(
      [...putBack]
        .filter(([from, { to }]) => isKept(from) && to >= half)
        .map(([from, { to, edit }]) => [move(from), { to: move(to), edit }]),
    ),
  };
}

function writeBlock(
  block: DesktopWhiteboardBlock,
  makeWords: (field: WrittenField) => Words | undefined,
): string {
  const words = WRITTEN_FIELDS.flatMap((field) => {
    const made = makeWords(field);
    return made ? [[field, made] as const] : [];
  });
  return JSON.stringify({
    ...block,
    ...Object.fromEntries(words.map(([field, { text }]) => [field, text])),
    letters: Object.fromEntries(words.map(([field, { letters }]) => [field, letters])),
  });
}

/** By the letters where their writers have left them, and otherwise by the texts alone. */
function repeatEdit(text: string, { before, after }: Edit): string {
  const [seen, theirs, mine] = [before, text, after].map(parseBlock);
  if (!seen || !theirs || !mine) return text;
  const names = Object.keys(theirs) as (keyof DesktopWhiteboardBlock)[];
  const merged = Object.fromEntries(
    names.map((name) => [
      name,
      mergeField(
        name === "title" || name === "content" ? "text" : name,
        seen[name],
        theirs[name],
        mine[name],
      ),
    ]),
  ) as unknown as DesktopWhiteboardBlock;
  return writeBlock(merged, (field) =>
    mergeWords(wordsOf(seen, field), wordsOf(theirs, field), wordsOf(mine, field)),
  );
}

/** What was typed in one opening of a board. The next one goes on with it, if not all has arrived. */
export interface Typed {
  readonly histories: Map<string, History>;
  /** The document's id in each opening. */
  readonly clients: Set<number>;
}

export function createOwnEdits(
  document: Y.Doc,
  map: Y.Map<string>,
  { histories, clients }: Typed = { histories: new Map(), clients: new Set() },
) {
  clients.add(document.clientID);
  const writer: Writer = { id: String(document.clientID), written: 0 };
  const currentOf = (key: string) => map._map.get(key);

  /** The newest version that this one was written over, among those that were seen here. */
  function findSeen({ origin }: Y.Item, { versions }: History) {
    for (let id = origin; id; ) {
      const { client, clock } = id;
      const item: unknown = Y.getItem(document.store, id);
      if (!(item instanceof Y.Item)) return undefined;
      // Versions that followed each other are one item once they are written over.
      const seen = versions.findLast(
        (one) => one.id.client === client && one.id.clock <= clock && one.id.clock >= item.id.clock,
      );
      if (seen) return seen;
      id = item.origin;
    }
    return undefined;
  }

  function write(key: string, text: string, history: History): void {
    map.set(key, text);
    const id = currentOf(key)?.lastId;
    if (id) history.versions.push({ id, count: history.edits.length });
    histories.set(key, history.edits.length > MAX_EDITS ? shorten(history) : history);
  }

  /**
   * Puts over a version what it lacks. While others type without a pause, each of their versions lacks all that was typed
   * here meanwhile: to repeat every key press for each of them would freeze the window.
   */
  function preparePutBack(key: string, history: History, count: number, version: string): () => void {
    const { edits, putBack } = history;
    const [to, known] = [edits.length, putBack.get(count)];
    const lacking = known ? [known.edit, ...edits.slice(known.to)] : edits.slice(count);
    const own = joinEdits(lacking);
    const text = own.reduce(repeatEdit, version);
    // Before any of it: the next version may lack words that this one has, and have some that were deleted here.
    const undo = (later: string, { before, after }: Edit) =>
      repeatEdit(later, { before: after, after: before });
    const before = own.toReversed().reduce(undo, text);
    return () => {
      putBack.set(count, { to, edit: { before, after: text } });
      write(key, text, history);
    };
  }

  return {
    typed: { histories, clients },

    /**
     * Others' newest version of a block, if it gives way to one that was written here: with the function that puts what was
     * typed here over it. The document forgets it as soon as the transaction has ended.
     */
    findOvertaken(key: string, { beforeState }: Y.Transaction): (() => void) | undefined {
      const [history, current] = [histories.get(key), currentOf(key)];
      if (!history || !current || current.deleted || !clients.has(current.id.client)) return undefined;
      let theirs = current.left;
      while (theirs && clients.has(theirs.id.client)) theirs = theirs.left;
      if (!theirs || theirs.lastId.clock < (beforeState.get(theirs.id.client) ?? 0)) return undefined;
      const version = theirs.content instanceof Y.ContentAny ? theirs.content.arr.at(-1) : undefined;
      if (typeof version !== "string") return undefined;
      const count = findSeen(theirs, history)?.count ?? 0;
      return preparePutBack(key, history, count, version);
    },

    /** Writes what the user has just typed, and answers where their caret stands now among others' words. */
    type(key: string, block: DesktopWhiteboardBlock, { seen, caret }: Typing = {}): number | undefined {
      const [before, id] = [map.get(key), currentOf(key)?.lastId];
      const drawn = seen ?? parseBlock(before);
      if (before === undefined || !drawn || !id) {
        map.set(key, JSON.stringify(block));
        return caret;
      }
      const typed = writeBlock(block, (field) =>
        writeWords(wordsOf(drawn, field), block[field], writer, caret),
      );
      const after = repeatEdit(before, { before: JSON.stringify(drawn), after: typed });
      const history: History = histories.get(key) ?? {
        edits: [],
        versions: [{ id, count: 0 }],
        putBack: new Map(),
      };
      history.edits.push({ before, after });
      write(key, after, history);
      const [own, merged] = [parseBlock(typed), parseBlock(after)];
      const field = WRITTEN_FIELDS.find((name) => block[name] !== drawn[name]);
      return caret !== undefined && field && own && merged
        ? moveCaret(caret, wordsOf(own, field), wordsOf(merged, field))
        : caret;
    },

    /** After others' changes: the blocks that lack something typed here, each with the function that puts it back. */
    listLost(keys: Iterable<string>): (() => void)[] {
      return [...keys].flatMap((key) => {
        const [history, current] = [histories.get(key), currentOf(key)];
        if (!history) return [];
        if (!current || current.deleted) {
          histories.delete(key);
          return [];
        }
        const { edits, versions } = history;
        const last = versions.at(-1);
        if (last && Y.compareIDs(last.id, current.lastId)) return [];
        const count = findSeen(current, history)?.count ?? 0;
        versions.push({ id: current.lastId, count });
        if (count === edits.length) return [];
        return [preparePutBack(key, history, count, map.get(key) ?? "")];
      });
    },
  };
}
