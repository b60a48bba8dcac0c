/**
 * Corvane's own exports. "Download my data" gives the account's conversations, each as the document that the history keeps;
 * the window's memory page gives those of a computer.
 */
import { storedIdOf } from "../chat/mergeMessages.ts";
import { isAccountCopy, RECORDING_TOOL } from "../desktopChats.ts";
import { asRecord, isRecord, parseJson } from "../normalise.ts";
import { isCapturedTool } from "../toolNames.ts";
import {
  buildMessage,
  conversationOf,
  firstText,
  type ImportedConversation,
  type Item,
  itemsOf,
  unwrap,
} from "./conversation.ts";

export const isStoredConversation = ({ blob, encrypted }: Item): boolean =>
  typeof blob === "string" && typeof encrypted === "boolean";

/** The export says null for a conversation that was deleted while it was written. */
function listStored(document: unknown): Item[] {
  const content = unwrap(document);
  const list = Array.isArray(content) ? content : asRecord(content).conversations;
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

/** Those of an account's export that are encrypted end to end: only the passphrase of that time opens them. */
export const listEncrypted = (document: unknown): Item[] =>
  listStored(document).filter((item) => isStoredConversation(item) && item.encrypted === true);

const WINDOW_SOURCES: readonly unknown[] = ["cloud", "capture", "local"];

/** "Download my data" also holds memories, projects and more. */
export const isAccountExport = (document: unknown): boolean =>
  listStored(document).some(isStoredConversation);

export const isWindowConversation = ({ id, tool, source, messages }: Item): boolean =>
  typeof id === "string" &&
  typeof tool === "string" &&
  WINDOW_SOURCES.includes(source) &&
  Array.isArray(messages);

export function readWindowConversation(item: Item): ImportedConversation {
  const name = firstText(item.id);
  const isPrivate = name.startsWith("private:");
  const messages = itemsOf(item.messages).flatMap(({ id, role, content, timestamp, searchable }) =>
    buildMessage(role === "user", firstText(content), timestamp).map((message) => ({
      ...message,
      ...(storedIdOf({ id }) && { id: firstText(id) }),
      ...((isPrivate || searchable === false) && { _privacy: "private" as const }),
    })),
  );
  const model = firstText(item.localModel);
  const id = name.slice(name.indexOf(":") + 1);
  return {
    // The account knows its own by their ids there.
    historyId: isAccountCopy(name) ? id : name,
    ...conversationOf(firstText(item.tool), {
      id,
      title: item.title,
      created: item.timestamp,
      updated: item.timestamp,
      // Whose it is, its last message tells, as in an account's export.
      messages: messages.map((message, at) =>
        model && at === messages.length - 1 ? { ...message, vendor: "ollama", model } : message,
      ),
    }),
  };
}

/**
 * Whether it was said in the window's Private mode. On a computer that has read it back from such a file, it lies in no vault,
 * and only its marks tell.
 */
export const isWindowsPrivate = ({ historyId = "", messages }: ImportedConversation): boolean =>
  historyId.startsWith("private:") ||
  (historyId.startsWith(`${RECORDING_TOOL}:`) &&
    messages.some(({ role, _privacy }) => role === "user" && _privacy === "private"));

/** As its assistant's own export names it, which may have been read here as well, or is read here next year. */
const identityOfCaptured = ({ sourceId, title, created_at, updated_at, undated }: Item) => ({
  ...(sourceId !== undefined && { id: sourceId }),
  title,
  created: undated ? undefined : created_at,
  updated: updated_at,
});

/** One that was brought from another account keeps its first id, by which it is known there when it comes back. */
const identityOfChat = ({ id, title, updated_at }: Item, { sourceId, created_at }: Item) => ({
  id: sourceId ?? id,
  title,
  created: created_at ?? updated_at,
  updated: updated_at,
});

function readStoredConversation(item: Item): ImportedConversation {
  const tool = firstText(item.tool) || "dw-web";
  const record = asRecord(parseJson(firstText(item.blob)));
  const conversation = conversationOf(tool, {
    ...(isCapturedTool(tool) ? identityOfCaptured(record) : identityOfChat(item, record)),
    messages: itemsOf(record.messages).flatMap(
      ({ id, role, content, timestamp, _privacy, vendor, model, repeats, ...answer }) =>
        buildMessage(role === "user", firstText(content), timestamp).map((message) => ({
          ...message,
          ...(storedIdOf({ id }) && { id: firstText(id) }),
          ...(_privacy === "private" && { _privacy }),
          ...(firstText(vendor) && { vendor: firstText(vendor) }),
          ...(firstText(model) && { model: firstText(model) }),
          ...(storedIdOf({ id: repeats }) && { repeats: firstText(repeats) }),
          ...(firstText(answer.interrupted) && { interrupted: firstText(answer.interrupted) }),
          ...(answer.canceled === true && { canceled: true }),
          ...(firstText(answer._rewritten) && { _rewritten: firstText(answer._rewritten) }),
        })),
    ),
  });
  return { ...conversation, historyId: firstText(item.id) };
}

/** Without those of `listEncrypted`. */
export const parseCorvaneExport = (document: unknown): ImportedConversation[] =>
  listStored(document)
    .filter(({ encrypted }) => encrypted !== true)
    .map((item) =>
      isWindowConversation(item) ? readWindowConversation(item) : readStoredConversation(item),
    );
