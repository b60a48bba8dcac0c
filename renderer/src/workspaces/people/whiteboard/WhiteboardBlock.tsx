/** One note or task on the board. Every change of it is written at once. */
import { X } from "lucide-react";
import { type ChangeEvent, memo, useEffect } from "react";
import { IconButton } from "#ui/index.ts";
import { CONTENT_MAX, type DesktopWhiteboardBlock, TITLE_MAX, wordsOf, X_MAX, Y_MAX } from "./blocks.ts";
import type { Typing } from "./ownEdits.ts";
import { useSteadyCaret } from "./useSteadyCaret.ts";

interface BlockInput {
  block: DesktopWhiteboardBlock;
  /** The user has just added it, and it may lie under others until it has the focus. */
  fresh: boolean;
  /** Answers where the caret stands after it. */
  onWrite(block: DesktopWhiteboardBlock, typing: Typing): number | undefined;
  onRemove(id: string): void;
}

export const WhiteboardBlock = memo(function WhiteboardBlock({
  block,
  fresh,
  onWrite,
  onRemove,
}: BlockInput) {
  const { id, type, title, content, x, y } = block;
  const titleCaret = useSteadyCaret<HTMLInputElement>(wordsOf(block, "title"));
  const contentCaret = useSteadyCaret<HTMLTextAreaElement>(wordsOf(block, "content"));
  useEffect(() => {
    if (fresh) titleCaret.ref.current?.select();
  }, [fresh, titleCaret.ref]);
  const write = (changes: Partial<DesktopWhiteboardBlock>, caret?: number | null) =>
    onWrite({ ...block, ...changes }, { seen: block, caret: caret ?? undefined });
  const number = (field: "x" | "y") => (event: ChangeEvent<HTMLInputElement>) =>
    write({ [field]: Number(event.target.value) });

  return (
    <article className={`board-block board-block--${type}`} style={{ left: x, top: y }}>
      <header>
        <span className="note">{type}</span>
        <IconButton label={`Delete ${type}`} icon={X} onClick={() => onRemove(id)} />
      </header>
      <input
        ref={titleCaret.ref}
        className="board-block__title"
        aria-label="Block title"
        maxLength={TITLE_MAX}
        value={title}
        onSelect={titleCaret.remember}
        onChange={(event) => {
          titleCaret.remember();
          titleCaret.expect(write({ title: event.target.value }, event.target.selectionStart));
        }}
      />
      <textarea
        ref={contentCaret.ref}
        aria-label="Block content"
        placeholder="Write shared context…"
        maxLength={CONTENT_MAX}
        rows={4}
        value={content}
        onSelect={contentCaret.remember}
        onChange={(event) => {
          contentCaret.remember();
          contentCaret.expect(write({ content: event.target.value }, event.target.selectionStart));
        }}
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
