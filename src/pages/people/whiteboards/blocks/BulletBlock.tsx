/** A list whose items are edited in place. Enter adds an item, Backspace in an empty one removes it. */
import { type KeyboardEvent, useState } from "react";
import { type BlockProps, listOf, textOf } from "./blockProps.ts";
import { EditableText } from "./EditableText.tsx";

export function BulletBlock({ block, onChange, onDelete }: BlockProps) {
  /** While the focus is inside, another person's list must not shift the items under it. */
  const [held, setHeld] = useState<string[]>();
  /** An insertion or removal draws all items anew, and names the one that takes the focus. */
  const [layout, setLayout] = useState({ generation: 0, focusAt: -1 });
  const received = listOf(block.items).map(textOf);
  const items = held ?? (received.length > 0 ? received : [""]);

  function store(next: string[]) {
    setHeld(next);
    onChange({ items: next });
  }
  function restructure(event: KeyboardEvent, next: string[], focusAt: number) {
    event.preventDefault();
    if (next.length === 0) return onDelete();
    store(next);
    setLayout({ generation: layout.generation + 1, focusAt });
  }
  function handleKey(event: KeyboardEvent, at: number, text: string) {
    if (event.key === "Enter") restructure(event, items.toSpliced(at, 1, text, ""), at + 1);
    else if (event.key === "Backspace" && text === "")
      restructure(event, items.toSpliced(at, 1), Math.max(at - 1, 0));
  }

  return (
    <ul
      className="board-bullets"
      onFocus={() => setHeld((current) => current ?? items)}
      onBlur={({ currentTarget, relatedTarget }) => {
        if (currentTarget.contains(relatedTarget)) return;
        setHeld(undefined);
        setLayout((current) => ({ ...current, focusAt: -1 }));
      }}
    >
      {items.map((item, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: items have no ids; the generation tells their places apart
        <li key={`${layout.generation} ${at}`}>
          <EditableText
            label="List item"
            value={item}
            takesFocus={at === layout.focusAt}
            onCommit={(text) => store(items.with(at, text))}
            onKeyDown={(event, text) => handleKey(event, at, text)}
          />
        </li>
      ))}
    </ul>
  );
}
