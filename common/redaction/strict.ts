/** What only the mode "Strict" hides: details that say little by themselves, and much together. */
import { listMatches } from "../listMatches.ts";
import type { Detector } from "./detectors.ts";
import { findTitledNames } from "./titledNames.ts";

const finds = (
  id: string,
  label: string,
  pattern: RegExp,
  accepts: (match: string) => boolean = () => true,
): Detector => ({
  id,
  label,
  *find(text) {
    for (const { 0: match, index } of listMatches(text, pattern))
      if (accepts(match)) yield [index, index + match.length];
  },
});

/** Eight groups, or fewer around "::". Times, hardware addresses and names in code have colons too. */
function isIpv6(text: string): boolean {
  const halves = text.split("::");
  const groups = text.split(":").filter(Boolean);
  if (
    halves.length > 2 ||
    !groups.every((group) => /^(?:[\da-f]{1,4}|(?:\d{1,3}\.){3}\d{1,3})$/i.test(group))
  )
    return false;
  const length = groups.length + (groups.at(-1)?.includes(".") ? 1 : 0);
  return halves.length === 1 ? length === 8 : length > 1 && length < 8 && /^[\da-f]{3,4}:.*\d/i.test(text);
}

export const IP_ADDRESS: Detector = {
  id: "ip_address",
  label: "IP address",
  *find(text) {
    yield* finds("", "", /\b(?:\d{1,3}\.){3}\d{1,3}\b/g).find(text);
    yield* finds("", "", /(?<![\w:.])[\da-f]{1,4}:[\da-f:.]{1,40}[\da-f](?![\w:])/gi, isIpv6).find(text);
  },
};

const LANGUAGES = ["en", "de", "fr", "es", "it", "pt", "nl", "pl", "cs", "sv", "da", "nb", "fi", "tr"];

/** As they stand beside a day, which changes their ending in some languages; long and short. */
function listMonthNames(): string[] {
  const names = LANGUAGES.flatMap((language) =>
    (["long", "short"] as const).flatMap((month) => {
      const format = new Intl.DateTimeFormat(language, { day: "numeric", month, timeZone: "UTC" });
      return Array.from({ length: 12 }, (_, at) =>
        format
          .formatToParts(Date.UTC(2026, at, 1))
          .flatMap(({ type, value }) => (type === "month" ? value.replace(/\.$/, "") : [])),
      ).flat();
    }),
  ).filter((name) => /^\p{L}{3,}$/u.test(name));
  const capitalized = names.map((name) => name.charAt(0).toUpperCase() + name.slice(1));
  // "you may 5 times": in English a month has a capital.
  return [...new Set([...names, ...capitalized])].filter((name) => name !== "may" && name !== "mar");
}

function createDatePattern(): RegExp {
  // The longest first, or "Mar" would stand for "March".
  const month = `(?:${listMonthNames()
    .sort((a, b) => b.length - a.length)
    .join("|")})`;
  const day = String.raw`(?:0?[1-9]|[12]\d|3[01])`;
  const year = String.raw`(?:\d{4}|['’]?\d\d)`;
  return new RegExp(
    [
      // Which day it is, is no secret, and a model needs it.
      String.raw`(?<![\d.]|Today is \p{L}{6,9},? )${day}(?:st|nd|rd|th|er|\.|º)?(?: de| of)? ${month}(?!\p{L})\.?(?:,? (?:de |del )?${year}(?!\d))?`,
      String.raw`(?<!\p{L})${month}\.? ${day}(?:st|nd|rd|th)?(?:,? \d{4})?(?![\d:.]\d|\d)`,
    ].join("|"),
    "gu",
  );
}

let datePattern: RegExp | undefined;

const NUMERIC_DATE =
  /(?<![\w.:/-]|[Vv]ersion )(?:\d{4}-\d{2}-\d{2}|\d{1,2}([./])\d{1,2}\1\d{4}|(?:0?[1-9]|[12]\d|3[01])([./-])(?:0?[1-9]|[12]\d|3[01])\2\d{2})(?![\w/]|[.-]\d)/g;

/** "13.6.33" is no day behind "macOS", a package's "==" or another name of a program. */
const PROGRAM =
  /(?:\p{Ll}\p{Lu}\p{L}{0,12}|(?<!\p{L})(?:[Nn]ode(?:\.js)?|[Pp]ython|[Pp]ostgres|[Nn]ginx|[Oo]penssl|[Dd]ocker|[Ff]irefox|[Cc]hrome|[Aa]ndroid|[Ll]inux|[Uu]buntu|[Kk]ernel|Java|PHP|Ruby|Windows|Safari)) $|[=~^@]$/u;
const SHORT_WITH_DOTS = /^\d\d?\.\d\d?\.\d\d$/;
const isVersion = (text: string, at: number, match: string) =>
  SHORT_WITH_DOTS.test(match) && PROGRAM.test(text.slice(Math.max(0, at - 20), at));

const DATE: Detector = {
  id: "date",
  label: "Date",
  *find(text) {
    datePattern ??= createDatePattern();
    for (const pattern of [NUMERIC_DATE, datePattern])
      for (const { 0: match, index } of listMatches(text, pattern))
        if (!isVersion(text, index, match)) yield [index, index + match.length];
  },
};

export const STRICT: readonly Detector[] = [
  IP_ADDRESS,
  DATE,
  { id: "name", label: "Name", find: findTitledNames },
  finds("number", "Number", /\b\d{7,}\b/g),
];
