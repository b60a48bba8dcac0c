/** Hands a text to the chat's composer, which takes it the next time it opens. */
import { sessionStore } from "#ui/helpers/storage.ts";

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
