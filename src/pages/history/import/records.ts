/** What an import uploads: each conversation of an export as the record that the history keeps. */
import type { ImportedConversation } from "#common/imports/conversation.ts";
import type { ConversationRecord } from "../../../lib/history/record.ts";

/**
 * Turns parsed conversations into records and then counts those records for the preview. A single
 * moment stands in for each missing time, so a conversation without either time gets equal
 * `created_at` and `updated_at`.
 */
export function toRecord(conversation: ImportedConversation): ConversationRecord {
  const { tool, id, historyId, title, created, updated, messages } = conversation;
  const now = new Date().toISOString();
  return {
    tool,
    ...(id !== undefined && { sourceId: id }),
    ...(historyId && { exportedId: historyId }),
    title,
    messages: messages.map((message) => ({ ...message })),
    created_at: created ?? now,
    ...(created === undefined && { undated: true }),
    updated_at: updated ?? now,
  };
}

export interface ImportSummary {
  count: number;
  messages: number;
  from: string | null;
  to: string | null;
}

export function summarizeImport(records: readonly ConversationRecord[]): ImportSummary {
  // Records whose date doesn't parse still count in `count` but not in the range; with no valid
  // date, both ends are null. The sort needs its comparison, as the default one orders numbers as
  // text, 10 before 9.
  const times = records
    .map(({ created_at }) => Date.parse(created_at))
    .filter((time) => !Number.isNaN(time))
    .sort((a, b) => a - b);
  const dateOf = (time: number | undefined) =>
    time === undefined ? null : new Date(time).toLocaleDateString();
  return {
    count: records.length,
    messages: records.reduce((sum, { messages }) => sum + messages.length, 0),
    from: dateOf(times[0]),
    to: dateOf(times.at(-1)),
  };
}
