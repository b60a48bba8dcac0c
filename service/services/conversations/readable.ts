/** What the service reads out of a conversation that its owner did not encrypt end to end. */
import { CUT_NOTES } from "#common/chat/cutNotes.ts";
import { findLastAsked } from "#common/chat/lastAsked.ts";
import { withRewrite } from "#common/chat/messageText.ts";
import { asRecord, cutText, parseJson } from "#common/normalise.ts";

export interface PlainMessage {
  readonly role: "user" | "assistant";
  readonly content: string;
  /** When it was said, where its export tells. */
  readonly at?: number;
  /** The memories that an answer was given. */
  readonly memoryIds?: readonly string[];
  /** The vendor's content filter has stopped this answer. */
  readonly isFiltered?: boolean;
}

/** The memories that an answer lists under it. */
function listMemoryIds(message: Record<string, unknown>): string[] {
  const { sources } = asRecord(message.context_meta);
  return (Array.isArray(sources) ? sources : []).flatMap(
    (source) => cutText(asRecord(source).canonical_memory_id, 36) || [],
  );
}

export function readPlainConversation(blob: string) {
  const record = asRecord(parseJson(blob));
  const messages = (Array.isArray(record.messages) ? record.messages : []).map(asRecord);
  const lastAsked = findLastAsked(messages);
  const firstQuestion = messages.find(({ role }) => role === "user");
  const firstPrivate = messages.findIndex(({ _privacy }) => _privacy === "private");
  return {
    /**
     * Without what was said in private, which an end-to-end encrypted conversation holds when its owner decrypts it. Its later
     * answers name what was hidden then: the page had put that back, as nobody else could read them.
     */
    messages: messages.flatMap((message, place): PlainMessage[] => {
      const { role, content, timestamp, interrupted, _privacy, _rewritten } = message;
      const mayRepeat = role !== "user" && firstPrivate !== -1 && place > firstPrivate;
      if (typeof content !== "string" || _privacy === "private" || mayRepeat) return [];
      const [memoryIds, at] = [listMemoryIds(message), Date.parse(cutText(timestamp, 64))];
      return [
        {
          role: role === "user" ? "user" : "assistant",
          content: withRewrite(content, _rewritten),
          ...(at && { at }),
          ...(memoryIds.length > 0 && { memoryIds }),
          ...(interrupted === CUT_NOTES.filtered && { isFiltered: true }),
        },
      ];
    }),
    title: cutText(record.title, 500) || null,
    /** A chat is named after its first question, which then goes to no model with later ones. */
    isNamedInPrivate: firstQuestion?._privacy === "private",
    vendor: cutText(lastAsked?.vendor, 64) || null,
    model: cutText(lastAsked?.model, 200) || null,
    /** An imported conversation says when it was last changed; the chat's says nothing. */
    updatedAt: Date.parse(cutText(record.updated_at, 64)) || undefined,
    /** Of a chat that was only now begun, the moment of its first save. */
    begunAt:
      Date.parse(cutText(messages[0]?.timestamp, 64)) ||
      Date.parse(cutText(record.created_at, 64)) ||
      undefined,
  };
}

/** What a list shows of a conversation. */
export type PlainHead = Omit<ReturnType<typeof readPlainConversation>, "messages">;
export function readPlainHead(blob: string): PlainHead {
  const { messages: _, ...head } = readPlainConversation(blob);
  return head;
}
