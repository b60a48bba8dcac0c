/** Hands a text to the chat's composer, which takes it the next time it opens. */
import { readStored, writeStored } from "./storage.ts";

const KEY = "corvane.chatDraft";
const LONGEST = 100_000;

export function writeChatDraft(text = ""): void {
  writeStored(KEY, text.slice(0, LONGEST), "sessionStorage");
}

/** The text is there once. */
export function takeChatDraft(): string {
  const text = readStored(KEY, "sessionStorage") ?? "";
  writeStored(KEY, null, "sessionStorage");
  return text;
}
