/**
 * Codes that nothing names as what they are: those that banks and sites send ("Your code is …"), what is typed at a door, and a
 * card's security code behind its date.
 */
import { listMatches } from "../listMatches.ts";
import { KEY_BOX } from "./accessCodes.ts";
import { anyOf } from "./noteWords.ts";

const CODE = String.raw`(?:[\p{L}-]{0,20}code|código|codice|kod|код|pin|otp|m?tan|puk)`;
const YOUR = "your|ihr|dein|votre|ton|tu|su|il tuo|uw|je|seu|o seu|ваш|din";
const IS = "is|lautet|ist|est|es|è|é|är|er";
/** "Your zip code is …", "your code is 2000 lines long" */
const OTHER_KIND =
  /(?:zip|postal|post|area|country|error|exit|status|promo|discount|voucher|coupon|qr|bar|source|dress|product|item|fehler|produkt|rabatt)[ -]?(?:code|código|codice|kod)/iu;
const UNIT = String.raw`(?![\p{L}\d]|[.,:/%-]\d|[ \t](?:lines?|characters|words|bytes|times|tokens|files|zeilen|zeichen|lignes|líneas|righe))`;

const OPENED = anyOf(
  `front door|back door|door|gate|alarm|safe|garage|lockbox|lock box|key ?box|key safe|locker|padlock|bike lock|lock|keypad|digicode|teclado|tresor|haustür|garagentor|tor|alarmanlage|schließfach|fahrradschloss|alarme
   porte|portail|coffre|cadenas|puerta|portal|caja fuerte|candado|alarma|porta|cancello|cassaforte|allarme|lucchetto|deur|poort|kluis|fietsslot|cofre|portão|cadeado|sejf|kłódka|сейф|замок
   χρηματοκιβώτιο|θυρίδα|πόρτα|금고|자물쇠|金庫|保险箱`,
);
/** Neither a year nor a time of the day. */
const NUMBER = String.raw`(?!(?:19|20)\d\d(?!\d))(?!(?:[01]\d|2[0-3])(?:00|15|30|45)(?!\d))\d{4,8}`;
const COMBINATION = String.raw`\d\d?(?:-\d\d?){2,4}`;

/** These open with nothing but a code. */
const CODED = anyOf(
  "alarm|alarme|alarma|alarmanlage|allarme|padlock|keypad|cadenas|candado|cadeado|lucchetto|fietsslot|fahrradschloss|zahlenschloss|interphone|interfon|domofon|домофон|オートロック|공동현관|도어락",
);

const PATTERNS: readonly RegExp[] = [
  new RegExp(
    String.raw`${KEY_BOX}(?:[ \t][\p{L}'’]{1,12}){0,6}[ \t]?[:,]?[ \t](?<value>${NUMBER})(?=[ \t]{0,4}(?:[.;,!)](?!\d)|\r?\n|$))`,
    "dgiu",
  ),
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
  // "Use 2580 at the gate", but no "quote of 3450 for the gate".
  new RegExp(
    String.raw`(?<value>${NUMBER})(?<=(?:(?:^|\n)[ \t]{0,4}(?:[-*•][ \t]{1,3})?|(?<!\p{L})(?:use|enter|type|dial|press|punch in|put in|try|it['’]s|nimm|tippe?|wähle?|drücke?|geben sie|tape[rz]?|saisissez|usa|digita|marca|introduzca)[ \t])\d{4,8})[ \t](?:at|on|for|to open|am|an der|à|sur|en|alla)[ \t](?:the|my|our|dem|der|la|le|il)?[ \t]?(?:${OPENED})(?!\p{L})`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?:${OPENED})(?:[ \t]\p{L}{1,12}){0,3}[ \t](?:opens|öffnet|s['’]ouvre|is opened|(?:se )?abre|si apre|opent|otwiera się|открывается|ανοίγει)[ \t](?:with|by|mit|avec|con|com|met|kodem|кодом|με)[ \t](?:\p{L}{2,4}[ \t](?:συνδυασμό|code|combinação|combinación)[ \t])?(?<value>${NUMBER}|${COMBINATION})(?!\d)`,
    "dgiu",
  ),
  // "My bank sent me the code 482913", "Recebi um código 482913 por SMS", but not "My bank declined it with code 10514".
  new RegExp(
    String.raw`(?:bank|banco|banque|banca|банк|τράπεζα|بنك|בנק)\p{L}{0,3}(?:(?:[ \t](?!sort[ \t]|branch|declin|refus|reject)[\p{L}’']{1,12}){2,6}|[ \t]\p{sc=Cyrillic}{4,14})[ \t](?:${CODE}|κωδικό|(?:ال)?رمز|קוד)(?:[ \t]μιας χρήσης)?[ \t](?<value>${NUMBER})(?![\p{L}\d%€$£]|[.,:/-]\d)`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?:${CODE}|κωδικό)[ \t](?<value>${NUMBER})(?=[ \t]\p{L}{1,5}[ \t](?:sms|смс)(?!\p{L}))`,
    "dgiu",
  ),
  // "Enter the code 2580 and press #."
  new RegExp(
    String.raw`(?:code|pin|código|codice|kod|kód|код)[ \t]:?[ \t]?(?<value>${NUMBER})(?![\p{L}\d%€$£]|[.,:/-]\d)(?<=(?<!\p{L})(?:use|enter|type|dial|nimm|nutze|geben sie|tape[rz]?|saisissez|usa|introduzca|inserisci|digita|digite|wpisz|zadejte|введите|наберите)[ \t](?:(?:the|den|le|el|il|o)[ \t])?\p{L}{3,6}[ \t]:?[ \t]?\d{4,8})`,
    "dgiu",
  ),
  // In a table, also among figures.
  new RegExp(
    String.raw`\|[^|\n\p{L}]{0,8}(?:${OPENED}|${KEY_BOX})[^|\n\d]{0,12}\|[ \t]{0,8}(?<listed>${NUMBER})(?=[ \t]{0,20}\|)`,
    "dgiu",
  ),
  // A note of its own: "alarm: 4471", "Safe 12-34-56". With `listed`, it may also stand among figures.
  new RegExp(
    String.raw`(?<=(?:^|[\n.;,(])[ \t]{0,2}(?:[-*•][ \t]{1,2})?|(?:the|my|our|gym|bike|mein|unser)[ \t])(?:${OPENED})(?:[ \t](?:off|on|aus|an|combo|combination|is))?(?:[ \t]?[:=])?[ \t](?<value>${COMBINATION})(?=[ \t]{0,4}(?:[.,;)]|\r?\n|$))`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?<=(?:^|[\n.;,(])[ \t]{0,2}(?:[-*•][ \t]{1,2})?|(?:the|my|our|gym|bike|mein|unser)[ \t])(?:${OPENED}|combo)(?:[ \t](?:off|on|aus|an|combo|combination))?[ \t]?[:=][ \t]?(?<listed>${NUMBER})(?=[ \t]{0,4}(?:[.,;)]|\r?\n|$))`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?<=^|\n)[ \t]{0,4}(?:safe|tresor|combo|coffre|kluis|(?:\p{L}{2,14}[ \t-])?(?:${CODED})(?:[ \t]\p{L}{2,14}){0,2}|\p{L}{2,14}[ \t]keypad)[ \t](?<listed>${NUMBER})(?=[ \t]{0,4}(?:\r?\n|$))`,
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

/** An entry of a list with one figure: "Kitchen: 12000", "Porte : 1 250 €". */
const FIGURE =
  /^[^\p{L}\d]{0,6}(?<label>\p{L}[^:=\d]{0,30}?)[ \t]{0,20}[:=|]?[ \t]{1,20}(?<figure>\d(?:[\d., ]{0,10}\d)?)(?<unit>[ \t]?(?:\p{Sc}|[cdkm]?m[²³]?|kwh|kg|eur(?:os?)?|usd|gbp|chf|ft|kr|zł|kč|руб|[円元원]))?[ \t\r|]*$/iu;
const OPENS_OR_POST = new RegExp(`(?:${OPENED})|^(?:plz|zip|post|psč|cp|cap)`, "iu");
const AMOUNT = /(?:00|50|99)$|\d[.,]\d/;
const LIST_REACH = 200;

/** "Garage: 4500" in a budget, or 4471 on its meter: around it stand prices, amounts, or longer figures of other things. */
function isAmongFigures(text: string, start: number): boolean {
  const around = text.slice(Math.max(0, start - LIST_REACH), start + LIST_REACH);
  const figures = around.split(/\n|[,;][ \t]/).filter((entry) => {
    const { label = "", figure = "", unit } = FIGURE.exec(entry)?.groups ?? {};
    const isLong = /^\d{5}$/.test(figure) && !OPENS_OR_POST.test(label);
    return unit !== undefined || isLong || AMOUNT.test(figure);
  });
  // A host's mail with one price in it also tells the alarm's code.
  return figures.length > 1;
}

export function* findSentCodes(text: string) {
  for (const pattern of PATTERNS)
    for (const { groups = {}, indices } of listMatches(text, pattern)) {
      const listed = indices?.groups?.listed;
      const span =
        indices?.groups?.value ?? (listed && !isAmongFigures(text, listed[0]) ? listed : undefined);
      if (span && !OTHER_KIND.test(groups.name ?? "")) yield span;
    }
}
