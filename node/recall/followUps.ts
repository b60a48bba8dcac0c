/** What a short question goes on about. */
import type { Message } from "../vendors/messages.ts";

/** A longer question says by itself what it is about. */
const LONGEST_FOLLOW_UP = 60;
const FOLLOWED_QUESTIONS = 3;

/**
 * "And in total?" has no word of the table that it asks about. What was asked right before it names that table, the latest
 * question first.
 */
export function findSubjects(
  question: string,
  earlier: readonly Pick<Message, "role" | "content">[],
): string[] {
  if (question.length > LONGEST_FOLLOW_UP) return [];
  const asked = earlier.filter(({ role }) => role === "user").map(({ content }) => content);
  return asked.slice(-FOLLOWED_QUESTIONS).reverse();
}
