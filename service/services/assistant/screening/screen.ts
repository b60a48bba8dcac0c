/**
 * What makes the texts of one turn fit to leave: the rules and the pseudonyms at work together. Needs neither database nor
 * settings, so that it runs in any thread.
 */

import type { DlpProfile } from "#common/api/admin/dlp.ts";
import type { PseudonymizerPackManifest } from "#common/catalogue/manifest.ts";
import { listMatches } from "#common/listMatches.ts";
import { parseJson } from "#common/normalise.ts";
import { createKnownValues, textBefore } from "#common/redaction/knownValues.ts";
import { mayHoldSecret } from "#common/redaction/namedElsewhere.ts";
import { isPasswordFile } from "#common/redaction/passwordLists.ts";
import {
  type DetectDetails,
  joinSpans,
  PLACEHOLDER,
  type Pseudonym,
  type PseudonymMode,
  type PseudonymState,
  replaceSpans,
} from "#common/redaction/pseudonyms.ts";
import type { Rule } from "../../artifacts/policy.ts";
import { createGuardedPseudonyms } from "../../guardedPseudonyms.ts";
import { createPackDetectors } from "../../privacyPacks/detectors.ts";
import type { Span } from "../../userPatterns.ts";
import { type Replacement, replaceMatches } from "../rules/matchers.ts";
import { createRuleFinder, type FinderOptions } from "../rules/ruleFinder.ts";
import { replaceRuns } from "./unescapedRuns.ts";

/** All that decides what may leave, as plain data. */
export interface ScreenPlan<Given extends Rule = Rule> {
  readonly mode: PseudonymMode;
  readonly profile: DlpProfile | undefined;
  readonly names: ReadonlyMap<string, string>;
  readonly packs: readonly PseudonymizerPackManifest[];
  /** Those that look at what leaves. */
  readonly rules: readonly Given[];
  readonly readsStandIns: boolean;
  /** Whatever hides a detail, its placeholder leads back to it. */
  readonly leadsBack: boolean;
}

export interface ScreenHooks<Given extends Rule = Rule> {
  readonly takeTime: FinderOptions["takeTime"];
  /** Called with a rule that matches. It may refuse the turn. */
  act(rule: Given): void;
  readonly search?: DetectDetails;
}

export interface ScreenState {
  readonly pseudonyms: PseudonymState;
  readonly namedByRules: ReadonlySet<string>;
  readonly parts: ReadonlySet<string>;
}

/** So far into a message an answer stands: "It's Sunflower77!" */
const ANSWER_LENGTH = 200;

/** `postgres://user:password@host`: to a pattern for mail addresses, the end of this looks like one. */
const BEFORE_PASSWORD = /:\/\/[^\s:/@]{0,64}:$/;
const BEFORE_LENGTH = 70;
const HOST = /^@[\w.-]+$/;

/**
 * Leaves the host to read where a rule takes the password in front of it for the beginning of a mail address. `findIn` gives
 * what the rules replace in the host alone, such as a client's name.
 */
function leaveHosts(
  text: string,
  found: readonly Pick<Replacement, "start" | "end">[],
  replacements: readonly Replacement[],
  findIn: (host: string) => readonly Replacement[],
): readonly Replacement[] {
  const starts = new Map(found.map(({ start, end }) => [end, start]));
  return replacements.flatMap((one) => {
    const [name = "", host] = text.slice(one.start, one.end).split(/(?=@)/, 2);
    const at = one.start + name.length;
    const password = starts.get(at);
    if (!host || !HOST.test(host) || password === undefined || password > one.start) return [one];
    if (!BEFORE_PASSWORD.test(text.slice(Math.max(0, password - BEFORE_LENGTH), password))) return [one];
    return findIn(host).map((part) => ({ ...part, start: at + part.start, end: at + part.end }));
  });
}

export type TextScreen = ReturnType<typeof createTextScreen>;

export function createTextScreen<Given extends Rule>(
  { rules, readsStandIns, leadsBack: mustLeadBack, packs, ...plan }: ScreenPlan<Given>,
  { takeTime, act, search }: ScreenHooks<Given>,
) {
  const ofPacks = createPackDetectors(packs, plan.mode, takeTime);
  const pseudonyms = createGuardedPseudonyms({ ...plan, extraDetectors: ofPacks.detectors, search });
  const findHidden = (text: string): Span[] =>
    Array.from(listMatches(text, PLACEHOLDER), ({ 0: token, index }) =>
      pseudonyms.reveal(token) === token ? [] : [[index, index + token.length] as const],
    ).flat();
  const finder = createRuleFinder({ readsStandIns, findHidden, takeTime });
  const input = finder.createInputRules(rules, act);
  const namedByRules = new Set<string>();

  const leadsBack = ({ token, value }: Pick<Pseudonym, "token" | "value">) =>
    pseudonyms.reveal(token) === value;
  const nameBack = (found: Pseudonym): Pseudonym =>
    leadsBack(found) ? found : { ...found, token: pseudonyms.nameFor(found.label, found.value) };
  /** The placeholders of what belongs to a longer value. */
  const parts = new Set<string>();
  /** What takes the place of a value: its placeholder, or several between what the model may have to write differently. */
  const writeBack = ({ label, value, token }: Pseudonym, isInJson = false): string =>
    replaceRuns(value, (run) => {
      // There the model reads what an escape says, and writes that into a file or an answer.
      const read = isInJson ? String(parseJson(`"${run}"`) ?? run) : run;
      if (read === value) return token;
      const part = pseudonyms.nameFor(label, read);
      parts.add(part);
      return part;
    });

  const known = createKnownValues({ takesCodes: !mustLeadBack });
  /** What takes the place of each number that was hidden, however short it is. */
  const numbers = new Map<string, string>();
  let countKnown = 0;
  function learnFound(): void {
    for (; countKnown < pseudonyms.found.length; countKnown++) {
      const found = pseudonyms.found[countKnown];
      if (!found) continue;
      const named = mustLeadBack ? nameBack(found) : found;
      const replacement = mustLeadBack ? writeBack(named) : named.token;
      known.add(named, replacement);
      if (/^\d{3,}$/.test(named.value)) numbers.set(named.value, replacement);
    }
  }
  function screenKnown(text: string): string {
    learnFound();
    return known.hide(text);
  }

  /** A conversation names the same few hosts again and again. */
  const inHosts = new Map<string, readonly Replacement[]>();
  function findInHost(host: string): readonly Replacement[] {
    const known = inHosts.get(host) ?? input.mask(host);
    inHosts.set(host, known);
    return known;
  }

  function hideAll(text: string, replacements: readonly Replacement[]): string {
    const found = pseudonyms.spans(text).map(({ rule, ...span }) => ({ ...span, label: rule.label }));
    const ruled = leaveHosts(text, found, replacements, findInHost).map(({ by, ...span }) => ({
      ...span,
      token: by,
      label: by,
    }));
    const whole = replacements.find(({ isWhole }) => isWhole);
    const joined = joinSpans([...found, ...ruled], (first, { end }) => ({ ...first, end }));
    const isInJson = joined.length > 0 && text.includes("\\u") && parseJson(text) !== undefined;
    const spans = joined.map(({ start, end, token, label }) => {
      const value = text.slice(start, end);
      const named = nameBack({ label, token, value });
      if (named.token !== token) namedByRules.add(named.token);
      return { start, end, token: whole ? named.token : writeBack(named, isInJson) };
    });
    return replaceSpans(text, spans);
  }
  const hide = (text: string, replacements: readonly Replacement[]) =>
    screenKnown(
      mustLeadBack ? hideAll(text, replacements) : pseudonyms.hide(replaceMatches(text, replacements)),
    );

  return {
    pseudonyms,
    finder,
    namedByRules,
    parts,
    leadsBack,
    /** For all texts that will be screened. */
    searchAhead(texts: readonly string[]): void {
      for (const search of [ofPacks.searchAhead, pseudonyms.searchAhead]) search(texts);
      finder.searchAhead(rules, texts);
    },
    checkInput: input.checkInput,
    /** For what the user sends in this turn. It may refuse the turn. */
    screenInput: (text: string) => hide(text, input.checkInput(text)),
    /** For an earlier message, which refuses nothing. */
    screenEarlier: (text: string) => hide(text, input.maskEarlierMessage(text)),
    /** For what a tool has read or was called with, which refuses nothing. */
    screenMaterial: (text: string, isNew: boolean) => hide(text, input.maskMaterial(text, isNew)),
    /** Makes a further text fit to leave. */
    screen: (text: string) => hide(text, input.mask(text)),
    /** Finds what only the message before gives away, as an answer to "What is the password?", for `screenKnown`. */
    learnAnswers(said: readonly string[]): void {
      for (const [at, text] of said.entries()) {
        const answer = text.slice(0, ANSWER_LENGTH);
        if (at > 0 && mayHoldSecret(answer)) pseudonyms.hideBehind(textBefore(said, at), answer);
      }
    },
    /** Finds the passwords of a list that only its file's name gives away, for `screenKnown`. */
    learnListed(fileName: string, text: string): void {
      if (isPasswordFile(fileName)) pseudonyms.hideBehind(`Name: ${fileName}\n`, text);
    },
    /** Hides what was found in another text of the turn, and changes nothing else. */
    screenKnown,
    /**
     * The same for a whole value that a tool was called with. The model has written a placeholder there, and the program brings
     * back the code itself, which elsewhere in its files may be a port or a size.
     */
    screenValue(text: string): string {
      learnFound();
      return numbers.get(text) ?? known.hide(text);
    },
    /** Keeps the placeholders that the user has written apart from the turn's own. */
    reserve: pseudonyms.reserve,

    save: (): ScreenState => ({ pseudonyms: pseudonyms.save(), namedByRules, parts }),
    /** Goes on from what another one has found. */
    load(state: ScreenState): void {
      pseudonyms.load(state.pseudonyms);
      countKnown = 0;
      for (const token of state.namedByRules) namedByRules.add(token);
      for (const token of state.parts) parts.add(token);
    },
  };
}
