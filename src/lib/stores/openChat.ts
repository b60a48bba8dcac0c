/** The chat that this tab has open: "Chat" in the menu leads back to it from every other page. */
import { create } from "zustand";
import { sessionStore } from "#ui/helpers/storage.ts";
import { onSignOut } from "./auth.ts";

const KEY = "corvane.openChat";

export const openChatStore = create<{ id: string | null }>(() => ({ id: sessionStore.get(KEY) }));

export function keepOpenChat(id: string | null, { outlastsReload = true } = {}): void {
  if (id && outlastsReload) sessionStore.set(KEY, id);
  else sessionStore.remove(KEY);
  openChatStore.setState({ id });
}

export const leaveDeletedChat = (deleted: ReadonlySet<string>): void =>
  deleted.has(openChatStore.getState().id ?? "") ? keepOpenChat(null) : undefined;

onSignOut(() => keepOpenChat(null));

export const useChatAddress = (): string => {
  const id = openChatStore((state) => state.id);
  return id ? `/app/chat?${new URLSearchParams({ thread: id })}` : "/app/chat";
};
