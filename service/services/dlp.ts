/**
 * Data-loss prevention: the administrators' one profile, applied to every account's turns once it is saved. Built-in
 * findings and names get pseudonyms, which come back in the answer. Custom findings are replaced for good.
 */
import type { CustomPattern, DlpProfile } from "#common/api/admin/dlp.ts";
import { DETECTORS, type Detector } from "#common/redaction/detectors.ts";
import {
  createPseudonyms,
  joinSpans,
  type Pseudonym,
  type PseudonymMode,
  type PseudonymSpan,
  type Pseudonyms,
  replaceSpans,
} from "#common/redaction/pseudonyms.ts";
import { IP_ADDRESS } from "#common/redaction/strict.ts";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { badRequest, Refusal, refuse } from "../errors.ts";
import { createEncryption } from "./encryption.ts";
import { CUSTOM_DLP_KIND } from "./ledger/calls.ts";
import { createNameFinder } from "./names/nameFinder.ts";
import {
  compilePattern,
  createPatternCheck,
  createSearch,
  createTimeLimit,
  escapeRegExp,
} from "./userPatterns.ts";

export const DEFAULT_DLP_PROFILE: DlpProfile = { tiers: ["regex"], customPatterns: [], customDenylist: [] };

const BUILT_IN = [...DETECTORS.flat(), IP_ADDRESS];
const MASK = "[REDACTED]";
/** For all texts of one turn. */
const TIME_LIMIT_MS = 2_000;
/** The model reads some 20,000 characters in a second, in a thread of its own. */
const NAME_LIMIT_MS = 30_000;

interface CustomRule {
  readonly rule: PseudonymSpan["rule"];
  find(text: string): Iterable<readonly [start: number, end: number]>;
}

function compileCustomPatterns(patterns: readonly CustomPattern[]): CustomRule[] {
  const findPatternProblem = createPatternCheck();
  return patterns.map(({ id, label, pattern }) => {
    const problem = findPatternProblem(pattern);
    if (problem) throw badRequest(`The pattern "${label}" ${problem}`);
    return { rule: { id, label }, find: compilePattern(pattern) };
  });
}

const compileTerm = (term: string): CustomRule => ({
  rule: { id: "deny_list", label: "Deny list" },
  find: createSearch({ source: escapeRegExp(term), flags: "giu", isOwn: true }),
});

const compileRules = ({ customPatterns, customDenylist }: DlpProfile) => [
  ...compileCustomPatterns(customPatterns),
  ...customDenylist.map(compileTerm),
];

const mergeSpans = (spans: readonly PseudonymSpan[]): PseudonymSpan[] =>
  joinSpans(spans, (last, span) => ({
    ...(last.token === MASK ? last : span),
    start: last.start,
    end: span.end,
  }));

const tooSlow = () =>
  refuse(422, "dlp_timeout", "This text took too long to check for protected data, so it was not sent.");

const NAME_GROUPS = [
  { group: "PER", id: "person", label: "Person" },
  { group: "ORG", id: "organization", label: "Organization" },
  { group: "LOC", id: "location", label: "Location" },
];
const noNames = () =>
  refuse(
    503,
    "dlp_unavailable",
    "Names could not be looked for, so nothing was sent. An administrator can switch that off.",
  );

/** Pseudonyms that also hide names, once a text that holds them was read. */
export interface GuardedPseudonyms extends Pseudonyms {
  /** Must have read every text before it is screened. Does nothing while the semantic tier is off. */
  learnNames(listTexts: () => readonly string[]): Promise<void>;
}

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
      for (const { 0: word, index } of text.matchAll(pattern)) yield [index, index + word.length] as const;
    },
  }));
}

function addCustomRules(pseudonyms: Pseudonyms, profile: DlpProfile): Pseudonyms {
  if (!profile.tiers.includes("custom")) return pseudonyms;
  // Compiled anew for each turn: an interrupted search may leave a pattern's caches half written.
  const rules = compileRules(profile);
  const masked = new Map<string, Pseudonym>();
  const withinLimit = createTimeLimit(TIME_LIMIT_MS, tooSlow);

  function spans(text: string): PseudonymSpan[] {
    const masks = withinLimit(() =>
      rules.flatMap(({ rule, find }) =>
        [...find(text)].map(([start, end]) => ({ rule, start, end, token: MASK })),
      ),
    );
    const merged = mergeSpans([...pseudonyms.spans(text), ...masks]);
    for (const { start, end, token } of merged) {
      const value = text.slice(start, end);
      if (token === MASK) masked.set(value, { label: CUSTOM_DLP_KIND, token, value });
    }
    return merged;
  }

  return {
    know: pseudonyms.know,
    spans,
    hide: (text) => replaceSpans(text, spans(text)),
    nameFor: pseudonyms.nameFor,
    reveal: pseudonyms.reveal,
    reserve: pseudonyms.reserve,
    resume: pseudonyms.resume,
    get found() {
      return [...pseudonyms.found, ...masked.values()];
    },
  };
}

export function createDlp({ db, log, use }: ServiceContext) {
  const [encryption, nameFinder] = [use(createEncryption), use(createNameFinder)];
  migrate(db, "dlp", [
    "CREATE TABLE dlp_profile (key INTEGER PRIMARY KEY CHECK (key = 1), profile BLOB NOT NULL) STRICT",
  ]);
  const select = db.prepare<[], Buffer>("SELECT profile FROM dlp_profile").pluck();
  const put = db.prepare("INSERT OR REPLACE INTO dlp_profile VALUES (1, ?)");

  function find(): DlpProfile | undefined {
    const sealed = select.get();
    return sealed && JSON.parse(encryption.decryptShared(sealed));
  }

  /** Takes the place of `createPseudonyms`, and adds the profile's findings to what the account itself hides. */
  function guard(
    profile: DlpProfile | undefined,
    mode: PseudonymMode,
    extraDetectors: readonly Detector[] = [],
  ): GuardedPseudonyms {
    if (!profile)
      return Object.assign(createPseudonyms(mode, extraDetectors), { learnNames: async () => {} });
    const names = new Map<string, string>();
    const detectors = [...BUILT_IN, ...extraDetectors, ...createNameDetectors(names)];
    let remainingMs = NAME_LIMIT_MS;

    async function learnNames(listTexts: () => readonly string[]): Promise<void> {
      if (!profile?.tiers.includes("semantic")) return;
      if (!nameFinder.isAvailable()) throw noNames();
      for (const text of listTexts()) {
        let since = performance.now();
        try {
          for await (const found of nameFinder.find(text)) {
            for (const { group, word } of found) names.set(word, group);
            remainingMs -= performance.now() - since;
            since = performance.now();
            if (remainingMs < 0) throw tooSlow();
          }
        } catch (failure) {
          if (failure instanceof Refusal) throw failure;
          log(`Names could not be looked for: ${failure}`);
          throw noNames();
        }
      }
    }
    return Object.assign(addCustomRules(createPseudonyms(mode, detectors), profile), { learnNames });
  }

  return {
    find,
    /** Refuses patterns that could not be run. The deny list is itself a secret, so the profile is encrypted. */
    save(profile: DlpProfile): void {
      if (profile.tiers.includes("semantic") && !nameFinder.isAvailable())
        throw badRequest("The semantic tier is not available on this service.");
      compileRules(profile);
      put.run(encryption.encryptShared(JSON.stringify(profile)));
    },
    findsNames: nameFinder.isAvailable,
    createPseudonyms: (mode: PseudonymMode, extraDetectors?: readonly Detector[]) =>
      guard(find(), mode, extraDetectors),
    /** What the profile alone finds; before the first save, what the default one would. */
    async preview(text: string): Promise<PseudonymSpan[]> {
      const pseudonyms = guard(find() ?? DEFAULT_DLP_PROFILE, "off");
      await pseudonyms.learnNames(() => [text]);
      return pseudonyms.spans(text);
    },
  };
}
