/** How a conversation of the history becomes the open one, and what another device adds to it meanwhile. */
import { mergeMessages, nameUnstored, storedIdOf } from "#common/chat/mergeMessages.ts";
import type { Result } from "../../lib/bridge/index.ts";
import type { DataPlane } from "../../planes/planes.ts";
import { newSessionId, type ThreadEntry } from "./chatState.ts";
import type { ChatMode } from "./preferences.ts";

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

const toEntry = (message: Message, plane: DataPlane): ThreadEntry => ({
  id: storedIdOf(message) ?? nameUnstored(newSessionId()),
  role: message.role === "user" ? "user" : "assistant",
  content: message.content,
  plane: message.isPrivate ? "private-device" : plane,
  isCopied: true,
});

export const toEntries = (messages: readonly Message[], plane: DataPlane): ThreadEntry[] =>
  messages.map((message) => toEntry(message, plane));

/** The same thread when nothing is new. What was asked here stays as it was shown. */
export function followHistory(
  thread: readonly ThreadEntry[],
  messages: readonly Message[],
  plane: DataPlane,
): readonly ThreadEntry[] {
  const merged = mergeMessages({ own: thread, stored: messages })
    .filter(({ own, stored }) => stored || !own?.isCopied)
    .map((entry) => entry.own ?? toEntry(entry.stored, plane));
  const isSame = merged.length === thread.length && merged.every((entry, at) => entry === thread[at]);
  return isSame ? thread : merged;
}
