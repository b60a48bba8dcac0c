/**
 * Brings a conversation into the history. One that is there already may have gone on since it was first imported: then it
 * only gets what it lacks.
 */
import { addToHistory } from "#common/chat/mergeMessages.ts";
import { asRecord, isRecord } from "#common/normalise.ts";
import { isCapturedTool } from "#common/toolNames.ts";
import type { ConversationRecord, HistoryMessage } from "../../../lib/history/record.ts";
import {
  openConversationBody,
  type readInGroups,
  UnreadableConversation,
} from "../../../lib/history/stored.ts";
import { type Arrival, replaceStored, uploadConversation } from "../../../lib/history/upload.ts";

export type Stored = ReturnType<typeof readInGroups> extends AsyncGenerator<infer Read> ? Read : never;

/** What is damaged is replaced. What only a passphrase opens may have gone on, and stays as it is. */
async function openStored(stored: Stored): Promise<unknown> {
  try {
    return await openConversationBody(stored);
  } catch (failure) {
    if (failure instanceof UnreadableConversation && failure.problem === "unparseable") return undefined;
    throw failure;
  }
}

/** False when the history lacks nothing of it. */
export async function addMissing(
  { record, teskProjectId }: Arrival,
  conversationId: string,
  stored: Stored | undefined,
): Promise<boolean> {
  const body = stored && (await openStored(stored));
  if (!stored || body === undefined) {
    await uploadConversation(record, {
      ...{ conversationId, teskProjectId },
      ...(stored ? { revision: stored.revision } : { isNew: true }),
    });
    return true;
  }
  const copy = asRecord(body) as Partial<ConversationRecord>;
  const known: HistoryMessage[] = Array.isArray(copy.messages) ? copy.messages.filter(isRecord) : [];
  const { messages, isChanged } = addToHistory(
    { messages: known, removed: copy.removed },
    { own: record.messages },
  );
  if (!isChanged) return false;
  // Another assistant's conversation goes on there alone, and here as a new one.
  if (isCapturedTool(record.tool))
    await uploadConversation(record, { conversationId, teskProjectId, revision: stored.revision });
  else await replaceStored(stored, { ...copy, messages });
  return true;
}
