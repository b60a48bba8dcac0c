/** Answers of the last hour, in memory only, so that "Rewrite" can name one by its id. */
import type { ServiceContext } from "../../context.ts";
import { createConversations } from "../conversations/conversations.ts";

const KEPT_MS = 60 * 60_000;
const MAX_KEPT = 2_000;

interface RecentAnswer {
  readonly accountId: string;
  readonly conversationId: string;
  readonly teamId: string | undefined;
  readonly vendor: string | null | undefined;
  readonly text: string;
}

export function createRecentAnswers({ steadyNow: now, use }: ServiceContext) {
  /** The oldest first. */
  const answers = new Map<string, RecentAnswer & { until: number }>();

  function sweep(): void {
    for (const [id, { until }] of answers) {
      if (until > now() && answers.size <= MAX_KEPT) return;
      answers.delete(id);
    }
  }

  use(createConversations).onRemoved((accountId, conversationId) => {
    for (const [id, answer] of answers)
      if (answer.accountId === accountId && answer.conversationId === conversationId) answers.delete(id);
  });

  return {
    keep(id: string, answer: RecentAnswer): void {
      answers.set(id, { ...answer, until: now() + KEPT_MS });
      sweep();
    },

    find(accountId: string, id: string): RecentAnswer | undefined {
      sweep();
      const answer = answers.get(id);
      return answer?.accountId === accountId ? answer : undefined;
    },
  };
}
