/**
 * The facts that the user has corrected or withdrawn in the account. This computer's history may repeat them, and so may
 * the open chat.
 */
import { ACCOUNT_COPY_PREFIX } from "#common/desktopChats.ts";
import type { RetiredFact } from "#common/memory.ts";
import {
  detectStatement,
  listTurns,
  readRetiredFacts,
  readTurn,
  type SaidTurn,
} from "#node/recall/retiredFacts.ts";
import type { Message } from "#node/vendors/messages.ts";
import type { Ask } from "./accountApi.ts";
import type { AccountService } from "./accountService.ts";
import type { AccountSync } from "./accountSync.ts";
import type { Documents } from "./documents.ts";
import { waitAtMost } from "./waitAtMost.ts";

const NAME = "retired-facts";
/** After this long a turn goes by the list of the last sync. */
const PATIENCE_MS = 500;

export type RetiredFacts = ReturnType<typeof createRetiredFacts>;

export function createRetiredFacts({
  documents,
  accountService,
  accountSync,
  isFollowed,
}: {
  documents: Documents;
  accountService: Pick<AccountService, "ask">;
  accountSync: Pick<AccountSync, "addStep">;
  /** Whether there is an account to ask at the moment. */
  isFollowed: () => Promise<boolean>;
}) {
  const prepare = (facts: readonly RetiredFact[]) =>
    facts.map((fact) => ({ ...fact, isStatedIn: detectStatement(fact) }));
  let stored = documents.get<RetiredFact[]>(NAME, []);
  let facts = prepare(stored);

  function write(next: RetiredFact[]): void {
    if (JSON.stringify(next) === JSON.stringify(stored)) return;
    stored = next;
    facts = prepare(next);
    documents.set(NAME, next);
  }
  async function pull(ask: Ask): Promise<void> {
    const reply = await ask("GET /v1/tesk/memory/retired");
    write(readRetiredFacts(reply.facts));
  }
  accountSync.addStep({ name: "corrections", run: ({ ask }) => pull(ask), forget: () => write([]) });

  function listStatedIn(turn: SaidTurn) {
    const read = readTurn(turn);
    return facts.filter(({ isStatedIn }) => isStatedIn(read));
  }

  return {
    /** As of the last sync. */
    list: (): readonly RetiredFact[] => stored,
    /** So that a correction holds from the very next answer on. Never fails. */
    refresh: async (): Promise<void> => {
      if (await isFollowed()) await waitAtMost(PATIENCE_MS, pull(accountService.ask));
    },
    isStatedIn: ({ conversationId = "", ...turn }: SaidTurn): boolean =>
      listStatedIn({ ...turn, conversationId: conversationId.replace(ACCOUNT_COPY_PREFIX, "") }).length > 0,
    /** For a model that sees these earlier messages; empty when they hold. */
    noteFor(messages: readonly Message[]): string {
      const stated = new Set(listTurns(messages).flatMap(listStatedIn));
      const lines = [...stated].flatMap(({ wording, present }) => {
        if (!wording) return [];
        return present ? `- ${present} (It was: ${wording})` : `- No longer: ${wording}`;
      });
      return lines.length > 0
        ? ["The user has corrected what follows. It holds over what earlier messages say:", ...lines].join(
            "\n",
          )
        : "";
    },
  };
}
