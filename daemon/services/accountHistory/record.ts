/** A conversation as the account stores it: the web app's JSON document, which an upload replaces as a whole. */
import { asRecord, cutText, parseJson } from "#common/normalise.ts";
import type { ConversationMessage } from "#node/history/history.ts";

/** Fields that only the web app knows pass through an upload untouched. */
export interface StoredMessage extends ConversationMessage {
  readonly [field: string]: unknown;
}

export type StoredTurn = readonly [question: StoredMessage, answer: StoredMessage];

export function parseRecord(blob: unknown) {
  const record = asRecord(typeof blob === "string" ? parseJson(blob) : undefined);
  const messages = (Array.isArray(record.messages) ? record.messages : []) as StoredMessage[];
  return { ...record, messages };
}

/** Any client may have written the message. What the web chat said in private is recalled for no later question. */
export function toLocalMessage(stored: StoredMessage): ConversationMessage {
  const { role, content, timestamp, _privacy } = asRecord(stored);
  return {
    role: cutText(role, 30) || "assistant",
    content: typeof content === "string" ? content : "",
    ...(typeof timestamp === "string" && { timestamp }),
    ...(_privacy === "private" && { searchable: false }),
  };
}

/** The web chat keeps nothing of a message by which to know it but its role and words. */
export const holdsTurn = (messages: readonly StoredMessage[], turn: StoredTurn, from: number): boolean =>
  messages.some(
    (_, at) =>
      at >= from &&
      turn.every(({ role, content }, part) => {
        const stored = messages[at + part];
        return stored?.role === role && stored.content === content;
      }),
  );
