/** Answers of the last hour, in memory only, so that "Rewrite" can name one by its id. */

import { sumBy } from "#common/figures.ts";
import type { ServiceContext } from "../../context.ts";
import { createConversations } from "../conversations/conversations.ts";

const KEPT_MS = 60 * 60_000;
const MAX_KEPT = 2_000;
/** Of all accounts together: some 40 MB. */
const MAX_CHARACTERS = 20_000_000;

interface RecentAnswer {
  readonly accountId: string;
  readonly conversationId: string;
  readonly teamId: string | undefined;
  readonly projectId?: string | undefined;
  /** "vendor:model" */
  readonly model: string | null | undefined;
  readonly text: string;
}

export function createRecentAnswers({ steadyNow: now, use }: ServiceContext) {
  /** The oldest first. */
  const answers = new Map<string, RecentAnswer & { until: number }>();

  // Walks from the oldest and stops at the first answer that is still live while both totals fit.
  // With 2,001 live, short answers, one goes and the next ends the walk.
  function sweep(): void {
    let characters = sumBy([...answers.values()], ({ text }) => text.length);
    for (const [id, { until, text }] of answers) {
      if (until > now() && answers.size <= MAX_KEPT && characters <= MAX_CHARACTERS) return;
      answers.delete(id);
      // Keeps the sum current, so that no more answers go than the limit needs.
      characters -= text.length;
    }
  }

  use(createConversations).onRemoved((accountId, conversationId) => {
    for (const [id, answer] of answers)
      if (answer.accountId === accountId && answer.conversationId === conversationId) answers.delete(id);
  });

  return {
    keep(id: string, answer: RecentAnswer): void {
      answers.set(id, { ...answer, until: now() + KEPT_MS });
      // Runs after the insert, so the new answer counts too; a text over the character limit by
      // itself is dropped at once.
      sweep();
    },

    find(accountId: string, id: string): RecentAnswer | undefined {
      // Nothing else removes answers as time passes, so without this an expired one could still be
      // found.
      sweep();
      const answer = answers.get(id);
      // Another account's id looks the same as an unknown one.
      return answer?.accountId === accountId ? answer : undefined;
    },
  };
}
