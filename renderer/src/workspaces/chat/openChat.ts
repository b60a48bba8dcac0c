/** What the parts of the chat workbench share: the chat's state, the text in its composer, and the way into its thread. */
import { createStore, type StoreApi } from "zustand/vanilla";
import {
  type ChatState,
  countAnswered,
  type EntryDetails,
  initialChatState,
  type ThreadEntry,
} from "./chatState.ts";
import type { Draft } from "./draft.ts";

export interface OpenChat {
  store: StoreApi<ChatState>;
  draft: Draft;
  append(role: ThreadEntry["role"], content: string, details?: EntryDetails): ThreadEntry;
}

export function createOpenChat(draft: Draft): OpenChat {
  const store = createStore<ChatState>()(initialChatState);
  let newest = 0;
  return {
    store,
    draft,
    append(role: ThreadEntry["role"], content: string, details?: EntryDetails): ThreadEntry {
      // Two entries of one moment still need two ids.
      newest = Math.max(Date.now(), newest + 1);
      const at = role === "user" && { at: new Date(newest).toISOString() };
      const entry = { id: `${newest}-${role}`, role, content, ...at, ...details };
      // A mode that was changed while the answer was written is the next question's.
      store.setState(({ thread }) => ({
        thread: thread.toSpliced(role === "assistant" ? countAnswered(thread) : thread.length, 0, entry),
      }));
      return entry;
    },
  };
}
