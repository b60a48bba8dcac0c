/**
 * The chat workbench without its looks: one conversation, the choices around it, and what it keeps an eye on
 * while it is open.
 */
import { createStore } from "zustand/vanilla";
import { answerIdOf } from "#common/chat/mergeMessages.ts";
import { CONVERSATION_DELETED } from "#common/desktopChats.ts";
import { answersHere } from "#common/residency.ts";
import { pluralize } from "#common/text.ts";
import { errorText } from "#ui/index.ts";
import {
  accountBridge,
  type ClientError,
  chatBridge,
  commandsBridge,
  historyBridge,
  type Project,
  primaryStageBridge,
} from "../../lib/bridge/index.ts";
import { onLeaving, onRemoval, takeChatDraft, takeContinued } from "../../lib/chatDraft.ts";
import { followDaemonStatus, keepIfEqual } from "../../lib/daemonStatus.ts";
import { confirmed } from "../../lib/questions.ts";
import type { DataPlane } from "../../planes/planes.ts";
import type { AnswerTrace } from "../../trace/answerTrace.ts";
import {
  type ChatState,
  countAnswered,
  countUnsaved,
  type EntryDetails,
  earlierMessages,
  findReader,
  initialChatState,
  isAnonymous,
  newSessionId,
  privateContext,
  strategyInForce,
  type ThreadEntry,
} from "./chatState.ts";
import { followHistory, historyIdsOf, placeOf, toEntries } from "./continued.ts";
import { composerDraft, type Draft, storeDraft, storeUnanswered, type Typed } from "./draft.ts";
import {
  asStrategy,
  type ChatMode,
  chatModeDefaults,
  DESKTOP_CHAT_MODES,
  isPrivatePlane,
  planeToChatMode,
  saveChatPrefs,
} from "./preferences.ts";
import { type SettingsChange, sharedSettingsResultText } from "./sharedSettings.ts";
import { type SpendingApi, spendingApi } from "./spending/api.ts";
import {
  createEstimateRequester,
  type EstimateState,
  localCostEstimate,
  NO_ESTIMATE,
} from "./spending/estimate.ts";
import { createSendRoad, endTurn, takeBack } from "./turns.ts";

interface WorkbenchOptions {
  onTrace(trace: AnswerTrace | null): void;
  activeProject(): Project | undefined;
  focusComposer(hasWaited?: boolean): void;
  draft?: Draft;
  spending?: SpendingApi;
}

type Conversation = NonNullable<ReturnType<typeof takeContinued>>;

export type Workbench = ReturnType<typeof createWorkbench>;

export function createWorkbench({
  onTrace,
  activeProject,
  focusComposer,
  draft = composerDraft,
  spending = spendingApi(),
}: WorkbenchOptions) {
  const store = createStore<ChatState>()(initialChatState);
  const { getState: get, setState: set } = store;
  /** The chat is on the screen. Its conversation goes on without it. */
  let shown = false;
  let sharedSettingsAsked = 0;
  let previewsDropped = 0;
  let newest = 0;
  let lastEmail: string | undefined;
  /** What stood in the composer when another conversation changed the mode. It was written for the mode before. */
  let carried: { text: string; plane: DataPlane } | undefined;
  const planeOfDraft = () => (carried?.text === draft.get() ? carried.plane : get().contextPlane);

  function append(role: ThreadEntry["role"], content: string, details?: EntryDetails): ThreadEntry {
    // Two entries of one moment still need two ids.
    newest = Math.max(Date.now(), newest + 1);
    const at = role === "user" && { at: new Date(newest).toISOString() };
    const entry = { id: `${newest}-${role}`, role, content, ...at, ...details };
    // A mode that was changed while the answer was written is the next question's.
    set(({ thread }) => ({
      thread: thread.toSpliced(role === "assistant" ? countAnswered(thread) : thread.length, 0, entry),
    }));
    return entry;
  }

  const sendChatTurn = createSendRoad({
    store,
    draft,
    activeProject,
    focusComposer,
    append,
    onTrace: (trace) => shown && onTrace(trace),
  });

  const estimates = createEstimateRequester({
    api: spending,
    onState: showEstimate,
    estimateHere: () => {
      const { activeModel: model, contextEnabled } = get();
      const [prompt, strategy] = [draft.get(), strategyInForce(get())];
      const earlier = earlierMessages(get());
      return localCostEstimate({ prompt, earlier, contextEnabled, strategy, model });
    },
  });

  function showEstimate(estimateState: EstimateState): void {
    const { status, estimate } = get().estimateState;
    if (status !== estimateState.status || estimate || estimateState.estimate) set({ estimateState });
  }

  function estimateDraft(): void {
    const { activeModel, contextPlane } = get();
    const strategy = strategyInForce(get());
    const prompt = draft.get();
    const tokensOnly = activeModel !== null && answersHere(activeModel.vendor);
    // The service is told nothing of a private draft, not even to estimate it.
    if (!isAnonymous(get()) && !tokensOnly && !isPrivatePlane(planeOfDraft())) {
      const model = activeModel ? { vendor: activeModel.vendor, modelId: activeModel.modelId } : undefined;
      estimates.request({ prompt, model, strategy, mode: planeToChatMode(contextPlane) });
      return;
    }
    estimates.cancel();
    const earlier = earlierMessages(get());
    const estimate = localCostEstimate({ prompt, earlier, model: activeModel });
    showEstimate(prompt.trim() ? { status: "ready", estimate, tokensOnly } : NO_ESTIMATE);
  }

  async function loadLimits(): Promise<void> {
    const anonymous = isAnonymous(get());
    if (anonymous) set({ limits: null });
    else {
      const limits = await spending.getLimits().catch(() => undefined);
      if (limits && !isAnonymous(get())) set({ limits });
    }
  }

  async function askAccount(): Promise<boolean> {
    const account = keepIfEqual(get().account, await accountBridge.getStatus());
    const isThere = account?.state === "signed-in" && get().missing === "account";
    const wasSignedOut = get().account?.state === "signed-out";
    set(isThere ? { account, missing: null, error: "" } : { account });
    // Smart answers need an account. Who has just left it, or comes back without one, can go on asking.
    if (account?.state === "signed-out" && !wasSignedOut && get().contextPlane === "cloud")
      changeMode("private");
    // One account's chat must not go along with the next one's questions. Who signs in again keeps theirs.
    const email = account?.user?.email ?? lastEmail;
    if (lastEmail && email !== lastEmail) clearConversation();
    lastEmail = email;
    return account?.state !== "unavailable";
  }

  /** Ends the vendor's work too, so that nobody pays for an answer that nobody will read. */
  async function abandonTurn(): Promise<void> {
    const { turn } = get();
    if (!turn) return;
    endTurn(store);
    set({ next: null });
    await chatBridge.stop(turn.id).catch(() => {});
  }

  function clearConversation(): void {
    void abandonTurn();
    // What was typed for an earlier chat's local model, and still stands in the composer, must not go to a vendor instead.
    if (!draft.get().trim()) draft.store.setState({ keptModel: undefined });
    set({ sessionId: newSessionId(), thread: [], error: "", preview: null });
    if (shown) onTrace(null);
  }

  function changeMode(mode: ChatMode): void {
    const { contextPlane, thread } = get();
    if (mode === planeToChatMode(contextPlane)) return;
    set(chatModeDefaults(mode));
    if (thread.length > 0)
      append("divider", `Switched to ${DESKTOP_CHAT_MODES.find(({ id }) => id === mode)?.label}`);
  }

  /** What is written of the answer stays. Before its first word, the question goes back to where it was typed. */
  function stopAnswer(): void {
    const { turn, written } = get();
    if (!turn) return;
    void abandonTurn();
    const { question } = turn;
    if (written.trim())
      append("assistant", written, {
        id: answerIdOf(turn.id),
        brokenOff: "You stopped this answer.",
        isUnsaved: question.isUnsaved === true,
        ...(question.plane && { plane: question.plane }),
        ...(question.localModel && { localModel: question.localModel }),
      });
    else takeBack(store, draft, question);
    focusComposer();
  }

  /** What is typed for the chat's model on this computer stays for it: in a new chat, after a new start and a sign-out. */
  function keepReader(typed: Typed, before: Typed): void {
    const keptModel = typed.text.trim() && typed.text !== before.text && findReader(get(), typed);
    if (keptModel && keptModel !== typed.keptModel) draft.store.setState({ keptModel });
  }

  /** What is saved can be opened again. Of the rest, the user decides; false is a no. */
  async function leaveConversation(): Promise<boolean> {
    const unsaved = countUnsaved(get());
    const [verb, questions] = unsaved === 1 ? ["is", "question"] : ["are", "questions"];
    const loss = `${pluralize(unsaved, "answer")} in it ${verb} saved nowhere, and will be gone with your ${questions}.`;
    if (unsaved > 0 && !(await confirmed(`Leave this chat? ${loss}`, "Leave"))) return false;
    stopAnswer();
    clearConversation();
    return true;
  }

  /**
   * What a model on this computer has answered goes on with it, in private on each device, until another is picked. The
   * vendor that was picked for other chats, or is the only one here, doesn't get it.
   */
  const keepWithLocalModel = ({ localModel }: Conversation) =>
    localModel && draft.store.setState({ keptModel: localModel });

  async function openConversation(conversation: Conversation): Promise<void> {
    const { id, messages, truncated, messageCount } = conversation;
    const { sessionId, mode } = placeOf(id);
    const isOpen = sessionId === get().sessionId;
    if (!isOpen && !(await leaveConversation())) return;
    if (!isOpen) keepWithLocalModel(conversation);
    carried = { text: draft.get(), plane: planeOfDraft() };
    if (mode) changeMode(mode);
    const { contextPlane, thread } = get();
    if (!isOpen) {
      set({ sessionId, thread: [] });
      const earlier = messageCount - messages.length;
      if (earlier > 0)
        append(
          "divider",
          `${pluralize(earlier, "earlier message")} ${earlier === 1 ? "stands" : "stand"} in Memory`,
        );
      set(({ thread }) => ({ thread: [...thread, ...toEntries(conversation, contextPlane)] }));
    } else if (!truncated) set({ thread: followHistory(thread, conversation, contextPlane) });
    // It may have gone on since the page that it comes from had read it.
    void followConversation();
  }

  /** What was deleted must go along with no further question. An answer that stands here alone stays for the user. */
  function leaveDeleted(): void {
    if (countUnsaved(get()) > 0) return;
    clearConversation();
    append("divider", "This conversation was deleted");
  }

  /**
   * For a removal in Memory, of one conversation or of all. What was written of a stopped answer comes into the history,
   * so the answer ends first. The account keeps what it has when all is removed from this computer.
   */
  async function removeOpen<Result>(id: string | undefined, remove: () => Promise<Result>): Promise<Result> {
    const isOpen = () =>
      id === undefined ? isPrivatePlane(get().contextPlane) : placeOf(id).sessionId === get().sessionId;
    if (isOpen() && !get().turn?.question.isUnsaved) await abandonTurn();
    const removed = await remove();
    if (isOpen() && get().thread.length > 0) leaveDeleted();
    return removed;
  }

  /** The history may have more of the open conversation than the chat. */
  let isBehind = false;
  let isComparing = false;

  async function compareWithHistory(): Promise<void> {
    const { sessionId, contextPlane: plane, thread: present } = get();
    const isOpen = () => {
      const { busy, contextPlane, thread, ...state } = get();
      // A turn ends first.
      isBehind ||= busy;
      return !busy && thread.length > 0 && contextPlane === plane && state.sessionId === sessionId;
    };
    const places = historyIdsOf(sessionId, plane);
    // One that went on with "Local only" lies in two parts, and the other one may be the later or the earlier.
    const opened = places.filter((id) => present.some(({ copiedFrom }) => copiedFrom === id));
    for (const id of opened.length > 0 ? opened : places) {
      if (!isOpen() || (plane === "cloud" && isAnonymous(get()))) return;
      try {
        const stored = await historyBridge.get(id);
        const follow = () => followHistory(get().thread, stored, plane);
        // Another device has gone on with it.
        if (isOpen() && !stored.truncated && follow() !== get().thread) keepWithLocalModel(stored);
        if (isOpen() && !stored.truncated) set({ thread: follow() });
        return;
      } catch (failure) {
        if ((failure as ClientError).code === CONVERSATION_DELETED)
          return isOpen() ? leaveDeleted() : undefined;
      }
    }
  }

  /**
   * The open conversation may go on, or end, in the web app or on another device. An older look at the history must not
   * undo a newer one, so they come one after another.
   */
  async function followConversation(): Promise<void> {
    isBehind = true;
    if (isComparing) return;
    isComparing = true;
    while (isBehind && !get().busy) {
      isBehind = false;
      await compareWithHistory();
    }
    isComparing = false;
  }

  async function askSharedSettings(): Promise<void> {
    sharedSettingsAsked += 1;
    const mine = sharedSettingsAsked;
    const { state } = await commandsBridge.state();
    if (mine === sharedSettingsAsked) set({ shared: keepIfEqual(get().shared, state) });
  }

  /** It shows what would have been sent, and no longer what will be. One that is still on its way is dropped too. */
  function dropPreview(): void {
    previewsDropped += 1;
    if (get().preview) set({ preview: null });
  }

  /** What follows from a change, whoever made it. */
  function follow(now: ChatState, before: ChatState): void {
    const modeOf = ({ contextPlane }: ChatState) => planeToChatMode(contextPlane);
    const [mode, anonymous] = [modeOf(now), isAnonymous(now)];
    const strategyOrModeChanged = now.strategy !== before.strategy || mode !== modeOf(before);
    const anonymousChanged = anonymous !== isAnonymous(before);
    if (strategyOrModeChanged) saveChatPrefs({ mode, strategy: now.strategy });
    if (now.contextPlane !== before.contextPlane) storeDraft(planeOfDraft() !== "session-only");
    // Also when the application ends, its answers break off before the window closes.
    if (now.turn !== before.turn || now.thread !== before.thread) {
      const last = now.thread.at(-1);
      const { content = last?.unkeptQuestion ?? "", plane = last?.plane } = now.turn?.question ?? {};
      storeUnanswered(plane === "session-only" ? "" : content);
    }
    if (before.busy && !now.busy && isBehind) void followConversation();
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

  async function applySharedSettings(args: SettingsChange): Promise<void> {
    const reply = await commandsBridge.execute({
      args,
      expectedRevision: get().shared?.revision,
      idempotencyKey: newSessionId(),
    });
    // An older answer that is still on its way must not undo this one.
    sharedSettingsAsked += 1;
    // Who asks for the strategy that is shared already wants it in place of the pill's.
    const strategy = args.strategy === reply.state.strategy && asStrategy(args.strategy);
    set({ shared: reply.state, ...(strategy && { strategy }) });
    if (args.vendor !== undefined || args.model !== undefined) draft.store.setState({ keptModel: undefined });
    append("assistant", sharedSettingsResultText(reply));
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
      if (continued) void openConversation(continued);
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
      storeDraft(planeOfDraft() !== "session-only");
      estimateDraft();
      const stops = [
        store.subscribe(follow),
        draft.store.subscribe(keepReader),
        draft.store.subscribe(() => {
          if (carried) storeDraft(planeOfDraft() !== "session-only");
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
        historyBridge.onChanged(() => void followConversation()),
        onRemoval(removeOpen),
        onLeaving(leaveConversation),
        estimates.cancel,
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

    async signIn(): Promise<void> {
      if (get().openingSignIn) return;
      set({ openingSignIn: true });
      try {
        await accountBridge.startSignIn();
        const account = await accountBridge.getStatus();
        set(account.state === "signed-in" ? { account, missing: null, error: "" } : { account });
      } catch (error) {
        set({ error: errorText(error, "Could not start sign-in.") });
      }
      set({ openingSignIn: false });
    },

    async applyPendingChange(): Promise<void> {
      const { busy, pendingChange } = get();
      if (busy || !pendingChange) return;
      set({ pendingChange: null, busy: true, error: "" });
      try {
        await applySharedSettings(pendingChange);
      } catch (error) {
        set({ error: errorText(error), missing: "turn", pendingChange });
      }
      set({ busy: false });
    },

    dropPreview,

    async previewOutgoing(): Promise<void> {
      set({ error: "" });
      const dropped = previewsDropped;
      try {
        const messages = earlierMessages(get());
        const asked = {
          question: draft.get().trim(),
          messages,
          ...privateContext(get(), draft.store.getState(), activeProject()),
        };
        const preview = await primaryStageBridge.shapePrompt(asked);
        if (dropped === previewsDropped) set({ preview });
      } catch (error) {
        set({ error: errorText(error), missing: "turn" });
      }
    },
  };
}
