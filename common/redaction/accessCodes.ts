/**
 * Codes that open something: a card, a telephone, a door, an alarm, a safe. They are as short as a year or a price, so
 * they count only behind a word for such a code, and a word as common as "code" only beside what it opens.
 */
import { listMatches } from "../listMatches.ts";
import { IN_TABLE } from "./lockCodes.ts";
import { anyOf, BEGINS, IS_WORDS, OTHER_LETTER } from "./noteWords.ts";

/** Nothing else is called so. "PIN" is one in capitals; in small letters it is also part of a chip or a machine. */
export const PINS = anyOf(
  `pin-code|pin code|pincode|pinkod|pin-kod|pin kod|pinkód|pin-kód|pin kód|pin-kood|pin-koodi|pinkoodi|tunnusluku|sim pin|geheimzahl|code secret|codice segreto|código secreto|code confidentiel|code personnel|code pin|codice pin|código pin
   kart şifre|kartımın şifre|código de seguridad|código de segurança|codice di sicurezza|code de sécurité|cryptogramme|prüfziffer|kartenprüfnummer|security code
   one-time code|one-time password|verification code|confirmation code|login code|2fa code|passcode|bestätigungscode|einmalcode|code de vérification|código de verificación|codice di verifica|código de verificação
   kod z sms|kod blik|kod autoryzac|kod weryfikac|kod potwierdz|kód z sms|access code|kenncode|código de acceso|código de acesso|codice d'accesso|code d'accès|toegangscode|kod dostępu|код доступа|mật mã|kode sandi|ověřovací kód|potvrzovací kód|engångskod|engangskod|sms-kod|sms-kód|doğrulama kodu|onay kodu
   код карты|код из смс|код подтверждения|קוד סודי|הקוד הסודי|קוד הכרטיס|קוד אימות|الرقم السري|الرمز السري|رقم سري|رمز التحقق|رمز کارت|पिन|পিন|ओटीपी|暗証番号|オートロックの番号|オートロックは|認証コード|確認コード|银行卡密码|取款密码|支付密码|提款密碼|验证码|短信码|驗證碼
   핀번호|인증번호|بين كود|پن کوڈ|パスコード|รหัส atm|รหัสบัตร|รหัสเอทีเอ็ม|รหัส pin|รหัส otp|พินบัตร|พินโค้ด|رقم البطاقة السري|رقم بطاقتي السري|رقمها السري|mã pin|mã otp|kode otp`,
  String.raw`${BEGINS}(?:[הלב]?פין|کا پن|พิน|pin-(?:je|jem|em|ul))(?!\p{L})|${BEGINS}(?:п[иі]н(?:-?код\p{L}{0,3})?(?!\p{L})|puk|pin(?=[ \t](?:is|was|it['’]?s|ist|lautet|est|es|è|é|är|er)[ \t]\d{4,8}(?!\d))|(?<=(?<!\p{L})(?:my|her|his|our|meine|deine|unsere|seine|ihre|die)[ \t])pin(?=(?:[ \t]\p{L}{1,12}){1,6}[ \t](?:is|was|ist|lautet)[ \t]\d{4,8}(?!\d|[ \t]?k?m(?!\p{L})))|pin(?=[ \t]?${OTHER_LETTER})|pin(?:im?|in)?(?=[*_]{0,3}[ \t]?(?:->|[:=→–—-])?[*_\x60"' \t]{0,4}\d{4,8}(?!\d)))`,
);
const PIN_IN_CAPITALS = /(?<![\p{L}\d_]|(?<!\p{L})-)(?:PIN|PUK)(?![\d_])/gu;
const PIN = new RegExp(PINS, "giu");

/** What also names codes in programs, laws and shops. */
export const CODES = anyOf(
  `code|kód|kod|codice|código|koodi|kombination|kombinac|mot de passe|mật khẩu|combination|combinaison|combinación|combinazione|combinação|clave|senha|contraseña|şifre
   код|шифр|κωδικό|קוד|קודן|رمز|كود|شفرة|شيفرة|كلمة سر|كلمة السر|парол|סיסמ|کد|الرقم السري|कोड|কোড|コード|暗証番号|密码|密碼|비밀번호|비번|รหัส|kode`,
  // "ma" is a part of "main" and "email", "mã" of "irmã", and "pin" of "shopping". "COD" is paid on delivery.
  String.raw`${BEGINS}(?:mã|mk|pin|codi|codul|cod(?=[ \t](?:sms|de|la|pentru|acces|card|interfon|alarm|seif|u[șşs]|poart)))(?!\p{L})|${BEGINS}κωδ\.`,
);
const CODE = new RegExp(CODES, "giu");
/** In front of them, a comma or a number ends what is said of a phone: "Telefon 601 234 567, kod klienta: …" */
const PHONES = anyOf(
  `telefon|telefoon|téléphone|teléfono|telefono|móvil|celular|телефон|κινητ|τηλεφων|טלפון|נייד|هاتف|جوال|موبايل|گوشی|手机|手機|スマホ|携帯|(?<!쿠)폰|มือถือ|โทรศัพท์|điện thoại`,
);
/** "Boîte à clés", "sleutelkluisje": what hangs at the door of a holiday home. */
const KEY = anyOf(
  "clé|clef|schlüssel|llave|chiav|chave|klucz|klíč|kľúč|ključ|sleutel|nyckel|nøgle|nøkkel|avain|võtme|anahtar|kulcs|chei|ключ|κλειδι|מפתח|مفاتيح|کلید|キー|鍵|钥匙|鑰匙|열쇠|กุญแจ|chìa khóa|kunci",
  String.raw`(?<!\p{L})keys?`,
);
const BOX = anyOf(
  "box|boks|boîte|caja|cassett|caixa|cofre|coffre|kluis|kast|tresor|safe|skrzyn|schrán|doboz|széf|cuti|skåp|lokero|kapp|kutu|kutij|κουτ|сейф|скриньк|כספת|صندوق|جعبه|ボックス|盒|箱|함|상자|กล่อง|hộp|kotak",
);
/** "The key is in the box, code 2580" */
const KEY_IN_BOX = String.raw`(?:${KEY})['’]?\p{L}{0,6}(?:[ \t][^\s\d,]{1,12}){0,4}[ \t]?(?:${BOX})`;
export const KEY_BOX = String.raw`(?:(?:${KEY})\p{L}{0,4}[ \t-]?(?:${BOX})\p{L}{0,5}|(?:${BOX})\p{L}{0,5}(?:[ \t]\p{L}{1,5}){0,2}[ \t]?(?:${KEY})\p{L}{0,4})`;

/** What such a code opens. */
const OPENED = new RegExp(
  anyOf(
    `digicode|keybox|key safe|wifi|wi-fi|wlan|sms|смс|एसएमएस|এসএমএস|پیامک|短信|簡訊|문자|tekstiviest|door|gate|alarm|locker|garage|entry|entrance|intercom|keypad|key box|lockbox|padlock|front desk|barn|bike|suitcase|credit card|bank card|debit card|voicemail
     alarm|tresor|schloss|schließfach|eingang|koffer|spind|fahrrad|porte|portail|immeuble|entrée|coffre|cadenas|carte bleue|carte bancaire|puerta|portal|edifici|entrar|bancomat|palazzo|entrada|caja fuerte|candado|tarjeta|cajero
     portone|porta|cancello|cassaforte|lucchetto|ingresso|allarm|carta|portão|cofre|cadeado|cartão|deur|poort|kluis|fietsslot|drzwi|bram|domofon|sejf|kłódk|dveř|ajtó|poart|vchod|trezor|zámk|dörr|larm|portkod|kassaskåp|pengeskab|riasztó|kárty|vrata|vratima
     apartman|ma carte|code carte|karty|kartě|cardul|mijn pas|bankpas|kapu(?![ctz])|interfon|під['ʼ’]їзд|כספומט|בניין|锁屏|解锁|行李箱|잠금|도어락
     ovi|ovenkoodi|oven koodi|hälyt|kapı|giriş|kasa|kilit|домофон|двер|врат|подъезд|ворот|сейф|замк|сигнализац|карт|πόρτα|πόρτας|συναγερμ|χρηματοκιβ|κάρτα|γκαράζ|θυρίδα|πολυκατοικ|εισόδου|είσοδο|דלת|כניסה|שער|אזעקה|כספת|כרטיס|باب|بواب|دخول|بناي|عمارة|خزن|إنذار|بطاق|در ورودی
     treppenhaus|hausflur|keller|edificio|prédio|bâtiment|budyn|klatk|klatc|garaż|furtk|garáž|brank|brance|garázs|lépcsőház|kertkapu|garaj|autotalli|rappu|porrask|trapphus|trappeopp|opgang|oppgang|bejárat|гараж|калитк|хвіртк|ворота|будин|код дома|בית|חניה|חנייה|כראג|كراج|مرآب|गैराज|ガレージ|車庫|车库|单元门|主楼|garasi|nhà xe
     दरवाज|गेट|तिजोरी|कार्ड|ドア|玄関|金庫|オートロック|カード|门|門|保险箱|银行卡|현관|문|금고|카드|통장|사물함|기숙사|자물쇠|자전거|차고|ประตู|กันขโมย|ล็อค|ล็อก|ลิฟต์|เข้าบ้าน|เข้าห้อง|เข้าหอ|เข้าตึก|ตู้เซฟ|บัตร|cổng|két sắt|báo động|pintu|gerbang|brankas|kartu`,
    // Without their accents, these are parts of English words, or "the".
    String.raw`(?<!\p{L})(?:haus|handy|hof|tor|büro)(?=-?code)|(?<!\p{L})d[eu] (?:(?:la|ma) )?(?:carte|t[eé]l)(?!\p{L})|${KEY_IN_BOX}|${KEY_BOX}|(?:${PHONES})(?![^]{0,120}[\d,،、，])|clave\P{Nd}{0,20}banco|u[șşs]ă|széf|tür|tuer|dør|cửa|thẻ|${BEGINS}(?:safe(?:['’]s)?|locks?|house|flat|room|zimmer|chambre|habitaci[oó]n|quarto|office|shed|card|phone|sim|atm|cb|tor|haus|büro|karte|handy|hof)(?!\p{L})`,
  ),
  "iu",
);
/** "error code", "code promo", "kod błędu", "the printer shows code …" */
const OTHER_CODE =
  /(?:shows|displays|zeigt(?: den)?|affiche(?: le)?|muestra(?: el)?|mostra(?: il)?|short|hs|tariff|nominal|account|category|course|fire|error|status|exit|return|zip|postal|area|country|product|item|promo|discount|voucher|source|dress|colou?r|response|fault|part|model|cpt|hcpcs|icd(?:-?\d\d?)?|billing|procedure|diagnosis|visit|fehler|produkt|farb|post|bar|qr|ошибки)[ -]?$|(?<!\p{L})(?:de|en|re|uni|hard)$|(?<!\p{L})(?:err[eo]|fehler|błęd|chyb|ошибк|помилк|hata|postal|promo|σφάλματος|προ[ιϊ]όντος|πελάτη|שגיאה|خطأ|(?:ال)?بريدي|त्रुटि|エラー|错误|오류|client|klient|klant|müşteri|клиент|клієнт|לקוח|العميل|お客様|produ[ck]?t|produs|ürün|товар|מוצר|المنتج|商品|arti[ck]|artíc|cikk|stok|окпо|єдрпоу|pkwiu|kresk|pocztow|rabat|couleur|colore?(?!\p{L})|kolor|цвет|renk|カラー|สินค้า|उत्पाद|скидк|знижк|קופון|(?:ال)?خصم|تخفیف|充電)/iu;

const VALUE = String.raw`(?<value>[#*]?(?:[AB](?=\d{4}))?\d(?:(?:[ -]|[AB](?=\d))?\d){MIN,9}(?:[A-Z](?![A-Z]))?[#*]?)(?![A-Za-z\d]|[.,:/%]\d|[ \t]?(?:[年년%€$£¥₽₹₺円元원]|(?:руб|грн|zł|kč|ft|lei|tl|ريال|שקל|روپے|lines?|digits?|characters|bytes|times|nm|mm|cm|km|kg|[kmg]?hz|m[vw]|ohms?|euros?|dollars?|zeilen|stellen|zeichen|mal|lignes|chiffres|líneas|dígitos|cifre|cijfers|строк|цифр)(?!\p{L})))`;
/** "Code portail 4471", "código de la puerta 4471": Romance languages name what is opened behind the code. */
const THING_BEHIND = String.raw`[ \t](?:d(?:e(?:l(?:la)?)?|[uao])[ \t])?(?:la[ \t]|(?:d(?:e l)?|l)['’])?(?:porte|portail|immeuble|entrée|alarme|coffre|garage|carte(?: bleue| bancaire)?|puerta|portal|alarma|portone|porta|cancello|allarme|portão|cofre)`;
const SIGNS = String.raw`[ \t"'“”„\x60*_#]{0,4}`;
/** "A PIN-kódom 1952.": many languages say no "is", and people choose the year of a birth. */
const YEAR_AT_ONCE = String.raw`[ \t](?=(?:19|20)\d\d[ \t]{0,3}(?:[.,;!?)،。](?!\d)|\r?\n|$))`;
/** Behind "is" or a colon anything may be the code; directly behind its name it isn't a year, unless `near` says so. */
const followedBy = (least: number, near = "(?!)") =>
  new RegExp(
    String.raw`['’]?\p{L}{0,6}(?:(?<said>[^\d\n.;?!。=|:：]{0,48}?)(?:[ \t](?:${IS_WORDS}|it['’]?s|हे|ε[ίι]ναι|היא|הוא|זה|هو|هي|е|c['’]est)[ \t](?:(?:now|jetzt|nun|maintenant|ahora|adesso|agora|nu|le|el)[ \t])?|[ \t]?(?:->|[:：=|→—–-]))${SIGNS}(?:[ \t]{0,3}\r?\n[ \t]{0,8}(?=\d{4,8}[ \t]{0,8}(?:\r?\n|$)))?|${near}|(?<near>(?:,|${THING_BEHIND}|[ \t](?:do|od|ke?|na|til|till|za|für|fürs)[ \t]\p{L}{3,14})?(?:[ \t](?:atm|kartu|saya|của|thẻ|tôi|card|code|no\.?)){0,4}[ \t]{1,3}|[^\0-\x7f]{0,24}(?:[ \t](?:[^\0-\x7f]{1,16}|atm|pin)){0,3}[ \t]{0,2})(?!(?:19|20)\d\d(?!\d)))${VALUE.replace("MIN", String(least - 1))}`,
    "diuy",
  );
/** "PIN of my card 4471": a few words, of which one names what is opened. */
const BEHIND_WORDS =
  /\p{L}{0,6}(?:[ \t]\p{L}[\p{L}'’-]{0,14}){1,4}[ \t]?[:–—-]?[ \t]?(?!(?:19|20)\d\d(?!\d))(?<value>\d{4,8})(?=[#*]?[ \t]{0,4}(?:[,;!?)]|\.(?!\d)|\r?\n|$))/diuy;
const BEHIND_PIN = followedBy(3, YEAR_AT_ONCE);
const BEHIND_CODE = followedBy(4);
/** How far before its code a thing is named: "the safe's new combination". */
const REACH = 24;
/** "The lockbox is on the railing, code 2580" */
const REACH_AT_ONCE = 60;
/** "My card was refused at the shop, code 4102": what a machine tells of a fault opens nothing. */
const FAULT =
  /declin|refus|reject|fail|connect|broken|stuck|display|screen|abgelehnt|klemmt|kaputt|bloqu|rechaz/i;

function findBehind(text: string, end: number, pattern: RegExp) {
  pattern.lastIndex = end;
  const found = pattern.exec(text)?.indices?.groups?.value;
  if (found) return found;
  BEHIND_WORDS.lastIndex = end;
  const far = BEHIND_WORDS.exec(text)?.indices?.groups?.value;
  return far && OPENED.test(text.slice(end, far[0])) ? far : undefined;
}

/** "4471 is my PIN" */
const IN_FRONT = new RegExp(
  String.raw`(?<![\p{L}\d.,:/-])\d{4,8}(?=[ \t](?:${IS_WORDS})[ \t](?:\p{L}{2,8}[ \t]){1,3}(?:PIN|PUK|pin ?code|door code|gate code|alarm code|Geheimzahl|Türcode)(?!\p{L}))`,
  "gu",
);

export const isOtherCode = (words: string): boolean => OTHER_CODE.test(words);

/** "Code für die Garage?", but not "What's the zip code of the house?" */
export function asksForCode(question: string): boolean {
  if ([PIN_IN_CAPITALS, PIN].some((names) => question.search(names) >= 0)) return true;
  const at = question.search(CODE);
  const isOther = OTHER_CODE.test(question.slice(0, Math.max(0, at))) || OTHER_CODE.test(question.slice(at));
  return (
    at >= 0 &&
    !isOther &&
    (OPENED.test(question) ||
      /(?<!\p{L})(?:the|der|le|el|il|o|de) (?:\p{L}{0,3}code|código|codice)$/iu.test(question))
  );
}

/** "PIN Sparkasse 4471": whose it is, on a line of its own. */
const PIN_LINE =
  /\d{4,8}(?=[ \t]{0,8}(?:\r?\n|$))(?<=(?:^|\n)[^\p{L}\d\n]{0,6}(?:\p{L}{2,12}[ \t-])?PIN(?:[ \t](?!ISO)\p{L}{2,14}){1,2}[ \t]:?[ \t]?(?!(?:19|20)\d\d(?!\d))\d{4,8})/giu;

export function* findPins(text: string) {
  for (const pattern of [IN_FRONT, PIN_LINE])
    for (const { 0: code, index } of listMatches(text, pattern)) yield [index, index + code.length] as const;
  for (const names of [PIN_IN_CAPITALS, PIN])
    for (const { 0: name, index } of listMatches(text, names)) {
      const found = findBehind(text, index + name.length, BEHIND_PIN);
      if (!found) continue;
      yield found;
      yield* findAlsoOpened(text, found[1]);
    }
}

/**
 * What follows a secret in its sentence: "The gate's code is 4471, and for the garage 2580", "wifi password …, front door
 * 4471".
 */
const ALSO_OPENED =
  /[#*"']{0,3}[^\d\n.;!?。]{3,40}(?<![\d.,])(?<value>(?!(?:19|20)\d\d(?!\d))\d{4,8})(?=[#*]?[ \t]{0,4}(?:[.,;!?)](?!\d)|\r?\n|$))/duy;
/** Also "…, for the red one 8841", "… but I changed it to 9027". */
const NAMED_LAST = new RegExp(
  String.raw`(?:(?:${OPENED.source})\p{L}{0,6}|(?<!\p{L})(?:(?:for|and) the \p{L}{2,12} one|chang(?:e|ed|ing) (?:it|that) to|now|jetzt|nun|maintenant|ahora|adesso|agora|nu|teraz|teď|теперь|тепер))(?:[ \t](?:${IS_WORDS}|ε[ίι]ναι)|[ \t]?[:=–—-])?[ \t]$`,
  "iu",
);

export function* findAlsoOpened(text: string, end: number) {
  for (ALSO_OPENED.lastIndex = end; ; ) {
    const from = ALSO_OPENED.lastIndex;
    const found = ALSO_OPENED.exec(text)?.indices?.groups?.value;
    if (!found || !NAMED_LAST.test(text.slice(from, found[0]))) return;
    yield found;
  }
}

/** A bare "Code: 4471" or "The code is 4471" belongs to what the line or sentence before it is about. */
const BARE_CODE = new RegExp(String.raw`^\p{L}?(?:[ \t](?:${IS_WORDS})|[ \t]?[:=])?${SIGNS}$`, "iu");
const SUBJECT_BEFORE =
  /(?<subject>[^\n.;?!。]{3,80})(?:[.!][ \t]{1,2}|[ \t]{0,3}(?:\r?\n[ \t]{0,4}){1,2}(?:[-*•][ \t]{1,3})?[*_]{0,2})(?:(?:the|its|der|ihr|le|son|el|su|il|o|de)[ \t])?$/iu;
const IS_LOCK = new RegExp(String.raw`(?<!\p{L})(?:${IN_TABLE})(?!\p{L})`, "iu");

function isOfLockBefore(text: string, index: number, between: string): boolean {
  if (!BARE_CODE.test(between)) return false;
  const { subject = "" } = SUBJECT_BEFORE.exec(text.slice(Math.max(0, index - 100), index))?.groups ?? {};
  return IS_LOCK.test(subject) && !FAULT.test(subject) && !OTHER_CODE.test(subject);
}

export function* findAccessCodes(text: string) {
  for (const { 0: name, index } of listMatches(text, CODE)) {
    const found = findBehind(text, index + name.length, BEHIND_CODE);
    if (!found) continue;
    const between = text.slice(index + name.length, found[0]);
    const readBefore = (reach: number) =>
      text.slice(Math.max(0, index - reach), index).replace(/^.*[.;?!\n。]/s, "");
    const isFar = /^[: ]{1,3}$/.test(between) && !FAULT.test(readBefore(REACH_AT_ONCE));
    const before = readBefore(isFar ? REACH_AT_ONCE : REACH);
    if (
      !OTHER_CODE.test(before) &&
      !OTHER_CODE.test(between) &&
      (OPENED.test(before + text.slice(index, found[0])) || isOfLockBefore(text, index, between))
    ) {
      yield found;
      yield* findAlsoOpened(text, found[1]);
    }
  }
}
