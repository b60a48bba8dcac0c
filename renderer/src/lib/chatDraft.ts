/** Hands a text to the chat's composer, or a conversation to the chat, or takes one from it, the next time it opens. */
import { sessionStore } from "#ui/helpers/storage.ts";
import type { Result } from "./bridge/index.ts";

const KEY = "corvane.chatDraft";
const LONGEST = 100_000;

export function writeChatDraft(text = ""): void {
  sessionStore.set(KEY, text.slice(0, LONGEST));
}

/** The text is there once. */
export function takeChatDraft(): string {
  const text = sessionStore.get(KEY) ?? "";
  sessionStore.remove(KEY);
  return text;
}

type Conversation = Result<"history.get">["conversation"];

let continued: Conversation | undefined;

export function continueInChat(conversation: Conversation): void {
  continued = conversation;
}

/** The conversation is there once. */
export function takeContinued(): Conversation | undefined {
  const conversation = continued;
  continued = undefined;
  return conversation;
}

type Removal = <Result>(historyId: string | undefined, remove: () => Promise<Result>) => Promise<Result>;

const removeAlone: Removal = (_, remove) => remove();
let removeOpen = removeAlone;

/**
 * Removes a conversation from this computer's history, or all of them. No question takes it along any more, and no answer
 * that is being written brings it back.
 */
export const removeFromChat: Removal = (historyId, remove) => removeOpen(historyId, remove);

/** For the chat, which may be writing an answer behind another page. The returned function ends that. */
export function onRemoval(removal: Removal): () => void {
  removeOpen = removal;
  return () => {
    removeOpen = removeAlone;
  };
}

type Leaving = () => Promise<boolean>;

const leaveNothing: Leaving = async () => true;
let leaveOpen = leaveNothing;

/**
 * Clears the chat before the account's sign-out: the next question may be somebody else's. False where its user would
 * lose an answer, and stays.
 */
export const leaveChat: Leaving = () => leaveOpen();

/** For the chat. The returned function ends that. */
export function onLeaving(leaving: Leaving): () => void {
  leaveOpen = leaving;
  return () => {
    leaveOpen = leaveNothing;
  };
}
