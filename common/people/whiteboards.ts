/** A block whiteboard and the frames of its live channel, for the page and the service. */
import { asRecord } from "../normalise.ts";
import { shareSteps } from "./edits.ts";
import { mergeWords, readWords, type Words, writeWords } from "./letters.ts";
import { mergeField, mergeItems, readItems, WRITTEN_TEXTS } from "./mergeFields.ts";

export type WhiteboardRole = "owner" | "editor" | "viewer" | "guest";
export const ASSIGNABLE_BOARD_ROLES = ["editor", "viewer", "guest"] as const;

/** Blocks come from other people's browsers: only `id` and `type` are checked, and unknown fields are kept. */
export interface WhiteboardBlock {
  readonly id: string;
  readonly type: string;
  /** Who wrote which letters, by the names of the fields and the ids of list items. */
  readonly letters?: Readonly<Record<string, Words["letters"]>>;
  readonly [field: string]: unknown;
}

/** In characters of a block's JSON. */
export const MAX_BLOCK_LENGTH = 200_000;
export const BLOCK_TOO_LARGE = "This block is too large to save. Split it into smaller ones.";

export type BlockChange =
  | {
      readonly type: "object_update";
      readonly object_id: string;
      /** The whole block after the change. */
      readonly data: WhiteboardBlock;
      /**
       * The changed fields as their author saw them, `null` for one that was missing. They let the words of several
       * people grow together; without them the last whole block wins.
       */
      readonly base?: Readonly<Record<string, unknown>>;
      /** Tells a change that is sent once more, since its answer was lost, from a new one. */
      readonly edit_id?: string;
    }
  | {
      readonly type: "object_delete";
      readonly object_id: string;
      /** The block as it was deleted, which the page notes for itself. */
      readonly seen?: WhiteboardBlock;
    };

export type ClientFrame =
  | { readonly type: "get_snapshot" }
  | (BlockChange & { readonly clock?: number })
  | { readonly type: "cursor"; readonly x: number; readonly y: number };

export interface Cursor {
  readonly user_id: string;
  readonly x: number;
  readonly y: number;
  readonly name?: string;
  readonly color?: string;
}

/**
 * Each change is answered with `ack` or `refused`, in the order of arrival. `saved` follows once all acknowledged
 * changes are on disk, and `unsaved` says why they are not yet; a snapshot of another `epoch` says that the service was
 * started anew and may have lost the rest.
 */
export type WhiteboardSocketMessage =
  | { readonly type: "snapshot"; readonly objects?: readonly WhiteboardBlock[]; readonly epoch?: string }
  | { readonly type: "blocks"; readonly blocks?: readonly WhiteboardBlock[] }
  | BlockChange
  | { readonly type: "ack"; readonly object_id: string }
  | { readonly type: "refused"; readonly message: string }
  | { readonly type: "saved" }
  | { readonly type: "unsaved"; readonly message: string }
  | ({ readonly type: "cursor" } & Cursor)
  | { readonly type: "presence_leave"; readonly user_id: string }
  | { readonly type: "removed" };

/** The fields that hold people's words. */
export const WRITTEN_FIELDS: readonly string[] = [...WRITTEN_TEXTS, "items", "comments"];

const isWrittenText = (name: string) => WRITTEN_TEXTS.some((known) => known === name);

function mergeBlock(
  current: WhiteboardBlock | undefined,
  { data, base: changed, edit_id = "" }: Extract<BlockChange, { type: "object_update" }>,
): WhiteboardBlock {
  if (!current || !changed) return data;
  const { letters: seenLetters, ...base } = changed;
  const [seen, theirs, mine] = [asRecord(seenLetters), asRecord(current.letters), asRecord(data.letters)];
  const letters = { ...theirs };

  /** By the letters where their writer has sent them, and otherwise by the texts alone. */
  function mergeText(name: string, ...texts: [before: string, theirs: string, mine: string]): string {
    // The base has the letters of the changed texts alone: others' deletions in the rest would be taken back.
    if (texts[0] === texts[2]) return texts[1];
    const now = readWords(texts[1], theirs[name]);
    let merged = mine[name]
      ? mergeWords(readWords(texts[0], seen[name]), now, readWords(texts[2], mine[name]))
      : undefined;
    if (!merged) {
      const text = String(mergeField("text", ...texts));
      if (text === now.text) return text;
      const taken = now.letters.filter(([writer]) => writer === edit_id);
      const written = Math.max(0, ...taken.map(([, first, count]) => first + count));
      merged = writeWords(now, text, { id: edit_id, written });
    }
    letters[name] = merged.letters;
    return merged.text;
  }

  const merged = Object.entries(base).map(([name, before]) => {
    const values = [before ?? undefined, current[name], data[name]] as const;
    const isWritten = isWrittenText(name) && values.every((value) => typeof value === "string");
    return [
      name,
      isWritten ? mergeText(name, ...(values as [string, string, string])) : mergeField(name, ...values),
    ];
  });
  const isList = "items" in base || "itemIds" in base;
  const block = {
    ...current,
    ...Object.fromEntries(merged),
    ...(isList &&
      mergeItems({ items: data.items, itemIds: data.itemIds, ...base }, current, data, mergeText)),
  };
  const names = new Set<string>([...WRITTEN_TEXTS, ...(isList ? readItems(block).map(({ id }) => id) : [])]);
  const kept = Object.entries(letters).filter(([name]) => !isList || names.has(name));
  return kept.length > 0 ? { ...block, letters: Object.fromEntries(kept) } : block;
}

/** The block as the change leaves it, with what others have changed since its author saw it. */
export const mergeChange = (...given: Parameters<typeof mergeBlock>): WhiteboardBlock =>
  shareSteps(() => mergeBlock(...given));

/** A changed block keeps its place, a new one goes to the end. */
export function applyChange(
  blocks: readonly WhiteboardBlock[],
  change: BlockChange,
): readonly WhiteboardBlock[] {
  if (change.type === "object_delete") return blocks.filter(({ id }) => id !== change.object_id);
  const at = blocks.findIndex(({ id }) => id === change.object_id);
  return at < 0 ? [...blocks, change.data] : blocks.with(at, mergeChange(blocks[at], change));
}
