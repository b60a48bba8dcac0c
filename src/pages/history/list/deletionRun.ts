/**
 * The deletion of many conversations. It goes on behind other pages, and the history shows it again to whoever comes back.
 * Closing the tab asks first.
 */
import { create } from "zustand";
import { pluralize } from "#common/text.ts";
import { persist } from "../../../lib/api/persist.ts";
import { holdTab } from "../../../lib/drafts/holdTab.ts";
import { announceConversationsChanged } from "../../../lib/history/changes.ts";
import { forgetConversations } from "../../../lib/history/keptAnswers.ts";
import { removeUnsavedTurns } from "../../../lib/history/outbox.ts";
import { authStore, onSignOut } from "../../../lib/stores/auth.ts";
import { leaveDeletedChat } from "../../../lib/stores/openChat.ts";
import { notifyToast } from "../../../lib/toastBus.ts";
import { deleteConversations } from "../api.ts";

const DELETED_AT_ONCE = 200;

export interface DeletionEnd {
  readonly deleted: readonly string[];
  readonly failed: readonly string[];
}

interface DeletionState {
  /** What the button says meanwhile. */
  progress?: string | undefined;
  /** Until a history page has taken it: what comes of the deletion is asked and told there. */
  end?: DeletionEnd | undefined;
}

export const deletionStore = create<DeletionState>()(() => ({}));
const reset = () => deletionStore.setState({ progress: undefined, end: undefined });
onSignOut(reset);

/** How many history pages are open: they tell the end themselves. */
let watchers = 0;
export function watchDeletion(): () => void {
  watchers += 1;
  return () => {
    watchers -= 1;
  };
}

/** For what this browser still holds of deleted conversations. */
export function dropDeleted(ids: readonly string[]): void {
  const deleted = new Set(ids);
  void removeUnsavedTurns(deleted);
  leaveDeletedChat(deleted);
  void forgetConversations([...ids]);
  announceConversationsChanged();
}

export const describeFailed = (count: number): string =>
  `${pluralize(count, "conversation")} could not be deleted.`;

export async function deleteInGroups(ids: readonly string[]): Promise<void> {
  const account = authStore.getState().user?.id;
  const [deleted, failed]: [string[], string[]] = [[], []];
  const releaseTab = holdTab();
  const show = (progress: string) => deletionStore.setState({ progress });
  const onWait = (isWaiting: boolean) => isWaiting && show("Waiting for the connection…");
  for (let at = 0; at < ids.length; at += DELETED_AT_ONCE) {
    show(`Deleting ${(ids.length - at).toLocaleString()}…`);
    const group = ids.slice(at, at + DELETED_AT_ONCE);
    await persist(() => deleteConversations(group), { onWait }).then(
      () => deleted.push(...group),
      () => failed.push(...group),
    );
    if (authStore.getState().user?.id !== account) break;
  }
  releaseTab();
  dropDeleted(deleted);
  if (authStore.getState().user?.id !== account) return reset();
  deletionStore.setState({ progress: undefined, end: { deleted, failed } });
  if (watchers > 0) return;
  const gone = deleted.length > 0 ? [`${pluralize(deleted.length, "conversation")} deleted.`] : [];
  const left = failed.length > 0 ? [describeFailed(failed.length)] : [];
  notifyToast([...gone, ...left].join(" "), failed.length > 0 ? "warning" : "success");
}
