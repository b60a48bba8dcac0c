/**
 * The language that a text is written in, as a page's `lang` names it: screen readers choose their voice by it. Scripts tell
 * it, and among Latin letters the small words that every sentence has.
 */

const SCRIPTS: readonly (readonly [language: string, letters: RegExp])[] = [
  ["ja", /[\p{sc=Hiragana}\p{sc=Katakana}]/gu],
  ["zh", /\p{sc=Han}/gu],
  ["ko", /\p{sc=Hangul}/gu],
  ["th", /\p{sc=Thai}/gu],
  ["he", /\p{sc=Hebrew}/gu],
  ["fa", /[پچژگ]/gu],
  ["ar", /\p{sc=Arabic}/gu],
  ["hi", /\p{sc=Devanagari}/gu],
  ["bn", /\p{sc=Bengali}/gu],
  ["el", /\p{sc=Greek}/gu],
  ["uk", /[їєґі]/giu],
  ["ru", /\p{sc=Cyrillic}/gu],
];

/** Words that hardly any other of these languages has count most, so each list is its language's own. */
const SMALL_WORDS = Object.entries({
  en: "the a an as s and of to is are you that it for with this was can your have not be what how my when where which do does",
  de: "der die das und ist nicht ein eine ich du sie mit auf für den dem zu wie was sind auch wird oder kann im von es",
  fr: "le la les et est des une un je vous pour dans que qui pas sur avec ce il elle sont du au ou comment quel quelle",
  es: "el la los las y es de una un que en por para con no se del como qué cómo está son más su lo mi cuál",
  it: "il la gli e è di una un che per con non sono del della come più nel questo si mi cosa ho",
  pt: "o a os as e é de uma um que em para com não se do da como mais são você seu no na meu qual",
  nl: "de het een en is van ik je niet met voor op dat zijn te hoe wat ook kan of aan deze maar mijn",
  pl: "i w na z nie się jest to że do jak co dla są czy ale można jego po od mój",
  sv: "och är det att en ett jag du inte med för som på av den kan hur vad till min",
  da: "og er det at en et jeg du ikke med for som på af den kan hvordan hvad til min",
  fi: "ja on ei se että en minä sinä mutta kun tai ovat voi mikä miten ole kuin myös",
  cs: "a je se na že v to s z do jak co pro jsou ale nebo není který jako mám",
  hu: "a az és hogy nem egy van is mi ez de vagy meg hogyan mit lehet csak",
  ro: "să se și este de la nu un o în cu pe că pentru sunt mai din ce cum sau care",
  tr: "ve bir bu için ne nasıl değil ile çok var mı mi ben sen daha gibi olarak",
  vi: "là và của có không một cho được tôi bạn trong với như các này thế nào",
  id: "dan yang di ini itu untuk dengan tidak adalah saya anda dari apa bagaimana ke pada",
}).map(([language, words]) => [language, new Set(words.split(" "))] as const);

/** A letter that only one of these languages has tells as much as a small word. */
const OWN_LETTERS: Readonly<Record<string, RegExp>> = {
  de: /ß/,
  es: /[ñ¿¡]/,
  pt: /[ãõ]/,
  pl: /[ąęłż]/,
  cs: /[ěřů]/,
  hu: /[őű]/,
  ro: /[țș]/,
  tr: /[ğı]|i\u0307/,
  vi: /[ơưđ]/,
};

/** So much of a text tells. */
export const TELLING_LENGTH = 600;
/** In a few words nothing is sure. */
const FEWEST_WORDS = 2;

/** Undefined when nothing tells. A short answer has few small words: in doubt it is in the language of its reader. */
export function languageOf(
  text: string,
  reader = globalThis.navigator?.language ?? "en",
): string | undefined {
  // Code and addresses are English in every language.
  const read = text
    .slice(0, TELLING_LENGTH)
    .normalize("NFC")
    .replace(/```[\s\S]*?(?:```|$)|`[^`\n]*`|https?:\S+/g, " ");
  const letters = read.match(/\p{L}/gu)?.length ?? 0;
  const others = read.match(/(?!\p{sc=Latin})\p{L}/gu)?.length ?? 0;
  if (others > letters / 3)
    return SCRIPTS.find(([, script]) => (read.match(script)?.length ?? 0) >= others / 50)?.[0];
  const lower = read.toLowerCase();
  const words = lower.match(/\p{L}+/gu) ?? [];
  const [own = "en"] = reader.toLowerCase().split("-");
  let [best, most, second, ofReader]: [string | undefined, number, number, number] = [undefined, 0, 0, 0];
  for (const [language, known] of SMALL_WORDS) {
    const count =
      words.filter((word) => known.has(word)).length + Number(OWN_LETTERS[language]?.test(lower) ?? false);
    if (language === own) ofReader = count;
    if (count > most) [best, most, second] = [language, count, most];
    else if (count > second) second = count;
  }
  if (most >= FEWEST_WORDS && most > second) return best;
  const isTheirs = own !== "en" && words.length > 0 && !SCRIPTS.some(([language]) => language === own);
  return isTheirs && ofReader === most ? own : undefined;
}
