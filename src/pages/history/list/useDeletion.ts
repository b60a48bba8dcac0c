/** Deletes one conversation, or a selection of them in groups. A failed one stays listed and selected. */
import { useState } from "react";
import { pluralize } from "#common/text.ts";
import { announce, errorText, useConfirmDialog } from "#ui/index.ts";
import { persist } from "../../../lib/api/persist.ts";
import { holdTab } from "../../../lib/drafts/holdTab.ts";
import { announceConversationsChanged } from "../../../lib/history/changes.ts";
import { forgetConversations } from "../../../lib/history/keptAnswers.ts";
import { removeUnsavedTurns } from "../../../lib/history/outbox.ts";
import { countLearnedOfDeleted } from "../../../lib/memory/learned.ts";
import { leaveDeletedChat } from "../../../lib/stores/openChat.ts";
import { deleteConversation, deleteConversations } from "../api.ts";
import { useSelection } from "../useSelection.ts";

const DELETED_AT_ONCE = 200;

const conversations = (count: number) => pluralize(count, "conversation");

export function useDeletion() {
  const selection = useSelection();
  /** A search that began before may still find them. */
  const [deletedIds, setDeletedIds] = useState<ReadonlySet<string>>(new Set());
  const [confirm, question] = useConfirmDialog();
  const [error, setError] = useState("");
  /** What the button says while many are deleted. */
  const [deletingMany, setDeletingMany] = useState<string>();

  /** What memory has learned from a conversation outlives it, without the quote, unless the user says otherwise. */
  async function offerToForget(ids: string[]): Promise<void> {
    const count = await countLearnedOfDeleted(ids).catch(() => 0);
    if (count === 0) return;
    const [things, them] = count === 1 ? ["one thing", "it"] : [`${count.toLocaleString()} things`, "them"];
    const confirmed = await confirm({
      title: `Forget what was learned from ${ids.length === 1 ? "it" : "them"}, too?`,
      message: `Corvane remembers ${things} that you said only there. Keep ${them}, or delete ${them} from memory as well.`,
      confirmLabel: "Delete from memory",
      cancelLabel: "Keep",
    });
    if (!confirmed) return;
    try {
      await countLearnedOfDeleted(ids, true);
    } catch (failure) {
      setError(
        errorText(failure, "The memories could not be deleted. They stand under What Corvane remembers."),
      );
    }
  }

  function forget(ids: string[]): void {
    const deleted = new Set(ids);
    setDeletedIds((before) => new Set([...before, ...ids]));
    void removeUnsavedTurns(deleted);
    leaveDeletedChat(deleted);
    void forgetConversations(ids);
    announceConversationsChanged();
    if (ids.length > 0) void offerToForget(ids);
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
        "They go from your account, and so from every computer and browser that is signed in to it. This cannot be undone. Shared or team conversations may also disappear for other participants.",
    });
    if (!confirmed) return false;
    setError("");
    const failed = new Set<string>();
    const releaseTab = holdTab();
    const onWait = (isWaiting: boolean) => isWaiting && setDeletingMany("Waiting for the connection…");
    for (let at = 0; at < ids.length; at += DELETED_AT_ONCE) {
      setDeletingMany(`Deleting ${(ids.length - at).toLocaleString()}…`);
      const group = ids.slice(at, at + DELETED_AT_ONCE);
      await persist(() => deleteConversations(group), { onWait }).catch(() => {
        for (const id of group) failed.add(id);
      });
    }
    releaseTab();
    forget(ids.filter((id) => !failed.has(id)));
    if (failed.size < ids.length) announce(`${conversations(ids.length - failed.size)} deleted`);
    selection.replace([...failed]);
    if (failed.size > 0)
      setError(
        `${conversations(failed.size)} could not be deleted. Nothing was hidden for failed deletions.`,
      );
    setDeletingMany(undefined);
    return failed.size === 0;
  }

  return {
    selection,
    deletedIds,
    question,
    error,
    clearError: () => setError(""),
    deletingMany,
    deleteOne,
    deleteMany,
  };
}
