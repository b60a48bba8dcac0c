/** Follows what was deleted on the board, without drawing the rest of the page anew. */
import { useStore } from "zustand";
import { DeletedBlocksNotice } from "#ui/index.ts";
import type { LiveBoard } from "./live/liveBoard.ts";

export function DeletedBlocks({ board }: { board: LiveBoard }) {
  const count = useStore(board.store, (state) => state.deleted.length);
  return <DeletedBlocksNotice count={count} onRestore={board.restoreDeleted} onHide={board.forgetDeleted} />;
}
