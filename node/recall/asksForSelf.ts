/** Tells "What do you know about me?", which shares no word with what is remembered and asks for all of it. */
import { foldText } from "#common/foldText.ts";

/**
 * In folded letters. "Who am I to judge" and "What do you know about me and Kim" go on, and ask for something else. So does
 * "What does Google know about me".
 */
const ASKS = new RegExp(
  `(?<!\\p{L})(?:${[
    "(?:you (?:\\p{L}+ ){0,2}(?:know|remember|learn(?:ed|t)?|have)|saved|stored|noted|tell me(?: \\p{L}+)?) about (?:me|myself)|who am i|do you (?:still )?(?:know|remember) (?:me|who i am)",
    "corvane (?:\\p{L}+ ){0,2}(?:about me|(?:uber|von) mich|(?:de|sobre) mi|(?:de|sur) moi|(?:di|su) me|sobre mim|over mij)",
    "(?:weisst|wissen sie|gemerkt|erinnerst) (?:\\p{L}+ ){0,3}(?:uber|von|an) (?:mich|mir)|(?:uber|von) (?:mich|mir) (?:weisst du|gemerkt)|wer bin ich",
    "(?:sabes|que sabe usted|recuerdas|acuerdas|aprendido|conoces|dime|cuentame) (?:\\p{L}+ ){0,2}(?:de|sobre) mi|quien soy(?: yo)?",
    "(?:sais|savez|retenu|souviens)(?:[ -]\\p{L}+){0,2} (?:de|sur) moi|qui suis[ -]je",
    "(?:sai|ricordi|sapete) (?:\\p{L}+ ){0,2}(?:di|su) me|chi sono(?: io)?",
    "(?:sabes|voce sabe|lembras|voce (?:se )?lembra) (?:\\p{L}+ ){0,2}(?:de|sobre) mim|quem (?:sou eu|eu sou)",
    "(?:weet (?:je|jij|u)|onthouden) (?:\\p{L}+ ){0,3}(?:over|van) (?:me|mij)|wie ben ik",
    "(?:wiesz|pamietasz) o mnie|o mnie (?:wiesz|pamietasz)|kim jestem|vis o mne|o mne vis|kdo jsem",
    "(?:vet|ved|husker) du om (?:mig|meg)|vem ar jag|hvem er jeg",
    "(?:знаешь|помнишь) обо мне|обо мне (?:знаешь|помнишь)|кто я|(?:знаєш|пам.?ятаєш) про мене|про мене знаеш|хто я",
    "hakkimda (?:\\p{L}+ )?bili\\p{L}+|ben kimim|tudsz rolam|rolam tudsz|ki vagyok en|stii despre mine|cine sunt eu|tiedat minusta|kuka (?:mina )?olen",
    "biet (?:\\p{L}+ )?ve toi|toi la ai|(?:tahu|ketahui|ingat) tentang (?:saya|aku)|siapa (?:saya|aku)",
  ].join("|")})(?: (?:so far|already|by now|hasta ahora|bisher|schon|in an? \\p{L}+))?\\P{L}*$`,
  "u",
);
/** Where a verb bears its endings, or no blanks stand between words. */
const ASKS_ELSEWHERE =
  /(?:私|僕|俺)(?:について|のこと)|(?:知道|了解|记得|記得)(?:关于|關於)?我(?:什么|什麼|哪些|的事)?$|[对對]我.{0,4}(?:了解|知道)|我是[谁誰]|(?:나|저)에 대해|(?:내|제)가 누구|(?:تعرف|تعرفه|تتذكر|تتذكره) عني$|من انا$|יודעת? עליי?$|זוכרת? עליי?$|מי אני$|मेरे बारे में/u;

/** "… Answer in German." may follow. */
const SENTENCE_END = /[.!?。！？؟।\n]+/;

/** What is to be translated, or a riddle, asks for nobody. */
const QUOTED = /[:"“”„«»「『]|(?<!\p{L})['‘’]/u;

/** Longer ones hand over a text. */
const LONGEST = 120;

export const asksForSelf = (question: string): boolean =>
  question.length <= LONGEST &&
  !QUOTED.test(question) &&
  foldText(question)
    .split(SENTENCE_END)
    .some((sentence) => ASKS.test(sentence) || ASKS_ELSEWHERE.test(sentence.trim()));
