/** A conversation of the local history, as those know it who write it, show it or send it on. */
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";

export interface ConversationMessage {
  /** The same on every device. Only the chats of this application and its account have one. */
  readonly id?: string | undefined;
  readonly role: string;
  readonly content: string;
  /** ISO 8601. */
  readonly timestamp?: string;
  /** False keeps a message that is stored out of search and recall. */
  readonly searchable?: boolean;
}

export interface ConversationHead {
  readonly id: string;
  readonly tool: string;
  readonly title: string;
  /** Milliseconds since 1970. */
  readonly timestamp: number;
  readonly source: "local" | "capture" | "cloud";
  readonly projectId?: string;
}

/** As exports have it. */
export interface ExportedHead extends ConversationHead {
  /** The model on its computer that has answered. */
  readonly localModel?: string | undefined;
}

export interface ConversationSummary extends ConversationHead {
  readonly scope: string;
  readonly tier: string;
  /** The first answer's beginning: the title repeats the question. */
  readonly excerpt: string;
  readonly messageCount: number;
}

export interface Conversation {
  readonly summary: ConversationSummary;
  readonly messages: readonly ConversationMessage[];
}

/** Stands where a model may not have the title. */
export const UNTITLED = "Untitled";

const TITLE_MAX = 80;

export function titleOf(prompt: string): string {
  const line = prompt.trim().replace(/\s+/g, " ");
  return line.length > TITLE_MAX ? `${cutBeforeSecret(line, TITLE_MAX - 1)}…` : line;
}
