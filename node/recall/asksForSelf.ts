/** Tells "What do you know about me?", which shares no word with what is remembered and asks for all of it. */
import { foldText } from "#common/foldText.ts";

/** In folded letters. "Who am I to judge?" and "What do you know about me and Kim?" go on, and ask for something else. */
const ASKS = new RegExp(
  `(?<!\\p{L})(?:${[
    "(?:know|remember|learn(?:ed|t)|saved|stored|noted|have|tell me(?: \\p{L}+)?) about (?:me|myself)|who am i|you (?:know|remember) (?:me|who i am)",
    "(?:weisst|wissen|gemerkt|erinnerst) (?:\\p{L}+ ){0,3}(?:uber|von|an) (?:mich|mir)|(?:uber|von) (?:mich|mir) (?:weisst du|gemerkt)|wer bin ich",
    "(?:sabes|que sabe|recuerdas|acuerdas|aprendido|conoces|dime|cuentame) (?:\\p{L}+ ){0,2}(?:de|sobre) mi|quien soy(?: yo)?",
    "(?:sais|savez|retenu|souviens)(?:[ -]\\p{L}+){0,2} (?:de|sur) moi|qui suis[ -]je",
    "(?:sai|ricordi|sapete) (?:\\p{L}+ ){0,2}(?:di|su) me|chi sono(?: io)?",
    "(?:sabes?|lembras?) (?:\\p{L}+ ){0,2}(?:de|sobre) mim|quem (?:sou eu|eu sou)",
    "(?:weet|onthouden) (?:\\p{L}+ ){0,3}(?:over|van) (?:me|mij)|wie ben ik",
    "(?:wiesz|pamietasz) o mnie|o mnie (?:wiesz|pamietasz)|kim jestem|vis o mne|o mne vis|kdo jsem",
    "(?:vet|ved|husker) du om (?:mig|meg)|vem ar jag|hvem er jeg",
    "(?:знаешь|помнишь) обо мне|обо мне (?:знаешь|помнишь)|кто я",
  ].join("|")})(?: (?:so far|already|by now|hasta ahora|bisher|schon))?\\P{L}*$`,
  "u",
);

/** Longer ones hand over a text. */
const LONGEST = 120;

export const asksForSelf = (question: string): boolean =>
  question.length <= LONGEST && ASKS.test(foldText(question));
