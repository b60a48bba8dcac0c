/** What every import format is brought into. */
import { asRecord, isRecord } from "#common/normalise.ts";
import { sha256Hex } from "../../sha256Hex.ts";
import type { ConversationMessage } from "../history.ts";

export interface ImportedConversation {
  /** The export's own id; without one, the conversation is known by its words. */
  readonly id?: string | undefined;
  readonly title?: string | undefined;
  /** Milliseconds since 1970. */
  readonly timestamp?: number | undefined;
  readonly messages: readonly ConversationMessage[];
}

export const text = (value: unknown): string => (typeof value === "string" ? value : "");
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
export const records = (value: unknown): Record<string, unknown>[] => list(value).filter(isRecord);

/** Seconds, milliseconds, date texts and the database forms that exports wrap around them. */
export function timeOf(value: unknown): number | undefined {
  if (isRecord(value)) return timeOf(value.$date ?? value.$numberLong);
  const number = typeof value === "string" && /^\d+(\.\d+)?$/.test(value) ? Number(value) : value;
  if (typeof number === "number" && Number.isFinite(number) && number > 0) {
    if (number < 1e11) return Math.round(number * 1_000);
    return Math.round(number < 1e14 ? number : number / 1_000);
  }
  const parsed = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(parsed) ? undefined : parsed;
}

const USERS = ["user", "human", "you", "me", "request"];

/** A message, or nothing when it holds no text or was never shown to the user. */
export function messageOf(speaker: unknown, content: string, time?: unknown): ConversationMessage[] {
  const role = text(speaker).toLowerCase();
  if (content.trim() === "" || role === "system") return [];
  const at = timeOf(time);
  return [
    {
      role: USERS.includes(role) ? "user" : role === "tool" ? "tool" : "assistant",
      content,
      ...(at !== undefined && at < 8.64e15 && { timestamp: new Date(at).toISOString() }),
    },
  ];
}

/** Text that comes as a string, as a list of parts, or as parts within an object. */
export function contentOf(value: unknown): string {
  if (typeof value === "string") return value;
  if (Array.isArray(value)) return value.map(contentOf).filter(Boolean).join("\n");
  const { text: own, parts, content, value: held } = asRecord(value);
  const inner = own ?? parts ?? content ?? held;
  return inner === undefined ? "" : contentOf(inner);
}

export const digestOf = (value: unknown): string => sha256Hex(JSON.stringify(value)).slice(0, 32);

export const identityOf = ({ id, messages }: ImportedConversation): string =>
  id || digestOf(messages.map(({ role, content }) => [role, content]));
