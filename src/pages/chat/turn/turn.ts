/** One run of a plan in its conversation: what every step of the run needs, and the two messages that it owns. */
import type { Usage } from "#common/chat/wire.ts";
import type { PrivacyMode } from "../../../lib/api/privacyMode.ts";
import type { ConversationSettings } from "../../../lib/chat/conversationSettings.ts";
import type { ChatMessage, TurnPlan } from "../../../lib/chat/messages.ts";
import { chosenModel, vendorOfPin } from "../../../lib/chat/models.ts";
import {
  isForHistory,
  isPartOfConversation,
  listTakenAlong,
  nameConversation,
  wasFiltered,
  withoutFiltered,
} from "../../../lib/chat/outbound.ts";
import { addUsage } from "../../../lib/chat/usage.ts";
import { type SessionLogEntry, sessionLogStore } from "../../../lib/inspector/sessionLog.ts";
import { randomId } from "../../../lib/randomId.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import { projectsStore } from "../../../lib/stores/projects.ts";
import {
  type Conversation,
  changeSettings,
  listHalves,
  patchMessage,
  putMessage,
  removeMessages,
} from "../state/conversation.ts";
import type { ChatPage } from "../state/page.ts";

export type Turn = ReturnType<typeof createTurn>;

const usagesOf = (messages: readonly ChatMessage[]) => messages.flatMap(({ usage }) => usage ?? []);

/**
 * One that broke off or was stopped itself takes the place of no half that has more of the answer. What the vendor's filter
 * has ended gets no further.
 */
const takesPlaceOf = (half: ChatMessage, answer: ChatMessage): boolean =>
  !(answer.interrupted || answer.canceled) ||
  wasFiltered(answer) ||
  answer.content.length >= half.content.length;

/** The settings are those of the moment the run starts: a change while it runs holds for the next turn. */
export function createTurn(page: ChatPage, conversation: Conversation, plan: TurnPlan, signal: AbortSignal) {
  const settings: ConversationSettings = conversation.getState().settings;
  // A turn that is run again is never less private than it was.
  const modes = [plan.privacyMode, settings.composerPrivacy];
  const privacy: PrivacyMode =
    (["private", "incognito"] as const).find((mode) => modes.includes(mode)) ?? "smart";
  const ephemeral = plan.ephemeral || modes.includes("incognito");
  const pickedModel = settings.model ?? "auto";
  const askedModel = chosenModel(plan.turnModelOverride, plan.modelPin);
  const marks = { _privacy: privacy, _ephemeral: ephemeral || !plan.saveHistory };
  /** Each run has an answer of its own, so that two devices may answer the same question again. */
  const answerId = randomId();
  const listBefore = (question: string) => {
    const { messages } = conversation.getState();
    const end = messages.findLastIndex(({ id }) => id === question);
    return messages.slice(0, end).filter((message) => isPartOfConversation(message) && message.content);
  };
  /** With the half of an earlier answer, the question is part of the conversation whatever becomes of this run. */
  const hasHalf = () => listHalves(conversation, plan.id).length > 0;
  // Another project may be chosen before the answer is there.
  const projectId = projectsStore.getState().activeProject?.id;
  const isOpen = () => page.host !== null && page.getState().conversation === conversation;
  const spentBefore: Usage[] = [];

  return {
    page,
    conversation,
    plan,
    settings,
    privacy,
    ephemeral,
    answerId,
    signal,
    pickedModel,
    projectId,
    startedAt: performance.now(),
    /** What was paid before the answer: for rewording the question, and for tries that have failed. */
    spentBefore,
    /** The service's id of the run, once its stream has begun. */
    serviceId: undefined as string | undefined,
    /** The earlier messages as they have gone along with the question. */
    sentContext: [] as readonly { readonly content: string }[],
    /** For every request of the run. */
    requestOptions: { signal, privacyMode: privacy },

    /** A run whose conversation is no longer on screen changes nothing on the page. */
    isOpen,
    log(type: SessionLogEntry["type"], message: string): void {
      if (isOpen()) sessionLogStore.getState().append(type, message);
    },

    /** Shows the question, once, as not yet sent. A retry takes the place of the earlier error. */
    showPrompt(): void {
      const { prompt, classified, attachments, lostFiles = [] } = plan;
      const isFailedTry = (message: ChatMessage) => message.plan?.id === plan.id && !message.interrupted;
      spentBefore.push(...usagesOf(conversation.getState().messages.filter(isFailedTry)));
      removeMessages(conversation, isFailedTry);
      putMessage(conversation, {
        id: plan.id,
        role: "user",
        content: prompt,
        task_class: classified.task_class,
        complexity: classified.complexity,
        attachments: [...attachments, ...lostFiles],
        _sentAt: new Date().toISOString(),
        _unsent: !hasHalf(),
        repeats: plan.repeats,
        // Who may read it later hangs on this where no answer begins.
        ...(vendorOfPin(askedModel) === "ollama" && { model: askedModel }),
        ...marks,
      });
    },
    /** For every request that carries the conversation's text. */
    name: () => ({
      ...nameConversation(conversation.id, conversation.getState().messages),
      project_id: projectId,
    }),
    patchPrompt: (patch: Partial<ChatMessage>) => patchMessage(conversation, plan.id, patch),
    markUnsent: () => patchMessage(conversation, plan.id, { _unsent: !hasHalf() }),

    /** `usage` is what this run's own calls have used. */
    putAnswer({ usage, ...fields }: Omit<ChatMessage, "role">): ChatMessage {
      // The stream tells it with the first word. An answer that is stopped or breaks off never gets the rest of its details.
      const { context_meta } = conversation.getState().messages.findLast(({ id }) => id === answerId) ?? {};
      const isFinished = !fields.error && !fields._streaming;
      const halves = listHalves(conversation, plan.id).filter(
        (half) => isFinished && takesPlaceOf(half, { ...fields, role: "assistant" }),
      );
      const earlier = fields._streaming ? [] : [...spentBefore, ...usagesOf(halves)];
      const answer = {
        ...(context_meta && { context_meta }),
        ...fields,
        usage: earlier.reduce<ChatMessage["usage"]>(addUsage, usage),
        ...marks,
        picked_model: pickedModel,
        id: answerId,
        role: "assistant" as const,
      };
      // The half stays until then: streamed words may still turn out to be a vendor's complaint.
      if (isFinished) {
        removeMessages(conversation, (message) => halves.includes(message));
        const storedMemory = answer.context_meta?.strategy;
        if (isForHistory(answer, isHistoryEncrypted()))
          changeSettings(conversation, {
            storedPick: pickedModel,
            storedPrivacy: privacy,
            ...(storedMemory && { storedMemory }),
          });
      }
      putMessage(conversation, answer, plan.id);
      return answer;
    },

    /**
     * The conversation as it was before this turn's question. One that is repeated for another model means what it meant the
     * first time: "Make it shorter" is not about the answer that it got.
     */
    earlierMessages: (): ChatMessage[] =>
      withoutFiltered(listTakenAlong(listBefore(plan.repeats ?? plan.id), privacy)),
    /** What was said since, where an earlier question is asked again. */
    laterMessages(): ChatMessage[] {
      const asked = plan.repeats ?? plan.id;
      const { messages } = conversation.getState();
      const at = messages.findLastIndex(({ id }) => id === asked);
      return at < 0 ? [] : messages.slice(at + 1).filter(({ repeats }) => repeats !== asked);
    },
    /**
     * How many messages stand before this turn's question. Where history gets the turn, only those count that history has:
     * memory finds the question there by this place.
     */
    countEarlier(): number {
      const isSaved = (message: Pick<ChatMessage, "_ephemeral" | "_privacy">) =>
        isForHistory(message, isHistoryEncrypted());
      const before = listBefore(plan.id);
      return isSaved(marks) ? before.filter(isSaved).length : before.length;
    },
  };
}

/** Lets Stop end the wait for work that can't be aborted itself. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal.reason);
    if (signal.aborted) stop();
    signal.addEventListener("abort", stop);
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", stop));
  });
}
