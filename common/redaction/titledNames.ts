/** Names of people, told by the title or the greeting before them. */
import { listMatches } from "../listMatches.ts";

const ENGLISH = String.raw`[Mm]y name is|I am|I'm|Mr\.?|Mrs\.?|Ms\.?|Dr\.?|Dear|Hi|Hello`;

/**
 * In other languages these begin small or large. What also comes before other capitals, such as "ich bin" and "9 A.M.", is
 * left out.
 */
const ELSEWHERE = [
  "herrn?|frau|doktor|hallo|ich heiße|mein name ist",
  String.raw`monsieur|madame|(?<!\.)M\.|mme\.?|mlle\.?|docteur|bonjour|salut|ch(?:er|ère)|je m['’]appelle|je suis`,
  String.raw`señor(?:a|ita)?|sra?\.?|srta\.?|don|doña|doctora?|dra\.?|hola|querid[oa]|estimad[oa]|me llamo|mi nombre es|soy`,
  String.raw`signora?|sig\.(?: ?ra)?|dott\.?(?:ssa)?|dottor(?:e|essa)?|ciao|car[oa]|gentile|mi chiamo`,
  "senhora?|doutora?|dona|olá|prezad[oa]|chamo-me|me chamo|(?:o )?meu nome é",
  String.raw`meneer|mevrouw|dhr\.?|mevr\.?|hoi|ik heet|mijn naam is`,
  "pan(?:i|a|ie|ią|em|u)?|cześć|nazywam się|mam na imię|paní|pane|ahoj|jmenuj[iu] se",
  String.raw`herr|fru|hr\.?|hej|hei|kära?|kære?|jag heter|jeg h(?:edder|eter)|rouva|herra|nimeni on`,
  "sayın|merhaba|adım|господин|госпожа|привет|уважаем(?:ый|ая)|меня зовут|пані?|мене звати",
]
  .join("|")
  .replace(/(?<=^|\|)\p{Ll}/gu, (letter) => `[${letter}${letter.toUpperCase()}]`);

/** Elsewhere in a sentence they are "I love pizza", "rather tea" and "the best way", where German has capitals. */
const LETTER_OPENINGS = String.raw`(?<=(?:^|[\n:"„“«])\s*)(?:Lieber?|Beste(?=\s[^\n,]{2,40},))`;

const CAPITALIZED = new RegExp(
  String.raw`(?<=(?<!\p{L})(?:${ENGLISH}|${ELSEWHERE}|${LETTER_OPENINGS})\s)(?!Gr(?:ü|ue)(?:ß|ss))\p{Lu}\p{Ll}+(?:[ -]\p{Lu}\p{Ll}+){0,2}`,
  "gu",
);

/** Arabic has no capitals: a name is the next word, with a family's after it. "The director" is none. */
const ARABIC =
  /(?<=(?<!\p{L})(?:و?(?:السيدة?|الدكتورة?|الأستاذة?|الآنسة)|د\.|عزيز(?:ي|تي)|[اإ]سمي)\s)(?!ال|هو\s)(?:عبد |أبو |أم )?\p{L}+(?: (?:(?:بن |أبو )?ال|(?<=[اإ]سمي \p{L}+ )(?!و|من |في ))\p{L}+)?/gu;

export function* findTitledNames(text: string) {
  for (const pattern of [CAPITALIZED, ARABIC])
    for (const { 0: match, index } of listMatches(text, pattern))
      yield [index, index + match.length] as [number, number];
}
