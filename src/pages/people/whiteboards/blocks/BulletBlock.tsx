/**
 * A list whose items are edited in place. Enter adds an item, Backspace in an empty one removes it. An edit changes its
 * own item only, and items that others add or remove leave the caret where it is.
 */

import { type KeyboardEvent, useState } from "react";
import type { Words } from "#common/people/letters.ts";
import { type ListItem, readItems, writeItems } from "#common/people/mergeFields.ts";
import { randomId } from "../../../../lib/randomId.ts";
import type { BlockProps } from "./blockProps.ts";
import { EditableText } from "./EditableText.tsx";

const EMPTY_LIST = { items: [""] };

export function BulletBlock({ block, isReadOnly, onChange, onDelete }: BlockProps) {
  const received = readItems(block);
  const items = received.length > 0 ? received : readItems(EMPTY_LIST);
  const [focusId, setFocusId] = useState("");
  const change = (next: readonly ListItem[], seen: readonly ListItem[]) =>
    onChange(writeItems(next), writeItems(seen));

  const withText = (at: number, item: ListItem, { text, letters }: Words) => ({
    ...writeItems(items.with(at, { ...item, text })),
    letters: { [item.id]: letters },
  });

  /** Exchanges the item at a place, as it reads now, for others. */
  function exchange(event: KeyboardEvent, at: number, text: string, following: ListItem[], focusAt: number) {
    event.preventDefault();
    const seen = items.with(at, { ...(items[at] as ListItem), text });
    const next = seen.toSpliced(at, 1, ...following);
    if (next.length === 0) return onDelete();
    setFocusId(next[focusAt]?.id ?? "");
    change(next, seen);
  }
  function handleKey(event: KeyboardEvent, at: number, { id }: ListItem, text: string) {
    if (event.key === "Enter")
      exchange(
        event,
        at,
        text,
        [
          { id, text },
          { id: randomId(), text: "" },
        ],
        at + 1,
      );
    else if (event.key === "Backspace" && text === "") exchange(event, at, text, [], Math.max(at - 1, 0));
  }

  return (
    <ul className="board-bullets" dir="auto">
      {items.map((item, at) => (
        <li key={item.id}>
          <EditableText
            label="List item"
            readOnly={isReadOnly}
            value={item.text}
            takesFocus={item.id === focusId}
            onFocus={() => setFocusId("")}
            letters={block.letters?.[item.id]}
            onCommit={(typed, seen) => onChange(withText(at, item, typed), withText(at, item, seen))}
            onKeyDown={(event, text) => handleKey(event, at, item, text)}
          />
        </li>
      ))}
    </ul>
  );
}
