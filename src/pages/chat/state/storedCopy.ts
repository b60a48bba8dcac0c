/** What history has of a conversation: read, and added to. */
import { addToHistory, storedIdOf } from "#common/chat/mergeMessages.ts";
import { failureStatus, saysDeleted } from "../../../lib/api/errors.ts";
import type { UnsavedTurns } from "../../../lib/history/outbox.ts";
import type { HistoryMessage } from "../../../lib/history/record.ts";
import { loadConversation } from "../../../lib/history/stored.ts";
import { saveChatConversation } from "../../../lib/history/upload.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";

/** A conversation as history has it. */
export type StoredCopy = Pick<Awaited<ReturnType<typeof loadConversation>>, "messages" | "removed"> &
  Partial<Awaited<ReturnType<typeof loadConversation>>> & { isDeleted?: boolean };

export const NOTHING_STORED: StoredCopy = { messages: [] };

/** Empty for a conversation that history doesn't have. */
export const loadCopy = (conversationId: string): Promise<StoredCopy> =>
  loadConversation(conversationId).catch((failure) =>
    failureStatus(failure) === 404
      ? { ...NOTHING_STORED, isDeleted: saysDeleted(failure) }
      : Promise.reject(failure),
  );

const isPrivate = ({ _privacy }: HistoryMessage) => _privacy === "private";

/** Adds turns to history's copy of their conversation. */
export async function uploadTurns(
  conversationId: string,
  copy: StoredCopy,
  { messages: own, projectId, ...turns }: Omit<UnsavedTurns, "from"> & { from?: number },
): Promise<void> {
  // Another entry of the outbox may still hold the half of an answer that was asked for again.
  const halves = (turns.removed ?? []).filter(({ interrupted }) => interrupted);
  const gone = [...(copy.removed ?? []), ...halves.flatMap((message) => storedIdOf(message) ?? [])];
  const { messages, removed, isChanged } = addToHistory({ ...copy, removed: gone }, { own, ...turns });
  const { revision, isDeleted: _, updated_at: __, project_id, ...stored } = copy;
  if (!isChanged || messages.length === 0) return;
  // Only a new question takes the conversation along into another project. It names none when the projects could not be loaded.
  const known = new Set(copy.messages.map(storedIdOf));
  const goesOn = own.some((message) => message.role === "user" && !known.has(storedIdOf(message)));
  await saveChatConversation({
    conversationId,
    stored,
    title: copy.title,
    messages,
    removed,
    projectId: (goesOn && projectId) || project_id,
    revision,
    isNew: revision === undefined,
    onlyEncrypted: own.some(isPrivate) || (isHistoryEncrypted() && messages.some(isPrivate)),
  });
}
