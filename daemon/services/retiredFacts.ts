/**
 * The facts that the user has corrected or withdrawn in the account. This computer's history may repeat them, and so may
 * the open chat. With them comes which of the account's conversations are delicate: only who has read them knows.
 */
import { randomUUID } from "node:crypto";
import { ACCOUNT_COPY_PREFIX, isAccountCopy } from "#common/desktopChats.ts";
import type { RetiredFact } from "#common/memory.ts";
import { textList } from "#common/normalise.ts";
import {
  createFactFinder,
  isBareQuestion,
  listTurns,
  readRetiredFacts,
  type SaidTurn,
  toTraces,
} from "#node/recall/retiredFacts.ts";
import { createNeverTest } from "#node/recall/topics.ts";
import type { Message } from "#node/vendors/messages.ts";
import type { Ask } from "./accountApi.ts";
import type { AccountService } from "./accountService.ts";
import type { AccountSync } from "./accountSync.ts";
import type { Documents } from "./documents.ts";
import type { Session } from "./session.ts";
import { waitAtMost } from "./waitAtMost.ts";

const NAME = "retired-facts";
const SENSITIVE = "sensitive-chats";
const MOST_SENSITIVE = 100_000;
/** After this long a turn goes by the list of the last sync. */
const PATIENCE_MS = 500;

export interface DatedMessage extends Message {
  /** In milliseconds since 1970, where that is known. */
  readonly at?: number | undefined;
}

export type RetiredFacts = ReturnType<typeof createRetiredFacts>;

const isStatedBy = (
  find: ReturnType<typeof createFactFinder>,
  { conversationId = "", ...turn }: SaidTurn,
): boolean => find({ ...turn, conversationId: conversationId.replace(ACCOUNT_COPY_PREFIX, "") }).length > 0;

const isSensitiveCopy = (sensitive: ReadonlySet<string>, localId: string): boolean =>
  isAccountCopy(localId) && sensitive.has(localId.slice(ACCOUNT_COPY_PREFIX.length));

/** Earlier versions stored less of each fact. */
const readStored = (documents: Pick<Documents, "get">): RetiredFact[] =>
  readRetiredFacts(documents.get<unknown>(NAME, []));

/** For a program that reads the history beside the daemon: by the lists of the last sync. */
export function createStoredTests(documents: Pick<Documents, "get">) {
  const facts = readStored(documents);
  const [findStated, sensitive] = [createFactFinder(facts), new Set(documents.get<string[]>(SENSITIVE, []))];
  return {
    isRetired: (turn: SaidTurn): boolean => isStatedBy(findStated, turn),
    isSensitive: (localId: string): boolean => isSensitiveCopy(sensitive, localId),
    isNever: createNeverTest(facts),
  };
}

export function createRetiredFacts({
  documents,
  session,
  accountService,
  accountSync,
  isFollowed,
  emptyLog,
}: {
  documents: Documents;
  session: Pick<Session, "isSigningOut">;
  accountService: Pick<AccountService, "ask">;
  accountSync: Pick<AccountSync, "addStep">;
  /** Whether there is an account to ask at the moment. */
  isFollowed: () => Promise<boolean>;
  /** The database's log keeps earlier versions of what is stored. */
  emptyLog: () => void;
}) {
  let sensitive = new Set(documents.get<string[]>(SENSITIVE, []));
  let stored = readStored(documents);
  let [findStated, isNever] = [createFactFinder(stored), createNeverTest(stored)];
  /** Of the list that is stored, as the account and as this computer's programs know it. */
  let revision: string | undefined;
  let mark = randomUUID();

  /** Holds at once, also while a full disk takes none of it. */
  function keep(ids: string[], facts: RetiredFact[], nextRevision?: string): void {
    const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
    sensitive = new Set(ids);
    if (!isSame(facts, stored)) {
      stored = facts;
      [findStated, isNever] = [createFactFinder(facts), createNeverTest(facts)];
      mark = randomUUID();
    }
    revision = undefined;
    if (!isSame(ids, documents.get(SENSITIVE, []))) documents.set(SENSITIVE, ids);
    const onDisk = documents.get<RetiredFact[]>(NAME, []);
    if (!isSame(facts, onDisk)) documents.set(NAME, facts);
    revision = nextRevision;
    const wordings = new Set(facts.map(({ wording }) => wording));
    if (onDisk.some(({ wording }) => !wordings.has(wording))) emptyLog();
  }
  async function pull(ask: Ask): Promise<void> {
    const known = revision;
    const reply = await ask("GET /v1/tesk/memory/retired", { query: { known } });
    if (known !== undefined && reply.revision === known) return;
    keep(textList(reply.sensitive_chats, MOST_SENSITIVE, 256), readRetiredFacts(reply.facts), reply.revision);
  }

  const traceKey = randomUUID();
  /** A sign-out has not removed them yet. */
  let mustRemove = false;
  /**
   * What was imported here answers on. After a session that ends by itself, it must not tell again what its user has corrected or
   * wants never remembered: the list stays until the next account's comes, without the facts' words.
   */
  function forget(): void {
    mustRemove ||= session.isSigningOut();
    keep([], mustRemove ? [] : stored.map((fact) => toTraces(fact, traceKey)));
    mustRemove = false;
  }
  accountSync.addStep({ name: "corrections", run: ({ ask }) => pull(ask), forget });

  return {
    /** As of the last sync. The mark changes with the list. */
    list: () => ({ facts: stored, mark }),
    /** So that a correction holds from the very next answer on. Never fails. */
    refresh: async (): Promise<void> => {
      if (await isFollowed()) await waitAtMost(PATIENCE_MS, pull(accountService.ask));
    },
    isStatedIn: (turn: SaidTurn): boolean => isStatedBy(findStated, turn),
    /** Whether a text is about what the account never remembers. */
    isNever: (text: string): boolean => isNever(text),
    /** Whether the account knows this conversation of the history as one about health, money and the like. */
    isSensitive: (localId: string): boolean => isSensitiveCopy(sensitive, localId),
    /** For a model that sees these earlier messages; empty when they hold. What was told after a correction is newer. */
    noteFor(messages: readonly DatedMessage[], staysHere: boolean): string {
      const turns = listTurns(messages);
      const toldAgain = new Set(
        turns.flatMap(({ question, at }) =>
          isBareQuestion(question)
            ? []
            : findStated({ question, answer: "" }).filter(({ until }) => at && until !== null && at > until),
        ),
      );
      const stated = new Set(
        turns.flatMap(({ question, answer, at }) => findStated({ question, answer, begunAt: at })),
      );
      const lines = [...stated]
        .filter((one) => !toldAgain.has(one))
        .flatMap(({ wording, present, is_held_back }) => {
          if (!wording) return [];
          return present && (staysHere || !is_held_back)
            ? `- ${present} (It was: ${wording})`
            : `- No longer: ${wording}`;
        });
      return lines.length > 0
        ? ["The user has corrected what follows. It holds over what earlier messages say:", ...lines].join(
            "\n",
          )
        : "";
    },
  };
}
