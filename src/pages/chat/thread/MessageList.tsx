/** One card for each message, with the actions that it offers. A card is drawn again only when its own inputs change. */
import { Fragment, useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { pinOfAnswer } from "#common/chat/lastAsked.ts";
import { Button, muteLog } from "#ui/index.ts";
import { type ChatMessage, getMessageRenderKey, type TurnPlan } from "../../../lib/chat/messages.ts";
import { modeCostLabel } from "../../../lib/chat/modeCosts.ts";
import {
  isPartOfConversation,
  isUnanswered,
  listTakenAlong,
  mayGoAlong,
  wasFiltered,
} from "../../../lib/chat/outbound.ts";
import type { ChatDesign } from "../../../lib/chat/preferences.ts";
import { restorePseudonyms } from "../../../lib/chat/privacy/pseudonymize.ts";
import { useRightRail } from "../../../lib/inspector/RightRailProvider.tsx";
import { useWindowEvent } from "../../../lib/useWindowEvent.ts";
import { focusMessageBox } from "../composer/MessageBox.tsx";
import { continueWith } from "../controller/settingsCommands.ts";
import { useParamWriter } from "../controller/useChatAddress.ts";
import { traceParamOf } from "../controller/useInspector.ts";
import type { HintResult } from "../message/api.ts";
import { MessageItem } from "../message/MessageItem.tsx";
import {
  useChatPage,
  useConversation,
  useConversationState,
  useModelNames,
  usePageState,
} from "../state/context.ts";
import { addCost, patchMessage } from "../state/conversation.ts";
import { saveChange } from "../state/history.ts";
import { addToComposerDraft, type ChatPage } from "../state/page.ts";
import { askAgain, askOther, askSeveral, continueAnswer, retryTurn, tryAnotherModel } from "../turn/send.ts";
import { verifyAgain } from "../turn/verify.ts";

function takeHintDraft(page: ChatPage, { followup_prompt: draft }: HintResult): void {
  if (!draft.trim()) return;
  addToComposerDraft(page, draft);
  focusMessageBox();
}

/** Cards keep the handlers of their last drawing, so this one must find the present address by itself. */
function useOpenTrace(): (message: ChatMessage) => void {
  const { openWithView } = useRightRail();
  const writeParams = useParamWriter();
  const latest = useRef(writeParams);
  useEffect(() => {
    latest.current = writeParams;
  });
  return (message) => {
    openWithView("trace", message);
    const trace = traceParamOf(message);
    if (trace) latest.current({ trace });
  };
}

/** "try another model" offers other vendors; for a chat that stays on this computer, its other models too. */
function vendorToLeaveOut({ attribution }: ChatMessage): string | undefined {
  const vendor = attribution?.[0]?.vendor;
  return vendor === "ollama" ? undefined : vendor;
}

/** Of an answer whose question was asked again. Its reader may like it better, and speak of it as if the models knew it. */
const REPLACED = "Later questions go on from the newer answer to this question, and without this one.";
const INCOGNITO = "Asked in Incognito: questions in another mode go without this one.";

/** What the card itself doesn't say about a message that is not whole. */
function asideText(messages: readonly ChatMessage[], index: number, isIdle: boolean) {
  const { canceled, _unsent, _wireText } = messages[index] ?? {};
  if (canceled) return "Stopped before the answer was finished.";
  if (index === messages.length - 1 && !isIdle) return null;
  // One that was stopped or refused may have been read, and paid for.
  if (_unsent) return _wireText === undefined ? "Not sent to a model." : "Not answered.";
  if (wasFiltered(messages[index])) return "Later questions go without this one and its answer.";
  return isUnanswered(messages, index) ? "Not answered." : null;
}

/** After a reload, an answer that broke off has no plan any more. */
function retryOf(page: ChatPage, plan: TurnPlan | undefined, question: ChatMessage | undefined) {
  if (plan) return () => void retryTurn(page, plan);
  return question && (() => void askAgain(page, question));
}

/** A chat of a year has thousands of messages. Drawing all of them would stop the page for many seconds. */
const BLOCK = 100;

/**
 * Where the drawn part of the conversation begins. What has been drawn stays while the conversation is open, so nothing
 * goes from under a reader's eyes when a message arrives.
 */
function useFirstDrawn(conversationId: string, count: number) {
  const [drawn, setDrawn] = useState({ conversationId: "", first: 0 });
  const isOpen = drawn.conversationId === conversationId;
  const newest = Math.max(0, Math.floor(count / BLOCK) - 1) * BLOCK;
  const first = isOpen ? Math.min(drawn.first, newest) : newest;
  if (!isOpen && count > 0) setDrawn({ conversationId, first });
  const place = useRef<HTMLDivElement>(null);
  const reader = useRef<{ thread: HTMLElement; toEnd: number }>(null);

  function drawFrom(next: number): void {
    const thread = place.current?.closest<HTMLElement>("[role=log]");
    if (thread) reader.current = { thread, toEnd: thread.scrollHeight - thread.scrollTop };
    setDrawn({ conversationId, first: Math.max(0, next) });
  }

  // What was in sight stays there.
  useLayoutEffect(() => {
    if (!reader.current) return;
    const { thread, toEnd } = reader.current;
    reader.current = null;
    muteLog(thread);
    thread.scrollTop = thread.scrollHeight - toEnd;
    // The pressed button has gone.
    if (document.activeElement === document.body) thread.focus({ preventScroll: true });
  });

  // Paper has no button for the rest.
  useWindowEvent("beforeprint", () => {
    if (first > 0) flushSync(() => drawFrom(0));
  });
  /** Twice as many with each press: the beginning of a year's chat is a few presses away. */
  const drawEarlier = () => drawFrom(2 * first - count);
  return { first, place, drawEarlier };
}

export default function MessageList({ chatDesign }: { chatDesign: ChatDesign }) {
  const page = useChatPage();
  const conversation = useConversation();
  const showsCost = usePageState((state) => state.account?.show_actual_cost);
  const messages = useConversationState((state) => state.messages);
  const verifying = useConversationState((state) => state.verifying);
  const isIdle = useConversationState(
    ({ phase, waitsFor }) =>
      phase === "idle" && waitsFor?.kind !== "personalData" && waitsFor?.kind !== "cost",
  );
  const privacy = useConversationState(({ settings }) => settings.composerPrivacy);
  const openTrace = useOpenTrace();
  const modelNames = useModelNames();

  const { first: firstDrawn, place, drawEarlier } = useFirstDrawn(conversation.id, messages.length);

  const takenAlong = new Set(listTakenAlong(messages, privacy));
  let lastPrompt: ChatMessage | undefined;
  let lastModel: string | null | undefined;
  const cards = messages.map((message, index) => {
    const { id = "", vendor, plan, other } = message;
    // The window's answers name their model without its vendor.
    const model = message.model && pinOfAnswer({ vendor, model: message.model });
    const isAnswer = message.role === "assistant";
    const isLast = index === messages.length - 1;
    const prompt = isAnswer ? lastPrompt : undefined;
    const switchedFrom = isAnswer && model && lastModel && lastModel !== model ? lastModel : null;
    const canRetry = isLast && isIdle && (message.interrupted || (message.error && message.retryable));
    const isLeftOut = isAnswer && isPartOfConversation(message) && !takenAlong.has(message);
    const reason = mayGoAlong(message, privacy) ? REPLACED : INCOGNITO;
    const aside = asideText(messages, index, isIdle) ?? (isLeftOut ? reason : null);
    const canAskAgain = isLast && isIdle && message.role === "user";
    if (isAnswer) lastModel = message.continued_with ?? model;
    else if (message.role === "user") lastPrompt = message;
    // The new answer is on its way into the place of the half.
    const isGivingWay = message.interrupted && messages[index + 1]?._streaming;
    if (index < firstDrawn || isGivingWay) return null;

    return (
      <Fragment key={`${conversation.id}:${getMessageRenderKey(message, index)}`}>
        <MessageItem
          msg={message}
          allMessages={messages}
          privacyMode={privacy}
          chatDesign={chatDesign}
          showsCost={showsCost}
          switchedFrom={switchedFrom}
          modelName={modelNames.get(model ?? "")}
          modelNames={modelNames}
          isStreaming={Boolean(message._streaming)}
          excludeVendor={vendorToLeaveOut(message)}
          verifying={verifying.includes(id)}
          onRewrite={({ rewritten, message_id, usage }) => {
            if (rewritten)
              patchMessage(conversation, id, {
                _rewritten: restorePseudonyms(rewritten, conversation.reversalMap),
                rewritten_id: message_id,
              });
            if (usage) addCost(conversation, id, usage);
            saveChange(conversation, id);
          }}
          onHintAction={({ result }) => takeHintDraft(page, result)}
          onTryAnother={prompt ? (pin) => void tryAnotherModel(page, prompt, pin) : undefined}
          onRetry={canRetry ? retryOf(page, plan, prompt) : undefined}
          onAskOther={plan && other && canRetry ? () => void askOther(page, plan, other) : undefined}
          onContinue={
            isLast && isIdle && message.can_continue ? () => void continueAnswer(page, message) : undefined
          }
          onContinueWith={(pin) => {
            continueWith(page, id, pin);
            focusMessageBox();
          }}
          onRerunVerification={prompt ? () => void verifyAgain(page, message) : undefined}
          onOpenTrace={isAnswer ? () => openTrace(message) : undefined}
        />
        {isLast && isIdle && message.may_ask_several && prompt && (
          <div className="turn chat__aside">
            <p className="row note">
              <Button small onClick={() => void askSeveral(page, prompt)}>
                Ask three models?
              </Button>
              {`They answer side by side, at ${modeCostLabel("compare")}.`}
            </p>
          </div>
        )}
        {aside && (
          <div className="turn chat__aside">
            <p className="row note">
              {aside}
              {canAskAgain && (
                <Button small onClick={() => void askAgain(page, message)}>
                  Retry
                </Button>
              )}
            </p>
          </div>
        )}
      </Fragment>
    );
  });
  return (
    <>
      {firstDrawn > 0 && (
        <div ref={place} className="turn chat__aside">
          <p>
            <Button small onClick={drawEarlier}>
              Show earlier messages
            </Button>
          </p>
        </div>
      )}
      {cards}
    </>
  );
}
