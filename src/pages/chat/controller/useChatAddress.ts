/**
 * Keeps the page and its address in step: `thread` names the conversation, `continue` one from another tool that a new
 * one begins with, `q` a draft, `free` the free router, `model` and `strategy` what was chosen on another page.
 */
import { useEffect } from "react";
import { NavigationType, useLocation, useNavigationType, useSearchParams } from "react-router";
import { asRecord } from "#common/normalise.ts";
import { isForHistory, isPartOfConversation } from "../../../lib/chat/outbound.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import { keepOpenChat } from "../../../lib/stores/openChat.ts";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { useChatPage, useConversation, useConversationState } from "../state/context.ts";
import { keepOnlyCopy } from "../state/conversation.ts";
import { addToComposerDraft } from "../state/page.ts";
import { chooseMode, chooseModel, modeOfStrategy } from "./settingsCommands.ts";
import { conversationFor, loadStoredMessages, showConversation, startNewChat } from "./switching.ts";

/** More than the message box shows. Any site can have made the link, and what is sent counts as the user's words. */
const isPartlyHidden = (draft: string) => draft.length > 100 || draft.trim().includes("\n");
const READ_ALL = "The message box holds more than it shows. Read all of it before you send it.";

/** Sets parameters, or removes those given as null, in place of the present history entry. */
export function useParamWriter() {
  const [params, setParams] = useSearchParams();
  return (changes: Record<string, string | null>) => {
    const next = new URLSearchParams(params);
    for (const [name, value] of Object.entries(changes)) {
      if (value === null) next.delete(name);
      else next.set(name, value);
    }
    if (String(next) !== String(params)) setParams(next, { replace: true });
  };
}

export function useChatAddress(): void {
  const page = useChatPage();
  const conversation = useConversation();
  const [params, setParams] = useSearchParams();
  const { state: given } = useLocation();
  const isStep = useNavigationType() === NavigationType.Pop;
  const writeParams = useParamWriter();
  const [thread, draft, freeRouter] = [params.get("thread"), params.get("q"), params.get("free") === "1"];
  const [model, strategy] = [params.get("model"), params.get("strategy")];
  const continued = thread ? null : params.get("continue");

  useEffect(() => page.setState({ freeRouter }), [page, freeRouter]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a draft is taken once, when it appears
  useEffect(() => {
    if (draft === null) return;
    addToComposerDraft(page, draft);
    if (isPartlyHidden(draft) && !asRecord(given).isOwnText)
      page.getState().conversation.setState({ notice: READ_ALL });
    writeParams({ q: null });
  }, [page, draft]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a choice is taken once, when it appears
  useEffect(() => {
    const mode = modeOfStrategy(strategy ?? undefined);
    if (model) chooseModel(page, model === "auto" ? null : model);
    if (mode) chooseMode(page, mode);
    if (model || strategy) writeParams({ model: null, strategy: null });
  }, [page, model, strategy]);

  // The id that the page itself writes is that of the open conversation, and so no switch.
  useEffect(() => {
    if (thread && thread !== page.getState().conversation.id) showConversation(page, conversationFor(thread));
  }, [page, thread]);

  // Back and Forward lead to a new chat too, whose address names none. The page itself only replaces its present entry.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a step is taken once, when the address has changed
  useEffect(() => {
    const { phase, messages } = page.getState().conversation.getState();
    const isBegun = phase === "opening" || messages.length > 0;
    if (isStep && !thread && !continued && isBegun) startNewChat(page);
  }, [page, thread]);

  // The page opens with such a conversation itself when it is loaded at this address.
  useEffect(() => {
    if (continued && page.getState().conversation.getState().phase !== "opening")
      showConversation(page, conversationFor(null, continued));
  }, [page, continued]);

  useEffect(() => {
    let isWanted = true;
    if (conversation.getState().phase === "opening")
      void loadStoredMessages(page, conversation, () => isWanted);
    return () => {
      isWanted = false;
    };
  }, [page, conversation]);

  // One that no history gets can't be opened again after a reload. A question is kept here before it has left.
  const canReturn = useConversationState(
    ({ phase, messages }) =>
      phase === "opening" ||
      messages.some(
        (message) =>
          isForHistory(message, isHistoryEncrypted()) && (phase !== "idle" || isPartOfConversation(message)),
      ),
  );
  const hasOnlyCopy = useConversationState(({ messages }) =>
    messages.some((message) => !isForHistory(message, isHistoryEncrypted())),
  );
  useEffect(() => keepOnlyCopy(conversation, hasOnlyCopy), [conversation, hasOnlyCopy]);
  useEffect(
    () => keepOpenChat(canReturn || hasOnlyCopy ? thread : null, { outlastsReload: canReturn }),
    [thread, canReturn, hasOnlyCopy],
  );

  useWindowEvent("dw:new-chat", () => {
    startNewChat(page);
    setParams(freeRouter ? { free: "1" } : {}, { replace: true });
  });
}
