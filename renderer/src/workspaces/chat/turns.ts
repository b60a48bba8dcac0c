/**
 * The roads of a turn: a command in words, an answer through this computer's private mode, or one through the
 * service. Whatever fails on the way, the text is back in the composer afterwards.
 */
import type { StoreApi } from "zustand/vanilla";
import { answerIdOf } from "#common/chat/mergeMessages.ts";
import { dropInvisible } from "#common/knownTricks.ts";
import { answersHere } from "#common/residency.ts";
import { errorText } from "#ui/index.ts";
import { chatBridge, commandsBridge, type Project, primaryStageBridge } from "../../lib/bridge/index.ts";
import type { AnswerTrace } from "../../trace/answerTrace.ts";
import {
  type ChatState,
  earlierMessages,
  findLocalModel,
  findReader,
  isAnonymous,
  isNext,
  newSessionId,
  privateContext,
  type ThreadEntry,
} from "./chatState.ts";
import type { Draft } from "./draft.ts";
import type { OpenChat } from "./openChat.ts";
import { isPrivatePlane } from "./preferences.ts";
import { parseAiSlashCommand, settingsChangeFromResolution, settingsQuestion } from "./sharedSettings.ts";
import { decideSendGate, gateFromSendError, type SpendGate } from "./spending/limits.ts";

interface TurnOptions extends OpenChat {
  onTrace(trace: AnswerTrace): void;
  activeProject(): Project | null | undefined;
  /** `hasWaited` for an answer, whose user may write elsewhere by now. */
  focusComposer(hasWaited?: boolean): void;
}

/** Shows the answer, and its trace. */
type Say = (content: string, meta?: ThreadEntry["meta"]) => void;
type Messages = ReturnType<typeof earlierMessages>;
type Answer = (say: Say, turnId: string) => Promise<void>;

export interface SendOptions {
  confirmOverLimit?: boolean;
}

const ASKS_FOR_SIGN_IN = /sign in to (driftwell|corvane)|api 401/i;
const MISSING_BY_CODE: Record<string, ChatState["missing"]> = {
  AUTH_REQUIRED: "account",
  PROVIDER_NOT_CHOSEN: "provider",
  PROVIDER_NOT_CONNECTED: "provider",
  PROVIDER_AUTH: "provider",
  LOCAL_ONLY: "connection",
};

/** The window waits for no answer any more. */
export const endTurn = (store: StoreApi<ChatState>): void =>
  store.setState({ busy: false, turn: null, written: "" });

/** The question of a turn without an answer goes back to where it was typed. */
export function takeBack(store: StoreApi<ChatState>, draft: Draft, question: ThreadEntry): void {
  store.setState(({ thread }) => ({ thread: thread.filter((entry) => entry !== question) }));
  draft.giveBack(question.content);
}

export function createSendRoad({ store, draft, onTrace, activeProject, focusComposer, append }: TurnOptions) {
  const { getState: get, setState: set } = store;

  function stopAt(gate: SpendGate, text: string): void {
    if (gate.action === "confirm") set({ overLimit: { text, exceeded: gate.exceeded, reason: gate.reason } });
    if (gate.action === "block") set({ blockNotice: gate });
  }

  /**
   * Shows the question and waits for its answer. A failure takes the question back into the composer, unless a part of
   * the answer has been read already. Once the turn is over for the window, because it was stopped or its
   * conversation was left, whatever still comes is ignored.
   */
  async function ask(text: string, answer: Answer, onFailure: (error: unknown) => void) {
    const { contextPlane: plane, saveHistory, activeModel } = get();
    const mayBeSaved = saveHistory && plane !== "session-only";
    const isCommand = parseAiSlashCommand(text) !== null;
    const place = {
      plane,
      isUnsaved: !mayBeSaved && !isCommand,
      ...(!isCommand && { projectId: activeProject()?.id ?? "" }),
    };
    const id = newSessionId();
    // An answer that is stopped or breaks off comes without its model.
    const isAskedHere = !isPrivatePlane(plane) && activeModel && answersHere(activeModel.vendor);
    const asked = isAskedHere ? { localModel: activeModel.modelId } : {};
    const question = append("user", text, { ...place, ...asked, id });
    const answered = { ...place, id: answerIdOf(id) };
    const isOver = () => get().turn?.id !== id;
    draft.takeOut(text);
    set({ busy: true, error: "", turn: { id, question }, written: "" });
    try {
      await answer((content, meta) => {
        if (isOver()) return;
        endTurn(store);
        append("assistant", content, { ...answered, ...(meta && { meta }) });
        if (meta) onTrace(meta);
      }, id);
    } catch (error) {
      if (isOver()) return;
      set({ next: null });
      const { written } = get();
      if (written.trim()) {
        const brokenOff = `This answer broke off. ${errorText(error)}`;
        append("assistant", written, { ...answered, ...asked, brokenOff, unkeptQuestion: text });
      } else {
        takeBack(store, draft, question);
        onFailure(error);
      }
    }
    if (!isOver()) endTurn(store);
  }

  async function command(text: string, request: string): Promise<void> {
    if (!request) {
      draft.giveBack(text);
      set({ error: "Add a request after /ai.", missing: null });
      return;
    }
    const model = findReader(get(), draft.store.getState());
    await ask(
      text,
      async (say) => {
        // The daemon would ask Smart's model, past private mode's rules.
        const withoutModel = isPrivatePlane(get().contextPlane);
        const reply = await commandsBridge.resolve({
          prompt: request,
          withoutModel,
          ...(model && { model }),
        });
        const pendingChange = settingsChangeFromResolution(reply);
        set({ pendingChange });
        say(pendingChange ? settingsQuestion(pendingChange, isAnonymous(get())) : reply.message);
      },
      (error) => set({ error: errorText(error), missing: null }),
    );
  }

  async function askPrivately(question: string, messages: Messages, say: Say, turnId: string): Promise<void> {
    const { saveHistory, sessionId, contextEnabled } = get();
    const reply = await primaryStageBridge.dispatch({
      question,
      messages,
      ...privateContext(get(), draft.store.getState(), activeProject()),
      ...(saveHistory ? { sessionId } : {}),
      turnId,
    });
    const trace: AnswerTrace = {
      vendor: reply.vendor,
      model: reply.model,
      mode: "",
      usage: reply.usage,
      context: {
        enabled: contextEnabled,
        count: reply.sourceCount ?? 0,
        tokens: 0,
        sources: reply.sources ?? [],
      },
      trace: [],
      verification: null,
    };
    say(reply.answer, { ...trace, unsaved: reply.unsaved, retired: reply.retired });
  }

  /** Reads the state at once: the estimate and the thread are of the moment before the question is shown. */
  function serviceTurn(prompt: string, confirmOverLimit: boolean): Answer {
    const { sessionId, thread, strategy, contextEnabled, contextPlane, verifyLevel, estimateState } = get();
    const { keptModel } = draft.store.getState();
    const saveHistory = get().saveHistory && contextPlane !== "session-only";
    const expectedHigh = estimateState.estimate?.cost_high_usd ?? null;
    const messages = earlierMessages(get());
    const answeredHere = findLocalModel(thread);
    const last = thread.findLast(({ role }) => role === "assistant");
    const continuedFrom = last?.copiedFrom;
    // The account's service goes on with its own model, also with a chat that is saved nowhere. What was typed for another one,
    // on this computer, is not for it.
    const isServices = last?.meta?.byService === true && (!keptModel || keptModel === answeredHere);
    return async (say, turnId) => {
      const reply = await chatBridge.send({
        sessionId,
        prompt,
        messages,
        mode: strategy,
        ...(confirmOverLimit ? { confirmOverLimit } : {}),
        contextEnabled,
        saveHistory,
        verifyLevel,
        ...(keptModel && !isServices && { model: { vendor: "ollama", modelId: keptModel } }),
        // No history names the model of a chat that is saved nowhere, and any vendor could get it.
        ...(answeredHere && { answeredHere, ...(isServices && { byService: true }) }),
        ...(continuedFrom && { continuedFrom }),
        turnId,
      });
      const wanted = reply.mode === "single" && strategy !== "single" ? strategy : undefined;
      const isUnreviewed = verifyLevel === "full" && (reply.verification?.verdict ?? "unknown") === "unknown";
      say(reply.content, { ...reply, expectedHigh, wanted, isUnreviewed });
    };
  }

  function serviceFailed(error: unknown, text: string): void {
    const { code, details } = error as { code?: string; details?: object };
    const message = errorText(error);
    const gate = gateFromSendError({ ...details, code, message });
    if (gate) stopAt(gate, text);
    set({
      error: gate ? "" : message,
      missing: ASKS_FOR_SIGN_IN.test(message) ? "account" : (MISSING_BY_CODE[code ?? ""] ?? null),
    });
  }

  async function sendTurn(given?: string, { confirmOverLimit = false }: SendOptions = {}): Promise<void> {
    const visible = dropInvisible(draft.get());
    if (given === undefined && visible !== draft.get()) draft.set(visible);
    const text = (given ?? draft.get()).trim();
    if (!text) return;
    if (get().busy) {
      if (given !== undefined) draft.giveBack(text);
      else if (get().turn) set({ next: { text, plane: get().contextPlane } });
      return;
    }
    set({ blockNotice: null, overLimit: null, next: null });

    const request = parseAiSlashCommand(text);
    if (request !== null) return command(text, request);

    const isPrivate = isPrivatePlane(get().contextPlane);
    if (!isPrivate) {
      const { account, estimateState, limits } = get();
      if (account && isAnonymous({ account })) {
        draft.giveBack(text);
        // Without the local service nobody can tell whether the user is signed in.
        set(
          account.state === "unavailable"
            ? { missing: null, error: account.message }
            : { missing: "account", error: "Sign in to Corvane to send this message." },
        );
        return;
      }
      const gate = decideSendGate({ estimateState, limits: isAnonymous({ account }) ? null : limits });
      if (gate.action !== "send" && !confirmOverLimit) {
        draft.giveBack(text);
        stopAt(gate, text);
        return;
      }
    }

    const earlier = earlierMessages(get());
    const answer: Answer = isPrivate
      ? (say, turnId) => askPrivately(text, earlier, say, turnId)
      : serviceTurn(text, confirmOverLimit);
    await ask(text, answer, (error) => serviceFailed(error, text));
    focusComposer(true);
  }

  return async function sendChatTurn(given?: string, options?: SendOptions): Promise<void> {
    await sendTurn(given, options);
    if (get().busy) return;
    const goesOn = isNext(get(), draft.get());
    set({ next: null });
    if (goesOn) await sendChatTurn();
  };
}
