/**
 * What a question about one's own use asks for. Every word of it must be understood: a word that isn't, such as "saved" or
 * "memories", asks for something else, and the sum of all spending would be a wrong answer to it.
 */
import { VENDOR_IDS, vendorLabel } from "#common/vendors.ts";
import { type AskedPeriod, readAskedPeriod } from "./askedPeriod.ts";

export type UsageTopic = "limits" | "models" | "vendors" | "cost" | "tokens" | "calls";

export interface AskedUsage {
  readonly topic: UsageTopic;
  readonly period: AskedPeriod | undefined;
  readonly vendor: string | undefined;
  readonly model: string | undefined;
  readonly project: { readonly id: string; readonly title: string } | undefined;
  /** Of the models, those that cost most and not those that were asked most. */
  readonly byCost: boolean;
}

export interface KnownNames {
  readonly models: readonly string[];
  readonly projects: readonly { readonly id: string; readonly title: string }[];
}

/** The first whose words the question has. */
const TOPICS: readonly (readonly [UsageTopic, RegExp])[] = [
  ["limits", /\b(budgets?|caps?|limits?|left|remaining)\b/],
  ["vendors", /\b(which|what|favou?rite|most)\b.{0,200}\b(vendors?|providers?|compan(y|ies))\b/],
  ["models", /\b(which|favou?rite|most)\b/],
  ["cost", /\b(spen[dt]|spending|costs?|pa(y|id)|bill|expenses|dollars?|money)\b/],
  ["tokens", /\btokens?\b/],
  ["calls", /\b(calls?|requests?|usage|used?)\b/],
];

const TOPIC_WORDS =
  /\b(budgets?|caps?|limits?|vendors?|providers?|company|companies|spen[dt]|spending|costs?|pay|paid|bill|expenses|dollars?|money|tokens?|calls?|requests?|usage|used?|models?|ais?|favou?rite|expensive)\b/g;
const LIMIT_WORDS =
  /\b(hit|reach(ed)?|exceed(ed)?|over|under|near|close|left|remaining|stand|where|still)\b/g;
const SMALL_WORDS =
  /\b(how|what|whats|which|much|many|most|was|is|are|were|did|do|have|has|had|i|am|im|ive|make|made|my|mine|me|we|a|an|the|of|on|for|to|with|from|in|at|by|it|s|so|please|tell|show|total|all|corvane|up|been|got|and|or|about)\b/g;

const NUMBERS = "zero one two three four five six seven eight nine ten eleven twelve".split(" ");
/** "GPT-6.1 Sol" is the model gpt-6.1-sol, and "two weeks" are 2. */
const simplify = (text: string) =>
  text
    .toLowerCase()
    .replace(/['’]/g, "")
    .replace(/[-._/]+/g, " ")
    .replace(/\b[a-z]+\b/g, (word) => String(NUMBERS.indexOf(word) < 0 ? word : NUMBERS.indexOf(word)))
    .trim();

const VENDOR_BY_NAME: ReadonlyMap<string, string> = new Map([
  // "Together" is more often a plain word than a vendor.
  ...VENDOR_IDS.filter((id) => id !== "together").flatMap((id) => [
    [id, id] as const,
    [simplify(vendorLabel(id)), id] as const,
  ]),
  ...Object.entries({ claude: "anthropic", chatgpt: "openai", gpt: "openai", gemini: "google", grok: "xai" }),
]);

const escapePattern = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
/** The longest of the names that stand in the text as whole words. */
const findName = (text: string, names: Iterable<string>): string | undefined =>
  [...names]
    .filter((name) => name && new RegExp(`(?<![\\w.-])${escapePattern(name)}(?![\\w-])`).test(text))
    .sort((one, other) => other.length - one.length)[0];

/** Undefined when something in the question is not understood. */
export function readAskedUsage(question: string, known: KnownNames, now: number): AskedUsage | undefined {
  let rest = simplify(question);
  const take = (name: string | undefined, ...around: string[]) => {
    if (name)
      rest = rest.replace(new RegExp(`${around[0] ?? ""}${escapePattern(name)}${around[1] ?? ""}`), " ");
    return name;
  };
  const title = take(
    findName(
      rest,
      known.projects.map(({ title }) => simplify(title)),
    ),
    "(?:project )?",
    "(?: project)?",
  );
  const period = readAskedPeriod(rest, now);
  rest = period?.rest ?? rest;
  const model = take(findName(rest, known.models.map(simplify)));
  const vendor = model ? undefined : take(findName(rest, VENDOR_BY_NAME.keys()));
  const topic = TOPICS.find(([, words]) => words.test(rest))?.[0];
  const isLimit = topic === "limits";
  // No budget is asked for by vendor or for a time that has passed.
  if (!topic || (isLimit && (vendor || model || title))) return undefined;
  // "What does Claude cost?" asks for a price, and "What does it cost me?" for what was paid.
  const isMine = /\b(i|me|my|we)\b/.test(rest);
  const unknown = rest
    .replace(isMine ? /\bdoes\b/ : /$^/, " ")
    .replace(TOPIC_WORDS, " ")
    .replace(isLimit ? LIMIT_WORDS : /$^/, " ")
    .replace(SMALL_WORDS, " ");
  if (/[\p{L}\p{N}]/u.test(unknown)) return undefined;
  return {
    ...{ topic, period },
    model: known.models.find((name) => simplify(name) === model),
    vendor: vendor && VENDOR_BY_NAME.get(vendor),
    project: known.projects.find((project) => simplify(project.title) === title),
    byCost: /cost|spen|expensive|paid|money/.test(rest),
  };
}
