/**
 * Codes that nothing names as what they are: those that banks and sites send ("Your code is …"), what is typed at a door, and a
 * card's security code behind its date.
 */
import { listMatches } from "../listMatches.ts";
import { KEY_BOX } from "./accessCodes.ts";
import { COMBINATION, END, IN_TABLE, isAmongFigures, isInOtherColumn, NUMBER, OPENED } from "./lockCodes.ts";
import { anyOf } from "./noteWords.ts";

const NAMES = "code|código|codice|kod|код|pin|otp|m?tan|puk";
const CODE = String.raw`(?:[\p{L}-]{0,20}code|${NAMES})`;
const YOUR = "your|ihr|dein|votre|ton|tu|su|il tuo|uw|je|seu|o seu|ваш|din";
const IS = "is|lautet|ist|est|es|è|é|är|er";
/** "Your zip code is …", "your code is 2000 lines long" */
const OTHER_KIND =
  /(?:zip|postal|post|area|country|error|exit|status|promo|discount|voucher|coupon|qr|bar|source|dress|product|item|fehler|produkt|rabatt)[ -]?(?:code|código|codice|kod)/iu;
const UNIT = String.raw`(?![\p{L}\d]|[.,:/%-]\d|[ \t](?:lines?|characters|words|bytes|times|tokens|files|zeilen|zeichen|lignes|líneas|righe))`;

/** A few words behind a code, these tell that it only saves money. */
const IN_SHOP = String.raw`[^\n.;:]{0,40}(?<!\p{L})(?:${anyOf(
  `checkout|discount|free shipping|% off|your order|kasse|warenkorb|online-?shop|rabatt|bestellung|beim bezahlen|panier|réduction|votre commande|al pagar|carrito|descuento|tu pedido|carrello|sconto|ordine|carrinho|desconto|compra
   afrekenen|korting|bestelling|koszyk|zamówieni|zniżk|košík|slev|objednáv|корзин|скидк|заказ|знижк|замовлен`,
)})`;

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
    String.raw`(?<value>${NUMBER})(?<=(?:(?:^|\n)[ \t]{0,4}(?:[-*•][ \t]{1,3})?|(?<!\p{L})(?:use|enter|type|dial|press|remember|punch in|put in|try|it['’]s|nimm|tippe?|wähle?|drücke?|geben sie|tape[rz]?|saisissez|usa|digita|marca|introduzca)[ \t])\d{4,8})[ \t](?:(?:at|on|for|to open|am|an der|à|sur|en|alla)[ \t](?:the|my|our|dem|der|la|le|il)?[ \t]?(?:${OPENED}|(?:bank|debit|credit)[ \t]card)|to (?:get in|unlock|disarm))(?!\p{L})`,
    "dgiu",
  ),
  // "My bank sent me the code 482913", "Recebi um código 482913 por SMS", but not "My bank declined it with code 10514".
  new RegExp(
    String.raw`(?:bank|banco|banque|banca|банк|τράπεζα|بنك|בנק)\p{L}{0,3}(?:(?:[ \t](?!sort[ \t]|branch|declin|refus|reject)[\p{L}’']{1,12}){2,6}|[ \t]\p{sc=Cyrillic}{4,14})[ \t](?:${CODE}|κωδικό|(?:ال)?رمز|קוד)(?:[ \t]μιας χρήσης)?[ \t](?<value>${NUMBER})(?![\p{L}\d%€$£]|[.,:/-]\d)`,
    "dgiu",
  ),
  new RegExp(
    String.raw`(?:${NAMES}|κωδικό)[ \t](?<value>${NUMBER})(?=[ \t]\p{L}{1,5}[ \t](?:sms|смс)(?!\p{L}))`,
    "dgiu",
  ),
  // "Enter the code 2580 and press #.", but not "Use code 20241 at checkout".
  new RegExp(
    String.raw`(?:code|pin|código|codice|kod|kód|код)[ \t]:?[ \t]?(?<value>${NUMBER})(?![\p{L}\d%€$£]|[.,:/-]\d|${IN_SHOP})(?<=(?<!\p{L})(?:use|enter|type|dial|nimm|nutze|geben sie|tape[rz]?|saisissez|usa|introduzca|inserisci|digita|digite|wpisz|zadejte|введите|наберите)[ \t](?:(?:the|den|le|el|il|o)[ \t])?\p{L}{3,6}[ \t]:?[ \t]?\d{4,8})`,
    "dgiu",
  ),
  // In a table, also among figures, but not as the first of a row's: "| Garage | 1183 | 1262 |" is what two years cost.
  new RegExp(
    String.raw`\|[^|\n\p{L}]{0,8}(?:${IN_TABLE}|${KEY_BOX})[^|\n\d]{0,12}\|[ \t]{0,8}(?<listed>${NUMBER})(?=[ \t]{0,20}\|(?![ \t]{0,8}(?!(?:19|20)\d\d(?!\d))\d{3,8}[ \t]{0,20}\|))`,
    "dgiu",
  ),
  // A note of its own: "Safe 12-34-56"
  new RegExp(
    String.raw`(?<=(?:^|[\n.;,(])[ \t]{0,2}(?:[-*•][ \t]{1,2})?|(?:the|my|our|gym|bike|mein|unser)[ \t])(?:${OPENED})(?:[ \t](?:off|on|aus|an|combo|combination|is))?(?:[ \t]?[:=])?[ \t](?<value>${COMBINATION})${END}`,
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
      const { value, listed } = indices?.groups ?? {};
      if (listed && (isAmongFigures(text, listed[0]) || isInOtherColumn(text, listed[0]))) continue;
      const span = value ?? listed;
      if (span && !OTHER_KIND.test(groups.name ?? "")) yield span;
    }
}
