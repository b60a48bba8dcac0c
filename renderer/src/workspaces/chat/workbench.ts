/**
 * The chat workbench without its looks: one conversation, the choices around it, and what it keeps an eye on
 * while it is open. Here its parts are put together, and told of what has changed.
 */
import { chatBridge, historyBridge, type Project } from "../../lib/bridge/index.ts";
import { onLeaving, onRemoval, takeChatDraft, takeContinued } from "../../lib/chatDraft.ts";
import { followDaemonStatus } from "../../lib/daemonStatus.ts";
import type { AnswerTrace } from "../../trace/answerTrace.ts";
import { createChatAccount } from "./chatAccount.ts";
import { createChatMode } from "./chatMode.ts";
import { type ChatState, findLocalModel, findReader, isAnonymous } from "./chatState.ts";
import { createConversationEnd } from "./conversationEnd.ts";
import { createConversationHistory } from "./conversationHistory.ts";
import { composerDraft, type Draft, storeUnanswered, type Typed } from "./draft.ts";
import { createOpenChat } from "./openChat.ts";
import { createOutgoingPreview } from "./outgoingPreview.ts";
import { asStrategy, isPrivatePlane, planeToChatMode, saveChatPrefs } from "./preferences.ts";
import { createSettingsChanges } from "./settingsChanges.ts";
import { type SpendingApi, spendingApi } from "./spending/api.ts";
import { createExpectedCost } from "./spending/expectedCost.ts";
import { createSendRoad } from "./turns.ts";

interface WorkbenchOptions {
  onTrace(trace: AnswerTrace | null): void;
  /** Null for none, and undefined while the projects are not known. */
  activeProject(): Project | null | undefined;
  focusComposer(hasWaited?: boolean): void;
  draft?: Draft;
  spending?: SpendingApi;
}

export type Workbench = ReturnType<typeof createWorkbench>;

export function createWorkbench({
  onTrace,
  activeProject,
  focusComposer,
  draft = composerDraft,
  spending = spendingApi(),
}: WorkbenchOptions) {
  const chat = createOpenChat(draft);
  const { store } = chat;
  const { getState: get, setState: set } = store;
  /** The chat is on the screen. Its conversation goes on without it. */
  let shown = false;
  const showTrace = (trace: AnswerTrace | null) => {
    if (shown) onTrace(trace);
  };

  const sendChatTurn = createSendRoad({ ...chat, activeProject, focusComposer, onTrace: showTrace });
  const { planeOfDraft, changeMode, changeForConversation, keepDraft, followDraft } = createChatMode(chat);
  const { estimateDraft, loadLimits, cancelEstimate } = createExpectedCost({
    ...chat,
    planeOfDraft,
    spending,
  });
  const end = createConversationEnd({ ...chat, focusComposer, showTrace });
  const { clearConversation, leaveConversation, stopAnswer } = end;
  const history = createConversationHistory({ ...chat, end, changeForConversation });
  const { askAccount, signIn } = createChatAccount({ ...chat, changeMode, clearConversation });
  const { askSharedSettings, applySharedSettings, applyPendingChange } = createSettingsChanges(chat);
  const { dropPreview, previewOutgoing } = createOutgoingPreview({ ...chat, activeProject });

  /** What follows from a change, whoever made it. */
  function follow(now: ChatState, before: ChatState): void {
    const modeOf = ({ contextPlane }: ChatState) => planeToChatMode(contextPlane);
    const [mode, anonymous] = [modeOf(now), isAnonymous(now)];
    const strategyOrModeChanged = now.strategy !== before.strategy || mode !== modeOf(before);
    const anonymousChanged = anonymous !== isAnonymous(before);
    if (strategyOrModeChanged) saveChatPrefs({ mode, strategy: now.strategy });
    if (now.contextPlane !== before.contextPlane) keepDraft();
    // Also when the application ends, its answers break off before the window closes.
    if (now.turn !== before.turn || now.thread !== before.thread) {
      const last = now.thread.at(-1);
      const { content = last?.unkeptQuestion ?? "", plane = last?.plane } = now.turn?.question ?? {};
      storeUnanswered(plane === "session-only" ? "" : content);
    }
    if (before.busy && !now.busy) history.catchUp();
    if (now.thread !== before.thread) keepAnswering(now);
    if (now.contextEnabled !== before.contextEnabled) dropPreview();
    if (anonymousChanged) void loadLimits();
    if (strategyOrModeChanged || anonymousChanged || now.activeModel !== before.activeModel) estimateDraft();
    // With another model, the question may lack nothing any more.
    if (now.activeModel?.modelId !== before.activeModel?.modelId && now.missing === "provider")
      set({ missing: null, error: "" });
    // Selecting a model is a new revision, which the next command must not take for another device's.
    if (now.activeModel?.modelId !== before.activeModel?.modelId && now.shared)
      askSharedSettings().catch(() => {});
    // A new revision may be another model alone, and must not undo what was picked on the pill.
    if (now.shared && now.shared.strategy !== before.shared?.strategy) {
      const strategy = asStrategy(now.shared.strategy);
      if (strategy) set({ strategy });
    }
  }

  /** The kept model is only Private mode's own, for a text that was typed there. */
  let isForTextAlone = false;

  /**
   * What a model on this computer has answered goes on with it until another one is picked here. Another device may make a
   * vendor's model the default, which is for other chats.
   */
  function keepAnswering(now: ChatState): void {
    if (!findLocalModel(now.thread.slice(-1))) return;
    const typed = draft.store.getState();
    const keptModel = findReader(now, typed);
    if (keptModel !== typed.keptModel) draft.store.setState({ keptModel });
  }

  /** What is typed for the chat's model on this computer stays for it: in a new chat, after a new start and a sign-out. */
  function keepReader(typed: Typed, before: Typed): void {
    if (typed.text === before.text) {
      if (typed.keptModel !== before.keptModel) isForTextAlone = false;
      return;
    }
    const { thread, contextPlane } = get();
    if (typed.text.trim()) {
      const keptModel = findReader(get(), typed);
      if (!keptModel || keptModel === typed.keptModel) return;
      draft.store.setState({ keptModel });
      isForTextAlone = !findLocalModel(thread);
    } else {
      // It was asked there, or deleted. The next question is for whoever answers in the mode that it is typed in.
      const wasAskedElsewhere =
        !isPrivatePlane(contextPlane) && thread.at(-1)?.content === before.text.trim();
      // The chat that was opened since may be that model's, and stays with it.
      const isForChat = wasAskedElsewhere || findLocalModel(thread) !== undefined;
      if (isForTextAlone && !isForChat) draft.store.setState({ keptModel: undefined });
      isForTextAlone = false;
    }
  }

  return {
    store,
    draft,
    spending,
    sendChatTurn,
    applySharedSettings,

    /** The chat comes to the screen; what it returns says that it has left. */
    enter(): () => void {
      shown = true;
      draft.giveBack(takeChatDraft());
      const continued = takeContinued();
      if (continued) void history.openConversation(continued);
      const last = get().thread.findLast(({ meta }) => meta);
      if (last?.meta) onTrace(last.meta);
      focusComposer();
      return () => {
        shown = false;
      };
    },

    /** Begins to watch the account, the shared settings, the answers and the composer; what it returns ends that. */
    start(): () => void {
      const { strategy, contextPlane } = get();
      saveChatPrefs({ mode: planeToChatMode(contextPlane), strategy });
      keepDraft();
      estimateDraft();
      window.addEventListener("focus", history.lookElsewhere);
      const stops = [
        () => window.removeEventListener("focus", history.lookElsewhere),
        store.subscribe(follow),
        draft.store.subscribe(keepReader),
        draft.store.subscribe(({ text }, before) => {
          if (text && !before.text) history.lookElsewhere();
          followDraft();
          estimateDraft();
          dropPreview();
          const { overLimit } = get();
          // "Send anyway" is about the words that were refused.
          if (overLimit && overLimit.text !== draft.get().trim()) set({ overLimit: null });
        }),
        followDaemonStatus(askAccount),
        // After a failure too, the daemon watches the shared settings and tells when it has them.
        followDaemonStatus(async () => {
          await askSharedSettings().catch(() => {});
          return true;
        }),
        chatBridge.onAnswerWritten(({ turnId, text }) => {
          if (get().turn?.id === turnId) set(({ written }) => ({ written: written + text }));
        }),
        historyBridge.onChanged(() => void history.followConversation()),
        onRemoval(history.removeOpen),
        onLeaving(end.leaveAccount),
        cancelEstimate,
      ];
      return () => {
        for (const stop of stops) stop();
      };
    },

    stopAnswer,

    async newConversation(): Promise<void> {
      if (await leaveConversation()) focusComposer();
    },

    changeMode,
    signIn,
    applyPendingChange,
    dropPreview,
    previewOutgoing,
  };
}
