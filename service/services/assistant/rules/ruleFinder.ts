/**
 * What the rules of an account find in the texts of one turn, and what takes its place. Rules run in their order, and each
 * finds what the ones before it have left. All search the text as it was written: what was found in it holds for the next
 * turn too. Needs neither database nor settings, so that it runs in any thread.
 */
import { joinSpans } from "#common/redaction/pseudonyms.ts";
import type { Action, ActionType, Rule } from "../../artifacts/policy.ts";
import { type FindSpans, lookUp, type Span } from "../../userPatterns.ts";
import {
  createMatcher,
  createMatchingLimit,
  findCertainSecrets,
  findStandIns,
  type Replacement,
  replaceMatches,
} from "./matchers.ts";

const MASK = "[REDACTED]";
const REMOVED = "[This message was kept back by one of the user's rules.]";
/** A search for literal words takes at most their length times the text's. Below this, the watchdog would cost more. */
const WATCHED_WORK = 1_000_000;

export const findAction = ({ actions }: Rule, wanted: ActionType): Action | undefined =>
  actions.find(({ type }) => type === wanted);

/** The matches of which the earlier rules have left something. Both stand in the text's order. */
function findRest(spans: readonly Span[], replaced: readonly Replacement[]): readonly Span[] {
  if (replaced.length === 0) return spans;
  let next = 0;
  return spans
    .toSorted(([a], [b]) => a - b)
    .filter(([start, end]) => {
      while ((replaced[next]?.end ?? Number.POSITIVE_INFINITY) <= start) next++;
      const covering = replaced[next];
      return !covering || covering.start > start || covering.end < end;
    });
}

/**
 * Whether a span lies in one of the placeholders, which stand in the text's order, or cuts one. A detail that was found
 * around one is what the placeholder stands for: `password: "[PASSWORD_1]"`.
 */
function isHidden([start, end]: Span, placeholders: readonly Span[], isDetail: boolean): boolean {
  const isAmid = (at: number, from = 0, to = 0) => from < at && at < to;
  /** The last one that begins before a place. */
  function findBefore(at: number): Span | undefined {
    let [low, high] = [0, placeholders.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((placeholders[middle]?.[0] ?? 0) < at) low = middle + 1;
      else high = middle;
    }
    return placeholders[low - 1];
  }
  const [from = 0, to = 0] = findBefore(end) ?? [];
  return (
    isAmid(start, ...(findBefore(start) ?? [])) ||
    isAmid(end, from, to) ||
    (to > start && (isDetail || (from <= start && end <= to)))
  );
}

export interface FinderOptions {
  /** The web app's own placeholders count as what a blocking rule looks for. */
  readonly readsStandIns: boolean;
  /** The places of the turn's own placeholders, in which no rule may change a letter. */
  findHidden(text: string): readonly Span[];
  /** Counts the time of a long search. */
  takeTime<Result>(search: () => Result): Result;
}

export type RuleFinder = ReturnType<typeof createRuleFinder>;

export function createRuleFinder({ readsStandIns, findHidden, takeTime }: FinderOptions) {
  const withinLimit = createMatchingLimit();
  const matchers = new Map<Rule, FindSpans | undefined>();
  function matcherOf(rule: Rule): FindSpans | undefined {
    if (!matchers.has(rule)) matchers.set(rule, createMatcher(rule.trigger));
    return matchers.get(rule);
  }

  const foundAhead = new Map<Rule, ReadonlyMap<string, readonly Span[]>>();

  function search(rule: Rule, text: string, isAnswer: boolean): readonly Span[] {
    const found = foundAhead.get(rule)?.get(text);
    if (found) return found;
    const findSpans = isAnswer && rule.trigger.type === "secret_block" ? findCertainSecrets : matcherOf(rule);
    const find = () => [...(findSpans?.(text) ?? [])];
    const known = lookUp(find);
    if (known) return known.result;
    const work = text.length * JSON.stringify(rule.trigger).length;
    return rule.trigger.type === "pattern" || work > WATCHED_WORK
      ? takeTime(() => withinLimit(find))
      : find();
  }

  function findMatches(rule: Rule, text: string, isAnswer = false): readonly Span[] {
    const spans = [
      ...search(rule, text, isAnswer),
      ...(readsStandIns && findAction(rule, "block") ? findStandIns(rule.trigger, text) : []),
    ];
    const hidden = spans.length > 0 ? findHidden(text) : [];
    const isDetail = rule.trigger.type === "secret_block" || rule.trigger.type === "pii_block";
    return hidden.length > 0 ? spans.filter((span) => !isHidden(span, hidden, isDetail)) : spans;
  }
  const findInAnswer = (rule: Rule, text: string) => findMatches(rule, text, true);

  /** What the rules replace in the text. Calls `onMatch` for each that matches, until it answers "stop". */
  function applyRules<Given extends Rule>(
    given: readonly Given[],
    text: string,
    onMatch: (rule: Given) => unknown,
    isMasked = (rule: Given) => rule.trigger.type !== "banned_topics",
    find = findMatches,
  ): Replacement[] {
    let replaced: Replacement[] = [];
    for (const rule of given) {
      const spans = findRest(find(rule, text), replaced);
      if (spans.length === 0) continue;
      if (onMatch(rule) === "stop") break;
      const redact = findAction(rule, "redact");
      if (!redact && !(findAction(rule, "block") && isMasked(rule))) continue;
      const by = redact?.value || MASK;
      replaced = joinSpans(
        [...replaced, ...spans.map(([start, end]) => ({ start, end, by }))],
        (first, { end }) => ({ ...first, end }),
      );
    }
    return replaced;
  }

  return {
    /**
     * Searches all texts for all patterns under one watch. One for each would take longer than the searches: a program
     * describes hundreds of its tools' arguments in each request.
     */
    searchAhead(given: readonly Rule[], texts: readonly string[]): void {
      const patterns = given.filter(({ trigger }) => trigger.type === "pattern");
      if (patterns.length === 0) return;
      const searchIn = (rule: Rule) =>
        new Map(texts.map((text) => [text, [...(matcherOf(rule)?.(text) ?? [])]]));
      const searchAll = () => patterns.map((rule) => [rule, searchIn(rule)] as const);
      for (const [rule, found] of takeTime(() => withinLimit(searchAll))) foundAhead.set(rule, found);
    },
    findInAnswer,
    looksAtTexts: (rule: Rule) => matcherOf(rule) !== undefined,
    runAnswerRules: <Given extends Rule>(
      given: readonly Given[],
      text: string,
      onMatch: (rule: Given) => unknown,
    ): string => replaceMatches(text, applyRules(given, text, onMatch, undefined, findInAnswer)),

    /** What rules replace in texts that leave. `act` is called with each that matches, and may refuse the turn. */
    createInputRules: <Given extends Rule>(rules: readonly Given[], act: (rule: Given) => void) => ({
      /** For what the user sends in this turn. It may refuse the turn. */
      checkInput: (text: string): Replacement[] => applyRules(rules, text, act),

      /** For instructions and memories, which refuse nothing: what a rule blocks is masked in them. */
      mask: (text: string): Replacement[] => applyRules(rules, text, () => {}),

      /**
       * For what a tool has read or was called with: the turn goes on without what a rule blocks in it, also without the
       * words of a subject. Nor does a file's word lead the model away from its work.
       */
      maskMaterial: (text: string, isNew: boolean): Replacement[] =>
        applyRules(
          rules,
          text,
          (rule) => {
            if (isNew && !findAction(rule, "block") && !findAction(rule, "redirect")) act(rule);
          },
          () => true,
        ),

      /** The chat keeps a message that was blocked, and sends it along with the next one. */
      maskEarlierMessage(text: string): Replacement[] {
        let isBlocked = false;
        const masked = applyRules(rules, text, (rule) => {
          isBlocked ||= findAction(rule, "block") !== undefined;
        });
        return isBlocked ? [{ start: 0, end: text.length, by: REMOVED, isWhole: true }] : masked;
      },
    }),
  };
}
