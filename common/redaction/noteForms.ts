/**
 * Passwords that the form of a note gives away, in whatever language it is written: a line that begins with "wifi" or a short word
 * for "password", and ends with one value that looks made up. What stands between are a few words without a digit.
 */
import { listMatches } from "../listMatches.ts";
import { isOtherCode } from "./accessCodes.ts";
import { KEYS } from "./formPasswords.ts";
import { isMixed } from "./listedSecrets.ts";
import { isPasswordInList, MARKS } from "./notedPasswords.ts";
import { ACCOUNTS, anyOf, IS_WORDS, WIFI } from "./noteWords.ts";

/** What people write for "password" where a note has little room. */
export const SHORT = String.raw`pwd?|psw|mdp|ww|mk|пасс|κωδ\.?|(?:ال)?باس|ﾊﾟｽ|パスワ|พาส`;
/** They say much else, too: a sign must follow, or an account stand beside them. Before "key", it must be one. */
const LOOSE = "pass|contra|sandi|lösen|(?:ال)?رمز|パス|密";
const ACCOUNT = new RegExp(
  String.raw`(?<!\p{sc=Latin})(?:${WIFI}|fb|face(?:book)?|ig|insta(?:gram)?|e?-?mail|gmail|netflix|zalo|tiktok)(?!\p{sc=Latin})|[اإ]ینستا|インスタ`,
  "iu",
);
const NAME = new RegExp(
  String.raw`(?:(?<wifi>${WIFI})|(?<short>${SHORT})|(?<key>${KEYS})|${LOOSE})(?![\p{sc=Latin}\p{sc=Cyrillic}\p{sc=Greek}\p{N}_-])`,
  "giu",
);
const PART_OF_WORD = /[\p{L}\p{N}_./]/u;
/** What may stand before it: "Fritzbox WLAN", "Netflix pw", "- pass". */
const BEFORE_WIFI = /(?:^|[,;.!?][ \t])[^\p{L}\p{N}]{0,6}(?:\p{L}{1,16}[ \t-]){0,3}$/u;
const BEFORE_SHORT = /(?:^|[,;/|])[^\p{L}\p{N}]{0,6}(?:[^\s\d]{2,16}[ \t])?$/u;
const BEFORE_LOOSE = /(?:^|[,;/|])[^\p{L}\p{N}]{0,6}$/u;
/** "tk ada" */
const LOGIN =
  /(?:^|[ \t])(?:tk|id|ig|user|login|account|账号|帳號|아이디|ログイン|ไอดี)[ \t:]{1,3}[^\s:]{2,40}[ \t]{1,3}$/iu;
const REACH = 60;
const SHORT_REACH = 32;

/** Of a value. */
export const SIGN = String.raw`[^\s"'“”„«»<>()[\]{}\x60/\\,;:=|]`;
/** A sentence may end behind it. */
const VALUE_END = String.raw`(?!\.)${SIGN}`;
const BEHIND = new RegExp(
  String.raw`(?<words>[^\s\d:=|/]{0,6}(?:[ \t][^\s\d:=,;.!?()<>{}[\]"'/|]{1,14}){0,4}?)(?:(?<sign>[ \t]{0,2}[:=|–-]|[ \t](?:${IS_WORDS})(?=[ \t])|(?<=[は는은]))[ \t]{0,3}|[ \t]{1,3}|(?<below>[ \t]{0,3}:?[ \t]{0,3}\r?\n[ \t]{0,8}))${MARKS}(?<value>${SIGN}{5,62}${VALUE_END})${MARKS}\.?[ \t]{0,8}(?=\r?\n|$|[,;)|]|(?<=\.[ \t]{1,8})\p{Lu}|(?<=[ \t])(?:and|und|et|y|e|en|i|och|og|и)(?!\p{L}))`,
  "diuy",
);

/** "gans4Teich", "hamster99rad" */
export const NUMBER_INSIDE = /^\p{L}{3,24}\d{1,4}\p{L}{2,24}(?:\d{1,4}|(?<=\p{L}{3}))[!?]?$/u;
export const SIGN_INSIDE = /^(?=.*\p{Ll}.*\p{Ll})(?=.*\d)[\p{L}\d]+[!#$%&*+?][\p{L}\d]+[!?]?$/u;
/** "blue-horse-42" */
const WITH_HYPHENS = /^(?=.*\d)\p{L}{3,12}(?:-\p{L}{3,12}\d{0,4}){1,4}(?:-\d{1,4})?$/u;
/** Machines are called so, too, as "canon3650": behind other words only a year counts, or two digits. */
const WORD_AND_NUMBER = /^(?=.*[^\p{Lu}\d])\p{L}{5,24}\d{2,6}[!?]?$/u;
const WORD_AND_DIGIT = /^\p{L}{6,24}\d$/u;
const WORD_AND_YEAR = /^(?=.*[^\p{Lu}\d])\p{L}{4,24}(?:19|20|1[34])\d\d[!?]?$/u;
const WORD_AND_TWO = /^(?=.*[^\p{Lu}\d])\p{L}{5,24}\d\d[!?]?$/u;
/** As routers make them. */
const MADE_BY_CHANCE = /^(?:[a-z\d]{8,63}|[A-Za-z\d]{10,63}|\d{8,63})$/;
/** What a network is called, and a maker's machines. */
const OTHER_WIFI =
  /^(?:fritz|speed|easy|connect|vodafone|tp-?link|netgear|asus|unifi|linksys|orbi|livebox|repeater|eduroam|wpa\d|802|rtl|wlp|wlx)/i;
export const isNetwork = (value: string): boolean =>
  OTHER_WIFI.test(value) || /[-_](?=\d*[A-Z])[A-Z\d]{2,8}$/.test(value);
/** "WLAN Oma rosengarten7": whose network it is, or where. Of a machine it would be the model. */
const HOME = new RegExp(
  String.raw`(?<!\p{L})(?:${anyOf(
    `oma|opa|omi|mama|papa|eltern|tante|onkel|nachbarn?|zuhause|daheim|zu hause|büro|ferienhaus|fewo|garten|hütte|werkstatt|praxis|laden|grandma|grandpa|granny|nan|mum|mom|dad|home|cabin|cottage|office|shop|barn|studio
     mamie|papi|maison|bureau|chalet|gîte|boutique|abuela|abuelo|casa|oficina|tienda|nonna|nonno|ufficio|negozio|vó|vovó|avó|sítio|escritório|loja|thuis|kantoor|winkel|babci|babcia|dziadek|w domu|dom|biuro|działka
     chata|chalupa|doma|babička|kancelář|farmor|mormor|farfar|morfar|hemma|stugan|kontoret|sommerhus|hytta|hytten|hjemme|mummo|mummola|mökki|koti|toimisto|kodus|maakodu|yazlık|ofis|anneanne|babaanne
     дача|дома|бабушка|бабушки|офис|бабуся|вдома|σπίτι|γιαγιά|γραφείο|otthon|nagymama|mama|iroda|nyaraló|acasă|bunica|birou|vikendica|rumah|kantor|nhà`,
  )})[ \t]?$`,
  "iu",
);
/** "WLAN Garten reolink410" */
const MACHINE =
  /^(?:canon|epson|brother|samsung|huawei|xiaomi|lenovo|dell|acer|thinkpad|laptop|macbook|notebook|raspberry|reolink|shelly|sonos|officejet|deskjet|laserjet|pixma|ecotank|camera|kamera|printer|drucker)/i;
const OTHER_WORD = /(?<!\p{L})(?:name|ssid|chip|driver|card|adapter|module?|interface)(?!\p{L})/iu;

interface Place {
  readonly isWifi: boolean;
  /** Whether a person or a place stands right before the value. */
  readonly isHome: boolean;
  /** Whether nothing stands between the name and the value. */
  readonly isNext: boolean;
  readonly hasSign: boolean;
}

function looksMadeUp(value: string, { isWifi, isHome, isNext, hasSign }: Place): boolean {
  if (/^\d+$/.test(value)) return isWifi && isNext && value.length >= 8;
  if (!isPasswordInList(value)) return false;
  if (NUMBER_INSIDE.test(value) || SIGN_INSIDE.test(value) || WORD_AND_YEAR.test(value)) return true;
  if (isHome && !MACHINE.test(value) && (WORD_AND_NUMBER.test(value) || WORD_AND_DIGIT.test(value)))
    return true;
  if (!isNext && !hasSign) return !isWifi && WORD_AND_TWO.test(value);
  return (
    WITH_HYPHENS.test(value) ||
    (isNext ? WORD_AND_NUMBER : WORD_AND_TWO).test(value) ||
    (MADE_BY_CHANCE.test(value) && isMixed(value))
  );
}

/** "DigiD: ada / gans4Teich"; and a site, below it who one is there, and the password on a line of its own. */
const RECORDS = [
  String.raw`(?<=^|\n)[^\p{L}\p{N}\n]{0,6}(?:[\p{L}\d.]{2,30}(?:[ \t][\p{L}.-]{2,20})?[ \t]?[:,]|[\p{L}\d.-]{2,40}\.\p{L}{2,10}[ \t]?/)[ \t][^\s:/|,]{2,40}[ \t]?/[ \t](?<value>${SIGN}{7,40})[ \t]{0,8}(?=\r?\n|$)`,
  String.raw`(?<=^|\n)[ \t]{0,8}(?:https?://)?(?:[a-z\d-]{1,40}\.){1,4}(?:com|org|net|gov|edu|example|(?![cjt]s|go|kt|md|py|r[bs]|sh)[a-z]{2})(?:/\S{0,100})?[ \t]{0,8}\r?\n[ \t]{0,8}\S{2,64}[ \t]{0,8}\r?\n[ \t]{0,8}(?<value>${SIGN}{7,40})[ \t]{0,8}(?=\r?\n|$)`,
].map((source) => new RegExp(source, "dgiu"));

/**
 * "Dropbox: Kyrie2026!eleison", and "ada@example.org Kyrie2026!eleison". Without a sign in it, it may be a name there, or what
 * one watches: "Instagram: lena4ever".
 */
const OF_ACCOUNT = [
  String.raw`(?<=^|\n)[^\p{L}\p{N}\n]{0,6}(?:${ACCOUNTS})${MARKS}[ \t]{0,2}[:=–-]${MARKS}[ \t]{1,3}`,
  String.raw`@[a-z\d.-]{1,80}\.[a-z]{2,20}[,;]?[ \t]{1,3}`,
].map(
  (before) => new RegExp(String.raw`${before}${MARKS}(?<value>${SIGN}{7,40})[ \t]{0,8}(?=\r?\n|$)`, "dgiu"),
);
/** "Zoom login helga, Stimmgabel-440", "router admin / zebra-Fridge1": what such a line says last is the password. */
const OF_LOGIN = new RegExp(
  String.raw`(?<!\p{L})(?:(?<login>log-?in|(?:router|wi-?fi)[ -]admin)|account|zugang|anmeldung|accesso|acceso|acesso|accès|compte|cuenta|conta|inloggning|innlogging|logowanie|přihlášení|giriş|hesap|логин|вход|аккаунт|акаунт|σύνδεση)(?:[ \t]?:)?(?:[ \t][^\s:/|,.;]{1,30}:??(?:\.[^\s:/|,.;]{1,30})?){0,6}(?<sign>[ \t]?[,/|]|(?<=[ \t][^\s:]{1,30}):)?[ \t](?<value>${SIGN}{6,39}${VALUE_END})(?=\.?[ \t]{0,8}(?:\r?\n|$)|(?<goesOn>[.,;!?)])[ \t])`,
  "dgiu",
);
/** "Wifi: GuestsOfKeane / seagull-harbour-72": the network's name, and behind it what opens it. */
const OF_NETWORK = new RegExp(
  String.raw`(?:${WIFI})[ \t]?:?[ \t][^\s:/|,]{2,40}[ \t]?/[ \t]?(?<value>${SIGN}{7,62}${VALUE_END})(?=[.,;]?(?:\s|$))`,
  "dgiu",
);
const WORD_AND_SIGN = /^\p{L}{4,24}\d{1,4}[!?#$%&*+]$/u;
const WITH_HYPHEN = /^\p{L}{4,24}(?:[-_]\p{L}{3,24}){0,3}[-_]?\d{1,4}[!?]?$/u;
/** "version-440", "Invoice-2024" */
const isLabelled = (value: string) =>
  /^(?:invoice|order|ticket|sprint|task|issue|error|season|case|covid|rechnung|auftrag|bestellung|fehler|staffel|aufgabe|facture|commande|saison|factura|pedido|fattura|ordine|stagione|temporada|faktura)[-_]/i.test(
    value,
  );
const isOfLogin = (value: string, { login, sign, goesOn }: Record<string, string | undefined>) =>
  !isNetwork(value) &&
  (SIGN_INSIDE.test(value) ||
    // "The login is ada / Lough!Road3. Where …": what else stands amid a text may be anything.
    (goesOn === undefined &&
      (WORD_AND_SIGN.test(value) ||
        (sign !== undefined && NUMBER_INSIDE.test(value)) ||
        (sign !== undefined && login !== undefined && WITH_HYPHEN.test(value) && !isLabelled(value)))));

/** "Sommer2024!" */
const YEAR_AND_SIGN = /^\p{L}{4,24}(?:19|20)\d\d!$/u;
const isOfAccount = (value: string) =>
  !isNetwork(value) && (SIGN_INSIDE.test(value) || YEAR_AND_SIGN.test(value));

/** "--- PASS: TestLogin2", or a line beside another one of that kind. */
export function isTestResult(text: string, start: number): boolean {
  const before = text.slice(Math.max(0, start - REACH), start);
  return (
    /--- $|(?:^|\n)[ \t]*(?:X?FAIL|PASS|SKIP)\b[^\n]*\n[ \t]*$/.test(before) ||
    /^[^\n]*\n[ \t]*(?:X?FAIL|PASS|SKIP): /.test(text.slice(start, start + REACH))
  );
}

export function* findPasswordsByForm(text: string) {
  function* findValues(
    patterns: readonly RegExp[],
    isMadeUp: (value: string, groups: Record<string, string | undefined>) => boolean,
  ) {
    for (const { groups, indices } of patterns.flatMap((pattern) => [...listMatches(text, pattern)])) {
      const { value = "" } = groups ?? {};
      if (isPasswordInList(value) && isMadeUp(value, groups ?? {}) && indices?.groups?.value)
        yield indices.groups.value;
    }
  }
  yield* findValues(RECORDS, (value) => NUMBER_INSIDE.test(value) || SIGN_INSIDE.test(value));
  yield* findValues(OF_ACCOUNT, isOfAccount);
  yield* findValues([OF_LOGIN], isOfLogin);
  const ofNetwork = { isWifi: true, isHome: false, isNext: true, hasSign: true };
  yield* findValues([OF_NETWORK], (value) => !isNetwork(value) && looksMadeUp(value, ofNetwork));
  let done = 0;
  for (const { index, 0: name, groups = {} } of listMatches(text, NAME)) {
    if (index < done || PART_OF_WORD.test(text.charAt(index - 1))) continue;
    const before = text.slice(Math.max(0, index - REACH), index).replace(/^.*\n/s, "");
    const isWifi = groups.wifi !== undefined;
    const hasAccount = LOGIN.test(before) || (before.length < SHORT_REACH && ACCOUNT.test(before));
    const isPlaced = (isWifi ? BEFORE_WIFI : groups.short ? BEFORE_SHORT : BEFORE_LOOSE).test(before);
    if (!hasAccount && !isPlaced) continue;
    BEHIND.lastIndex = index + name.length;
    const { groups: found, indices } = BEHIND.exec(text) ?? {};
    const span = indices?.groups?.value;
    if (!found || !span) continue;
    const { words = "", sign, below = ":", value = "" } = found;
    if (name === "PASS" && isTestResult(text, index)) continue;
    const isLoose = groups.key !== undefined || (!isWifi && !groups.short && !sign);
    if (isLoose && !hasAccount && !ACCOUNT.test(groups.key ? before : words)) continue;
    if (isWifi ? isNetwork(value) || OTHER_WORD.test(words) : isOtherCode(words)) continue;
    const isNext = words === "" && below.includes(":");
    if (
      !looksMadeUp(value, { isWifi, isHome: isWifi && HOME.test(words), isNext, hasSign: sign !== undefined })
    )
      continue;
    done = span[1];
    yield span;
  }
}
