/**
 * The days that a question names in other languages than English. The system knows what they are called; what it does not
 * know is how somebody asks for what was said.
 */
import { foldForSearch } from "#common/foldText.ts";
import { DAY_MS } from "#common/periods.ts";
import { questionTermsOf } from "./words.ts";

export interface NamedDays {
  /** Such as "yesterday", in English. */
  readonly ago?: string | undefined;
  /** Sunday is 0. */
  readonly weekday?: number | undefined;
  /** January is 0. */
  readonly month?: number | undefined;
  /** Of the month. */
  readonly day?: number | undefined;
  /** "Last March" is not the one that has just begun. */
  readonly isLast?: boolean;
  readonly year?: number | "last" | undefined;
}

/**
 * How words begin that ask for something said: "gesagt", "gesprochen". In folded letters. Neither "Escribe un correo para el
 * lunes" nor "请问今天…" does.
 */
const ASKS_FOR_PAST = {
  de: "gesagt gefragt gesprochen erzahlt besproch geschrieb erwahn geredet unterhalten",
  fr: "dit(?!e) demande(?!r|\\sd) parle(?![-r]) raconte(?![-r]) discute ecrit mentionn",
  es: "dije dijimos dicho pregunt(?!as?\\b) habl(?!a(?:me|r)) conte(?!n) contamos contaste contado convers escribi(?!r) mencion",
  it: "detto chiest parlat raccont scritt discuss",
  pt: "disse dissemos pergunt(?!as?\\b) falamos falei contei convers escrev(?:i|eu|emos) mencion",
  nl: "gezegd gevraagd gesproken verteld besproken geschreven gepraat",
  sv: "sagt sade fragade fragat pratade pratat berattade skrev diskuter",
  da: "sagde sagt spurgte talte talt snakkede fortalte skrev",
  nb: "sagt spurte snakket fortalte skrev diskuter",
  fi: "sanoin kysyin puhuimme kerroin kirjoitin",
  pl: "mowil pytal rozmawial powiedzial pisal wspomina",
  cs: "rekl rikal ptal mluvil bavil psal zminil",
  ro: "spus intrebat vorbit povestit scris",
  hu: "mondtam kerdeztem beszeltunk irtam",
  tr: "soyledi sordu konustu anlatti yazdi dedi",
  ru: "говорил сказал спрашивал спросил обсуждал рассказал рассказывал писал",
  uk: "казав казала сказав сказала говорил питав питала обговор розповів розповіла розповідав розповідала писав писала",
  ar: "قلت سالت تحدث تكلم اخبر كتبت ناقش",
  he: "אמרתי שאלתי דיברנו סיפרתי כתבתי",
  hi: "कहा पूछ बात बताय लिखा",
  ko: "말했 말한 물었 물어 얘기 이야기",
  ja: "(?<![電会])話(?!題) 聞い 言っ 尋ね 相談 書い",
  zh: "(?<![小请請])[说說](?!明) (?<![请請])[问問](?![题題]) 聊 讲 講 谈 談 讨论 討論",
} as const;

/** Here no blanks stand around a name, and months are numbers: "3月", in Chinese also "三月". */
const WITHOUT_BLANKS = new Set(["ja", "zh", "ko"]);
/** "W maju" is in "maj", and "в июне" in "июнь". */
const DECLINING = new Set(["pl", "cs", "ru", "uk"]);
const STRETCHES = [
  ["today", 0, "day"],
  ["yesterday", -1, "day"],
  ["this week", 0, "week"],
  ["last week", -1, "week"],
  ["this month", 0, "month"],
  ["last month", -1, "month"],
] as const;
const A_SUNDAY = Date.UTC(2023, 0, 1);

type Name = readonly [RegExp, NamedDays];

function readNames(locale: string): { names: Name[]; lastYear: RegExp } {
  const isBlankless = WITHOUT_BLANKS.has(locale);
  const shortest = DECLINING.has(locale) ? 4 : 5;
  /** "Letzte Woche" is also "in der letzten Woche". */
  const withEndings = (word: string) =>
    word.length < shortest ? `${word}(?!\\p{L})` : `${word.slice(0, -1)}\\p{L}{1,4}(?!\\p{L})`;
  const toPattern = (name: string) => {
    const words = foldForSearch(name)
      .replace(/-feira$/, "")
      .split(" ");
    return new RegExp(beginsAt(locale) + (isBlankless ? words : words.map(withEndings)).join(" "), "u");
  };
  const relative = new Intl.RelativeTimeFormat(locale, { numeric: "auto" });
  const weekdays = new Intl.DateTimeFormat(locale, { weekday: "long", timeZone: "UTC" });
  // Beside a day, a month has the form that it has in a sentence.
  const day = isBlankless ? undefined : "numeric";
  const months = new Intl.DateTimeFormat(locale, { day, month: "long", timeZone: "UTC" });
  const nameMonth = (time: number) =>
    isBlankless
      ? `(?:${months.format(time)}|${new Date(time).getUTCMonth() + 1}月)`
      : months
          .formatToParts(time)
          .flatMap(({ type, value }) => (type === "month" ? value : []))
          .join("");
  const names = [
    ...STRETCHES.map(([ago, count, unit]): Name => [toPattern(relative.format(count, unit)), { ago }]),
    ...Array.from({ length: 7 }, (_, weekday): Name => {
      return [toPattern(weekdays.format(A_SUNDAY + weekday * DAY_MS)), { weekday }];
    }),
    ...Array.from({ length: 12 }, (_, month): Name => {
      return [toPattern(nameMonth(Date.UTC(2023, month, 1))), { month }];
    }),
  ];
  // Romanian has "marți" and "martie".
  names.sort(([one], [other]) => other.source.length - one.source.length);
  return { names, lastYear: toPattern(relative.format(-1, "year")) };
}

export const DAY_OF_MONTH = "(?:[12]\\d|3[01]|0?[1-9])(?!\\d)";
/** "5. Oktober" and "5 de octubre". */
const DAY_BEFORE = new RegExp(`(?<!\\d)(${DAY_OF_MONTH})(?:\\.|er|º)?(?: de)? ?$`, "u");
/** "10月5日" and "október 5-én". */
const DAY_AFTER = new RegExp(`^ ?(${DAY_OF_MONTH})(?=\\p{L}|-)`, "u");
/** "5.10." and "05.10.2025". */
const IN_FIGURES = new RegExp(
  `(?<!\\d|\\.)(${DAY_OF_MONTH})\\. ?(1[0-2]|0?[1-9])\\.(?! ?\\d{1,3}(?!\\d))`,
  "u",
);
const YEAR = /(?<!\d)(?:19|20)\d\d(?!\d)/;
const beginsAt = (locale: string) => (WITHOUT_BLANKS.has(locale) ? "(?<!\\d)" : "(?<!\\p{L})");
const asking = Object.entries(ASKS_FOR_PAST).map(([locale, beginnings]) => ({
  locale,
  asks: new RegExp(
    `${beginsAt(locale)}(?:${beginnings.replaceAll(" ", "|")})${WITHOUT_BLANKS.has(locale) ? "" : "\\p{L}*"}`,
    "u",
  ),
}));
/** They take a while to read, and few are ever needed. */
const known = new Map<string, ReturnType<typeof readNames>>();

/** A date, or the month, weekday or stretch that stands there alone, and its words. */
function findNamed(text: string, names: readonly Name[]): { days: NamedDays; words: string } | undefined {
  const [figures, ofFigures, monthInFigures] = IN_FIGURES.exec(text) ?? [];
  if (figures) return { days: { day: Number(ofFigures), month: Number(monthInFigures) - 1 }, words: figures };
  for (const [pattern, days] of names) {
    const found = pattern.exec(text);
    if (!found) continue;
    const [name] = found;
    if (days.month === undefined) return { days, words: name };
    const [before = "", dayBefore] = DAY_BEFORE.exec(text.slice(0, found.index)) ?? [];
    const [after = "", dayAfter] = DAY_AFTER.exec(text.slice(found.index + name.length)) ?? [];
    const day = dayBefore ?? dayAfter;
    return { days: { ...days, day: day ? Number(day) : undefined }, words: before + name + after };
  }
  return undefined;
}

interface ReadQuestion {
  readonly days: NamedDays;
  readonly rest: string;
}

/** The days, and what else the question says, in folded letters. */
function readQuestion(question: string): ReadQuestion | undefined {
  const text = foldForSearch(question);
  /** The same words ask in several languages, and only one of them may know the month beside the year. */
  let ofYear: ReadQuestion | undefined;
  for (const { locale, asks } of asking) {
    if (!asks.test(text)) continue;
    const { names, lastYear } = known.get(locale) ?? readNames(locale);
    known.set(locale, { names, lastYear });
    const named = findNamed(text, names);
    const [figures] = YEAR.exec(text) ?? [];
    const year = lastYear.test(text) ? "last" : figures ? Number(figures) : undefined;
    if (!named && !year) continue;
    const read: ReadQuestion = {
      days: { ...named?.days, year },
      rest: [named?.words ?? "", lastYear, YEAR, asks].reduce<string>(
        (left, found) => left.replace(found, " "),
        text,
      ),
    };
    if (named) return read;
    ofYear ??= read;
  }
  return ofYear;
}

export const findDaysElsewhere = (question: string): NamedDays | undefined => readQuestion(question)?.days;

/** A word that tells as much may be what the question is about. */
const TELLING = 0.47;
/** Rare words that only ask, as in "Worüber haben wir …" and "Qu'ai-je …", and the rest of "segunda-feira". */
const ASKING = /^(?:worube|hvad|feira|\p{Script=Latin}{1,2})$/u;

/** "Was habe ich dich gestern gefragt?" shares no word with what was said then; a mail for Monday names what it is about. */
export function namesDaysAlone(question: string): boolean {
  const { rest } = readQuestion(question) ?? {};
  return (
    rest !== undefined &&
    ![...questionTermsOf(question)].some(
      ([term, telling]) => telling >= TELLING && rest.includes(term) && !ASKING.test(term),
    )
  );
}
