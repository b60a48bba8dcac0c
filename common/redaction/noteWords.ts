/** Words of many languages as people type them into notes. */
import { foldText } from "../foldText.ts";

/**
 * A pattern of the listed words, also for those typed without accents, and for Turkish capitals. What is a pattern
 * itself comes behind them.
 */
export function anyOf(words: string, patterns?: string): string {
  const listed = words.split(/[|\n]\s*/);
  const found = [...new Set([...listed, ...listed.map(foldText)])].join("|").replaceAll("i", "[iİ]");
  return patterns ? `${found}|${patterns}` : found;
}

/** In front of a short word, which would otherwise be found inside others. */
export const BEGINS = String.raw`(?<!\p{L})`;
/** An English word goes on in a sentence of another script. */
export const OTHER_LETTER = String.raw`(?!\p{sc=Latin})\p{L}`;
/** In front of what a password or a number is for, in languages with Latin letters. */
export const PREPOSITIONS =
  "for|of|to|at|on|für|vo[nm]|zu[mr]?|de|du|des|pour|del?|della|para|per|do|da|van|voor|till?|för|ke?|na|za|pro|untuk|cho|của";
export const ARTICLES =
  "the|an?|my|your|our|this|der|die|das|dem|den|mein|meine[mnr]?|le|la|les|el|los|il|lo|het|een";
/** In front of where it is used. */
export const PLACES = "in|im|am|auf|beim|dans|en|sur|su|op";
/** What stands between a name and its value there. */
export const IS_WORDS =
  "is|are|was|were|ist|sind|war|waren|lautet|lauten|luidt|lyder|brzmi|zní|est|sont|c['’]est|es|son|é|è|är|er|jest|je|este|on|là|adalah|yra|ir|është|és|to|hai|einai";
/** What people have passwords for, by names that are the same everywhere. */
export const SERVICES =
  "wi-?fi|wlan|e-?mail|internet|router|admin|root|netflix|spotify|gmail|google|facebook|instagram|amazon|paypal|icloud|outlook|zoom";
/** Where people have an account, as the first word of a line. */
export const ACCOUNTS = String.raw`${SERVICES}|apple[ -]id|microsoft(?: 365)?|office 365|teams|skype|dropbox|ebay|linkedin|disney\+?|canva|adobe|doodle|mailchimp|wordpress|jimdo|wix|gmx|web\.de|t-online|yahoo|(?:online[ -]?)?banking|bank|sparkasse|website|homepage`;
/** The same word everywhere, in a few scripts. */
export const WIFI = String.raw`wi-?fi|wlan|вай-?фа[йя]|와이파이|ワイファイ|[להב]?ו{1,2}י{1,2}[ -]?פיי?|(?:ال)?وا[يی][ \u200c]?فا[يی]|वाई-?फाई|ওয়াই-?ফাই|ไว-?ไฟ`;
/** What opens a house's doors, as the name of a list or of a table's column. A machine's "alarm codes" are its faults. */
export const DOOR_CODES = anyOf(
  `türcode|haustürcode|torcode|zimmercode|zugangscode|zutrittscode|eingangscode|code porte|code d'accès|code d'entrée|codes porte|codes des portes|codes d'accès|codes d'entrée|codes des chambres|código de acceso|código de acesso|código da porta
   códigos de acceso|códigos de acesso|códigos de las puertas|códigos de puertas|códigos de entrada|códigos das portas|códigos dos quartos|codice porta|codici porte|codici delle porte|codici d'accesso|codici di accesso|codici delle camere
   deurcode|toegangscode|kamercode|dörrkod|portkod|dørkode|adgangskoder til|kody do drzwi|kody dostępu|kód dveří|kódy dveří|kódy od dveří|коды от двер|коды двер|коды доступа|код двери
   κωδικός πόρτας|κωδικοί πόρτας|κωδικοί πορτών|κωδικός εισόδου|κωδικοί εισόδου|mã cửa|mã cổng|קוד דלת|קודי דלתות|קודים לדלתות|קוד כניסה|קודי כניסה`,
  `(?:door|gate|room|access|entry|entrance|key[ -]?box|key[ -]?safe|keypad|lock|garage)[ _-]?codes?`,
);
