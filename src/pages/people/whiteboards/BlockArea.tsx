/** The board's blocks, the palette that adds one, and the cursors above them. */
import {
  Code,
  Heading,
  List,
  type LucideIcon,
  MessageSquare,
  Paperclip,
  Presentation,
  Sparkles,
  StickyNote,
  X,
} from "lucide-react";
import { type ComponentType, memo, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import type { WhiteboardBlock } from "#common/people/whiteboards.ts";
import { Button, IconButton, LoadingState, SvgIcon } from "#ui/index.ts";
import { EmptyPanel } from "../../../components/EmptyPanel.tsx";
import { randomId } from "../../../lib/randomId.ts";
import { AiBlock } from "./blocks/AiBlock.tsx";
import { BulletBlock } from "./blocks/BulletBlock.tsx";
import type { BlockProps } from "./blocks/blockProps.ts";
import { CodeBlock, CommentBlock, HeadingBlock, RefBlock, StickyBlock } from "./blocks/simpleBlocks.tsx";
import type { LiveBoard } from "./live/liveBoard.ts";
import { RemoteCursors } from "./RemoteCursors.tsx";

/**
 * The key is the `type` that a block is stored with, and the order of the entries is the order of
 * the palette's buttons. A new kind needs a row here to be drawn and to be offered. The `initial`
 * objects are shared by all blocks of a kind: adding one copies only the top level, so lists such
 * as `items` must be replaced by an editor and not changed in place.
 */
const BLOCK_KINDS = new Map<
  string,
  { label: string; icon: LucideIcon; Editor: ComponentType<BlockProps>; initial: object }
>([
  ["heading", { label: "Heading", icon: Heading, Editor: HeadingBlock, initial: { text: "", level: 2 } }],
  ["bullet", { label: "Bullets", icon: List, Editor: BulletBlock, initial: { items: [""] } }],
  ["code", { label: "Code", icon: Code, Editor: CodeBlock, initial: { code: "", language: "js" } }],
  ["sticky", { label: "Sticky", icon: StickyNote, Editor: StickyBlock, initial: { text: "" } }],
  [
    "ai",
    { label: "Ask AI", icon: Sparkles, Editor: AiBlock, initial: { prompt: "", role: "engineering-lead" } },
  ],
  ["comment", { label: "Comment", icon: MessageSquare, Editor: CommentBlock, initial: { comments: [] } }],
  ["ref", { label: "Reference", icon: Paperclip, Editor: RefBlock, initial: { refId: "", kind: "memory" } }],
]);

interface BlockAreaProps {
  board: LiveBoard;
  isReadOnly: boolean;
  ask: BlockProps["ask"];
}

interface BlockItemProps extends BlockAreaProps {
  block: WhiteboardBlock;
  /** Whether the user has just added it, and goes on to write in it. */
  takesFocus: boolean;
}

/**
 * Memoised, so a block is drawn again only when one of its props changes. That works as long as
 * the parent passes the same `ask` and `board` each time. `takesFocus` is a boolean and not the
 * added id for the same reason: a new addition then touches only the blocks whose flag flips.
 */
const Block = memo(function Block({ block, board, isReadOnly, ask, takesFocus }: BlockItemProps) {
  const kind = BLOCK_KINDS.get(block.type);
  const box = useRef<HTMLDivElement>(null);
  // Runs after the editor stands in the page, and again only when the flag changes, so later edits
  // do not pull the focus back. The first text box or input inside the block gets it; a block with
  // neither is left alone.
  useEffect(() => {
    if (takesFocus) box.current?.querySelector<HTMLElement>("[role=textbox], input")?.focus();
  }, [takesFocus]);
  // A type without a row in BLOCK_KINDS draws nothing. The check comes after the hooks because
  // React needs them to run in the same order on each render.
  if (!kind) return null;
  // Shared by the editor's own way to delete and the cross beside it, so both take the same path
  // through the board.
  const remove = () => board.remove(block.id);
  return (
    <div className="board-block" ref={box}>
      <kind.Editor
        block={block}
        isReadOnly={isReadOnly}
        ask={ask}
        onChange={(fields, seen) => board.update(block.id, fields, seen)}
        onDelete={remove}
      />
      {!isReadOnly && (
        <IconButton
          className="board-block__delete"
          label={`Delete block: ${kind.label}`}
          icon={X}
          onClick={remove}
        />
      )}
    </div>
  );
});

/**
 * Fills the callbacks that an editor must be given where there is no board to write to.
 */
const doNothing = () => {};

/** Blocks of a board that is not open, only to be looked at. */
export const ShownBlocks = ({ blocks }: { blocks: readonly WhiteboardBlock[] }) =>
  blocks.map((block) => {
    // Goes straight to the editor and not through Block, which needs a live board. An unknown type
    // gives undefined, which React draws as nothing.
    const Editor = BLOCK_KINDS.get(block.type)?.Editor;
    return (
      Editor && (
        <div key={block.id} className="board-block">
          <Editor block={block} isReadOnly ask={async () => ""} onChange={doNothing} onDelete={doNothing} />
        </div>
      )
    );
  });

function BlockPalette({ board, onAdd }: { board: LiveBoard; onAdd(id: string): void }) {
  function add(type: string, initial: object) {
    // The id is made here and not awaited from a server, so the caller can mark the new block at
    // once.
    const id = randomId();
    // A click on Heading adds { id, type: "heading", text: "", level: 2 }. The fields of `initial`
    // come last and would win over `id` and `type`, so no row may use those names.
    board.add({ id, type, ...initial });
    onAdd(id);
  }

  return (
    <fieldset className="board-palette" aria-label="Add a block">
      {[...BLOCK_KINDS].map(([type, { label, icon, initial }]) => (
        <Button key={type} variant="quiet" small onClick={() => add(type, initial)}>
          <SvgIcon of={icon} small /> {label}
        </Button>
      ))}
    </fieldset>
  );
}

export function BlockArea({
  board,
  isReadOnly,
  ask,
  isLoading,
  isLoaded,
}: BlockAreaProps & { isLoading: boolean; isLoaded: boolean }) {
  // Picks the blocks alone out of the store, which also holds the cursors, so a change there does
  // not draw this area again while the list of blocks stays the same.
  const blocks = useStore(board.store, (state) => state.blocks);
  // The block that this user added last. Only the palette sets it, so a block that arrives from
  // somebody else never takes the focus.
  const [addedId, setAddedId] = useState("");
  return (
    <div className="board-area" onPointerMove={(event) => board.reportPointer(event, event.currentTarget)}>
      <div className="board-area__blocks">
        {blocks.length === 0 &&
          (isLoading ? (
            <LoadingState label="Loading whiteboard…" />
          ) : (
            // Without a connection nobody knows what stands there.
            isLoaded && (
              <EmptyPanel
                icon={Presentation}
                title="Empty whiteboard"
                text={isReadOnly ? "" : "Add blocks below to get started."}
              />
            )
          ))}
        {blocks.map((block) => (
          <Block
            key={block.id}
            block={block}
            board={board}
            isReadOnly={isReadOnly}
            ask={ask}
            takesFocus={block.id === addedId}
          />
        ))}
        {!isReadOnly && !isLoading && <BlockPalette board={board} onAdd={setAddedId} />}
      </div>
      <RemoteCursors board={board} />
    </div>
  );
}
