/**
 * A list whose items are edited in place. Enter adds an item, Backspace in an empty one removes it. An edit changes its
 * own item only, and items that others add or remove leave the caret where it is.
 */

import { type KeyboardEvent, useState } from "react";
import { asText } from "#common/normalise.ts";
import { findChangedSpan } from "#common/people/mergeFields.ts";
import { randomId } from "../../../../lib/randomId.ts";
import { type BlockProps, listOf } from "./blockProps.ts";
import { EditableText } from "./EditableText.tsx";

interface Places {
  readonly items: readonly string[];
  readonly keys: readonly string[];
}

/** Items have no ids. Each keeps its key while others come and go around it. */
function followItems({ items: before, keys }: Places, items: readonly string[]): Places {
  const { start, fromEnd, toEnd } = findChangedSpan(before, items);
  const changed = keys.slice(start, Math.min(fromEnd, toEnd));
  const added = Array.from({ length: toEnd - start - changed.length }, randomId);
  return { items, keys: [...keys.slice(0, start), ...changed, ...added, ...keys.slice(fromEnd)] };
}

export function BulletBlock({ block, onChange, onDelete }: BlockProps) {
  const received = listOf(block.items).map(asText);
  const items = received.length > 0 ? received : [""];
  const [places, setPlaces] = useState<Places>(() => followItems({ items: [], keys: [] }, items));
  const [focusAt, setFocusAt] = useState(-1);
  const current = places.items.join("\n") === items.join("\n") ? places : followItems(places, items);
  if (current !== places) setPlaces(current);

  /** Exchanges the item at a place, as it reads now, for others; the new ones after the first get keys of their own. */
  function exchange(event: KeyboardEvent, at: number, text: string, following: string[], nextFocus: number) {
    event.preventDefault();
    const seen = items.with(at, text);
    const next = seen.toSpliced(at, 1, ...following);
    if (next.length === 0) return onDelete();
    const keys = current.keys.toSpliced(
      at,
      1,
      ...following.map((_, n) => (n === 0 && current.keys[at]) || randomId()),
    );
    setPlaces({ items: next, keys });
    setFocusAt(nextFocus);
    onChange({ items: next }, { items: seen });
  }
  function handleKey(event: KeyboardEvent, at: number, text: string) {
    if (event.key === "Enter") exchange(event, at, text, [text, ""], at + 1);
    else if (event.key === "Backspace" && text === "") exchange(event, at, text, [], Math.max(at - 1, 0));
  }

  return (
    <ul className="board-bullets">
      {items.map((item, at) => (
        <li key={current.keys[at]}>
          <EditableText
            label="List item"
            value={item}
            takesFocus={at === focusAt}
            onFocus={() => setFocusAt(-1)}
            onCommit={(text, seen) =>
              onChange({ items: items.with(at, text) }, { items: items.with(at, seen) })
            }
            onKeyDown={(event, text) => handleKey(event, at, text)}
          />
        </li>
      ))}
    </ul>
  );
}
