/** What every import format is read into, and what the readers share: walking lists, and building messages. */
import { asRecord, isRecord } from "../normalise.ts";
import type { ImportVendor } from "../vocabulary.ts";

/** "corvane" is an account's own export, from this service or another. */
export type ExportVendor =
  "corvane" | "chatgpt" | "claude" | "gemini" | "perplexity" | "copilot" | "deepseek" | "grok";

/** The last two are always told by their shape, so the choice of a vendor does not list them. */
export type ExportSource = ImportVendor | ExportVendor | "claude-code" | "corvane-desktop";

export interface ImportedMessage {
  /** In the window's own exports, which a paired device may have sent already, or sends later. */
  readonly id?: string;
  readonly role: "user" | "assistant" | "tool";
  readonly content: string;
  /** As the export wrote it. */
  readonly timestamp: string | null;
  /** The web chat's own mark of what was said in Private mode, which no later question takes along. */
  readonly _privacy?: "private";
  /** Of one's own exports: who has answered. What a model on its user's computer has, no vendor gets. */
  readonly vendor?: string;
  readonly model?: string;
  /** The question that this one asks another model again. Whose the conversation is does not depend on that answer. */
  readonly repeats?: string;
  /** Why an answer is not whole. One that a vendor's filter has stopped goes along with no later question. */
  readonly interrupted?: string;
  readonly canceled?: true;
  /** The version of an answer from which later questions go on. */
  readonly _rewritten?: string;
}

export interface ImportedConversation {
  readonly tool: string;
  /** The export's own id: null where this conversation lacks it, absent where its format has none. */
  readonly id?: string | null;
  /** In Corvane's own exports: its id in the history that it comes from. */
  readonly historyId?: string;
  readonly title: string | null;
  /** Times as the export wrote them. */
  readonly created?: string | undefined;
  readonly updated?: string | undefined;
  readonly messages: readonly ImportedMessage[];
  /** What the assistant noted down about its user in this conversation. */
  readonly notes?: readonly string[];
}

export interface ReadOptions {
  /** Of a conversation with regenerated answers or changed questions: everything, or what its user saw last. */
  readonly branches?: "all" | "last";
}

/** A conversation without a title of its own is called by the beginning of its first question. */
export const OPENING_LENGTH = 100;

export type Item = Record<string, unknown>;

function itemOf(value: unknown): Item {
  if (value === null) throw new TypeError("The export holds an empty entry.");
  return asRecord(value);
}

/** The items of a list that may be missing. Anything else than a list is a damaged export. */
export function itemsOf(list: unknown): Item[] {
  if (list == null) return [];
  if (!Array.isArray(list)) throw new TypeError("The export holds something else in place of a list.");
  return list.map(itemOf);
}

/** The nodes of a conversation that is kept as a tree, by their ids. */
export const nodesOf = (mapping: unknown): Map<string, Item> =>
  new Map(Object.entries(asRecord(mapping)).map(([id, node]) => [id, itemOf(node)]));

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

export const joinTexts = (parts: readonly unknown[]): string =>
  parts.filter((part) => typeof part === "string").join("");

/** Text that comes as a string, as a list of parts, or as parts within an object. */
export function contentOf(value: unknown): string {
  if (typeof value === "string") return value;
  if (Array.isArray(value)) return value.map(contentOf).filter(Boolean).join("\n");
  const { text: own, parts, content, value: held } = asRecord(value);
  const inner = own ?? parts ?? content ?? held;
  return inner === undefined ? "" : contentOf(inner);
}

/** Zero counts as missing. */
export function fromEpochSeconds(seconds: unknown): string | undefined {
  const date = new Date(typeof seconds === "number" && seconds !== 0 ? seconds * 1000 : Number.NaN);
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}

const LATEST_DATE = 8.64e15;

/** Milliseconds since 1970 of seconds, milliseconds, microseconds, date texts and what databases wrap around them. */
export function timeOf(value: unknown): number | undefined {
  if (isRecord(value)) return timeOf(value.$date ?? value.$numberLong);
  const number = typeof value === "string" && /^\d+(\.\d+)?$/.test(value) ? Number(value) : value;
  if (typeof number === "number" && Number.isFinite(number) && number > 0) {
    const time = Math.round(number < 1e11 ? number * 1_000 : number < 1e14 ? number : number / 1_000);
    return time < LATEST_DATE ? time : undefined;
  }
  const parsed = typeof value === "string" ? Date.parse(value) : Number.NaN;
  return Number.isNaN(parsed) ? undefined : parsed;
}

export function isoTime(value: unknown): string | undefined {
  const time = timeOf(value);
  return time === undefined ? undefined : new Date(time).toISOString();
}

/** Identifiers, titles and times are kept as the export wrote them. */
const scalarText = (value: unknown): string | null =>
  typeof value === "string" ? value : typeof value === "number" ? String(value) : null;

/** One message, or none when it holds no words. */
export const buildMessage = (
  by: boolean | ImportedMessage["role"],
  content: string,
  timestamp: unknown,
): ImportedMessage[] =>
  content.trim() === ""
    ? []
    : [
        {
          role: by === true ? "user" : by || "assistant",
          content,
          timestamp: scalarText(timestamp),
        },
      ];

interface ReadFields {
  /** Left out where the format has no ids. */
  id?: unknown;
  title?: unknown;
  created?: unknown;
  updated?: unknown;
  messages: ImportedMessage[];
  notes?: string[];
}

export const conversationOf = (tool: string, fields: ReadFields): ImportedConversation => ({
  tool,
  ...("id" in fields && { id: scalarText(fields.id) || null }),
  title: scalarText(fields.title),
  created: scalarText(fields.created) ?? undefined,
  updated: scalarText(fields.updated) ?? undefined,
  messages: fields.messages,
  ...(fields.notes?.length && { notes: fields.notes }),
});

/** A conversation whose export has times on its messages only. */
export const conversationOfTimedMessages = (
  tool: string,
  fields: Pick<ReadFields, "id" | "title">,
  messages: readonly { role: string; content: string; time: string | undefined }[],
): ImportedConversation =>
  conversationOf(tool, {
    ...fields,
    created: messages[0]?.time || undefined,
    updated: messages.at(-1)?.time || undefined,
    messages: messages.flatMap(({ role, content, time }) =>
      buildMessage(role === "user", content, time || null),
    ),
  });
