/**
 * The facts that the user has corrected or withdrawn in the account. This computer's history may repeat them, and so may
 * the open chat.
 */
import { asRecord, capList, cutText } from "#common/normalise.ts";
import { detectRepetition, type RetiredFact, wordsIn } from "#node/recall/retiredFacts.ts";
import type { Ask } from "./accountApi.ts";
import type { AccountService } from "./accountService.ts";
import type { AccountSync } from "./accountSync.ts";
import type { Documents } from "./documents.ts";
import { waitAtMost } from "./waitAtMost.ts";

const NAME = "retired-facts";
const MAX_FACTS = 500;
const MAX_LENGTH = 50_000;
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
    facts.map((fact) => ({ ...fact, isRepeatedIn: detectRepetition(fact) }));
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
    write(
      capList(reply.facts, MAX_FACTS, (entry) => {
        const { wording, present } = asRecord(entry);
        return { wording: cutText(wording, MAX_LENGTH), present: cutText(present, MAX_LENGTH) };
      }),
    );
  }
  accountSync.addStep({ name: "corrections", run: ({ ask }) => pull(ask), forget: () => write([]) });

  const listRepeatedIn = (text: string) => {
    const words = wordsIn(text);
    return facts.filter(({ isRepeatedIn }) => isRepeatedIn(words));
  };

  return {
    /** So that a correction holds from the very next answer on. Never fails. */
    refresh: async (): Promise<void> => {
      if (await isFollowed()) await waitAtMost(PATIENCE_MS, pull(accountService.ask));
    },
    isRepeatedIn: (text: string): boolean => listRepeatedIn(text).length > 0,
    /** For a model that sees these earlier messages; empty when they hold. */
    noteFor(messages: readonly string[]): string {
      const repeated = new Set(messages.flatMap(listRepeatedIn));
      const lines = [...repeated].map(({ wording, present }) =>
        present ? `- ${present} (It was: ${wording})` : `- No longer: ${wording}`,
      );
      return lines.length > 0
        ? ["The user has corrected what follows. It holds over what earlier messages say:", ...lines].join(
            "\n",
          )
        : "";
    },
  };
}
