/** A dialog that rises from the bottom of the screen, for controls that a narrow composer has no room for. */
import type { ReactNode } from "react";
import { Dialog } from "#ui/index.ts";
import "./BottomSheet.css";

export function BottomSheet({
  open,
  onClose,
  title,
  children,
}: {
  open: boolean;
  onClose(): void;
  title: string;
  children: ReactNode;
}) {
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={title}
      placement="bottom"
      closeLabel="Close"
      className="bottom-sheet"
    >
      {children}
    </Dialog>
  );
}
