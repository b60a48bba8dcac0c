/**
 * Numbers that a country or a bank gives a person. They look like any other number, so most count only behind a
 * word that names them; with that word also a mistyped one counts, and no check digit is asked for.
 */
import type { Detector } from "./detectors.ts";

const detector = (label: string, find: Detector["find"]): Detector => ({
  id: label.toLowerCase().replaceAll(" ", "_"),
  label,
  find,
});

const IS = "(?: (?:is|ist|lautet|est|es|è|é|är|er|jest|je|este|on))?";

/** The word, at most a few more such as "number is", and the value. */
const findsAfter = (label: string, words: string, value: string): Detector => {
  const pattern = new RegExp(
    String.raw`(?<![\p{L}\d])(?:${words})(?:[ -](?:number|no\.?|nr\.?|id))?${IS}["' :#=]{1,4}(${value})(?![\p{L}\d])`,
    "dgiu",
  );
  return detector(label, function* (text) {
    for (const { indices } of text.matchAll(pattern)) if (indices?.[1]) yield indices[1];
  });
};

/** By country, in the country's own words. */
const ID_WORDS = [
  "steuer-?id|steueridentifikationsnummer|idnr|sozialversicherungsnummer|svnr|ahv(?:-nummer)?",
  "NHS|national insurance|NINO|SIN|social insurance|TFN|tax file|medicare|PPS",
  "BSN|burgerservicenummer|rijksregisternummer|registre national|num[ée]ro de s[ée]curit[ée] sociale|NIR",
  "codice fiscale|DNI|NIE|NIF|n[úu]mero de contribuinte|CPF|CNPJ|CUIT|CUIL|RUT|CURP|CLABE",
  "PESEL|rodn[ée] [čc][íi]slo|CNP|OIB|AMKA|TCKN|T\\.?C\\.? kimlik",
  "personnummer|f[øo]dselsnummer|CPR(?:-nummer)?|henkil[öo]tunnus|hetu",
  "aadhaar|身份证(?:号码?)?|マイナンバー|주민등록번호",
].join("|");

/** Digits, at most two letters at either end, and the usual signs between them. */
const ID_VALUE = String.raw`[A-Z]{0,2}\d(?:[ ./-]?[A-Z\d]){5,17}`;

/** Their separators alone tell these from other numbers: Brazil's, Switzerland's and Italy's. */
const MARKED_ID =
  /(?<![\w.-])(?:\d{3}\.\d{3}\.\d{3}-\d\d|\d\d\.\d{3}\.\d{3}\/\d{4}-\d\d|756\.\d{4}\.\d{4}\.\d\d|[A-Z]{6}\d\d[A-EHLMPRST]\d\d[A-Z]\d{3}[A-Z])(?![\w-])/g;

/** Some countries dial without a zero in front, and some write no blanks: there a word such as "telephone" tells. */
const PHONE = /(?<![\w+])(?!\d{4}-\d\d-\d\d)\+?\(?\d(?:[ ./()-]{0,2}\d){6,14}(?![\w-]|\.\d)/g;
const PHONE_WORDS = [
  String.raw`(?<![\p{L}\d])(?:tel(?:ephone|efon[aeoi]?|éfono|efoon|éphone)?|phone|mobile?|cell(?:ulare)?|celular|móvil|portable|handy|gsm|puh(?:elin)?|tlf|whatsapp|điện thoại|nomor)`,
  "телефон|тел|моб|τηλέφωνο|κινητό|هاتف|جوال|موبايل|رقمي|تلفن|טלפון|נייד|फ़ोन|फोन|मोबाइल|नंबर|ফোন|মোবাইল|전화|휴대폰|電話|携帯|电话|手机|手機|โทร",
].join("|");
const AFTER_PHONE = new RegExp(
  String.raw`(?:${PHONE_WORDS})(?:[^\0-\x7f]{0,8}|[ -](?:number|no|nr))\.?${IS}["' :#=]{0,4}$`,
  "iu",
);
const AROUND = 40;

export const PERSONAL_NUMBERS: readonly Detector[] = [
  detector("Phone number", function* (text) {
    for (const { 0: match, index } of text.matchAll(PHONE))
      if (AFTER_PHONE.test(text.slice(Math.max(0, index - AROUND), index)))
        yield [index, index + match.length];
  }),
  findsAfter("Routing number", "routing|ABA", String.raw`\d{9}`),
  findsAfter("Brokerage account", "brokerage(?: account)?", String.raw`[A-Z]{0,3}\d[\d-]{5,16}`),
  findsAfter("Bank account", "account|acct|kontonummer|konto", String.raw`\d{6,17}`),
  findsAfter("US EIN", "EIN|tax ID", String.raw`\d\d-?\d{7}`),
  findsAfter("PIN", "PIN(?:[ -]?code)?", String.raw`\d{4,8}`),
  findsAfter("Card code", "CVV2?|CVC2?", String.raw`\d{3,4}`),
  findsAfter("Passport", "passport|reisepass", String.raw`(?=[A-Z\d]{0,8}\d)[A-Z\d]{9}`),
  findsAfter(
    "Driver license",
    "driver(?:['’]?s)? licen[sc]e|f[üu]hrerschein",
    String.raw`[A-Z]{0,2}\d[\d-]{4,16}`,
  ),
  findsAfter("ID number", ID_WORDS, ID_VALUE),
  detector("ID number", function* (text) {
    for (const { 0: match, index } of text.matchAll(MARKED_ID)) yield [index, index + match.length];
  }),
];
