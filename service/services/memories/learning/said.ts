/** What the user says in a stored conversation, for the search for facts. A large one is read in a thread. */
import { asRecord, parseJson } from "#common/normalise.ts";
import { isTask } from "#node/recall/words.ts";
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
  /** "Translate what I send you", where the text may be what was sent then. */
  readonly task?: string | undefined;
}

export const TASK_LENGTH = 300;
/** Whoever has spoken of these may send texts in which somebody made up says "I". */
const FICTION = new RegExp(
  `(?<!\\p{L})(?:${[
    "novels?|stor(?:y|ies)|chapters?|scenes?|screenplay|fiction|role-?play(?:ing)?",
    "roman(?:s|en)?|geschichten?|kapitel|szenen?|drehbuch|rollenspiel|récits?|chapitres?|scènes?|jeu de rôle",
    "novelas?|cuentos?|relatos?|capítulos?|escenas?|juego de rol|romanz[oi]|raccont[oi]|capitol[oi]|scen[ae]",
    "gioco di ruolo|contos?|cenas?|verhaal|hoofdstuk|rollenspel",
  ].join("|")})(?!\\p{L})`,
  "iu",
);
/** Whoever has spoken of translating may send texts in which somebody else says "I", one part after the other. */
const TRANSLATION = new RegExp(
  [
    "translat|übersetz|tradu[cirtz]|vertaal|vertal(?:en|ing)|översätt|oversæt|oversett|käännä|käännös|fordít",
    "tłumacz|překl[aá]d|přelož|перевед|перевод|перевест|переклад|μετ[αά]φρα|çevir|tercüme|terjemah",
    "ترجم|תרג(?:ום|ם|מ)|翻[译譯訳]|번역|अनुवाद",
  ].join("|"),
  "iu",
);
/** Whoever practises a language has three children because the exercise wants it: "Yo ___ (tener) tres hijos". */
const LESSON =
  /(?<!\p{L})(?:vocab|gramma|gram[aá]tic|conjug|coniug|konjug|słownictw|грамматик|спряж)|vokabel|(?<!_)_{2,}[\s*]{0,4}\(\p{L}/iu;
/** In place of the order's own words, which another vendor may have answered. */
const STANDING_TASKS = [
  [TRANSLATION, "Translate the texts that I send."],
  [LESSON, "Correct the sentences with which I practise a language."],
] as const;
/** For so many messages after it, such an order may still be meant. */
const ORDER_REACH = 40;
/**
 * What the user has asked for lately, and the exercise with which the last answer may end. An order stands at the beginning or
 * the end: a long text may stand between them.
 */
function listStandingTasks(recent: readonly Record<string, unknown>[]): string[] {
  const orders = recent.flatMap(({ role, content }, at) => {
    if (typeof content !== "string") return [];
    const end = content.slice(-TASK_LENGTH);
    if (role === "user") return `${content.slice(0, TASK_LENGTH)}\n${end}`;
    return at === recent.length - 1 ? end : [];
  });
  return STANDING_TASKS.flatMap(([pattern, task]) =>
    orders.some((order) => pattern.test(order)) ? task : [],
  );
}
/** More than anybody asks in one conversation. */
const MOST_MESSAGES = 2_000;

/** The questions at the given places, as the user typed them. */
function listQuestions(blob: string, turns: readonly ReadableTurn[]) {
  const { messages } = asRecord(parseJson(blob));
  const all = (Array.isArray(messages) ? messages : []).map(asRecord);
  function read(place: number, vendor: string): string | undefined {
    const [question, answer] = [asRecord(all[place]), asRecord(all[place + 1])];
    const isReadable =
      question.role === "user" &&
      typeof question.content === "string" &&
      question._privacy !== "private" &&
      answer._privacy !== "private" &&
      // Another device may have put other turns before this one.
      answer.vendor === vendor;
    return isReadable ? (question.content as string) : undefined;
  }
  return turns.flatMap(({ turnIndex, vendor, at }) => {
    const text = read(turnIndex, vendor);
    // The one directly before it, or else the one with which the chat began.
    const asked = [turnIndex - 2, 0]
      .filter((place) => place >= 0 && place < turnIndex)
      .map((place) => read(place, vendor)?.slice(0, TASK_LENGTH).toWellFormed())
      .find((earlier) => earlier && (isTask(earlier) || FICTION.test(earlier)));
    const recent = all.slice(Math.max(0, turnIndex - ORDER_REACH), turnIndex);
    const task = [...listStandingTasks(recent), asked].filter(Boolean).join("\n");
    return text === undefined ? [] : [{ text, at, vendor, ...(task && { task }) }];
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
