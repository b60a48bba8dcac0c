/**
 * Numbers that a country or a bank gives a person. They look like any other number, so most count only behind a
 * word that names them; with that word also a mistyped one counts, and no check digit is asked for.
 */
import { listMatches } from "../listMatches.ts";
import { findAccessCodes, findPins } from "./accessCodes.ts";
import { findCodesInAnswers } from "./answeredSecrets.ts";
import { findBankAccounts } from "./bankAccounts.ts";
import type { Detector } from "./detectors.ts";
import { findLockCodes } from "./lockCodes.ts";
import { anyOf, BEGINS, IS_WORDS, PREPOSITIONS } from "./noteWords.ts";
import { findSentCodes } from "./sentCodes.ts";

/** Most questions have no digit, and are not searched. */
const detector = (label: string, find: Detector["find"]): Detector => ({
  id: label.toLowerCase().replaceAll(" ", "_"),
  label,
  find: (text) => (/\d/.test(text) ? find(text) : []),
});

/** "Account: 125000 USD", "휴대폰 1299000원": what it holds, or what it costs. */
const MONEY =
  /^[ \t]?(?:\p{Sc}|[원円元块đ]|(?:EUR|USD|GBP|CHF|PLN|CZK|HUF|SEK|NOK|DKK|TRY|RUB|UAH|INR|JPY|KRW|CNY|IDR|VND|THB|COP|MXN|ARS|CLP|BRL|euros?|dollars?|pounds|francs|pesos|reais|rupees|rupiah|yen|won|đồng|руб|грн|сум|рубл\p{L}{1,3}|грив\p{L}{1,4}|złot\p{L}{1,3}|kronor|kroner|korun|forint|lira|zł|kč|ft|lei|kr|tl)(?!\p{L}))/iu;
/**
 * "National Insurance 3245.67", "Bank account: 125430.50": nobody's number ends so. But "Phone:9876543210,12 Mill Road" goes on
 * without a blank, and is too long for an amount.
 */
const WITH_CENTS = /^(?:\d{1,3}(?:[.,]\d{3})+|\d{1,7})[.,]\d\d(?![.,/-]?\d)/;
/** "Account number 12345678 GBP" says of which currency the account is: so long an amount would be a round one. */
const isMoney = (text: string, [start, end]: readonly [number, number]) =>
  WITH_CENTS.test(text.slice(start, end + 5)) ||
  (/^\d{1,7}$|000$/.test(text.slice(start, end)) && MONEY.test(text.slice(end, end + 10)));

const IS = `(?: (?:${IS_WORDS}))?`;
/** The next line, as forms and mails have it. */
const BELOW = String.raw`[ \t]?:[*_]{0,3}[ \t]{0,3}\r?\n[ \t]{0,8}`;
/** The next cell, as a form in a PDF has it. Beside "Savings account" stands what it holds. */
const BESIDE = String.raw`[ \t]?(?<!acc(?:oun)?t|konto)\t[ \t]?`;
/** "of my husband", "with the harbour bank" */
const PURPOSE = String.raw`[ \t](?:${PREPOSITIONS}|in|im|with|bei|beim|mit|met|meine[rs]|von|avec|chez|en|con|med|hos)[ \t][^\d\n:=|.;?!]{1,40}?`;

const SOME_DATE = String.raw`(?:\d{1,2}[./-]\d{1,2}[./-](?:\d\d){1,2}|\d{4}[./-]\d\d[./-]\d\d)(?!\d)`;
/** "Mobile 12/03/2026 25.00", "på mitt konto 2026-03-25": a day with its year is nobody's number. */
const BEGINS_WITH_DAY =
  /^\(?(?:[0-3]?\d([./-])[0-3]?\d\1(?:19|20)\d\d|(?:19|20)\d\d([./-])[01]?\d\2[0-3]?\d)(?!\d|[./-]\d)/;

/**
 * The word, at most a few more such as "number is", and the value. Words of other languages take endings, and what
 * stands for "is" may come before the value or be left out; in some scripts nothing parts the value from it.
 */
const findsAfter = (
  label: string,
  words: string,
  value: string,
  otherWords?: string,
  otherValue = value,
): Detector => {
  const patterns = [
    new RegExp(
      String.raw`(?<![\p{L}\d])(?:${words})(?:[ -](?:number|no\.?|nr\.?|id))?${IS}(?:["'*\x60 :#=–—→|]{1,6}| - |${BELOW}|[ \t]?:?${BESIDE})(${value})(?![\p{L}\d])`,
      "dgiu",
    ),
    new RegExp(
      String.raw`(?<![\p{L}\d])(?:${words})(?:[ -](?:number|no\.?|nr\.?|id))?${PURPOSE}(?: (?:${IS_WORDS}) |[ \t]?[:=][ \t]?)["'*\x60]{0,3}(${value})(?![\p{L}\d])`,
      "dgiu",
    ),
  ];
  if (otherWords)
    patterns.push(
      new RegExp(
        String.raw`(?:${otherWords})(?:[^\d\n,;!?。(]{0,24}?(?:${BELOW})?|[^\d\n,;:.!?。(]{1,40}?[ \t](?:${IS_WORDS}|ε[ίι]ναι|הוא|הינו|هو)[ \t])(?<![A-Za-z\d]|\p{sc=Greek})(?!${SOME_DATE}|το[νυ]? |τη[νς] )(${otherValue})(?![A-Za-z\d]|[ \t]?[年년])`,
        "dgiu",
      ),
    );
  return detector(label, function* (text) {
    for (const pattern of patterns)
      for (const { 1: found = "", indices } of listMatches(text, pattern))
        if (indices?.[1] && !isMoney(text, indices[1]) && !BEGINS_WITH_DAY.test(found)) yield indices[1];
  });
};

/** By country, in the country's own words. "sin 2theta" and near infrared, "NIR 900-1700 nm", are none. */
const ID_WORDS = [
  "steuer-?id|steueridentifikationsnummer|idnr|(?:sozial|kranken)versicherungsnummer|versichertennummer|steuernummer|svnr|ahv(?:-nummer)?",
  "NHS|national insurance|NINO|NI(?= n)|SIN(?=\\D{1,60}\\d{3}[ -]?\\d{3}[ -]?\\d{3}(?!\\d))|social insurance|TFN|tax file|medicare|PPS|tax (?:ID|number)|national (?:ID|identity)(?: card)?|(?:ID|identity) card",
  "BSN|burgerservicenummer|rijksregisternummer|(?:registre|num[ée]ro) national|NISS|(?:num[ée]ro|n°|nº) de s[ée]cu(?:rit[ée] sociale)?",
  "NIR(?=\\D{1,60}[1-478] ?\\d\\d ?\\d\\d ?\\d[\\dAB] ?\\d{3} ?\\d{3})",
  "codice fiscale|seguridad social|DNI|NIE|NIF|n[úu]mero de contribuinte|CPF|CNPJ|CUIT|CUIL|RUT|CURP|CLABE",
  "PESEL|NIP|REGON|rodn[ée] [čc][íi]slo|CNP|OIB|AMKA|TCKN|T\\.?C\\.? kimlik",
  "personnummer|f[øo]dselsnummer|CPR(?:-nummer)?|henkil[öo]tunnus|hetu",
  "r\\.? ?č\\.?",
  "aadhaar|身份证(?:号码?)?|マイナンバー|주민등록번호",
].join("|");

const OTHER_ID_WORDS = anyOf(
  `kimlik no|kimlik num|adóazonosító|adószám|personalausweis|ausweisnummer|carte d['’]identité|documento de identidad|cédula|személyi igazolvány|carte de identitate|cartão de cidadão|carta d['’]identità
   dowód osobist|dowodu osobist|nr dowodu|numer dowodu|občansk|rodné číslo|číslo pojištěnc|αφμ|αμκα|снилс|рнокпп|ת"ז|ת״ז|תעודת זהות|תעודת הזהות|מספר זהות
   الرقم القومي|رقم قومي|رقم الهوية|رقم هوية|الهوية الوطنية|رقم الاقامة|کد ملی|شماره ملی|आधार|पैन|জাতীয় পরিচয়পত্র
   マイナンバー|個人番号|身份证|身分證|주민등록번호|주민번호|외국인등록번호|บัตรประชาชน|บัตร ปชช|ประจำตัวประชาชน|căn cước|cccd|cmnd|nomor induk`,
  String.raw`ταυτ[όο]τητ[άα]|t\.c\.|ת\. ?ז(?!\p{L})|(?:číslo op|αδτ)(?!\p{L})|${BEGINS}(?:tc(?=(?:['’]\p{L}{1,4})?(?: (?:no|num)\p{L}{0,6})?\.?:? [1-9]\d{10}(?!\d))|pan(?=(?: card| no\.?| number)?:? [A-Z]{5}\d)|taj(?=[ -]?sz[aá]m|:? \d{3} ?\d{3} ?\d{3}(?!\d))|(?:nik|инн|іпн)(?!\p{L}))`,
);

/**
 * "CPR on 12/03/2025", "National Insurance for 2025/26": a day, a month or a year is nobody's number. Those of Belgium begin
 * with a day, and go on. Nor is a range: "CPR: 100-120 a minute".
 */
const ONLY_DATE = String.raw`(?:${SOME_DATE}|\d\d?[./-]20\d\d|(?:19|20)\d\d[./-](?:19|20)?\d\d|\d{3}-\d{3})(?![./-]?\d| \d{3}[ .]?\d)`;
/** Digits with the usual signs between them, and at most a few letters at either end. */
const ID_VALUE = String.raw`(?:[A-Z]{5}\d{4}[A-Z]|(?:[A-ZΑ-Ω]{1,3}[ -]?)?(?!${ONLY_DATE})\d(?:[ ./-]?\d|[A-Z]){5,17}(?:[ -]?[A-Z])?)`;

/** Czech and Slovak: a date of birth, with 50 more in a woman's month, and as a whole a multiple of 11. */
const BIRTH_NUMBER =
  /(?<![\w./-])\d\d(?:[05][1-9]|[16][0-2]|[27][1-9]|[38][0-2])(?:0[1-9]|[12]\d|3[01])\/\d{4}(?![\w/-])/g;

/** Their separators alone tell these from other numbers: those of Brazil, its neighbours, Switzerland and Italy. */
const MARKED_ID =
  /(?<![\w.-])(?:\d{3}\.\d{3}\.\d{3}-\d\d|\d\d\.\d{3}\.\d{3}\/\d{4}-\d\d|756\.\d{4}\.\d{4}\.\d\d|\d{1,2}\.\d{3}\.\d{3}-[\dKX]|[A-Z]{6}\d\d[A-EHLMPRST]\d\d[A-Z]\d{3}[A-Z])(?![\w-]|\.\d)/g;

/**
 * Some countries dial without a zero in front, and some write no blanks: there a word such as "telephone" tells. Thousands
 * are how many were sold.
 */
const PHONE =
  /(?<![\w+])(?!\d{4}-\d\d-\d\d|\d{1,3}(?: \d{3}){0,4} 000(?!\d))\+?\(?\d(?:[ ./()-]{0,2}\d){6,14}(?![\w-]|\.\d)/g;
const PHONE_WORDS = [
  String.raw`(?<![\p{L}\d])(?:tél(?:éphone)?(?!\p{L})|tel(?:ephone|efon(?:[aeoiu]m?|szám\p{L}{0,6}|n[íi] [čc][íi]slo)?|éfono|efoon|em[óo]vel)?|phone|mobile?|mobiel|cell(?:ulare)?|celular|móvil|portable|handy|gsm|puh(?:elin)?|tlf|cep|whatsapp|zap|pix|điện thoại|nomor|(?:appel(?:er|ez|le)(?:-\p{L}{2,4})?|joignable) au|call (?:me|him|her|us|them) (?:on|at))`,
  // "Тел" also stands in "родители" and "действительно", and "моб" in "автомобиль".
  String.raw`телефон|${BEGINS}(?:тел(?!\p{L})|телеграм|моб)`,
  "τηλ(?:[έε]φων)?|κινητ|هاتف|جوال|موبايل|رقمي|اتصل بي على|اتصل على|واتساب|تلفن|טלפון|נייד|फ़ोन|फोन|मोबाइल|नंबर|ফোন|মোবাইল|전화|폰|(?:내|제) 번호|電話|携帯|电话|手机|手機|โทร|เบอร์|พร้อมเพย์|ติดต่อ",
].join("|");
const AFTER_PHONE = new RegExp(
  String.raw`(?:${PHONE_WORDS})(?:[^\0-\x7f]{0,8}(?:[ \t][^\0-\x7f]{1,8}){0,3}|\.?[ -]?(?:number|nummer|no|nr))\.?${IS}(?: (?:le|au|para|pra))?["'*\x60 \t:#=]{0,6}$`,
  "iu",
);
const AROUND = 40;

/** The end of a word, and what follows it in its sentence. */
const REST = String.raw`(?!\p{L})[^\d\n.;!?]`;
/** Many say whom to call, and no such word: "Zadzwoń do Anny pod 601 234 567". */
const AFTER_CALL = new RegExp(
  `(?:${[
    String.raw`(?:dzwo[nń]|zavol|${BEGINS}(?:volej|sms|kontakt))\p{L}{0,5}${REST}{1,32}`,
    String.raw`${BEGINS}(?:(?:call|text|phone?|reach)(?:e?d|ing)?|r[aiu]ng|(?:llam|chiam)\p{L}{0,5})${REST}{1,32} (?:at|on|al|på) `,
    `${BEGINS}lig(?:a|ue|ar) (?:para|a)${REST}{1,32}`,
    `${BEGINS}(?:my|mój|moje|mi|meu|mio|mitt?|mijn) (?:number|numer|číslo|número|numero|nummer)${IS}:? `,
  ].join("|")})$`,
  "iu",
);
/** As it is written where no zero is dialled first. A round figure is an amount. */
const WITHOUT_ZERO =
  /^(?!.*000$)(?:\d{3}([ -]?)\d{3}\1\d{3}|\d{3} \d\d \d{3}|\d\d(?: \d\d){3}|3\d\d \d{6,7})$/;

/** "CEP 11010-200" is a place in Brazil. A Turkish "cep" has more digits. */
const POSTAL_CODE = /^\d{5}-?\d{3}$/;
const AFTER_CEP = /(?<!\p{L})cep[ \t:]{0,3}$/iu;

/** In a table, the cell beside "Mobile" may tell how many people came by one, which are no billions. */
const BESIDE_NAME = /[^:\s][ \t]{0,8}\t[ \t]{0,8}$/;
const NO_COUNT = /^(?:[0+(]|(?:\d{10,11}|\d{5} \d{5}|\d{3} \d{4} \d{4})$)/;

function isPhone(before: string, digits: string): boolean {
  if (BEGINS_WITH_DAY.test(digits)) return false;
  if (POSTAL_CODE.test(digits) && AFTER_CEP.test(before)) return false;
  if (BESIDE_NAME.test(before) && !NO_COUNT.test(digits) && !WITHOUT_ZERO.test(digits)) return false;
  return AFTER_PHONE.test(before) || (WITHOUT_ZERO.test(digits) && AFTER_CALL.test(before));
}

/** To a nurse, a CVC is a catheter: "Heparin in the CVC: 1000 units/ml". */
const NO_DOSE = String.raw`(?![ \t]?(?:m[lg]|µg|mcg|mmol|cc|cm|mm|i\.?u|units?|unités?|unidades|einheiten|eenheden)(?!\p{L}))`;

/** What opens something: a secret like a password. */
export const ACCESS_CODES: readonly Detector[] = [
  detector("PIN", findPins),
  detector("Access code", findAccessCodes),
  detector("Access code", findSentCodes),
  detector("Access code", findLockCodes),
  detector("Access code", findCodesInAnswers),
  findsAfter("Card code", "CVV2?|CVC2?", String.raw`\d{3,4}${NO_DOSE}`),
];

export const PERSONAL_NUMBERS: readonly Detector[] = [
  detector("Phone number", function* (text) {
    for (const { 0: match, index } of listMatches(text, PHONE))
      if (
        isPhone(text.slice(Math.max(0, index - AROUND), index), match) &&
        !isMoney(text, [index, index + match.length])
      )
        yield [index, index + match.length];
  }),
  findsAfter("Routing number", "routing|ABA", String.raw`\d{9}`),
  findsAfter("Brokerage account", "brokerage(?: account)?", String.raw`[A-Z]{0,3}\d[\d-]{5,16}`),
  findsAfter(
    "Bank account",
    "account|acct|acc|a/c|kontonummer|konto(?:nr\\.?)?|kto\\.?",
    String.raw`\d(?:-?\d){5,16}`,
    anyOf(
      `hesap no|hesap num|numéro de compte|número de cuenta|numero di conto|número da conta|rekeningnummer|numer konta|číslo účtu|kontonummer
     αριθμός λογαριασμού|номер счета|номер счёта|рахунок|מספר חשבון|חשבון בנק|رقم الحساب|رقم حساب|شماره حساب|खाता संख्या|खाता नंबर|口座番号|银行账号|银行卡号|帳號|账号
     계좌번호|เลขบัญชี|เลขที่บัญชี|số tài khoản|tài khoản ngân hàng|nomor rekening|no rek|norek|普通預金|bankszámlaszám|tilinumero|număr cont|номер рахунку
     αριθμός του λογαριασμού|αρ. λογαριασμού|מספר החשבון|numéro de mon compte|numéro de notre compte|número de mi cuenta|numero del mio conto|numer mojego konta`,
      // In German, "Stk" are pieces: "5 Stk 4004675123456", "Stk EAN 4004675123456". "500.000 stk" sends money.
      String.raw`(?<!(?<![\d.,])\d{1,4}[ \t]?)${BEGINS}(?:stk|số tk)(?=[^\d.]\P{Nd}{0,40}\d{9})(?!\P{Nd}{0,40}(?:(?<!\p{L})(?:ean|gtin|isbn|art)|nr|nummer))`,
    ),
  ),
  detector("Bank account", findBankAccounts),
  findsAfter(
    "Credit card",
    "card number|(?:credit|debit|bank) ?card|kartennummer|kreditkarte",
    String.raw`\d{4}(?:[ -]?\d{4}){3}`,
  ),
  findsAfter("US SSN", "SSN|social security", String.raw`\d{3}-?\d\d-?\d{4}`),
  findsAfter("US EIN", "EIN|tax ID", String.raw`\d\d-?\d{7}`),
  ...ACCESS_CODES,
  findsAfter(
    "Passport",
    "passport|reisepass",
    String.raw`(?=[A-Z\d]{0,8}\d)[A-Z\d]{9}`,
    anyOf(
      `passnummer|passeport|pasaport|passaport|paspoort|paszport|číslo pasu|διαβατηρί|паспорт|דרכון|جواز السفر|جواز سفر|گذرنامه|पासपोर्ट|পাসপোর্ট|旅券番号|パスポート|护照|護照|여권|หนังสือเดินทาง|hộ chiếu|paspor|útlevél|útlevel|pașaport|cestovní pas`,
    ),
    String.raw`(?=[A-Z\d]{0,8}\d)(?:[A-Z]{1,3}[ -]?)?\d(?:[ -]?\d|[A-Z]){5,9}`,
  ),
  findsAfter(
    "Driver license",
    "driv(?:er(?:['’]?s)?|ing) licen[sc]e|f[üu]hrerschein(?:nummer)?",
    String.raw`(?:[A-Z]{0,2}\d[\d-]{4,16}|[A-Z]\d[A-Z\d]{8}\d|[A-Z\d]{5}\d{6}[A-Z\d]{5})`,
    anyOf(`ehliyet|permis de conduire|licencia de conducir|carnet de conducir|patente di guida|carta de condução|rijbewijs|prawo jazdy|prawa jazdy|řidičsk|δίπλωμα οδήγησης|άδεια οδήγησης
     водительск|רישיון נהיגה|رخصة القيادة|رخصة قيادة|گواهینامه|ड्राइविंग लाइसेंस|運転免許|驾驶证|驾照|駕照|운전면허|ใบขับขี่|bằng lái|jogosítvány|permis auto|körkort|kørekort|førerkort|ajokort|nomor sim`),
  ),
  findsAfter("ID number", ID_WORDS, ID_VALUE, OTHER_ID_WORDS),
  findsAfter("ID number", "PESEL", String.raw`\d{11}`, "pesel"),
  detector("ID number", function* (text) {
    for (const { 0: match, index } of listMatches(text, MARKED_ID)) yield [index, index + match.length];
    for (const { 0: match, index } of listMatches(text, BIRTH_NUMBER))
      if (Number(match.replace("/", "")) % 11 === 0) yield [index, index + match.length];
  }),
];
