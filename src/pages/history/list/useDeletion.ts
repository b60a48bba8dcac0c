/** Deletes one conversation, or a selection of them. A failed one stays listed and selected. */
import { useEffect, useEffectEvent, useState } from "react";
import { pluralize } from "#common/text.ts";
import { announce, errorText, useConfirmDialog } from "#ui/index.ts";
import { countLearnedOfDeleted } from "../../../lib/memory/learned.ts";
import { deleteConversation } from "../api.ts";
import { useSelection } from "../useSelection.ts";
import {
  type DeletionEnd,
  deleteInGroups,
  deletionStore,
  describeFailed,
  dropDeleted,
  watchDeletion,
} from "./deletionRun.ts";

const conversations = (count: number) => pluralize(count, "conversation");

/** `onAllDeleted` is called when nothing is left of a selection. */
export function useDeletion(onAllDeleted: () => void) {
  const selection = useSelection();
  /** A search that began before may still find them. */
  const [deletedIds, setDeletedIds] = useState<ReadonlySet<string>>(new Set());
  const [confirm, question] = useConfirmDialog();
  const [error, setError] = useState("");
  const { progress, end } = deletionStore();

  /** What memory has learned from a conversation outlives it, without the quote, unless the user says otherwise. */
  async function offerToForget(ids: readonly string[]): Promise<void> {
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

  function hide(ids: readonly string[]): void {
    setDeletedIds((before) => new Set([...before, ...ids]));
    if (ids.length > 0) void offerToForget(ids);
  }

  async function deleteOne(id: string): Promise<void> {
    setError("");
    try {
      await deleteConversation(id);
      selection.mark([id], false);
      dropDeleted([id]);
      hide([id]);
    } catch (failure) {
      setError(errorText(failure, "Failed to delete conversation"));
    }
  }

  async function deleteMany(ids: readonly string[]): Promise<void> {
    const confirmed = await confirm({
      title: `Delete ${conversations(ids.length)}?`,
      message:
        "They go from your account, and so from every computer and browser that is signed in to it. This cannot be undone. Shared or team conversations may also disappear for other participants.",
    });
    if (!confirmed) return;
    setError("");
    await deleteInGroups(ids);
  }

  /** Also of a deletion that was begun on this page before its user went to another one. */
  const takeEnd = useEffectEvent(({ deleted, failed }: DeletionEnd) => {
    deletionStore.setState({ end: undefined });
    hide(deleted);
    if (deleted.length > 0) announce(`${conversations(deleted.length)} deleted`);
    selection.replace(failed);
    if (failed.length > 0)
      setError(`${describeFailed(failed.length)} Nothing was hidden for failed deletions.`);
    else onAllDeleted();
  });
  useEffect(() => {
    if (end) takeEnd(end);
  }, [end]);
  useEffect(watchDeletion, []);

  return {
    selection,
    deletedIds,
    question,
    error,
    clearError: () => setError(""),
    deletingMany: progress,
    deleteOne,
    deleteMany,
  };
}
