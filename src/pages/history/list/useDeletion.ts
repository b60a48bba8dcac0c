/** Deletes one conversation, or a selection of them one after another. A failed one stays listed and selected. */
import { useState } from "react";
import { errorText, useConfirmDialog } from "#ui/index.ts";
import { announceConversationsChanged } from "../../../lib/history/changes.ts";
import { deleteConversation } from "../api.ts";
import { useSelection } from "../useSelection.ts";

const conversations = (count: number) => `${count} ${count === 1 ? "conversation" : "conversations"}`;

export function useDeletion(onDeleted: (ids: ReadonlySet<string>) => void) {
  const selection = useSelection();
  const [confirm, question] = useConfirmDialog();
  const [error, setError] = useState("");
  const [deletingMany, setDeletingMany] = useState(false);

  function forget(ids: string[]): void {
    onDeleted(new Set(ids));
    announceConversationsChanged();
  }

  async function deleteOne(id: string): Promise<void> {
    setError("");
    try {
      await deleteConversation(id);
      selection.mark([id], false);
      forget([id]);
    } catch (failure) {
      setError(errorText(failure, "Failed to delete conversation"));
    }
  }

  /** Resolves with whether all of them are gone. */
  async function deleteMany(ids: string[]): Promise<boolean> {
    const confirmed = await confirm({
      title: `Delete ${conversations(ids.length)}?`,
      message:
        "This cannot be undone. Shared or team conversations may also disappear for other participants.",
    });
    if (!confirmed) return false;
    setDeletingMany(true);
    setError("");
    const failed = new Set<string>();
    for (const id of ids) await deleteConversation(id).catch(() => failed.add(id));
    forget(ids.filter((id) => !failed.has(id)));
    selection.replace([...failed]);
    if (failed.size > 0)
      setError(
        `${conversations(failed.size)} could not be deleted. Nothing was hidden for failed deletions.`,
      );
    setDeletingMany(false);
    return failed.size === 0;
  }

  return { selection, question, error, clearError: () => setError(""), deletingMany, deleteOne, deleteMany };
}
