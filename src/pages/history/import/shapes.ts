/** What the export readers share: walking lists, and building messages and records. */
import { asRecord } from "#common/normalise.ts";
import type { ConversationRecord, HistoryMessage } from "../../../lib/history/record.ts";

export type Item = Record<string, unknown>;

export function itemOf(value: unknown): Item {
  if (value === null) throw new TypeError("The export holds an empty entry.");
  return asRecord(value);
}

/** The items of a list that may be missing. Anything else than a list is a damaged export. */
export function itemsOf(list: unknown): Item[] {
  if (list == null) return [];
  if (!Array.isArray(list)) throw new TypeError("The export holds something else in place of a list.");
  return list.map(itemOf);
}

/** Some exports wrap their list in `data`. */
export function unwrap(document: unknown): unknown {
  const { data } = asRecord(document);
  return Array.isArray(data) ? data : document;
}

/** The document itself when it is a list, else the first of the named lists that it has. */
export function conversationsIn(document: unknown, ...names: string[]): Item[] {
  const content = unwrap(document);
  if (Array.isArray(content)) return itemsOf(content);
  return itemsOf(names.map((name) => asRecord(content)[name]).find((list) => list != null));
}

export const firstText = (...values: unknown[]): string =>
  values.find((value): value is string => typeof value === "string") ?? "";

export const joinTexts = (parts: unknown[]): string =>
  parts.filter((part) => typeof part === "string").join("");

/** Zero counts as missing. */
export function fromEpochSeconds(seconds: unknown): string | undefined {
  const date = new Date(typeof seconds === "number" && seconds !== 0 ? seconds * 1000 : Number.NaN);
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}

/** Identifiers, titles and times are kept as the export wrote them. */
const scalarText = (value: unknown): string | null =>
  typeof value === "string" ? value : typeof value === "number" ? String(value) : null;

/** One message, or none when it holds no words. */
export const messageOf = (byUser: boolean, content: string, timestamp: unknown): HistoryMessage[] =>
  content.trim() === ""
    ? []
    : [{ role: byUser ? "user" : "assistant", content, timestamp: scalarText(timestamp) }];

interface ReadFields {
  /** Left out where the shape has no ids. */
  sourceId?: unknown;
  title?: unknown;
  created?: unknown;
  updated?: unknown;
  messages: HistoryMessage[];
}

export function recordOf(tool: string, fields: ReadFields): ConversationRecord {
  const created = scalarText(fields.created);
  const now = () => new Date().toISOString();
  return {
    tool,
    ...("sourceId" in fields && { sourceId: scalarText(fields.sourceId) || null }),
    title: scalarText(fields.title),
    messages: fields.messages,
    created_at: created ?? now(),
    ...(created === null && { undated: true }),
    updated_at: scalarText(fields.updated) ?? now(),
  };
}

/** A conversation whose export has times on its messages only. */
export function recordOfTimedMessages(
  tool: string,
  fields: Pick<ReadFields, "sourceId" | "title">,
  messages: readonly { role: string; content: string; time: string | undefined }[],
): ConversationRecord {
  return recordOf(tool, {
    ...fields,
    created: messages[0]?.time || undefined,
    updated: messages.at(-1)?.time || undefined,
    messages: messages.flatMap(({ role, content, time }) =>
      messageOf(role === "user", content, time || null),
    ),
  });
}
