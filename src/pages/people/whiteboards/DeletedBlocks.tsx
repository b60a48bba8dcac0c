/** What was deleted while the page is open, by whomever, can be put back: a block may hold other people's words. */
import { X } from "lucide-react";
import { useStore } from "zustand";
import { pluralize } from "#common/text.ts";
import { Button, IconButton, Notice } from "#ui/index.ts";
import type { LiveBoard } from "./live/liveBoard.ts";

export function DeletedBlocks({ board }: { board: LiveBoard }) {
  const count = useStore(board.store, (state) => state.deleted.length);
  if (count === 0) return null;
  return (
    <Notice
      role="status"
      action={
        <>
          <Button small onClick={board.restoreDeleted}>
            Restore
          </Button>
          <IconButton label="Hide the deleted blocks" icon={X} onClick={board.forgetDeleted} />
        </>
      }
    >
      {pluralize(count, "block")} deleted
    </Notice>
  );
}
