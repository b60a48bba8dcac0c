/**
 * Pseudonyms with what the administrators' profile adds to them. Needs neither database nor settings, so that it runs in any
 * thread.
 */

import type { CustomPattern, DlpProfile } from "#common/api/admin/dlp.ts";
import { listMatches } from "#common/listMatches.ts";
import { DETECTORS, type Detector } from "#common/redaction/detectors.ts";
import {
  createPseudonyms,
  type DetectDetails,
  joinSpans,
  type PseudonymMode,
  type PseudonymSpan,
  type Pseudonyms,
  replaceSpans,
} from "#common/redaction/pseudonyms.ts";
import { IP_ADDRESS } from "#common/redaction/strict.ts";
import { escapeRegExp } from "#common/text.ts";
import { badRequest, refuse } from "../errors.ts";
import {
  compilePattern,
  createPatternCheck,
  createSearch,
  createTimeLimit,
  writeLetters,
} from "./userPatterns.ts";
import { comparable, inAllReadings } from "./userSearch.ts";

/** The kind under which findings of the administrator's own patterns and deny list are booked. */
export const CUSTOM_DLP_KIND = "Custom DLP rule";

const BUILT_IN = [...DETECTORS.flat(), IP_ADDRESS];
const MASK = "[REDACTED]";
/** For all texts of one turn. */
const TIME_LIMIT_MS = 2_000;

interface CustomRule {
  readonly rule: PseudonymSpan["rule"];
  find(text: string): Iterable<readonly [start: number, end: number]>;
}

function compileCustomPatterns(patterns: readonly CustomPattern[]): CustomRule[] {
  const findPatternProblem = createPatternCheck();
  return patterns.map(({ id, label, pattern }) => {
    const problem = findPatternProblem(pattern);
    if (problem) throw badRequest(`The pattern "${label}" ${problem}`);
    return { rule: { id, label }, find: inAllReadings(compilePattern(pattern.normalize("NFC"))) };
  });
}

const compileTerm = (term: string): CustomRule => ({
  rule: { id: "deny_list", label: "Deny list" },
  find: inAllReadings(createSearch({ source: writeLetters(term), flags: "giu", isOwn: true })),
});

export const compileRules = ({ customPatterns, customDenylist }: DlpProfile) => [
  ...compileCustomPatterns(customPatterns),
  ...customDenylist.map(comparable).filter(Boolean).map(compileTerm),
];

const mergeSpans = (spans: readonly PseudonymSpan[]): PseudonymSpan[] =>
  joinSpans(spans, (last, span) => ({
    ...(last.token === MASK ? last : span),
    start: last.start,
    end: span.end,
  }));

export const tooSlow = () =>
  refuse(422, "dlp_timeout", "This text took too long to check for protected data, so it was not sent.");

const NAME_GROUPS = [
  { group: "PER", id: "person", label: "Person" },
  { group: "ORG", id: "organization", label: "Organization" },
  { group: "LOC", id: "location", label: "Location" },
];
/** Finds the learned words wherever they stand alone, the longest first. */
function createNameDetectors(words: ReadonlyMap<string, string>): Detector[] {
  return NAME_GROUPS.map(({ group, id, label }) => ({
    id,
    label,
    *find(text) {
      const wanted = [...words].flatMap(([word, its]) => (its === group && text.includes(word) ? word : []));
      if (wanted.length === 0) return;
      const longestFirst = wanted.sort((a, b) => b.length - a.length).map(escapeRegExp);
      const pattern = new RegExp(`(?<![\\p{L}\\p{N}])(?:${longestFirst.join("|")})(?![\\p{L}\\p{N}])`, "gu");
      for (const { 0: word, index } of listMatches(text, pattern))
        yield [index, index + word.length] as const;
    },
  }));
}

export interface GuardedPseudonyms extends Pseudonyms {
  /** Under one watch: one for each message of a long conversation takes longer than the searches. */
  searchAhead(texts: readonly string[]): void;
}

function addCustomRules(pseudonyms: Pseudonyms, profile: DlpProfile): GuardedPseudonyms {
  if (!profile.tiers.includes("custom")) return { ...pseudonyms, searchAhead: () => {} };
  // Compiled anew for each turn: an interrupted search may leave a pattern's caches half written.
  const rules = compileRules(profile);
  const withinLimit = createTimeLimit(TIME_LIMIT_MS, tooSlow);

  const search = (text: string): PseudonymSpan[] =>
    rules.flatMap(({ rule, find }) =>
      [...find(text)].map(([start, end]) => ({ rule, start, end, token: MASK })),
    );
  const foundAhead = new Map<string, PseudonymSpan[]>();

  function spans(text: string): PseudonymSpan[] {
    const masks = foundAhead.get(text) ?? withinLimit(() => search(text));
    const merged = mergeSpans([...pseudonyms.spans(text), ...masks]);
    for (const { start, end, token } of merged) {
      if (token === MASK)
        pseudonyms.countGone({ label: CUSTOM_DLP_KIND, token, value: text.slice(start, end) });
    }
    return merged;
  }

  return {
    ...pseudonyms,
    spans,
    hide: (text) => replaceSpans(text, spans(text)),
    searchAhead(texts) {
      withinLimit(() => {
        for (const text of new Set(texts)) foundAhead.set(text, search(text));
      });
    },
  };
}

export interface GuardOptions {
  readonly mode: PseudonymMode;
  readonly profile: DlpProfile | undefined;
  /** Words that name somebody or something, with their group. The map may grow. */
  readonly names: ReadonlyMap<string, string>;
  /** Those of the account's privacy packs. */
  readonly extraDetectors: readonly Detector[];
  readonly search?: DetectDetails | undefined;
}

/** Takes the place of `createPseudonyms`, and adds the profile's findings to what the account itself hides. */
export function createGuardedPseudonyms(options: GuardOptions): GuardedPseudonyms {
  const { mode, profile, names, extraDetectors, search } = options;
  if (!profile) return { ...createPseudonyms(mode, extraDetectors, search), searchAhead: () => {} };
  const detectors = [...BUILT_IN, ...extraDetectors, ...createNameDetectors(names)];
  return addCustomRules(createPseudonyms(mode, detectors, search), profile);
}
