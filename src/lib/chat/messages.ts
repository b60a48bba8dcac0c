/** The entries of a chat's message list, and the plan that a turn is run from. */
import type { ChatMode, ModelPin, ReplyDetails, VerifyResult } from "#common/chat/wire.ts";
import type { PrivacyMode } from "../api/privacyMode.ts";
import type { Attachment } from "./attachments.ts";
import type { ChatPrefs } from "./preferences.ts";

/** The user's choices for the model of one turn; a missing one means the model's default. */
export interface ModelOptionValues {
  temperature?: number;
  top_p?: number;
  max_output_tokens?: number | undefined;
  reasoning?: string;
}

type PlannedPrefs = Pick<
  ChatPrefs,
  | "primaryModel"
  | "modelPin"
  | "temperature"
  | "maxTokens"
  | "systemPrompt"
  | "webSearch"
  | "reasoning"
  | "saveHistory"
  | "injectContext"
  | "ragBreadth"
  | "promptEngineering"
  | "applyPolicy"
  | "applyMemory"
  | "showPreview"
  | "autoAccept"
  | "approvalPolicy"
  | "budget"
  | "ephemeral"
>;

/** Everything needed to run one turn. Replies and errors keep it, so that a retry runs the same turn. */
export interface TurnPlan extends PlannedPrefs {
  /** Also the `id` of the turn's user message. A copy of the plan is the same turn. */
  id: string;
  /** Exactly as typed. */
  prompt: string;
  attachments: Attachment[];
  /** Files of a question that is asked again whose content went with the page that first sent it. */
  lostFiles?: readonly SentFile[];
  classified: { task_class: string; complexity: string };
  mode: ChatMode;
  /** What "auto" will become, for the estimates. */
  expectedMode: ChatMode;
  turnModelOverride: ModelPin | null;
  modelOptions: ModelOptionValues;
  privacyMode: PrivacyMode;
  vendorHint: string;
  estCostUsd: number;
  freeRouter: boolean;
  /** The id of the question above that is asked again for another model. */
  repeats?: string | undefined;
  /** Those that were asked before and gave no answer. */
  failedVendors?: readonly (string | null)[];
  /** The user chose "Send as written". */
  _skipPreview?: boolean;
}

/** A file of a question. Its content is at hand only while the page that sent it is open. */
export type SentFile = Pick<Attachment, "name"> & Partial<Attachment>;

export interface ChatMessage extends ReplyDetails {
  /** Made in the page. */
  id?: string;
  role: "user" | "assistant" | "system";
  content: string;
  attachments?: readonly SentFile[];
  /** Names of the conversation's files that the answering model did not get. */
  missing_files?: string[];
  task_class?: string;
  complexity?: string;
  error?: boolean;
  retryable?: boolean;
  action?: { label: string; href: string };
  /** Of an error: the model that could answer in place of the one that the user has picked. */
  other?: ModelPin | undefined;
  canceled?: boolean;
  plan?: TurnPlan;
  session_id?: string;
  turn_idx?: number;
  key_source?: string | undefined;
  fallback_reason?: string | null;
  /** What the model picker showed when an answer was asked for; "auto" when it named no model. */
  picked_model?: ModelPin;
  /** Of several answers side by side, the one that the chat goes on with. */
  continued_with?: ModelPin;
  /** What other models say of this answer. */
  verify_result?: VerifyResult;
  fallback_from_vendor_auth?: boolean;
  _streaming?: boolean;
  /** Of a message that comes from the history: when it was said. */
  timestamp?: string | null;
  _sentAt?: string;
  _receivedAt?: string;
  _rewritten?: string;
  /** By which the service knows that version, for the next rewrite. */
  rewritten_id?: string | undefined;
  /** The privacy mode that the message was sent or received in; history keeps only `private`. */
  _privacy?: PrivacyMode;
  /** The text that was really sent or received, with its placeholders. */
  _wireText?: string;
  /** Never left the device: it is neither context nor history. */
  _unsent?: boolean;
  /** Part of a turn that must not be stored. */
  _ephemeral?: boolean;
  /** The id of the question above that was asked again with this one. */
  repeats?: string | undefined;
}

export function getMessageRenderKey(message: Partial<ChatMessage>, index: number): string {
  const role = message.role ?? "message";
  if (message.message_id) return `id:${message.message_id}`;
  if (message.id != null) return `local:${message.id}:${role}`;
  return `index:${index}:${role}`;
}

/** The last user message that stands before the given position. */
export const findPromptMessage = (messages: readonly ChatMessage[], index: number): ChatMessage | undefined =>
  messages.findLast((message, position) => position < index && message.role === "user");
