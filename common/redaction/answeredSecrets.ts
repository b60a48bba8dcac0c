/**
 * A password or a code that answers a question for it, as in a chat that somebody has pasted: "wlan pw?", and below it "Lena:
 * gans4Teich". Whatever the language, such an answer has its line for itself.
 */
import { listMatches } from "../listMatches.ts";
import { asksForCode } from "./accessCodes.ts";
import { isPasswordInList, MARKS, OTHER_NAMES } from "./notedPasswords.ts";
import { isNetwork, NUMBER_INSIDE, SHORT, SIGN, SIGN_INSIDE } from "./noteForms.ts";
import { WIFI } from "./noteWords.ts";

/** When somebody wrote, and who, as chats are pasted. */
const SPEAKER = String.raw`(?:\[?\d{1,4}[/.:-]\d\d?[\d/.:, -]{0,18}(?:[ap]m)?\]?[ \t]?(?:-[ \t])?)?(?:\p{L}[^\n:]{0,24}:[ \t]{1,3})?`;
const ANSWER = new RegExp(
  String.raw`(?<mark>[?？؟])?[ \t]{0,3}\r?\n${SPEAKER}(?<words>(?:[\p{L}’']{1,10}[ \t]){0,3})${MARKS}(?:(?<code>(?!(?:19|20)\d\d(?!\d))\d{4,8})[#*]?|(?<value>${SIGN}{6,40}))${MARKS}[.!]?(?=[ \t]{0,8}(?:\r?\n|$))`,
  "dgiu",
);
const QUESTION_REACH = 160;
const ASKS_FOR_PASSWORD = new RegExp(
  String.raw`password|passcode|${OTHER_NAMES}|(?<!\p{L})(?:${SHORT}|pass|contra|clave)(?![\p{sc=Latin}\p{sc=Cyrillic}])`,
  "iu",
);
const ASKS_FOR_WIFI = new RegExp(WIFI, "iu");
/** "WLAN Passwort", "Ben: pw bitte": without a mark, only what is asked for may end the line. */
const ENDS_WITH_NAME = new RegExp(
  String.raw`(?:password|passcode|${OTHER_NAMES}|(?<!\p{L})(?:${SHORT}|pin))(?: (?:bitte|please|pls|plz|svp|por favor))?$`,
  "iu",
);
/** Where words have no blanks between them, a sentence is one. */
const IN_ONE_WORD = /^(?:[!-~]+|\p{L}{2,12}\d{1,8})$/u;
/** "Ben: wlan pw", "Türcode": so short a line asks without a mark, or is the heading of what stands below it. */
const SHORT_QUESTION =
  /^(?:\P{L}{0,30}\p{L}[^:\n]{0,24}: )?[^\p{L}\d]{0,4}\p{L}[^\d\n.:;,=|<>(){}[\]]{1,32}$/u;
/** "Which password manager?" */
const ASKS_FOR_PROGRAM = /manager|gestor|gestionnaire|verwalt|generator|менеджер|マネージャ/iu;

function* findAnswers(
  text: string,
  kind: "code" | "value",
  isAsked: (question: string, hasMark: boolean, value: string) => boolean,
) {
  for (const { groups, indices, index } of listMatches(text, ANSWER)) {
    const span = indices?.groups?.[kind];
    const { value = "", mark, words } = groups ?? {};
    const isAnswer =
      kind === "code" || (isPasswordInList(value) && IN_ONE_WORD.test(value) && !isNetwork(value));
    if (!span || !isAnswer) continue;
    const question = text.slice(Math.max(0, index - QUESTION_REACH), index).replace(/^.*\n/s, "");
    // "I have no password", and below it "The room is Building-12a"
    if ((mark || (!words && SHORT_QUESTION.test(question))) && isAsked(question, mark !== undefined, value))
      yield span;
  }
}

/** "Which device has no Wi-Fi?" is answered by a machine's name. */
export const findPasswordsInAnswers = (text: string) =>
  findAnswers(text, "value", (question, hasMark, value) => {
    if (!hasMark) return ENDS_WITH_NAME.test(question);
    if (ASKS_FOR_PROGRAM.test(question)) return false;
    const isUnlikeMachine = NUMBER_INSIDE.test(value) || SIGN_INSIDE.test(value);
    return ASKS_FOR_PASSWORD.test(question) || (isUnlikeMachine && ASKS_FOR_WIFI.test(question));
  });
/** Below "Passwörter" may stand how many there are. */
const ENDS_WITH_PLURAL = /(?:s|wörter|woorden|mots de passe)$/i;
export const findCodesInAnswers = (text: string) =>
  findAnswers(
    text,
    "code",
    (question) =>
      asksForCode(question) || (ENDS_WITH_NAME.test(question) && !ENDS_WITH_PLURAL.test(question)),
  );
