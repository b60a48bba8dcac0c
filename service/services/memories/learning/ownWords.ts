/**
 * Tells what a user says in a message apart from what the message only quotes or hands over, such as a letter to be
 * translated. Only the user's own words can become a memory.
 */
import { splitWords } from "#node/recall/splitWords.ts";

export interface OwnWords {
  /** What the user surely says. */
  readonly certain: string;
  /** A short text behind a colon or a salutation: a list about the user, or words that are somebody else's. */
  readonly doubtful: string;
}

export type Certainty = keyof OwnWords;

/** Stands for what was left out, so that words on its two sides never join into a quote. */
const GAP = " […] ";
const FOREIGN_PARTS = [/```[\s\S]*?(?:```|$)/g, /~~~[\s\S]*?(?:~~~|$)/g, /^[ \t]*>.*$/gm];
/** A whole quotation within a line, or the opening sign of one that may have several paragraphs. */
const QUOTATION =
  /"[^"\n]*"|[“„«»「『]|(?<![\p{L}\p{N}])(?:'(?:[^'\n]|(?<=\p{L})'(?=\p{L}))+'|‘(?:[^‘’\n]|(?<=\p{L})’(?=\p{L}))+’)(?![\p{L}\p{N}])/gu;
const CLOSING: Readonly<Record<string, RegExp>> = {
  "“": /”/g,
  "„": /[“”]/g,
  "«": /»/g,
  "»": /«/g,
  "「": /」/g,
  "『": /』/g,
};
/** A shorter quotation is a name or a title, which belongs to the sentence around it. */
const QUOTED_WORDS = 4;
/** As before a quotation, not as in "8:30". */
const COLON = /:(?=\s|$)|\uff1a/;
/** A letter that is to be improved or answered: nobody greets an assistant as "Dear Mr Smith". */
const SALUTATION =
  /^[ \t]*(?:dear|hi|hello|hey|liebe[rs]?|hallo|sehr geehrte[rs]?|chère?|bonjour|estimad[oa]s?|querid[oa]s?|hola|car[oa]|gentile|prezad[oa]s?|beste|geachte|drog[ai]|уважаем\p{L}+|дорог\p{L}+)[ \t]+(?!there\b|all\b|again\b|corvane\b|ai\b|assistant\b|chatgpt\b|claude\b|gemini\b)[^,.!?\n]{1,60}(?:,|!?[ \t]*$)/imu;
/** A longer text after a colon was hardly typed for this message. */
const HANDED_OVER_LENGTH = 600;
const MESSAGE_LENGTH = 6_000;

function replaceQuotations(text: string, replace: (quotation: string) => string): string {
  // What nothing closes from here on is looked for once: a text may have thousands of opening signs.
  const unclosed = new Set<string>();
  let [replaced, done] = ["", 0];
  QUOTATION.lastIndex = 0;
  for (let match = QUOTATION.exec(text); match; match = QUOTATION.exec(text)) {
    const [sign] = match;
    const closing = CLOSING[sign];
    if (closing) {
      if (unclosed.has(sign)) continue;
      closing.lastIndex = QUOTATION.lastIndex;
      if (!closing.test(text)) {
        unclosed.add(sign);
        continue;
      }
      QUOTATION.lastIndex = closing.lastIndex;
    }
    replaced += text.slice(done, match.index) + replace(text.slice(match.index, QUOTATION.lastIndex));
    done = QUOTATION.lastIndex;
  }
  return replaced + text.slice(done);
}

export function readOwnWords(message: string): OwnWords {
  const written = FOREIGN_PARTS.reduce((text, part) => text.replace(part, GAP), message);
  const spoken = replaceQuotations(written, (quotation) =>
    splitWords(quotation).length < QUOTED_WORDS ? quotation : GAP,
  )
    .slice(0, MESSAGE_LENGTH)
    .toWellFormed();
  const colon = COLON.exec(spoken);
  const end = Math.min(
    colon ? colon.index + colon[0].length : spoken.length,
    SALUTATION.exec(spoken)?.index ?? spoken.length,
  );
  const after = spoken.slice(end).trim();
  return {
    certain: spoken.slice(0, end).trim(),
    doubtful: after.length > HANDED_OVER_LENGTH ? "" : after,
  };
}

const plain = (text: string) =>
  ` ${text
    .normalize("NFC")
    .toLowerCase()
    .replace(/[‘’]/g, "'")
    .replace(/[“”„«»]/g, '"')
    .replace(/\s+/g, " ")
    .trim()} `;

const isWordCharacter = (character: string | undefined) => /[\p{L}\p{N}\p{M}]/u.test(character ?? "");
/** Scripts without blanks have no borders between words. */
const isUnspaced = (character: string | undefined) =>
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Thai}]/u.test(character ?? "");

/** Whether the words stand in the text one after the other, and whole. Case and the form of quotation marks may differ. */
export function standsIn(text: string, quote: string): boolean {
  const [whole, part] = [plain(text), plain(quote).trim()];
  if (splitWords(part).length < 2 || part.includes(GAP.trim())) return false;
  for (let at = whole.indexOf(part); at >= 0; at = whole.indexOf(part, at + 1)) {
    const [before, after] = [whole[at - 1], whole[at + part.length]];
    const cuts = (outer: string | undefined, inner: string | undefined) =>
      isWordCharacter(outer) && isWordCharacter(inner) && !isUnspaced(inner);
    if (!cuts(before, part[0]) && !cuts(after, part.at(-1))) return true;
  }
  return false;
}

/** With "used", as "I used to live in Graz" doesn't say "I live in Graz". */
const NEGATIONS = new Set(
  splitWords(`not no never none without don doesn didn isn aren wasn weren won cannot nicht nie niemals kein keine keinen keiner
  ohne ne pas plus jamais aucun aucune sans nunca jamás ninguno ninguna sin não nunca sem non mai senza niet geen nooit inte
  aldrig ikke aldri не нет никогда без nie nigdy bez ні ніколи δεν μην nem soha nu niciodată لا ليس ليست لست لم غير مش 안 못 לא नहीं मत tidak
  bukan không used`),
);

export const isNegation = (word: string): boolean => NEGATIONS.has(word);

/**
 * Whether a rewording says nothing that its original does not say: it only leaves words out, and never a "not". Words in
 * another order can say anything.
 */
export function saysNoMore(rewording: string, original: string): boolean {
  const [own, given] = [splitWords(rewording), splitWords(original)];
  let next = 0;
  for (const word of given) if (word === own[next]) next++;
  return next === own.length && given.every((word) => !isNegation(word) || own.includes(word));
}
