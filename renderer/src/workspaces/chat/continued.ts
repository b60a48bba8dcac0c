/** How a conversation of the history becomes the open one, and what another device adds to it meanwhile. */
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

export const toEntries = (messages: readonly Message[], plane: DataPlane): ThreadEntry[] =>
  messages.map(({ role, content, isPrivate }) => ({
    id: newSessionId(),
    role: role === "user" ? "user" : "assistant",
    content,
    plane: isPrivate ? "private-device" : plane,
  }));

/** The same thread when nothing is new. Turns are told by their questions: an answer's text may have been shortened. */
export function addMissingTurns(
  thread: readonly ThreadEntry[],
  messages: readonly Message[],
  plane: DataPlane,
): readonly ThreadEntry[] {
  const starts = messages.flatMap(({ role }, at) => (role === "user" ? at : []));
  const known = new Set<ThreadEntry>();
  const all = [...thread];
  let next = 0;
  for (const [turn, start] of starts.entries()) {
    const question = messages[start]?.content;
    const at = all.findIndex((one) => one.role === "user" && one.content === question && !known.has(one));
    if (at < 0) {
      const added = toEntries(messages.slice(start, starts[turn + 1]), plane);
      all.splice(next, 0, ...added);
      for (const one of added) known.add(one);
      next += added.length;
    } else {
      known.add(all[at] as ThreadEntry);
      next = at + 1;
      while (all[next]?.role === "assistant") next++;
    }
  }
  return all.length === thread.length ? thread : all;
}
