/** What a stored conversation says, as one text, and whether that is what somebody looks for. */
import { createTextFilter, foldForSearch, readSearch } from "../foldText.ts";
import { asRecord, isRecord } from "../normalise.ts";

const TEXT_KEYS = ["content", "text", "value"];

function flatten(value: unknown): string {
  if (typeof value === "string") return value;
  if (Array.isArray(value)) return value.map(flatten).join("\n");
  if (!isRecord(value)) return "";
  return flatten(
    Object.keys(value)
      .filter((key) => TEXT_KEYS.includes(key))
      .map((key) => value[key]),
  );
}

/** An answer with its rewritten version, as one text. Later questions go on from that version, so no reader may lack it. */
export const withRewrite = (text: string, rewritten: unknown): string =>
  typeof rewritten === "string" && rewritten ? `${text}\n\nRewritten:\n\n${rewritten}` : text;

export function conversationMessageText(value: unknown): string {
  if (typeof value === "string") return value;
  const { messages: own, conversation } = asRecord(value);
  const messages = own ?? asRecord(conversation).messages;
  return Array.isArray(messages)
    ? flatten(
        messages.map((message) => {
          const { content, _rewritten } = asRecord(message);
          return withRewrite(flatten(content ?? message), _rewritten);
        }),
      )
    : "";
}

/** How a text is compared with what was typed. Patterns are for the user's own browser: a slow one would hold up others. */
export const TEXT_MATCHES = ["contains", "words", "exact", "starts"] as const;
export type TextMatch = (typeof TEXT_MATCHES)[number];

/** Within other words it says nothing: "vitamin d". */
const SHORT = /^[a-z\d]{1,2}$/;
const standsAlone = (text: string, word: string) =>
  new RegExp(`(?<![\\p{L}\\p{N}])${word}(?![\\p{L}\\p{N}])`, "u").test(text);
/** More tell no conversation from another, and each is looked for in the whole text. */
const MOST_WORDS = 20;

export function createTextMatcher(wanted: string, match: TextMatch): (text: string) => boolean {
  const { phrase, words } = readSearch(wanted);
  if (match === "contains") return createTextFilter(phrase);
  const folded = foldForSearch(wanted);
  if (match === "words") {
    const searched = words.slice(0, MOST_WORDS);
    const isSaid = (said: string, word: string) =>
      said.includes(word) && (!SHORT.test(word) || standsAlone(said, word));
    return (text) => {
      const said = foldForSearch(text);
      // While it is typed, the last word may be the beginning of one.
      return said.includes(phrase) || searched.every((word) => isSaid(said, word));
    };
  }
  return match === "exact"
    ? (text) => foldForSearch(text) === folded
    : (text) => foldForSearch(text).startsWith(folded);
}
