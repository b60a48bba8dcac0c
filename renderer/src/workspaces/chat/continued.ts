/** How a conversation of the history becomes the open one, and what another device adds to it meanwhile. */
import { mergeMessages, nameUnstored, storedIdOf } from "#common/chat/mergeMessages.ts";
import { RECORDING_TOOL } from "#common/desktopChats.ts";
import type { Result } from "../../lib/bridge/index.ts";
import type { DataPlane } from "../../planes/planes.ts";
import { newSessionId, type ThreadEntry } from "./chatState.ts";
import { type ChatMode, isPrivatePlane } from "./preferences.ts";

type Message = Result<"history.get">["conversation"]["messages"][number];

/** The history's id of a conversation that was held in this chat, or in the account's. */
const OWN_ID = /^(account|private|corvane-desktop):([\da-f-]{36})$/i;

/** Where the next turns belong. A conversation of another assistant goes on as a new one. */
export function placeOf(historyId: string): { sessionId: string; mode?: ChatMode } {
  const [, place, sessionId] = OWN_ID.exec(historyId) ?? [];
  if (!sessionId) return { sessionId: newSessionId() };
  if (place === "account") return { sessionId, mode: "smart" };
  return { sessionId, ...(place === "private" && { mode: "private" }) };
}

/** Where the history may have the open conversation: a Smart one that the account may not get is on this computer. */
export const historyIdsOf = (sessionId: string, plane: DataPlane): string[] =>
  (plane === "cloud" ? ["account", RECORDING_TOOL] : isPrivatePlane(plane) ? ["private"] : []).map(
    (place) => `${place}:${sessionId}`,
  );

type Stored = Pick<
  Result<"history.get">["conversation"],
  "id" | "messages" | "truncated" | "localModel" | "projectId"
>;

/** A private chat that an export has brought to this computer lies in no vault: only its marks tell what it is. */
export const findMarkedMode = ({ messages }: Pick<Stored, "messages">): ChatMode | undefined =>
  messages.findLast(({ role }) => role === "user")?.isPrivate ? "private" : undefined;

const isPrivateChat = (historyId: string): boolean => placeOf(historyId).mode === "private";

const toEntry = (message: Message, { id: from, localModel, projectId = "" }: Stored): ThreadEntry => ({
  id: storedIdOf(message) ?? nameUnstored(newSessionId()),
  role: message.role === "user" ? "user" : "assistant",
  content: message.content,
  ...(message.timestamp && { at: message.timestamp }),
  // Not by the present mode: what another assistant was told is no secret for being opened in Private mode.
  plane: message.isPrivate || isPrivateChat(from) ? "private-device" : "cloud",
  copiedFrom: from,
  projectId,
  // A private chat keeps its model while it is open. Whoever is picked in its place gets all of it.
  ...(localModel && !isPrivateChat(from) && { localModel }),
});

export const toEntries = (stored: Stored): ThreadEntry[] =>
  stored.messages.map((message) => toEntry(message, stored));

/** The same thread when nothing is new. What was asked here stays as it was shown. */
export function followHistory(thread: readonly ThreadEntry[], conversation: Stored): readonly ThreadEntry[] {
  const { id, messages, truncated } = conversation;
  const all = mergeMessages({ own: thread, stored: messages });
  // Of a very long one the newest messages come, and none of those before them was taken out.
  const first = truncated ? all.findIndex(({ stored }) => stored) : 0;
  const merged = all
    .filter(({ own, stored }, at) => stored || own?.copiedFrom !== id || at < first)
    .map((entry) => entry.own ?? toEntry(entry.stored, conversation));
  const isSame = merged.length === thread.length && merged.every((entry, at) => entry === thread[at]);
  return isSame ? thread : merged;
}
