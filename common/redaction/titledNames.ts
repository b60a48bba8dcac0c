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

/** "Viele liebe Grüße", "Hallo Welt", "Soy Sauce" and a "Sr. Software Engineer", who is a senior one. */
const NO_NAME =
  "Gr(?:ü|ue)(?:ß|ss)|(?:Welt|World|Sauce|Milk|Software|Systems?|Data|Product|Project|Program|Sales|Marketing|Account|Business|Engineer|Developer|Manager|Director|Analyst|Architect|Consultant|Designer|Scientist)(?!\\p{L})";

/** "I am German. Do I need a visa?" Only English has capitals there. */
const WHAT_ONE_IS =
  "(?<=I(?: a|['’])m )(?:American|Australian|Austrian|Belgian|Brazilian|British|Canadian|Chinese|Czech|Danish|Dutch|English|European|Finnish|French|German|Greek|Hungarian|Indian|Irish|Italian|Japanese|Korean|Mexican|Norwegian|Polish|Portuguese|Romanian|Russian|Scottish|Spanish|Swedish|Swiss|Turkish|Ukrainian|Vietnamese|Buddhist|Catholic|Hindu|Jewish|Muslim|Protestant|Vegan|Vegetarian)(?!\\p{L})";
/** "Hi Can you …", "Hallo Wie geht …": how questions begin, but Can is a name, too. */
const QUESTION =
  "(?:(?:How|What|Where|When|Why|Which|Please|Wie|Was|Wo|Wann|Warum|Bitte|Kannst|Können|Comment|Pouvez|Peux|Cómo|Qué|Puedes|Come|Puoi)(?!\\p{L})|C(?:an|ould) (?:you|I|we)(?!\\p{L}))";

const CAPITALIZED = new RegExp(
  String.raw`(?<=(?<!\p{L})(?:${ENGLISH}|${ELSEWHERE}|${LETTER_OPENINGS})\s)(?!${NO_NAME}|${WHAT_ONE_IS}|${QUESTION})\p{Lu}\p{Ll}+(?:[ -]\p{Lu}\p{Ll}+){0,2}`,
  "gu",
);

/** Arabic has no capitals: a name is the next word, with a family's after it. "The director" is none. */
const ARABIC =
  /(?<=(?<!\p{L})(?:و?(?:السيدة?|الدكتورة?|الأستاذة?|الآنسة)|د\.|عزيز(?:ي|تي)|[اإ]سمي)\s)(?!ال|هو\s)(?:عبد |أبو |أم )?\p{L}+(?: (?:(?:بن |أبو )?ال|(?<=[اإ]سمي \p{L}+ )(?!و|من |في ))\p{L}+)?/gu;

/** What stands behind one is a name for sure. A greeting may go to "Customer" or "All". */
const BEHIND_TITLE =
  /(?<!\p{L})(?:mrs?|ms|dr|herrn?|frau|monsieur|madame|mme|mlle|señor(?:a|ita)?|sr(?:a|ta)|signora?|dott|senhora?|meneer|mevrouw|pani?|fru|herra|rouva|господин|госпожа)\.?\s$/iu;
const LONGEST_TITLE = 12;
const CAPITALIZED_WORD = /(?<![\p{L}\p{N}])\p{Lu}\p{Ll}{2,}(?!\p{L})/gu;

export function* findTitledNames(text: string) {
  const titled = new Set<string>();
  for (const pattern of [CAPITALIZED, ARABIC])
    for (const { 0: match, index } of listMatches(text, pattern)) {
      yield [index, index + match.length] as [number, number];
      if (BEHIND_TITLE.test(text.slice(Math.max(0, index - LONGEST_TITLE), index)))
        for (const [word] of listMatches(match, CAPITALIZED_WORD)) titled.add(word);
    }
  // "Frau Petersen" is later just "Petersen", and has "Petersens Miete".
  if (titled.size > 0)
    for (const { 0: word, index } of listMatches(text, CAPITALIZED_WORD))
      if (titled.has(word) || titled.has(word.replace(/s$/, "")))
        yield [index, index + word.length] as [number, number];
}
