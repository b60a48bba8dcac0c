/** Puts back what was deleted on a whiteboard while it is open, by whomever: a block may hold other people's words. */
import { X } from "lucide-react";
import { pluralize } from "#common/text.ts";
import { Button } from "./Button.tsx";
import { IconButton } from "./IconButton.tsx";
import { Notice } from "./Notice.tsx";

export interface DeletedBlocksNoticeProps {
  count: number;
  onRestore(): void;
  onHide(): void;
}

export function DeletedBlocksNotice({ count, onRestore, onHide }: DeletedBlocksNoticeProps) {
  if (count === 0) return null;
  return (
    <Notice
      role="status"
      action={
        <>
          <Button small onClick={onRestore}>
            Restore
          </Button>
          <IconButton label="Hide the deleted blocks" icon={X} onClick={onHide} />
        </>
      }
    >
      {pluralize(count, "block")} deleted
    </Notice>
  );
}
