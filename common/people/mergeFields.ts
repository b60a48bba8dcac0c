/**
 * Brings together what two people made of one field at the same time, so that a text or a list keeps the words of
 * both. Each side is an edit of what its author saw. Page and service come to the same result.
 */
import { asText } from "../normalise.ts";
import { isEqual, mergeEdits } from "./edits.ts";

/** The texts in which people write. Any other field, such as a colour, has one value, and the later one wins. */
export const WRITTEN_TEXTS = ["text", "code", "prompt", "label"] as const;
export type WrittenText = (typeof WRITTEN_TEXTS)[number];
const GROWING_FIELDS = new Set<string>([...WRITTEN_TEXTS, "comments"]);

const isText = (value: unknown): value is string => typeof value === "string";

export function mergeField(name: string, before: unknown, theirs: unknown, mine: unknown): unknown {
  if (isEqual(before, mine)) return theirs;
  // Of two answers that were asked for at the same time, both have been paid for.
  if (name === "result" && isText(theirs) && isText(mine) && !isEqual(before, theirs))
    return theirs.includes(mine) ? theirs : `${theirs}\n\n${mine}`;
  if (isEqual(before, theirs) || isEqual(theirs, mine) || !GROWING_FIELDS.has(name)) return mine;
  // Who goes on writing behind their own words stays there, whatever others have added right behind them.
  if (isText(before) && isText(theirs) && isText(mine)) return mergeEdits(before, [mine, theirs]);
  if (Array.isArray(before) && Array.isArray(theirs) && Array.isArray(mine)) {
    // A change that is sent again, since its answer was lost, adds nothing twice.
    const textOf = (item: unknown) => JSON.stringify(item);
    const known = new Set(before.map(textOf));
    const added = new Set(theirs.map(textOf).filter((text) => !known.has(text)));
    const rest = mine.filter((item) => !added.has(textOf(item)));
    return mergeEdits<readonly unknown[]>(before, [theirs, rest]);
  }
  return mine;
}

/** An item of a list. Its id tells it from others that read the same, such as two that are still empty. */
export interface ListItem {
  readonly id: string;
  readonly text: string;
}

export type ListFields = Readonly<Record<string, unknown>>;

/** A list from before its items had ids counts them. */
export function readItems({ items, itemIds }: ListFields): ListItem[] {
  const texts = Array.isArray(items) ? items.map(asText) : [];
  const ids = Array.isArray(itemIds) && new Set(itemIds).size === texts.length ? itemIds.map(asText) : [];
  return texts.map((text, at) => ({ id: ids[at] ?? `#${at}`, text }));
}

export const writeItems = (items: readonly ListItem[]) => ({
  items: items.map(({ text }) => text),
  itemIds: items.map(({ id }) => id),
});

/** With the items that this side removed while the other wrote in them. */
function keepWritten(side: readonly ListItem[], other: readonly ListItem[], before: Map<string, string>) {
  const known = new Set(side.map(({ id }) => id));
  /** What comes right behind an item, or before all others. */
  const followers = new Map<string | undefined, ListItem[]>();
  for (const [at, item] of other.entries()) {
    const wasWritten = before.has(item.id) && before.get(item.id) !== item.text;
    if (!wasWritten || known.has(item.id)) continue;
    known.add(item.id);
    const previous = other[at - 1]?.id;
    const place = previous !== undefined && known.has(previous) ? previous : undefined;
    const there = followers.get(place) ?? [];
    there.push(item);
    followers.set(place, there);
  }
  const kept: ListItem[] = [];
  // The last one comes right behind the place, and so before the others.
  const waiting = [...side.toReversed(), ...(followers.get(undefined) ?? [])];
  for (let item = waiting.pop(); item; item = waiting.pop()) {
    kept.push(item);
    waiting.push(...(followers.get(item.id) ?? []));
  }
  return kept;
}

type MergeText = (id: string, before: string, theirs: string, mine: string) => unknown;

export function mergeItems(
  before: ListFields,
  theirs: ListFields,
  mine: ListFields,
  mergeText: MergeText = (_, ...texts) => mergeField("text", ...texts),
) {
  const textsOf = (items: readonly ListItem[]) => new Map(items.map(({ id, text }) => [id, text]));
  const [old, ...sides] = [before, theirs, mine].map(readItems) as [ListItem[], ListItem[], ListItem[]];
  const oldTexts = textsOf(old);
  const [theirTexts, myTexts] = sides.map(textsOf) as [Map<string, string>, Map<string, string>];
  const ids = mergeEdits<readonly string[]>(
    old.map(({ id }) => id),
    [
      keepWritten(sides[0], sides[1], oldTexts).map(({ id }) => id),
      keepWritten(sides[1], sides[0], oldTexts).map(({ id }) => id),
    ],
  );
  return writeItems(
    [...new Set(ids)].map((id) => {
      const [theirText, myText] = [theirTexts.get(id), myTexts.get(id)];
      const text = mergeText(
        id,
        oldTexts.get(id) ?? "",
        theirText ?? myText ?? "",
        myText ?? theirText ?? "",
      );
      return { id, text: asText(text) };
    }),
  );
}
