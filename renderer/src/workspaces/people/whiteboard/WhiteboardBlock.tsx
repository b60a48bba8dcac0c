/** One note or task on the board. Every change of it is written at once. */
import { X } from "lucide-react";
import { type ChangeEvent, memo, useEffect } from "react";
import { IconButton } from "#ui/index.ts";
import { CONTENT_MAX, type DesktopWhiteboardBlock, TITLE_MAX, X_MAX, Y_MAX } from "./blocks.ts";
import type { Typing } from "./ownEdits.ts";
import { useSharedText } from "./useSharedText.ts";

interface BlockInput {
  block: DesktopWhiteboardBlock;
  /** Where it is drawn: at its own place, or beside another block that has the same. */
  left?: number;
  top?: number;
  /** The user has just added it, and it may lie under others until it has the focus. */
  fresh: boolean;
  /** Answers where the caret stands after it. */
  onWrite(block: DesktopWhiteboardBlock, typing: Typing): number | undefined;
  onRemove(id: string): void;
}

export const WhiteboardBlock = memo(function WhiteboardBlock({
  block,
  left,
  top,
  fresh,
  onWrite,
  onRemove,
}: BlockInput) {
  const { id, type, x, y } = block;
  const titleField = useSharedText<HTMLInputElement>(block, "title", onWrite);
  const contentField = useSharedText<HTMLTextAreaElement>(block, "content", onWrite);
  useEffect(() => {
    if (fresh) titleField.ref.current?.select();
  }, [fresh, titleField.ref]);
  const number = (field: "x" | "y") => (event: ChangeEvent<HTMLInputElement>) =>
    onWrite({ ...block, [field]: Number(event.target.value) }, { seen: block });

  return (
    <article className={`board-block board-block--${type}`} style={{ left, top }}>
      <header>
        <span className="note">{type}</span>
        <IconButton label={`Delete ${type}`} icon={X} onClick={() => onRemove(id)} />
      </header>
      <input className="board-block__title" aria-label="Block title" maxLength={TITLE_MAX} {...titleField} />
      <textarea
        aria-label="Block content"
        placeholder="Write shared context…"
        maxLength={CONTENT_MAX}
        rows={4}
        {...contentField}
      />
      <footer className="note">
        <label>
          X <input type="number" min={0} max={X_MAX} value={x} onChange={number("x")} />
        </label>
        <label>
          Y <input type="number" min={0} max={Y_MAX} value={y} onChange={number("y")} />
        </label>
      </footer>
    </article>
  );
});
