/** Hands the page's state to its components. Each selects what it shows, so typing draws no message again. */
import { createContext, useContext, useMemo } from "react";
import { useStore } from "zustand";
import type { ConversationSettings } from "../../../lib/chat/conversationSettings.ts";
import { modelName } from "../../../lib/chat/modelLabels.ts";
import { pinOf } from "../../../lib/chat/models.ts";
import { type ConversationState, changeSettings, type UserQuestion } from "./conversation.ts";
import type { ChatPage, PageState } from "./page.ts";

export const ChatPageContext = createContext<ChatPage | null>(null);

export function useChatPage(): ChatPage {
  const page = useContext(ChatPageContext);
  if (!page) throw new Error("useChatPage must be used within the chat page");
  return page;
}

export const usePageState = <T>(select: (state: PageState) => T): T => useStore(useChatPage(), select);

export const useConversation = () => usePageState((state) => state.conversation);

export const useConversationState = <T>(select: (state: ConversationState) => T): T =>
  useStore(useConversation(), select);

/** What the catalogue calls each model, by vendor and id, as "openai:gpt-4o". */
export function useModelNames(): ReadonlyMap<string, string> {
  const models = usePageState((state) => state.catalog?.models);
  return useMemo(() => new Map(models?.map((model) => [pinOf(model), modelName(model)])), [models]);
}

/** The question of this kind, while it is the one that the chat waits for. */
export const useUserQuestion = <Kind extends UserQuestion["kind"]>(kind: Kind) =>
  useConversationState(({ waitsFor }) =>
    waitsFor?.kind === kind ? (waitsFor as Extract<UserQuestion, { kind: Kind }>) : null,
  );

export function useConversationSettings() {
  const conversation = useConversation();
  const settings = useStore(conversation, (state) => state.settings);
  return [settings, (patch: Partial<ConversationSettings>) => changeSettings(conversation, patch)] as const;
}
