/**
 * Brings a conversation into the history. One that is there already may have gone on since it was first imported: then it
 * only gets what it lacks.
 */
import { addToHistory, mergeMessages } from "#common/chat/mergeMessages.ts";
import { withRewrite } from "#common/chat/messageText.ts";
import { toComparable } from "#common/imports/comparable.ts";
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

/** Another assistant's conversation as the later of two exports has it, with what only the earlier one still knows. */
function joinExports(stored: ConversationRecord, record: ConversationRecord): ConversationRecord {
  const isEarlier = Date.parse(record.updated_at ?? "") < Date.parse(stored.updated_at ?? "");
  const [earlier, later] = isEarlier ? [record, stored] : [stored, record];
  const copies = {
    own: earlier.messages.map(toComparable),
    stored: later.messages.map(toComparable),
  };
  const messages = mergeMessages(copies).flatMap(({ own, stored }) => (stored ?? own)?.message ?? []);
  return { ...later, messages };
}

/** The window's export has an answer's rewritten version within its text, and the history beside it. */
function leaveOutRewrites(
  messages: readonly HistoryMessage[],
  known: readonly HistoryMessage[],
): HistoryMessage[] {
  const storedById = new Map(known.map((message) => [message.id, message]));
  return messages.map((message) => {
    const stored = storedById.get(message.id);
    const isSame = stored && withRewrite(stored.content, stored._rewritten) === message.content;
    return isSame ? { ...message, content: stored.content } : message;
  });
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
  // It goes on there alone, and here as a new one.
  if (isCapturedTool(record.tool)) {
    const joined = joinExports({ ...record, ...copy, messages: known }, record);
    if (JSON.stringify(joined.messages) === JSON.stringify(known)) return false;
    await uploadConversation(joined, { conversationId, teskProjectId, revision: stored.revision });
    return true;
  }
  const { messages, isChanged } = addToHistory(
    { messages: known, removed: copy.removed },
    { own: leaveOutRewrites(record.messages, known) },
  );
  if (isChanged) await replaceStored(stored, { ...copy, messages });
  return isChanged;
}
