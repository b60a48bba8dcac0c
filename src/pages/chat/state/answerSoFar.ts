/**
 * The words of an answer that is still being written, as this device keeps them: who closes the tab, or whose phone drops
 * it, has paid for them and finds them again. A lock tells other tabs that the answer is not broken off but still coming.
 */
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import type { AnswerSoFar, UnsavedTurns } from "../../../lib/history/outbox.ts";
import { getTurnUsage } from "../api.ts";

const lockOf = ({ id }: AnswerSoFar) => `corvane-answer-${id}`;

/** Without locks, a second tab would take an answer that still comes for one that broke off. */
export const canKeepAnswers = (): boolean => globalThis.navigator?.locks !== undefined;

/** Other tabs leave the answer alone until the returned function is called, or this tab is gone. */
export function holdAnswer(answer: AnswerSoFar): () => void {
  const end = new AbortController();
  const written = new Promise<void>((resolve) => end.signal.addEventListener("abort", () => resolve()));
  navigator.locks.request(lockOf(answer), () => written).catch(() => {});
  return () => end.abort();
}

export async function isStillComing({ answering }: UnsavedTurns): Promise<boolean> {
  if (!answering || !canKeepAnswers()) return false;
  const { held = [] } = await navigator.locks.query();
  return held.some(({ name }) => name === lockOf(answering));
}

/** As it stands in history if its tab never comes to its end. */
export const asBrokenOff = (answer: ChatMessage): ChatMessage => ({
  ...answer,
  _streaming: false,
  interrupted: "Its page was closed while it was written.",
});

export const withoutAnswer = ({ answering, ...turns }: UnsavedTurns): UnsavedTurns => ({
  ...turns,
  messages: turns.messages.filter(({ id }) => id !== answering?.id),
});

/** The service ended the answer with its page, and knows for a while what it has cost. */
export async function withCost(turns: UnsavedTurns): Promise<UnsavedTurns> {
  const { answering, messages } = turns;
  const answer = messages.find(({ id }) => id === answering?.id);
  if (!answer || !answering?.turnId) return turns;
  const privacyMode = answer._privacy === "private" ? "private" : "smart";
  const usage = await getTurnUsage(answering.turnId, { privacyMode }).catch(() => undefined);
  return usage
    ? { ...turns, messages: messages.with(messages.indexOf(answer), { ...answer, usage }) }
    : turns;
}
