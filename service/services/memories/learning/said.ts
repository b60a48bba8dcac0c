/** What the user says in a stored conversation, for the search for facts. A large one is read in a thread. */
import { asRecord, parseJson } from "#common/normalise.ts";
import { readPlainConversation } from "../../conversations/readable.ts";
import { type OwnWords, readOwnWords } from "./ownWords.ts";

/** A question that may be read, by its place in the conversation. */
export interface ReadableTurn {
  readonly turnIndex: number;
  /** Who answered it. */
  readonly vendor: string;
  /** When it was asked. */
  readonly at?: number;
}

export interface Said {
  readonly text: string;
  readonly words: OwnWords;
  /** When it was said, where that is known. */
  readonly at?: number | undefined;
  /** Who has answered it, where that was asked for. */
  readonly vendor?: string;
}

/** More than anybody asks in one conversation. */
const MOST_MESSAGES = 2_000;

/** The questions at the given places, as the user typed them. */
function listQuestions(blob: string, turns: readonly ReadableTurn[]) {
  const { messages } = asRecord(parseJson(blob));
  const all = (Array.isArray(messages) ? messages : []).map(asRecord);
  return turns.flatMap(({ turnIndex, vendor, at }) => {
    const [question, answer] = [asRecord(all[turnIndex]), asRecord(all[turnIndex + 1])];
    const isReadable =
      question.role === "user" &&
      typeof question.content === "string" &&
      question._privacy !== "private" &&
      answer._privacy !== "private" &&
      // Another device may have put other turns before this one.
      answer.vendor === vendor;
    return isReadable ? [{ text: question.content as string, at, vendor }] : [];
  });
}

const listAll = (blob: string) =>
  readPlainConversation(blob)
    .messages.flatMap(({ role, content, at }) => (role === "user" ? [{ text: content, at }] : []))
    .slice(-MOST_MESSAGES);

/** All of it, or only the questions at the given places. */
export const readSaid = (blob: string, turns?: readonly ReadableTurn[]): Said[] =>
  (turns ? listQuestions(blob, turns) : listAll(blob)).map((said) => ({
    ...said,
    words: readOwnWords(said.text),
  }));
