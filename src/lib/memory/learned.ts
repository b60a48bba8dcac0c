/** What memory has learned from conversations by itself, and the way to take it back. */
import type { LearnedFact, memoryApi } from "#common/api/memory.ts";
import { clientFor } from "../api/clientFor.ts";

export type { LearnedFact };

const call = clientFor<typeof memoryApi>();

/** Those of the last week. */
export const listLearnedFacts = async () =>
  (await call("GET /v1/tesk/memory/learned", { query: {} })).learned;

/** Those of one conversation, however long ago, with what waits for the user's decision. */
export const listToldFacts = (conversation_id: string) =>
  call("GET /v1/tesk/memory/learned", { query: { conversation_id } });

/**
 * Its words stay on the record's page, so that the next chat that repeats them does not bring them back. What it had taken the
 * place of holds again.
 */
export const undoLearnedFact = ({ memory_id, restores, revision }: LearnedFact) => {
  const [params, rationale] = [{ id: memory_id }, "User undid what was learned from a chat"];
  return restores
    ? call("POST /v1/tesk/memory/:id/rollback", {
        params,
        body: { target_revision: restores, rationale, revision },
      })
    : call("POST /v1/tesk/memory/:id/withdraw", { params, body: { rationale, revision } });
};

/** How many memories have no other source than these conversations, which are deleted; with `erase` they go too. */
export const countLearnedOfDeleted = async (conversationIds: readonly string[], erase = false) =>
  (
    await call("POST /v1/tesk/memory/learned/of-deleted", {
      body: { conversation_ids: [...conversationIds], erase },
    })
  ).memories;
