/** What happened in the chat since this page was loaded. It is never stored or sent. */
import { create } from "zustand";
import { randomId } from "../randomId.ts";
import { onSignOut } from "../stores/auth.ts";

export interface SessionLogEntry {
  id: string;
  /** ISO 8601. */
  ts: string;
  type: "info" | "warn" | "error";
  message: string;
}

interface SessionLogState {
  /** Oldest first. */
  entries: readonly SessionLogEntry[];
  append(type: SessionLogEntry["type"], message: string): void;
  clear(): void;
}

export const MAX_LOG_ENTRIES = 2000;

export const sessionLogStore = create<SessionLogState>()((set) => ({
  entries: [],
  append(type, message) {
    const entry = { id: randomId(), ts: new Date().toISOString(), type, message };
    set(({ entries }) => ({ entries: [...entries.slice(1 - MAX_LOG_ENTRIES), entry] }));
  },
  clear: () => set({ entries: [] }),
}));

onSignOut(() => sessionLogStore.getState().clear());
