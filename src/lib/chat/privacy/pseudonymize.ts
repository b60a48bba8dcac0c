/** Replaces personal data in a text before it leaves the browser, and puts it back into the answer. */
import { runNer, runNerIfLoaded } from "./ner.ts";
import { detectPiiByPattern, type NamedEntity } from "./piiPatterns.ts";
import { assignPlaceholders, formatPlaceholder, PLACEHOLDER, replaceEntities } from "./placeholders.ts";

/** From placeholder to the text that it replaced. */
export type ReversalMap = Map<string, string>;

export interface Pseudonymized {
  readonly pseudonymized: string;
  readonly reversalMap: ReversalMap;
}

export interface PseudonymizeOptions {
  /** Waits for the entity model, and fails without it. Otherwise the patterns serve until it is there. */
  readonly failClosed?: boolean;
  /** Texts that the user chose to send unredacted. */
  readonly excludedWords?: ReadonlySet<string> | undefined;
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
  ["API_KEY", "ENTITY"],
  ["SSN", "ENTITY"],
]);

const WELL_KNOWN_ORGS = new Set(
  `google microsoft amazon apple meta openai anthropic nvidia tesla netflix twitter x facebook github gitlab
   cloudflare vercel heroku stripe twilio slack notion figma linear jira confluence`.split(/\s+/),
);

export const shouldPseudonymize = ({ entity_group, word }: NamedEntity): boolean =>
  entity_group === "ORG"
    ? !WELL_KNOWN_ORGS.has(word.replace(/^##/, "").toLowerCase())
    : PSEUDONYM_GROUPS.has(entity_group);

/** Only grows while the page lives, so that the reversal maps of all turns can be merged. */
let placeholderCount = 0;

const makePlaceholder = (group: string): string =>
  formatPlaceholder(PSEUDONYM_GROUPS.get(group) ?? "ENTITY", ++placeholderCount);

export async function pseudonymizePrompt(
  text: string,
  { failClosed = false, excludedWords }: PseudonymizeOptions = {},
): Promise<Pseudonymized> {
  const named = failClosed
    ? await runNer(text).catch((error: unknown) => Promise.reject(new PrivacyRedactionError(error)))
    : await runNerIfLoaded(text).catch(() => []);
  return replaceFindings(text, named, excludedWords);
}

/** Without the entity model, which would take minutes for a long conversation. */
export const pseudonymizeByPattern = (text: string, excludedWords?: ReadonlySet<string>): Pseudonymized =>
  replaceFindings(text, [], excludedWords);

function replaceFindings(
  text: string,
  named: readonly NamedEntity[],
  excludedWords?: ReadonlySet<string>,
): Pseudonymized {
  const entities = mergeEntities(text, named.filter(shouldPseudonymize), detectPiiByPattern(text)).filter(
    ({ word }) => word.trim() && !excludedWords?.has(word),
  );
  const placeholders = assignPlaceholders(entities, makePlaceholder);
  return {
    pseudonymized: replaceEntities(text, entities, placeholders),
    reversalMap: new Map([...placeholders].map(([word, placeholder]) => [placeholder, word])),
  };
}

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

/** The local step of private mode: it succeeds with the entity model, or throws a `PrivacyRedactionError`. */
export async function redactLocallyFailClosed(
  text: string,
  { excludedWords }: Pick<PseudonymizeOptions, "excludedWords"> = {},
): Promise<Pseudonymized> {
  try {
    return await pseudonymizePrompt(text, { failClosed: true, excludedWords });
  } catch (error) {
    throw error instanceof PrivacyRedactionError ? error : new PrivacyRedactionError(error);
  }
}

/** One pass with a function, because an original may hold "$&" or look like a placeholder itself. */
export const restorePseudonyms = (text: string, reversalMap?: ReadonlyMap<string, string> | null): string =>
  reversalMap?.size ? text.replace(PLACEHOLDER, (found) => reversalMap.get(found) ?? found) : text;
