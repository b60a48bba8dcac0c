/**
 * One conversation with the turn that runs in it. A turn writes only to its own conversation, so it can go on
 * while the page shows another.
 */
import { createStore, type StoreApi } from "zustand";
import { turnsOf } from "#common/chat/mergeMessages.ts";
import type {
  CapViolation,
  ConfirmationRequired,
  OrchestrateRequest,
  PseudonymSpan,
  TraceStage,
  Usage,
} from "#common/chat/wire.ts";
import {
  type ConversationSettings,
  resolveConversationSettings,
  writeConversationSettings,
} from "../../../lib/chat/conversationSettings.ts";
import type { ChatMessage, TurnPlan } from "../../../lib/chat/messages.ts";
import type { ReversalMap } from "../../../lib/chat/privacy/pseudonymize.ts";
import { addUsage } from "../../../lib/chat/usage.ts";
import { holdOffReload } from "../../../lib/drafts/holdTab.ts";
import { type AnswerSoFar, onDeletionHere } from "../../../lib/history/outbox.ts";
import { authStore, onSignOut } from "../../../lib/stores/auth.ts";

/** What the chat asks its user before it goes on. */
export type UserQuestion =
  | { kind: "limit"; violation: CapViolation; plan: TurnPlan }
  | {
      kind: "cost";
      reply: ConfirmationRequired;
      request: OrchestrateRequest;
      plan: TurnPlan;
      /** What was paid by then, for rewording the question. */
      spentBefore: readonly Usage[];
    }
  | { kind: "personalData"; plan: TurnPlan; redactedPrompt: string; spans: PseudonymSpan[] }
  | { kind: "plan"; plan: TurnPlan; isCollapsed: boolean };

export interface ConversationState {
  /** `opening` while the stored messages load; the others follow a turn from Send to its last word. */
  phase: "opening" | "idle" | "preparing" | "loading" | "streaming";
  /** The draft goes out as soon as the conversation has opened. */
  sendsOnceOpen: boolean;
  messages: readonly ChatMessage[];
  settings: ConversationSettings;
  notice: string | null;
  /** One question at a time: the next ends the last. */
  waitsFor: UserQuestion | null;
  liveStages: readonly TraceStage[];
  liveUsage: Usage | null;
  /** The ids of the answers that are being checked. */
  verifying: readonly string[];
  /** The project in which history has it. */
  home?: string | undefined;
}

export interface Conversation extends StoreApi<ConversationState> {
  readonly id: string;
  /** Who was signed in when it was opened. */
  readonly accountId: string | undefined;
  /** From the placeholders that were sent to their originals. */
  readonly reversalMap: ReversalMap;
  /** Earlier messages of another mode, after the local step. */
  readonly redactedTexts: WeakMap<ChatMessage, string>;
  /** Stops the running turn. */
  abort: AbortController | null;
  /** The id of the question that has no answer yet, while this device keeps it. */
  asked: string | null;
  /** The answer that this device keeps while it is written. */
  answering: (AnswerSoFar & { release: () => void }) | null;
  /** The project in which this tab has asked its latest question. */
  projectId?: string | undefined;
  /** The ids of the messages that history had when this tab last read or wrote it. */
  storedIds: ReadonlySet<string | undefined>;
  /** The messages of a first upload that got no answer: history may have them. */
  unconfirmedIds?: ReadonlySet<string | undefined>;
  /** History's copy was deleted elsewhere, and what is said since then begins it anew. */
  isAnew?: boolean;
  /** Messages that this tab has taken out, which history may still have. */
  removed: readonly ChatMessage[];
  /** The stored conversation whose messages this new one begins with. */
  readonly continues?: string | undefined;
}

export function createConversation(
  id: string,
  initial: Partial<ConversationState> = {},
  continues?: string,
): Conversation {
  const store = createStore<ConversationState>(() => ({
    phase: "idle",
    sendsOnceOpen: false,
    messages: [],
    settings: resolveConversationSettings(id),
    notice: null,
    waitsFor: null,
    liveStages: [],
    liveUsage: null,
    verifying: [],
    ...initial,
  }));
  return {
    ...store,
    id,
    accountId: authStore.getState().user?.id,
    reversalMap: new Map(),
    redactedTexts: new WeakMap(),
    abort: null,
    asked: null,
    answering: null,
    storedIds: new Set(),
    removed: [],
    continues,
  };
}

export function changeSettings(conversation: Conversation, patch: Partial<ConversationSettings>): void {
  conversation.setState(({ settings }) => ({ settings: { ...settings, ...patch } }));
  writeConversationSettings(conversation.id, patch);
}

/**
 * Replaces the message that has the same id, or adds it: to the turn of the question that it answers, or at the end. An answer
 * whose question has been deleted meanwhile has no place.
 */
export function putMessage(
  conversation: Conversation,
  message: ChatMessage & { id: string },
  answers?: string,
): void {
  conversation.setState(({ messages }) => {
    const at = messages.findLastIndex(({ id }) => id === message.id);
    if (at >= 0) return { messages: messages.with(at, message) };
    const question = messages.findLastIndex(({ id }) => id === answers);
    if (answers !== undefined && question < 0) return {};
    // Such as the answer of another vendor, in the place of the first one's complaint.
    conversation.removed = conversation.removed.filter(({ id }) => id !== message.id);
    const next = messages.findIndex(({ role }, index) => index > question && role === "user");
    return { messages: messages.toSpliced(question < 0 || next < 0 ? messages.length : next, 0, message) };
  });
}

export function patchMessage(
  conversation: Conversation,
  id: string | undefined,
  patch: Partial<ChatMessage>,
): void {
  const message = conversation.getState().messages.findLast((candidate) => candidate.id === id);
  if (id && message) putMessage(conversation, { ...message, ...patch, id });
}

/** The figures under an answer include what was done with it later, such as a check. */
export function addCost(conversation: Conversation, id: string, further: Usage): void {
  const answer = conversation.getState().messages.findLast((message) => message.id === id);
  if (!answer) return;
  const usage = addUsage(answer.usage, further);
  patchMessage(conversation, id, {
    usage,
    summary: { ...answer.summary, total_cost_usd: usage.cost_usd ?? 0 },
  });
}

export function removeMessages(
  conversation: Conversation,
  isUnwanted: (message: ChatMessage) => boolean,
): void {
  const { messages } = conversation.getState();
  const unwanted = messages.filter(isUnwanted);
  if (unwanted.length === 0) return;
  conversation.removed = [...conversation.removed, ...unwanted];
  conversation.setState({ messages: messages.filter((message) => !unwanted.includes(message)) });
}

export const removeMessage = (conversation: Conversation, id: string): void =>
  removeMessages(conversation, (message) => message.id === id);

/** What had come of a question's answer when it broke off. */
export const listHalves = ({ getState }: Conversation, question: string): ChatMessage[] =>
  turnsOf(getState().messages)
    .find(([first]) => first?.id === question)
    ?.filter(({ interrupted }) => interrupted) ?? [];

/** One entry for each turn or save under way. */
const holds = new Set<{ conversation: Conversation }>();

/** While it is held, opening the conversation again shows it as it is here and not as history has it. */
export function holdConversation(conversation: Conversation): () => void {
  const hold = { conversation };
  holds.add(hold);
  return () => holds.delete(hold);
}

export const findHeldConversation = (id: string): Conversation | undefined =>
  [...holds].find(({ conversation }) => conversation.id === id)?.conversation;

/** The chats of this tab that no history gets, each with what lets it go. */
const onlyCopies = new Map<Conversation, () => void>();
let allowReload = () => {};

const wasIncognito = ({ getState }: Conversation) =>
  getState().messages.some(({ _privacy }) => _privacy === "incognito");

/**
 * For the open chat. One that no history gets is there again after a visit to another page, and from the next chat the
 * browser's "Back" leads to it. Of an incognito one, the next chat leaves nothing.
 */
export function keepOnlyCopy(open: Conversation, isOnlyCopy: boolean): void {
  allowReload();
  allowReload = isOnlyCopy ? holdOffReload() : () => {};
  if (isOnlyCopy && !onlyCopies.has(open)) onlyCopies.set(open, holdConversation(open));
  for (const [kept, release] of onlyCopies) {
    if (kept === open ? isOnlyCopy : !wasIncognito(kept)) continue;
    release();
    onlyCopies.delete(kept);
  }
}

onSignOut(() => {
  for (const { conversation } of holds) conversation.abort?.abort();
  holds.clear();
  onlyCopies.clear();
  allowReload();
});

onDeletionHere((ids) => {
  for (const { conversation } of holds) {
    if (!ids.has(conversation.id)) continue;
    conversation.storedIds = new Set();
    conversation.removed = [];
    conversation.isAnew = true;
    conversation.setState({ messages: [] });
    conversation.abort?.abort();
  }
});
