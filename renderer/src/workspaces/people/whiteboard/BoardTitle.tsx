/** The board's name, changed where it stands. It is sent when the user leaves it, or presses Enter. */
import { useState } from "react";
import { isComposingKey } from "#ui/index.ts";
import { TITLE_MAX } from "./blocks.ts";

export const UNTITLED = "Untitled whiteboard";

export function BoardTitle({ title, onRename }: { title: string; onRename(title: string): void }) {
  const [typed, setTyped] = useState<string>();
  const leave = () => {
    setTyped(undefined);
    const next = typed?.trim().slice(0, TITLE_MAX) || UNTITLED;
    // An unchanged name is not sent, because it would undo what somebody else has made of it.
    if (typed !== undefined && next !== title) onRename(next);
  };
  return (
    <input
      className="board-title title"
      aria-label="Whiteboard title"
      maxLength={TITLE_MAX}
      value={typed ?? title}
      onChange={(event) => setTyped(event.target.value)}
      onBlur={leave}
      onKeyDown={(event) => event.key === "Enter" && !isComposingKey(event) && leave()}
    />
  );
}
