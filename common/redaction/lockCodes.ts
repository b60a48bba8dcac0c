/**
 * Codes that a sentence tells of a lock and calls nothing: "The padlock on the shed is 7741", "My phone unlocks with …". So they
 * are told from what the lock costs, from a year and from the time of an alarm.
 */
import { listMatches } from "../listMatches.ts";
import { anyOf, IS_WORDS, PLACES, PREPOSITIONS } from "./noteWords.ts";

export const OPENED = anyOf(
  `front door|back door|door|gate|alarmanlage|alarm|safe|garage|lockbox|lock box|key ?box|key safe|locker|padlock|bike lock|lock|keypad|digicode|teclado|tresor|haustür|garagentor|tor|schließfach|fahrradschloss|alarme
   porte|portail|coffre|cadenas|puerta|portal|caja fuerte|candado|alarma|porta|cancello|cassaforte|allarme|lucchetto|deur|poort|kluis|fietsslot|cofre|portão|cadeado|sejf|kłódka|сейф|замок
   χρηματοκιβώτιο|θυρίδα|πόρτα|금고|자물쇠|金庫|保险箱`,
  "széf",
);
/** Neither a year nor a time of the day. */
export const NUMBER = String.raw`(?!(?:19\d|20[0-4])\d(?!\d))(?!(?:(?:[01]\d|2[0-3])(?:00|15|30|45)|0[4-9][0-5][05])(?!\d))\d{4,8}`;
export const COMBINATION = String.raw`\d\d?(?:-\d\d?){2,4}`;
/** "Padlock 1299", "Fietsslot 3495": so end prices, and few codes. */
const PRICE = String.raw`\d{1,6}(?:00|50|9[0589])(?!\d)`;

/** What is opened with nothing but a code, and often a short one. */
const LOCKS = anyOf(
  `padlock|key box|keybox|key safe|bike lock|bicycle lock|combination lock|suitcase lock|lockbox|lock box|cadenas|antivol|candado|cadeado|lucchetto|fietsslot|hangslot|cijferslot|fahrradschloss|zahlenschloss|vorhängeschloss|kofferschloss
   kłódk|zapięcie do roweru|visací zámek|zámek na kol|zámek od kol|visiaci zámok|zámok na bicykel|zámok na bicykli|hänglås|cykellås|kodlås|hængelås|kodelås|hengelås|sykkellås|riippulukko|munalukko|pyörän lukko|asma kilit|bisiklet kilidi|lakat|biciklizár|lacăt
   велозамок|навесной замок|навісний замок|замок на велосипед|замок від велосипед|замок на чемодан|λουκέτο|κλειδαριά|κλειδοθήκη|θυρίδα κλειδιών|מנעול|קופסת מפתחות|קופסת המפתחות|قفل|ताला|自転車の鍵|南京錠|ダイヤル錠|挂锁|掛鎖|车锁|車鎖|자물쇠|ổ khóa|gembok`,
);
/** "Alarm 4471", "Safe 2580": nearly all that stands behind these is their code. */
const CODED = anyOf(
  `alarmanlage|alarme|alarma|alarm|allarme|larm|hälytin|сигнализация|сигналізація|συναγερμός|riasztó|keypad|combo|interphone|interfon|domofon|домофон|オートロック|공동현관|도어락|الإنذار|กันขโมย|אזעקה|האזעקה|báo động
   safe|tresor|trezor|coffre|kluis|caja fuerte|cassaforte|cofre|sejf|kassaskåp|pengeskab|kassakaappi|seif|széf|сейф|χρηματοκιβώτιο|金庫|保险箱|금고|الخزنة|ตู้เซฟ|כספת|הכספת|két sắt`,
);
const DOORS = anyOf(
  `front door|back door|front gate|back gate|side gate|locker|haustür|hoftür|kellertür|gartentür|gartentor|hoftor|tür unten|tür oben|spind|porte d['’]entrée|porte du bas|porte de la rue|portail
   puerta principal|puerta de abajo|puerta de la calle|portone|cancello|portão|voordeur|furtka|vchod|ytterdörr|hoveddør|inngangsdør|ulko-ovi|dış kapı|kapu|lépcsőház|الباب|باب المحل|باب المخزن|باب البيت|ประตูหน้า|ประตูหลัง|khóa cửa|cửa trước|cửa sau|cửa chính|דלת אחורית|דלת קדמית|דלת הכניסה|שער הכניסה|שער ראשי|подъезд|калитка|під['’]їзд|хвіртка|εξώπορτα`,
);
const OTHERS = anyOf("schloss|tiefgarage|garaż|garáž|garasje|autotalli|garaj|garázs|гараж|γκαράζ");
/** Whose row of a table holds little else than a code. */
export const IN_TABLE = `${OPENED}|${CODED}|${DOORS}|${OTHERS}`;
const DEVICES = anyOf(
  "phone|tablet|ipad|laptop|handy|téléphone|tel|ordinateur|móvil|celular|cellulare|telefonino|telefoon|telefon|telemóvel|puhelin|телефон|κινητό",
);
const THING = new RegExp(
  String.raw`(?<lock>${LOCKS})|(?<!\p{L})(?:(?<coded>${CODED})|(?<door>${DOORS})|(?<device>${DEVICES})|${OPENED}|${OTHERS})`,
  "giu",
);

const OPENS = `opens|unlocks|is (?:opened|unlocked|disarmed|(?:switched|turned) off)|(?:turns|switches|goes) off|öffnet(?: sich)?|entsperrt(?: man| sich)?|geht|lässt sich|s['’](?:ouvre|éteint|arrête)|se (?:déverrouille|coupe|désactive|abre|desbloquea|apaga|desactiva|desbloqueia|desliga|deschide|deblochează|dezactivează|otevírá|odemyká|vypíná)|abre|si (?:apre|sblocca|spegne|disattiva)|opent|ontgrendelt|gaat (?:open|uit|af)|(?:otwiera|odblokowuje|wyłącza) się|öppnas|åpnes|åbnes|låses (?:op|opp|upp)|slås (?:av|fra)|stängs av|(?:открыва|отключа|снима)ется|(?:відкрива|вимика)ється|ανοίγει|ξεκλειδώνει|κλείνει|απενεργοποιείται|נפתחת?|mở`;
const WITH = `with|by|using|mit|avec|con|com|met|med|z|na|kodem|kódem|на|кодом|με|cu|עם|bằng`;
const HAS = `${IS_WORDS}|e|has|hat|tiene|ha|tem|heeft|ma|má|har|ε[ίι]ναι|הוא|هو`;

/** Of the word itself. */
const ENDING = String.raw`\p{L}{0,2}`;
const writeWords = (most: number) => String.raw`(?:[ \t][\p{L}’'-]{1,14}){0,${most}}`;
/** "The alarm at the shop", but not "The door sensor's port" */
const WHERE = String.raw`(?:[ \t](?:${PREPOSITIONS}|${PLACES}|by|an|bei|w|u|v|på|ved|στ[οην]{1,2}|του|της|в|у|от|від)(?:[ \t][\p{L}’'-]{1,14}){1,4}|[ \t](?:d|dell|nell|sull)['’]\p{L}{2,14})?`;
export const END = String.raw`(?=[#*]?[ \t]{0,4}(?:[,;!?)+。，]|\.(?!\d)|\r?\n|$)|[ \t](?:and|then|to(?= \p{L})|but|btw|if|when|und|dann|falls|et|puis|si|y|luego|e|poi|en|i|och|og|и|а)(?!\p{L})|です|입니다|이에요)`;
const OPENS_WITH = new RegExp(
  String.raw`${ENDING}${writeWords(4)}[ \t](?:${OPENS})[ \t](?:${WITH})[ \t](?:\p{L}{2,4}[ \t](?:συνδυασμό|code|combinação|combinación)[ \t])?(?<value>${NUMBER}|${COMBINATION})(?![\d€$£%])`,
  "diuy",
);
const IS = new RegExp(
  String.raw`${ENDING}${WHERE}[ \t](?:${HAS})[ \t](?!${PRICE})(?<value>${NUMBER})${END}`,
  "diuy",
);
/** Of a lock nothing else is told by a number, so three digits are enough. */
const LOCK_HAS = new RegExp(
  String.raw`${ENDING}${writeWords(5)}(?:[ \t](?:${HAS})(?:${writeWords(4)},)?[ \t]|[は는은][ \t]?|(?<listed>[ \t]?[:=][ \t]|[ \t][–-][ \t]|[ \t]\((?=\d{4,8}\))))(?!${PRICE})(?<value>(?!(?:1[89]|20)\d\d(?!\d))\d{3,8}|${COMBINATION})${END}`,
  "diuy",
);

/** Notes: "Garage: 4471", "padlock shed 4471", "Front door 4471". Prices and a door's measures are mostly round. */
const BEHIND_SIGN = new RegExp(
  String.raw`${ENDING}(?:[ \t](?:off|on|aus|an|combo|combination))?(?<listed>[ \t]?[:=][ \t]?|[ \t][–—][ \t])(?<value>${NUMBER})${END}`,
  "diuy",
);
const BEHIND_CODED = new RegExp(
  String.raw`${ENDING}(?:[ \t](?!(?:${IS_WORDS})[ \t])\p{L}{2,14}){0,2}(?:(?:[ \t]\p{L}{2,14}){0,2}[ \t]-)?(?<listed>[ \t])(?!${PRICE})(?<value>${NUMBER})${END}`,
  "diuy",
);
const BEHIND_DOOR = new RegExp(
  String.raw`${ENDING}(?<listed>[ \t])(?!${PRICE}|(?!2580)\d{3,5}0(?!\d))(?<value>${NUMBER})${END}`,
  "diuy",
);
const BEGINS_NOTE =
  /(?:(?:^|[\n.,;(])[ \t]{0,4}(?:[-*•][ \t]{1,3})?(?:\p{L}{1,14}[ \t-]|\p{L}{1,2}['’])?[^\0-\x7f]{0,3}|(?<!\p{L})(?:the|my|our|mein|unser)[ \t])$/iu;

/** An entry of a list with one bare figure: "Kitchen: 12000". */
const FIGURE =
  /^[^\p{L}\d]{0,6}(?<label>\p{L}[^:=\d]{0,30}?)[ \t]{0,20}[:=|]?[ \t]{1,20}(?<figure>\d(?:[\d., ]{0,10}\d)?)[ \t\r|]*$/iu;
const OPENS_OR_POST = new RegExp(`(?:${OPENED})|^(?:plz|zip|post|psč|cp|cap)`, "iu");
const AMOUNT = /(?:00|50|99)$|\d[.,]\d/;
const LIST_REACH = 200;

/**
 * "Garage: 4500" in a budget, or 4471 on its meter: around it stand amounts, or longer figures of other things. Where these have
 * a currency, as "Cleaning: 60 €" in a host's mail, a number without one is no price.
 */
export function isAmongFigures(text: string, start: number): boolean {
  const around = text.slice(Math.max(0, start - LIST_REACH), start + LIST_REACH);
  const figures = around.split(/\n|[,;][ \t]/).filter((entry) => {
    const { label = "", figure = "" } = FIGURE.exec(entry)?.groups ?? {};
    const isLong = /^\d{5}$/.test(figure) && !OPENS_OR_POST.test(label);
    return isLong || AMOUNT.test(figure);
  });
  // A host's mail with one price in it also tells the alarm's code.
  return figures.length > 1;
}

const AMOUNTS =
  "price|preis|prix|precio|prezzo|preço|prijs|cena|weight|width|height|length|size|cost|gewicht|breite|höhe";
/** "The width of the gate is 3471". What is called a code has a detector of its own. */
const OTHER_NUMBER = anyOf(
  `code|código|codice|kod|kód|koodi|код|number|nummer|numéro|número|numero|numer|номер|model|article|artikel|${AMOUNTS}`,
);
/** "Code (since this year)" is none. */
const OTHER_COLUMN = new RegExp(
  `^(?!.*(?:code|código|codice|kod|kód|код|(?<!\\p{L})pin|[ck]ombi)).*(?:${AMOUNTS}|kosten|coût|koszt|amount|betrag|montant|import[eo]|kwota|budget|quote|angebot|devis|[€$£]|kwh|m²|year|jahr|année|año|anno(?!t)|built|erbaut|besucher|visitors)`,
  "iu",
);
const TABLE_REACH = 2_000;
/** "| Front door | 3742 |" below "Cost", "| Schloss Linderhof | 1878 |" below "Baujahr" */
export function isInOtherColumn(text: string, start: number): boolean {
  const lines = text.slice(Math.max(0, start - TABLE_REACH), start).split("\n");
  const column = (lines.at(-1) ?? "").split("|").length - 1;
  const above = lines.findLastIndex((line) => !line.includes("|"));
  return OTHER_COLUMN.test(lines[above + 1]?.split("|")[column] ?? "");
}

const REACH = 40;
const IS_OTHER = new RegExp(OTHER_NUMBER, "iu");

function listForms(
  { lock, coded, door, device }: Record<string, string | undefined>,
  beginsNote: boolean,
): RegExp[] {
  const forms = [OPENS_WITH, lock ? LOCK_HAS : IS];
  if (!beginsNote || device) return forms;
  if (!lock) forms.push(BEHIND_SIGN);
  if (lock || coded) forms.push(BEHIND_CODED);
  if (door) forms.push(BEHIND_DOOR);
  return forms;
}

export function* findLockCodes(text: string) {
  for (const { 0: thing, index, groups = {} } of listMatches(text, THING)) {
    const end = index + thing.length;
    const before = text.slice(Math.max(0, index - REACH), index);
    for (const form of listForms(groups, BEGINS_NOTE.test(before))) {
      form.lastIndex = end;
      const { groups: { listed } = {}, indices } = form.exec(text) ?? {};
      const found = indices?.groups?.value;
      if (!found || (listed !== undefined && isAmongFigures(text, found[0]))) continue;
      const clause = before.replace(/^.*[.,;:?!\n]/s, "") + text.slice(end, found[0]);
      if (!IS_OTHER.test(clause)) yield found;
    }
  }
}
