/**
 * The one form in which words are compared, for every search, for recall and for redaction: "Strasse" is "Straße",
 * "izmir" is "İzmir", "افضل" is "أفضل" and "٣" is "3", also where a file name from a Mac keeps letter and accent apart.
 */

/**
 * Names the present form for whoever stores folded texts: with a new one, they are folded again.
 */
export const FOLDING = "2";

const NOT_ASCII = /[\u0080-\uffff]/;

/**
 * Accents, points and vowel signs that people leave out when they type, and what is invisible. The vowel signs of
 * India's and Thailand's scripts stay: without them, Delhi and lentils would be one word.
 */
const OPTIONAL =
  /[\u0300-\u036f\u0483-\u0487\u0591-\u05bd\u05bf\u05c1\u05c2\u05c4\u05c5\u05c7\u0610-\u061a\u0640\u064b-\u065f\u0670\u06d6-\u06dc\u06df-\u06e8\u06ea-\u06ed\u093c\u00ad\u200c-\u200f\u202a-\u202e\u2060-\u2069\ufeff]|[\ufe00-\ufe0f]/gu;

/** Letters that are written in another way, and do not come apart into a letter and a mark. */
const LETTERS = new Map(
  `ß=ss æ=ae œ=oe ø=o ł=l đ=d ð=d þ=th ħ=h ŧ=t ı=i ς=σ ٱ=ا ى=ي ی=ي ې=ي ک=ك ڪ=ك ة=ه ہ=ه ھ=ه ۀ=ه ە=ه ँ=ं`
    .split(" ")
    .map((pair) => pair.split("=") as [string, string]),
);
const VARIANT = new RegExp(`[${[...LETTERS.keys()].join("")}]`, "gu");
/** "हिन्दी" is "हिंदी": before letters of its own row, a nasal may be written as a point. */
const NASAL = /ङ्(?=[कखगघ])|ञ्(?=[चछजझ])|ण्(?=[टठडढ])|न्(?=[तथदध])|म्(?=[पफबभ])/g;
/** "مسئول" and "رءوس" are "مسؤول" and "رؤوس": countries differ in what bears the hamza before this letter. */
const HAMZA_BEFORE_WAW = /(?:ي\u0654|ء)(?=و)/g;
const FOREIGN_DIGIT = /[^\P{Nd}0-9]/gu;
/**
 * Most texts have none of these letters and digits. To look for the ranges in which they lie takes a tenth of the time, and
 * a search reads years of chats.
 */
const variants = [...LETTERS.keys()].sort();
const MAY_HAVE_VARIANT = new RegExp(`[${variants[0]}-${variants.at(-1)}]`);
const MAY_HAVE_DIGIT = /[\u0660-\u1fff\ua600-\uabff\ud801-\ud83b]/;

const digits = new Map<string, string>();
/** Each script has its ten digits in one row. */
function readDigit(digit: string): string {
  const known = digits.get(digit);
  if (known) return known;
  const code = digit.codePointAt(0) ?? 0;
  let zero = code;
  while (/\p{Nd}/u.test(String.fromCodePoint(zero - 1))) zero--;
  const read = String((code - zero) % 10);
  digits.set(digit, read);
  return read;
}

export function foldText(text: string): string {
  if (!NOT_ASCII.test(text)) return text.toLowerCase();
  let folded = text
    .normalize("NFKD")
    .replace(HAMZA_BEFORE_WAW, "و")
    .replace(OPTIONAL, "")
    .replace(NASAL, "ं")
    .toLowerCase();
  if (MAY_HAVE_VARIANT.test(folded))
    folded = folded.replace(VARIANT, (letter) => LETTERS.get(letter) ?? letter);
  if (MAY_HAVE_DIGIT.test(folded)) folded = folded.replace(FOREIGN_DIGIT, readDigit);
  // One Thai vowel comes apart and does not join again.
  return folded.replaceAll("\u0e4d\u0e32", "\u0e33").normalize("NFC");
}

/** For searches that go by signs as well as words: phones put in some that no keyboard has. */
export const foldForSearch = (text: string) =>
  foldText(text)
    .replace(/[‘’ʻʼ]/g, "'")
    .replace(/[“”„]/g, '"')
    .replace(/[‐–]/g, "-");

const AROUND = /^["¿¡]+|(?<!["?!.,;:。、])["?!.,;:。、]+$/g;

/**
 * What somebody types into a search: as one phrase, and its words. Some put quotes around it, and others ask a whole question.
 */
export function readSearch(typed: string): { phrase: string; words: string[] } {
  const whole = foldForSearch(typed).trim();
  const words = whole.split(/\s+/).flatMap((word) => word.replace(AROUND, "") || []);
  return { phrase: whole.replace(AROUND, "") || whole, words: words.length > 0 || !whole ? words : [whole] };
}

/** Whether a text holds what somebody typed into a search. */
export function createTextFilter(wanted: string): (...texts: readonly string[]) => boolean {
  const folded = foldForSearch(wanted.trim());
  return (...texts) => folded === "" || texts.some((text) => foldForSearch(text).includes(folded));
}

const SIGN = String.raw`[^\P{Nd}0-9]|[\uff0b\uff0d-\uff0f\uff1a\uff1d\uff20-\uff3a\uff3f\uff41-\uff5a\u00a0\u2007\u2009\u202f\u3000\u2010-\u2012\u2212\u00ad\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufeff]`;
const SIGNS = new RegExp(SIGN, "gu");
const LETTER_IN_PARTS = /[\u0300-\u036f\u3099\u309a\u1100-\u1112]/;
/** Slower, so it serves only texts that need it. */
const SIGNS_AND_LETTERS = new RegExp(
  String.raw`${SIGN}|\p{L}[\u0300-\u036f\u3099\u309a]+|[\u1100-\u1112][\u1161-\u1175][\u11a8-\u11c2]?`,
  "gu",
);

function readSign(sign: string): string {
  const code = sign.charCodeAt(0);
  if (code >= 0xff01 && code <= 0xff5e) return String.fromCharCode(code - 0xfee0);
  if (/^\p{Nd}/u.test(sign)) return readDigit(sign);
  if (/^\p{L}/u.test(sign)) return sign.normalize("NFC");
  if (/^\s/.test(sign) && code !== 0xfeff) return " ";
  return /^[\u2010-\u2212]$/.test(sign) && code !== 0x2060 ? "-" : "";
}

export interface PlainReading {
  readonly text: string;
  /** Where a place in it lies in the text as it was written. */
  placeOf(at: number): number;
}

/** Reads a text with other signs in the place of what the pattern finds, which has no groups. */
export function readWith(written: string, pattern: RegExp, read: (found: string) => string): PlainReading {
  let shift = 0;
  const [places, shifts]: [number[], number[]] = [[], []];
  const text = written.replace(pattern, (found, at: number) => {
    const one = read(found);
    if (one.length !== found.length) {
      places.push(at - shift + one.length);
      shift += found.length - one.length;
      shifts.push(shift);
    }
    return one;
  });
  return {
    text,
    placeOf(at) {
      let [low, high] = [0, places.length];
      while (low < high) {
        const middle = (low + high) >> 1;
        if ((places[middle] ?? 0) <= at) low = middle + 1;
        else high = middle;
      }
      return at + (shifts[low - 1] ?? 0);
    },
  };
}

/** The text as written, in capitals and small letters, with digits and signs that every pattern knows. */
export function readPlainly(written: string): PlainReading {
  if (!NOT_ASCII.test(written)) return { text: written, placeOf: (at) => at };
  return readWith(written, LETTER_IN_PARTS.test(written) ? SIGNS_AND_LETTERS : SIGNS, readSign);
}
