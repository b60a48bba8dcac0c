/** A conversation as the account stores it: the web app's JSON document, which an upload replaces as a whole. */
import { pairMessages, readRemovedIds } from "#common/chat/mergeMessages.ts";
import { asRecord, isRecord, parseJson } from "#common/normalise.ts";
import type { ConversationMessage } from "#node/history/conversation.ts";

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

/** Whether the stored conversation has the turn, which was to stand behind so many messages. */
export const holdsTurn = (stored: readonly StoredMessage[], turn: StoredTurn, from: number): boolean =>
  pairMessages({ own: turn, stored, from }).size === turn.length;
