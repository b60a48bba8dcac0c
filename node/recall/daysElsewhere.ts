/**
 * The days that a question names in other languages than English. The system knows what they are called; what it does not
 * know is how somebody asks for what was said.
 */
import { foldText } from "#common/foldText.ts";
import { DAY_MS } from "#common/periods.ts";

export interface NamedDays {
  /** Such as "yesterday", in English. */
  readonly ago?: string | undefined;
  /** Sunday is 0. */
  readonly weekday?: number | undefined;
  /** January is 0. */
  readonly month?: number | undefined;
  /** "Last March" is not the one that has just begun. */
  readonly isLast?: boolean;
  readonly year?: number | "last" | undefined;
}

/** How words begin that ask for something said: "gesagt", "gesprochen". In folded letters. */
const ASKS_FOR_PAST = {
  de: "gesagt gefragt gesprochen erzahl besproch geschrieb erwahn geredet unterhalten",
  fr: "dit demand parl racont discut ecrit mentionn",
  es: "dije dijimos dicho pregunt habl cont convers escrib mencion",
  it: "detto chiest parlat raccont scritt discuss",
  pt: "disse dissemos pergunt falamos falei contei convers escrev mencion",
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
  ru: "говорил сказал спрашивал спросил обсуждал рассказ писал",
  uk: "казав казала сказав сказала говорил питав питала обговор розпов писав писала",
  ar: "قلت سالت تحدث تكلم اخبر كتبت ناقش",
  he: "אמרתי שאלתי דיברנו סיפרתי כתבתי",
  hi: "कहा पूछ बात बताय लिखा",
  ko: "말했 말한 물었 물어 얘기 이야기",
  ja: "話 聞い 言っ 尋ね 相談 書い",
  zh: "说 說 问 問 聊 讲 講 谈 談 讨论 討論",
} as const;

/** Here no blanks stand around a name, and months are numbers: "3月". */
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

function listNames(locale: string): Name[] {
  const isBlankless = WITHOUT_BLANKS.has(locale);
  const shortest = DECLINING.has(locale) ? 4 : 5;
  /** "Letzte Woche" is also "in der letzten Woche". */
  const withEndings = (word: string) =>
    word.length < shortest ? `${word}(?!\\p{L})` : `${word.slice(0, -1)}\\p{L}{1,4}(?!\\p{L})`;
  const toPattern = (name: string) => {
    const words = foldText(name)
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
      ? months.format(time)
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
  return names.sort(([one], [other]) => other.source.length - one.source.length);
}

const beginsAt = (locale: string) => (WITHOUT_BLANKS.has(locale) ? "(?<!\\d)" : "(?<!\\p{L})");
const asking = Object.entries(ASKS_FOR_PAST).map(([locale, beginnings]) => ({
  locale,
  asks: new RegExp(`${beginsAt(locale)}(?:${beginnings.replaceAll(" ", "|")})`, "u"),
}));
/** They take a while to read, and few are ever needed. */
const names = new Map<string, readonly Name[]>();

export function findDaysElsewhere(question: string): NamedDays | undefined {
  const text = foldText(question);
  for (const { locale, asks } of asking) {
    if (!asks.test(text)) continue;
    const known = names.get(locale) ?? listNames(locale);
    names.set(locale, known);
    const days = known.find(([name]) => name.test(text))?.[1];
    const [year] = /(?<!\d)(?:19|20)\d\d(?!\d)/.exec(text) ?? [];
    if (days) return { ...days, year: year ? Number(year) : undefined };
  }
  return undefined;
}
