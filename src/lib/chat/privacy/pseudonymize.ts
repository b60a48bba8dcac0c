/**
 * Replaces personal data in a text before it leaves the browser, and puts it back into the answer. Names of people,
 * places and firms are replaced in private mode alone: a model can't plan a trip to "[LOC_001]".
 */
import { listMatches } from "#common/listMatches.ts";
import { isWellKnown, type NamedEntity } from "#common/redaction/names/namedEntity.ts";
import { replacePlaceholders } from "#common/redaction/writtenPlaceholders.ts";
import { fetchCode } from "../../lazyPage.ts";
import { runNer } from "./ner.ts";
import type { detectPiiByPattern } from "./piiPatterns.ts";
import { assignPlaceholders, formatPlaceholder, patternOf, replaceEntities } from "./placeholders.ts";

/** From placeholder to the text that it replaced. */
export type ReversalMap = Map<string, string>;

export interface Pseudonymized {
  readonly pseudonymized: string;
  readonly reversalMap: ReversalMap;
}

export interface PseudonymizeOptions {
  /** Texts that the user chose to send unredacted. */
  readonly excludedWords?: ReadonlySet<string> | undefined;
  /**
   * The conversation's, which grows with each text: a word keeps its placeholder, or the model would take one firm
   * for two.
   */
  readonly reversalMap?: ReversalMap;
  /** The texts that go along as they are, such as an attached table. Asked for only where it matters. */
  readonly listOpenTexts?: (() => readonly string[]) | undefined;
  /** What the text belongs to, where the same one comes again. */
  readonly owner?: object | undefined;
}

export class PrivacyRedactionError extends Error {
  readonly code = "PRIVACY_REDACTION_FAILED";
  constructor(cause: unknown) {
    super("Local privacy redaction failed. Your message was NOT sent to protect your data.", { cause });
  }
}

/** The groups that are replaced, with the label of their placeholders. */
const PSEUDONYM_GROUPS = new Map([
  ["PER", "PERSON"],
  ["ORG", "ORG"],
  ["LOC", "LOC"],
  ["EMAIL", "EMAIL"],
  ["PHONE", "PHONE"],
  ["SSN", "SSN"],
  ["CARD", "CARD"],
  ["NUMBER", "NUMBER"],
  ["ENTITY", "ENTITY"],
]);

/** What the service leaves as it is in an attached text. */
const OPEN_GROUPS = ["EMAIL", "PHONE", "SSN", "CARD", "NUMBER"];

export const shouldPseudonymize = (entity: NamedEntity): boolean =>
  PSEUDONYM_GROUPS.has(entity.entity_group) && !isWellKnown(entity);

/** Only grows while the page lives, so that no placeholder ever stands for two words. */
let placeholderCount = 0;

const labelOf = (group: string) => PSEUDONYM_GROUPS.get(group) ?? "ENTITY";

const invert = (reversalMap: ReadonlyMap<string, string> = new Map()) =>
  new Map(Array.from(reversalMap, ([placeholder, word]) => [word, placeholder]));

let detectByPattern: typeof detectPiiByPattern | undefined;

/** The patterns are a tenth of the chat's code: it shows without them, and no text leaves before they have come. */
export async function fetchPatterns(): Promise<void> {
  detectByPattern ??= (await fetchCode(() => import("./piiPatterns.ts"))).detectPiiByPattern;
}

const NAME_PLACEHOLDER = /^\[(?:PERSON|ORG|LOC)_/;
/** The model takes a shorter word for a name by mistake too often to hide it everywhere. */
const SHORTEST_NAME = 3;

/**
 * Names that were found elsewhere in the text, or earlier in the conversation: alone in a question or in a table's row, the
 * model often misses them.
 */
function findNamesAgain(
  text: string,
  names: readonly NamedEntity[],
  reversalMap: ReversalMap = new Map(),
): NamedEntity[] {
  const groups = new Map<string, string>();
  for (const [placeholder, word] of reversalMap)
    if (NAME_PLACEHOLDER.test(placeholder)) groups.set(word, "PER");
  for (const { word, entity_group } of names) groups.set(word, entity_group);
  const words = [...groups.keys()].filter((word) => word.length >= SHORTEST_NAME);
  if (words.length === 0) return [];
  return Array.from(listMatches(text, patternOf(words)), ({ 0: word, index }) => ({
    ...{ word, entity_group: groups.get(word) ?? "PER" },
    ...{ start: index, end: index + word.length },
  }));
}

/** Names stay where `named` is undefined, as outside private mode. */
function findEntities(
  text: string,
  named: readonly NamedEntity[] | undefined,
  reversalMap?: ReversalMap,
  owner?: object,
): NamedEntity[] {
  const names = named?.filter(shouldPseudonymize);
  return mergeEntities(
    text,
    names ? [...names, ...findNamesAgain(text, names, reversalMap)] : [],
    detectByPattern?.(text, reversalMap, owner) ?? [],
  ).filter(({ word }) => word.trim());
}

/**
 * What stays as it is typed: what the user lets through, and an address or a number that stands in a text which goes along,
 * such as a bank's list. No model finds "[EMAIL_001]" there. A secret is hidden in that text too.
 */
function createOpenTest({ excludedWords, listOpenTexts }: PseudonymizeOptions) {
  let texts: readonly string[] | undefined;
  return ({ word, entity_group }: NamedEntity): boolean => {
    if (excludedWords?.has(word)) return true;
    if (!listOpenTexts || !OPEN_GROUPS.includes(entity_group)) return false;
    texts ??= listOpenTexts().map((text) => text.toLowerCase());
    return texts.some((text) => text.includes(word.toLowerCase()));
  };
}

/** Fails closed. `findNames` tells the names in the text; undefined where names stay. */
async function replaceFindings(
  text: string,
  findNames: () => Promise<readonly NamedEntity[] | undefined>,
  { reversalMap = new Map(), owner, ...letThrough }: PseudonymizeOptions,
): Promise<Pseudonymized> {
  const [named] = await Promise.all([findNames(), fetchPatterns()]).catch((error: unknown) => {
    throw new PrivacyRedactionError(error);
  });
  // Finds and remembers in one go from here: texts of one turn pass at the same time, and share their placeholders.
  const isOpen = createOpenTest(letThrough);
  const entities = findEntities(text, named, reversalMap, owner).filter((entity) => !isOpen(entity));
  const placeholders = assignPlaceholders(entities, invert(reversalMap), (group) =>
    formatPlaceholder(labelOf(group), ++placeholderCount),
  );
  for (const [word, placeholder] of placeholders) reversalMap.set(placeholder, word);
  return { pseudonymized: replaceEntities(text, entities, placeholders), reversalMap };
}

/** What has a form of its own, such as an address or a key. This is all that the modes beside private replace. */
export const pseudonymizeByPattern = (text: string, options: PseudonymizeOptions = {}) =>
  replaceFindings(text, async () => undefined, options);

/** The local step of private mode: it succeeds with the entity model, or throws a `PrivacyRedactionError`. */
export const redactLocallyFailClosed = (text: string, options: PseudonymizeOptions = {}) =>
  replaceFindings(text, () => runNer(text), options);

/**
 * A pattern's finding that overlaps a named entity becomes part of it. Dropping the finding would send the rest of
 * "john.doe@firm.example" or of a key in clear, as soon as the model takes a piece of it for a name.
 */
function mergeEntities(
  text: string,
  named: readonly NamedEntity[],
  byPattern: readonly NamedEntity[],
): NamedEntity[] {
  const isNamed = new Set(named);
  const merged: NamedEntity[] = [];
  for (const entity of [...named, ...byPattern].sort((a, b) => a.start - b.start)) {
    const last = merged.at(-1);
    if (!last || last.end <= entity.start) {
      merged.push(entity);
      continue;
    }
    const end = Math.max(last.end, entity.end);
    const { entity_group } = isNamed.has(entity) ? entity : last;
    merged[merged.length - 1] = { entity_group, start: last.start, end, word: text.slice(last.start, end) };
  }
  return merged;
}

export interface RedactionPill {
  readonly original: string;
  readonly token: string;
  /** The user chose to send it unredacted. */
  readonly bypassed: boolean;
}

export interface RedactionPreview {
  readonly redacted: string;
  readonly pills: readonly RedactionPill[];
}

/**
 * What a text will look like once it is sent, with the very placeholders that it will get. Nothing is remembered. Before
 * `fetchPatterns` it finds names only.
 */
export function previewRedaction(
  text: string,
  { reversalMap, ...letThrough }: PseudonymizeOptions = {},
  named?: readonly NamedEntity[],
): RedactionPreview {
  const entities = findEntities(text, named, reversalMap);
  const isOpen = createOpenTest(letThrough);
  const sent = entities.filter((entity) => !isOpen(entity));
  const known = invert(reversalMap);
  let count = placeholderCount;
  const make = (group: string) => formatPlaceholder(labelOf(group), ++count);
  const placeholders = assignPlaceholders(sent, known, make);
  return {
    redacted: replaceEntities(text, sent, placeholders),
    // What an attached text gives away has none: a press on it would let it through without that text too.
    pills: entities
      .filter((entity) => letThrough.excludedWords?.has(entity.word) || !isOpen(entity))
      .map(({ word }) => ({
        original: word,
        token: placeholders.get(word) ?? "",
        bypassed: letThrough.excludedWords?.has(word) ?? false,
      })),
  };
}

/** In one pass, because an original may look like a placeholder itself. */
export const restorePseudonyms = (text: string, reversalMap?: ReadonlyMap<string, string> | null): string =>
  reversalMap?.size ? replacePlaceholders(text, (token) => reversalMap.get(token)) : text;
