/** A conversation as the history keeps it: one JSON document, written by the chat, the import and the paste tab. */

import { withoutSourceTexts } from "#common/chat/answerSources.ts";
import { storedIdOf } from "#common/chat/mergeMessages.ts";
import type { ChatMessage, SentFile } from "../chat/messages.ts";
import { bytesToHex, utf8 } from "../crypto/encoding.ts";

export interface HistoryMessage {
  /** The same on every device. Earlier versions stored none. */
  id?: string;
  role: string;
  content: string;
  timestamp?: string | null;
  /** What the chat keeps of an answer, see `toHistoryMessage`. */
  [field: string]: unknown;
}

export interface CaptureManifest {
  content_hash?: string;
  capture_path?: string;
}

export interface ConversationRecord {
  tek_version?: string;
  tool: string;
  /** The conversation's id inside a vendor's export. */
  sourceId?: string | null;
  /** In an account's own export: its id in that account. */
  exportedId?: string;
  title: string | null;
  messages: HistoryMessage[];
  /** The ids of messages that were taken out, for devices that still have them. */
  removed?: string[];
  created_at: string;
  /** The export gave no creation time, so `created_at` is the time of reading. */
  undated?: true;
  updated_at?: string;
  id?: string;
  tool_chain?: string[];
  plane?: string;
  plane_move?: string;
  capture_manifest?: CaptureManifest;
}

/**
 * What the history stores of a chat message. What is left to the page is gone after a reload, and on other devices, so a
 * new field needs a decision here. Those with a rule of their own stand in `toHistoryMessage`. What can come "later", once
 * the message is stored, also reaches the pages that have it open elsewhere.
 */
const FIELDS: Record<keyof ChatMessage, "own" | "present" | "truthy" | "later" | "page"> = {
  id: "own",
  role: "own",
  content: "own",
  council_responses: "own",
  attachments: "own",
  _privacy: "own",
  repeats: "own",

  model_calls: "present",
  cache_hit: "present",
  latency_ms: "present",

  stages: "truthy",
  mode: "truthy",
  verification: "truthy",
  verify_result: "later",
  attribution: "truthy",
  trace: "truthy",
  trace_text: "truthy",
  trace_stages: "truthy",
  routing_decision: "truthy",
  policy_actions: "truthy",
  blocked_by: "truthy",
  redactions: "truthy",
  usage: "truthy",
  model: "truthy",
  vendor: "truthy",
  // What an imported chat calls "tomorrow" counts from its own day, also where it goes on as a chat of Corvane's.
  timestamp: "truthy",
  // Another device goes on with the same model.
  picked_model: "truthy",
  continued_with: "later",
  // It was paid for, and later questions go on from it.
  _rewritten: "later",
  search_results: "truthy",
  timing: "truthy",
  context_meta: "truthy",
  // An answer that broke off or was stopped must not pass for a whole one.
  interrupted: "truthy",
  lone_answer: "truthy",
  can_continue: "truthy",
  // Nor one for a look at a picture that its model never got.
  missing_files: "truthy",
  canceled: "truthy",

  message_id: "page",
  rewritten_id: "page",
  summary: "page",
  may_ask_several: "page",
  alternate_costs: "page",
  degraded: "page",
  degraded_reason: "page",
  cutoff_flagged: "page",
  cutoff_date: "page",
  plan_steps: "page",
  prompt_engineering: "page",
  compaction_stats: "page",
  kept_files: "page",
  earlier_files: "page",
  unread_files: "page",
  tool_chain: "page",
  capture_manifest: "page",
  timeline: "page",
  task_class: "page",
  complexity: "page",
  error: "page",
  retryable: "page",
  action: "page",
  other: "page",
  plan: "page",
  session_id: "page",
  turn_idx: "page",
  key_source: "page",
  fallback_reason: "page",
  fallback_from_vendor_auth: "page",
  _streaming: "page",
  _sentAt: "own",
  _receivedAt: "page",
  _wireText: "page",
  _unsent: "page",
  _ephemeral: "page",
};
export const LATER_FIELDS = (Object.keys(FIELDS) as (keyof ChatMessage)[]).filter(
  (name) => FIELDS[name] === "later",
);

/** The fields of a chat message that the history stores. */
export function toHistoryMessage(message: { role: string; content: string }): HistoryMessage {
  const fields: Record<string, unknown> = message;
  const id = storedIdOf(fields);
  const kept: HistoryMessage = { ...(id && { id }), role: message.role, content: message.content };
  if (Array.isArray(fields.council_responses) && fields.council_responses.length > 0)
    kept.council_responses = fields.council_responses;
  if (Array.isArray(fields.attachments) && fields.attachments.length > 0)
    // A phone's photographs are told apart by their size alone.
    kept.attachments = fields.attachments.map(({ name, size, type }: SentFile) => ({ name, size, type }));
  // On another device, a private turn must still be known as one.
  if (fields._privacy === "private") kept._privacy = "private";
  const repeats = storedIdOf({ id: fields.repeats });
  if (repeats) kept.repeats = repeats;
  for (const [name, isKept] of Object.entries(FIELDS)) {
    const value = fields[name];
    if (isKept === "truthy" || isKept === "later" ? value : isKept === "present" && value != null)
      kept[name] = value;
  }
  // What a question calls "tomorrow" counts from its own day, also in the window, which knows no turns of the service.
  if (!kept.timestamp && typeof fields._sentAt === "string") kept.timestamp = fields._sentAt;
  return withoutSourceTexts(kept);
}

/** An undated conversation is known by all its words, so that its id never depends on when it was imported. */
function identityOf({ sourceId, title, created_at, undated, messages = [] }: ConversationRecord): string {
  if (sourceId != null) return sourceId;
  const contents = undated ? messages.map(({ content }) => content) : [messages[0]?.content ?? ""];
  return JSON.stringify([title ?? "", undated ? "" : (created_at ?? ""), messages.length, ...contents]);
}

/** The id of an imported conversation: the same at every import, and shaped like a version 5 UUID. */
export async function deriveConversationId(record: ConversationRecord, userId: string): Promise<string> {
  const digest = await crypto.subtle.digest(
    "SHA-256",
    utf8(`${userId}:${record.tool}:${identityOf(record)}`),
  );
  const hex = bytesToHex(new Uint8Array(digest, 0, 16));
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-5${hex.slice(13, 16)}-a${hex.slice(17, 20)}-${hex.slice(20)}`;
}
