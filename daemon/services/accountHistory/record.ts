/** A conversation as the account stores it: the web app's JSON document, which an upload replaces as a whole. */
import { CUT_NOTES, type CutReason } from "#common/chat/cutNotes.ts";
import { pairMessages, readRemovedIds, storedIdOf } from "#common/chat/mergeMessages.ts";
import { withRewrite } from "#common/chat/messageText.ts";
import { asRecord, cutText, isRecord, parseJson } from "#common/normalise.ts";
import type { ConversationMessage } from "#node/history/history.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";

/** Fields that only the web app knows pass through an upload untouched. */
export interface StoredMessage extends ConversationMessage {
  readonly [field: string]: unknown;
}

export type StoredTurn = readonly [question: StoredMessage, answer: StoredMessage];

export function parseRecord(blob: unknown) {
  const record = asRecord(typeof blob === "string" ? parseJson(blob) : undefined);
  const messages = (Array.isArray(record.messages) ? record.messages : []).filter(isRecord);
  return { ...record, messages: messages as StoredMessage[], removed: readRemovedIds(record) };
}

const REASONS = Object.keys(CUT_NOTES) as CutReason[];

/** The web app keeps beside an answer that it is not whole, and its rewritten version. Here the text itself has both. */
function readContent({ content, interrupted, canceled, _rewritten }: Record<string, unknown>): string {
  const text = typeof content === "string" ? content : "";
  if (!text || !(interrupted || canceled)) return withRewrite(text, _rewritten);
  // Behind the reason can stand which team has set the limit.
  const cut = REASONS.find((reason) => String(interrupted).startsWith(CUT_NOTES[reason]));
  return withRewrite(withCutNote({ text, cut: cut ?? (canceled ? "stopped" : "broken") }), _rewritten);
}

/** Any client may have written the message. What the web chat said in private is recalled for no later question. */
export function toLocalMessage(stored: StoredMessage): ConversationMessage {
  const { role, timestamp, _privacy } = asRecord(stored);
  const id = storedIdOf(stored);
  return {
    ...(id && { id }),
    role: cutText(role, 30) || "assistant",
    content: readContent(asRecord(stored)),
    ...(typeof timestamp === "string" && { timestamp }),
    ...(_privacy === "private" && { searchable: false }),
  };
}

/** Whether the stored conversation has the turn, which was to stand behind so many messages. */
export const holdsTurn = (stored: readonly StoredMessage[], turn: StoredTurn, from: number): boolean =>
  pairMessages({ own: turn, stored, from }).size === turn.length;
