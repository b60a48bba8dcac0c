/** Who says what a memory holds, as models are told. In a colleague's note, or a friend's message that was shared, "I" is not the user. */
import { tellersOf } from "#common/memory.ts";
import type { ServiceContext } from "../../context.ts";
import type { MemoryState } from "./memoryState.ts";
import { createMemoryScopes } from "./scopes.ts";

const TELLERS = {
  user: { heading: "Memory", said: "said" },
  team: { heading: "Team memory", said: "a team's, said" },
  elsewhere: { heading: "Text from another app", said: "from another app, saved" },
};

export function createMemoryTellers({ use }: Pick<ServiceContext, "use">) {
  const scopes = use(createMemoryScopes);
  return function findTeller({ scope, words }: Pick<MemoryState, "scope" | "words">) {
    if (scopes.isShared(scope)) return TELLERS.team;
    const tellers = tellersOf(words.sources);
    // Whoever says the same in a chat, or rewords it, has made it their own.
    const isOthers = tellers.every(
      ({ authority, source_type }) => authority === "shared_content" && source_type !== "conversation",
    );
    return isOthers && tellers.length > 0 ? TELLERS.elsewhere : TELLERS.user;
  };
}
