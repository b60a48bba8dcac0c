/** A question that was refused for want of a key. It waits in memory while the user leaves the chat to add one. */
import { onSignOut } from "../../../lib/stores/auth.ts";

let question = "";

export const readRefusedQuestion = (): string => question;

export function keepRefusedQuestion(text: string): void {
  question = text;
}

export const forgetRefusedQuestion = (): void => keepRefusedQuestion("");

onSignOut(forgetRefusedQuestion);
