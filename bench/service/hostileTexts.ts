/**
 * Texts that make a search slow: each repeats a beginning that a regular expression follows for long, and in vain. They are
 * made from the expression itself, so that a new one brings its own.
 */
import { type AST, RegExpParser } from "@eslint-community/regexpp";

/** Repeated until the text is long enough. `first` stands once before, and `last` once behind. */
export interface HostileText {
  readonly first?: string;
  readonly unit: string;
  readonly last?: string;
}

/** The engine leaves out the beginnings of a Latin text that can't match. One other sign, and it tries them all. */
const WIDE = "\n語";

export const writeHostile = ({ first = "", unit, last = "" }: HostileText, length: number): string =>
  first + unit.repeat(Math.ceil(length / unit.length)) + last + WIDE;

/** What a set of signs is tried with, besides what it names. */
const SIGNS = Array.from(" a0A\t\n.-_/'\"<=:@éя語\u0301\u00ad");
/** Whatever has matched so far doesn't go on. */
const END = "\n\0";
/** More alternatives than these begin no differently. */
const MOST_WAYS = 24;

/** Signs that the element takes. */
function signsOf(element: AST.Element, flags: AST.Flags): string[] {
  if (element.type === "Character") return [String.fromCodePoint(element.value)];
  const flagged = flags.unicodeSets ? "v" : flags.unicode ? "u" : "";
  const fits = new RegExp(
    `^${element.raw}$`,
    `${flagged}${flags.ignoreCase ? "i" : ""}${flags.dotAll ? "s" : ""}`,
  );
  const named = element.type === "CharacterClass" ? Array.from(element.raw.replace(/\\./g, "")) : [];
  return [...new Set([...SIGNS, ...named])].filter((sign) => fits.test(sign)).slice(0, 3);
}

/** Beginnings of what fits: `done` holds whole ones, and `begun` all that lead there. */
function extend(
  done: readonly string[],
  element: AST.Element,
  flags: AST.Flags,
  found: HostileText[],
): readonly string[] {
  const withEach = (ends: readonly string[]) =>
    done.flatMap((start) => ends.map((end) => start + end)).slice(0, MOST_WAYS);
  switch (element.type) {
    case "Character":
    case "CharacterSet":
    case "CharacterClass":
    case "ExpressionCharacterClass":
      return withEach(signsOf(element, flags).slice(0, done.length > 4 ? 1 : 3));
    case "Group":
    case "CapturingGroup":
      return element.alternatives
        .flatMap((way) => walk(done.slice(0, 2), way, flags, found))
        .slice(0, MOST_WAYS);
    case "Quantifier": {
      const inner = element.element;
      const signs =
        inner.type === "Group" || inner.type === "CapturingGroup"
          ? extend([""], inner, flags, []).slice(0, 4)
          : inner.type === "Assertion"
            ? []
            : signsOf(inner as AST.Element, flags);
      if (element.max > 20)
        for (const unit of signs.filter(Boolean))
          for (const first of done.slice(0, 2)) found.push({ first, unit, last: END });
      const once = extend(done, inner as AST.Element, flags, found);
      const times = Math.min(element.min, 100);
      const whole = times > 1 ? withEach(signs.slice(0, 1).map((sign) => sign.repeat(times))) : once;
      return element.min === 0 ? [...done.slice(0, 3), ...whole].slice(0, MOST_WAYS) : whole;
    }
    case "Assertion":
      if (element.kind === "lookahead" || element.kind === "lookbehind")
        for (const way of element.alternatives) walk([""], way, flags, found);
      return done;
    default:
      return done;
  }
}

function walk(
  starts: readonly string[],
  { elements }: AST.Alternative,
  flags: AST.Flags,
  found: HostileText[],
): readonly string[] {
  let done = starts;
  for (const [at, element] of elements.entries()) {
    done = extend(done, element, flags, found);
    // Within a word nothing can be followed for long.
    if (elements[at + 1]?.type === "Character") continue;
    for (const unit of done.slice(0, 2)) if (unit) found.push({ unit }, { unit: `${unit} ` });
  }
  return done;
}

/** Hostile texts for one expression. */
export function listHostile({ source, flags }: Pick<RegExp, "source" | "flags">): HostileText[] {
  const found: HostileText[] = [];
  const parsed = new RegExpParser({ ecmaVersion: 2025 }).parseLiteral(`/${source}/${flags}`);
  for (const way of parsed.pattern.alternatives) walk([""], way, parsed.flags, found);
  return [...new Map(found.map((text) => [JSON.stringify(text), text])).values()];
}

/** The processor's time, which other programs hardly change. In milliseconds. */
function timeOf(work: () => unknown): number {
  const started = process.cpuUsage();
  work();
  const { user, system } = process.cpuUsage(started);
  return (user + system) / 1_000;
}

/** One after the other, since a text of thirty signs can keep a bad expression busy for ever. */
const LENGTHS = [30, 240, 1_920, 15_360, 61_440];
const GROWTH = 8;
/**
 * Eight times the text takes eight times the time, and 64 times where it grows with the square. Clearing the memory takes
 * its share of long texts alone.
 */
const MOST_GROWTH = 4 * GROWTH;
/** Less can't be told from chance. */
const TELLING_MS = 20;

/** How many times longer the work takes for eight times the text, where that is too much. */
export function findGrowth(
  work: (text: string) => unknown,
  hostile: HostileText,
  longest = LENGTHS.at(-1) ?? 0,
): number | undefined {
  for (const length of LENGTHS.filter((one) => one <= longest)) {
    const [short, long] = [writeHostile(hostile, length / GROWTH), writeHostile(hostile, length)];
    let growth = Number.POSITIVE_INFINITY;
    // A busy machine slows one of them now and then, and an expression is compiled once, but neither happens each time.
    for (let round = 0; round < 8 && growth > MOST_GROWTH; round++) {
      const longMs = timeOf(() => work(long));
      // Many times, since one is too short to be measured.
      const repeatShort = () => {
        for (let time = 0; time < GROWTH; time++) work(short);
      };
      growth =
        longMs < TELLING_MS ? 0 : Math.min(growth, (longMs * GROWTH) / Math.max(timeOf(repeatShort), 0.1));
    }
    if (growth > MOST_GROWTH) return growth;
  }
  return undefined;
}
