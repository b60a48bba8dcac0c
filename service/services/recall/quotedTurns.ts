/** What is quoted of a stored conversation: the turns around the chosen passages. A long one is read in a thread. */
import { recutTitle } from "#common/redaction/cutBeforeSecret.ts";
import { takeLatest } from "#node/recall/passages.ts";
import { listTurns, type QuotedTurn } from "#node/recall/retiredFacts.ts";
import { createComparison } from "#node/recall/words.ts";
import { readPlainConversation } from "../conversations/readable.ts";

/** As many as can have room in a text that the user has chosen. */
const CHOSEN_PASSAGES = 20;
/** A question's end says what is asked when a long text stands before it. */
const QUESTION_LENGTH = 4_000;

export interface WantedTurns {
  /** The numbers of the passages, or the question that they are to fit best. */
  readonly wanted: readonly number[] | string;
  /** How many messages count, for the conversation under way. */
  readonly messages?: number | undefined;
  /** The conversation's. */
  readonly title: string;
}

export interface QuotedTurns {
  /** Empty where no model may have it. */
  readonly title: string;
  /** All of them, in which only the wanted ones have their words. */
  readonly turns: readonly QuotedTurn[];
  /** The wanted passages, the best first. */
  readonly places: readonly number[];
}

export function choosePlaces(
  passages: readonly string[],
  question: string,
  most = CHOSEN_PASSAGES,
): number[] {
  const compare = createComparison(question.slice(-QUESTION_LENGTH));
  return passages
    .map((passage, at) => ({ at, telling: compare(passage) }))
    .sort((a, b) => b.telling - a.telling || a.at - b.at)
    .slice(0, most)
    .map(({ at }) => at);
}

export function readTurns(blob: string, { wanted, messages, title }: WantedTurns): QuotedTurns {
  const { messages: all, isNamedInPrivate } = readPlainConversation(blob);
  // The index numbers the passages of the latest alone.
  const first = typeof wanted === "string" ? 0 : all.length - takeLatest(all).length;
  const turns = listTurns(all.slice(first, messages));
  const places =
    typeof wanted === "string"
      ? choosePlaces(
          turns.flatMap(({ passages }) => passages),
          wanted,
        )
      : wanted;
  const chosen = new Set(places);
  let next = 0;
  return {
    title: isNamedInPrivate ? "" : recutTitle(title, all.find(({ role }) => role === "user")?.content),
    places,
    turns: turns.map((turn) => {
      const first = next;
      next += turn.passages.length;
      return turn.passages.some((_, at) => chosen.has(first + at))
        ? turn
        : { ...turn, question: "", answer: "", passages: turn.passages.map(() => "") };
    }),
  };
}
