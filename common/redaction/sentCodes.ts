/**
 * Codes that nothing names as what they are: those that banks and sites send ("Your code is …"), what is typed at a door, and a
 * card's security code behind its date.
 */
import { listMatches } from "../listMatches.ts";
import { anyOf } from "./noteWords.ts";

const CODE = String.raw`(?:[\p{L}-]{0,20}code|código|codice|kod|код|pin|otp|m?tan|puk)`;
const YOUR = "your|ihr|dein|votre|ton|tu|su|il tuo|uw|je|seu|o seu|ваш|din";
const IS = "is|lautet|ist|est|es|è|é|är|er";
/** "Your zip code is …", "your code is 2000 lines long" */
const OTHER_KIND =
  /(?:zip|postal|post|area|country|error|exit|status|promo|discount|voucher|coupon|qr|bar|source|dress|product|item|fehler|produkt|rabatt)[ -]?(?:code|código|codice|kod)/iu;
const UNIT = String.raw`(?![\p{L}\d]|[.,:/%-]\d|[ \t](?:lines?|characters|words|bytes|times|tokens|files|zeilen|zeichen|lignes|líneas|righe))`;

const OPENED = anyOf(
  `front door|back door|door|gate|alarm|safe|garage|lockbox|lock box|key ?box|key safe|locker|padlock|bike lock|lock|keypad|tresor|haustür|garagentor|tor|alarmanlage|schließfach|fahrradschloss
   porte|portail|coffre|cadenas|puerta|portal|caja fuerte|candado|alarma|porta|cancello|cassaforte|allarme|lucchetto|deur|poort|kluis|fietsslot`,
);
/** Neither a year nor a time of the day. */
const NUMBER = String.raw`(?!(?:19|20)\d\d(?!\d))(?!(?:[01]\d|2[0-3])(?:00|15|30|45)(?!\d))\d{4,8}`;
const COMBINATION = String.raw`\d\d?(?:-\d\d?){2,4}`;

const PATTERNS: readonly RegExp[] = [
  new RegExp(
    String.raw`(?<!\p{L})(?:${YOUR})[ \t](?<name>(?:[\p{L}-]{2,20}[ \t]){0,3}?${CODE})(?:[ \t](?:${IS})|[ \t]?:)[ \t:]{0,3}(?<value>(?:[A-Z]-)?\d(?:[ -]?\d){3,7})${UNIT}`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?<![\p{L}\d.,:/-])(?<value>(?:[A-Z]-)?\d{4,8})[ \t](?:${IS})[ \t](?:${YOUR})[ \t](?<name>(?:[\p{L}-]{2,20}[ \t]){0,3}?${CODE})(?!\p{L})`,
    "dgiu",
  ),
  /(?<![\p{L}\d_])(?:[mi]?TAN|OTP|otp|(?:pass|log-?in|einmal|bestätigungs|sicherheits|freischalt)code)(?:[ \t](?:is|ist|lautet|est|es)|[ -][Cc]ode)?[ \t:]{1,3}(?<value>\d{4,8})(?![\p{L}\d]|[.,:/-]\d)/dgu,
  /(?<![\p{L}\d#&.,:/-])(?<value>\d{4,8}#)(?![\p{L}\d#])/dgu,
  /["'](?:pin|puk|cvv2?|cvc2?|otp|m?tan|pin[_-]?code|passcode|access[_-]?code|door[_-]?code|alarm[_-]?code)["']\s{0,4}:\s{0,4}["']?(?<value>\d{3,8})(?!\d|\.\d)/dgi,
  new RegExp(
    String.raw`(?<![\p{L}\d]|(?:code|number|no\.|nr\.|room|page|line)[ \t])(?<value>${NUMBER})[ \t](?:at|on|for|to open|am|an der|à|en|alla)[ \t](?:the|my|our|dem|der|la|le|il)?[ \t]?(?:${OPENED})(?!\p{L})`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?:${OPENED})[ \t](?:opens|öffnet|s['’]ouvre|is opened|se abre)[ \t](?:with|by|mit|avec|con)[ \t](?<value>${NUMBER}|${COMBINATION})(?!\d)`,
    "dgiu",
  ),
  // A note of its own: "alarm: 4471", "Safe 12-34-56".
  new RegExp(
    String.raw`(?<=^|[\n.;,(][ \t]{0,2}(?:[-*•][ \t]{1,2})?|(?:the|my|our|gym|bike|mein|unser)[ \t])(?:${OPENED})(?:[ \t](?:off|on|aus|an|combo|combination|is))?(?:[ \t]?[:=])?[ \t](?<value>${COMBINATION})(?=[ \t]{0,4}(?:[.,;)]|\r?\n|$))`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?<=^|[\n.;,(][ \t]{0,2}(?:[-*•][ \t]{1,2})?|(?:the|my|our|gym|bike|mein|unser)[ \t])(?:${OPENED}|combo)(?:[ \t](?:off|on|aus|an|combo|combination))?[ \t]?[:=][ \t]?(?<value>${NUMBER})(?=[ \t]{0,4}(?:[.,;)]|\r?\n|$))`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?<=^|\n)[ \t]{0,4}(?:safe|tresor|alarm|combo|coffre|kluis)[ \t](?<value>${NUMBER})(?=[ \t]{0,4}(?:\r?\n|$))`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?:${OPENED})[ \t](?:combo|combination|code)[ \t](?<value>${NUMBER})(?![\p{L}\d]|[.,:/-]\d)`,
    "dgiu",
  ),
  /(?:\|[^|\n\p{L}]{0,8}(?:[\p{L}-]{1,20}[ -]){0,2}(?:pin|puk|cvv)[^|\n\p{L}]{0,8}\||(?<!\p{L})(?:my|our) pin(?:['’]s| is))[ \t]{0,8}(?<value>\d{4,8})(?![\p{L}\d]|[.,:/-]\d)/dgiu,
  // Of a card, behind its number and the date up to which it holds.
  /\d{4}(?:[ -]?\d{4}){2}[ -]?\d{1,7}[^\d]{1,12}(?:0[1-9]|1[0-2])[ /-]{1,3}\d\d(?:\d\d)?[^\d.]{1,16}(?<value>\d{3,4})(?![\p{L}\d]|[.,:/-]\d)/dgu,
];

export function* findSentCodes(text: string) {
  for (const pattern of PATTERNS)
    for (const { groups = {}, indices } of listMatches(text, pattern)) {
      const span = indices?.groups?.value;
      if (span && !OTHER_KIND.test(groups.name ?? "")) yield span;
    }
}
