/** An account's policies at work in one turn: what follows from a match, and what becomes of the answer. */
import type { PolicyAction } from "#common/chat/wire.ts";
import { VENDOR_IDS, vendorLabel } from "#common/vendors.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import type { ActionType, Trigger } from "../../artifacts/policy.ts";
import { createHeavyWork } from "../../heavyWork/heavyWork.ts";
import { plainWords } from "../../plainWords.ts";
import { isPicked } from "../audience.ts";
import { createKeys } from "../keys.ts";
import { isFree, type ModelChoice, parsePin } from "../models.ts";
import type { Turn } from "../types.ts";
import { type ActiveRule, createActiveRules } from "./activeRules.ts";
import { createRuleAlerts } from "./alerts.ts";
import { describeBrokenJson } from "./brokenJson.ts";
import { createHeldStream } from "./heldStream.ts";
import { phrasesOf } from "./matchers.ts";
import { findAction, type RuleFinder } from "./ruleFinder.ts";

const DEFAULT_REDIRECT = "Suggest a safe alternative.";
/** No model keeps to more of them at once. */
const MOST_REDIRECTS = 20;
/** What tells somebody of a match, or writes it down. */
const REPORTS: readonly ActionType[] = ["log", "notify_email", "escalate"];
/** Of one owner's rules in a turn. They can name a report ten thousand times, and everybody else waits for each. */
const MOST_REPORTS = 50;

export interface CheckedAnswer {
  /** Redacted; of a blocked answer, the rule's message. */
  readonly text: string;
  readonly isBlocked: boolean;
  /** What the answer must be rewritten to do. */
  readonly redirects: readonly string[];
}

export type TurnPolicies = ReturnType<ReturnType<typeof createPolicies>["open"]>;

/** A block's own message, or what it does. */
function explainBlock(rule: ActiveRule, { purpose }: Turn, effect = "blocks this."): string {
  const { isOwn, policy, teamTitle } = rule;
  const message = findAction(rule, "block")?.value;
  if (isOwn) return message || `Your rule "${policy.name}" ${effect}`;
  const words = `In your team ${teamTitle}, the rule "${policy.name}"${message ? ` says: ${message}` : ` ${effect}`}`;
  // Somebody else's, which can be mailed to a member. In the chat, a number to call or a page to read is what they are for.
  return purpose === "chat" ? words : plainWords(words, { address: teamTitle?.split(" of ").at(-1) ?? "" });
}

const nameRule = ({ policy: { id, name }, isOwn }: ActiveRule) => ({ name, ...(isOwn && { id }) });

/**
 * Where its user has picked nobody, the page names a default. It gives way, as it does where its vendor is blocked, unless it is
 * free: nobody is to pay for what takes its place.
 */
const mustAnswer = (turn: Turn, { vendor, modelId = "" }: ModelChoice): boolean =>
  isPicked(turn) || isFree({ vendor, modelId });

export function createPolicies({ use }: ServiceContext) {
  const heavyWork = use(createHeavyWork);
  const [listActiveRules, { alert, bookBlock }, keys] = [
    use(createActiveRules),
    use(createRuleAlerts),
    use(createKeys),
  ];

  const listRules = ({ appliesPolicies, accountId }: Turn): ActiveRule[] =>
    appliesPolicies === false ? [] : listActiveRules(accountId);

  function open(
    turn: Turn,
    rules: readonly ActiveRule[],
    { findInAnswer, looksAtTexts, runAnswerRules }: RuleFinder,
  ) {
    const answerRules = rules.filter((rule) => rule.phases.includes("post") && looksAtTexts(rule));
    const changingRules = answerRules.filter(({ actions }) =>
      actions.some(({ type }) => ["block", "redact", "redirect"].includes(type)),
    );
    const audits = rules.filter(({ trigger }) => trigger.type === "response_audit");
    const has = (type: Trigger["type"]) => rules.some(({ trigger }) => trigger.type === type);
    const matched = new Set<ActiveRule>();
    /** By the rules' owner. A member's own rules leave those of their team room to report. */
    const reportCounts = new Map<string, number>();
    /** What the model is told before it answers, and by which rules. */
    const [told, redirected] = [new Set<string>(), new Set<ActiveRule>()];

    /** The rule that has blocked the answer. */
    let answerBlocker: ActiveRule | undefined;

    /** A private turn gets the plain wording: the rule's own has not passed the device's search for names. */
    const readRedirect = ({ value }: { value?: string | undefined }) =>
      (turn.privacyMode !== "private" && value) || DEFAULT_REDIRECT;

    /** A rule tells of its match once in a turn. */
    function report(rule: ActiveRule): void {
      if (matched.has(rule)) return;
      const count = reportCounts.get(rule.ownerId) ?? 0;
      const reports = rule.actions.filter(({ type }) => REPORTS.includes(type));
      const told = reports.slice(0, MOST_REPORTS - count);
      reportCounts.set(rule.ownerId, count + told.length);
      for (const action of told) alert(turn, rule, action);
      matched.add(rule);
    }

    function block(rule: ActiveRule, message: string): never {
      bookBlock(turn);
      throw refuse(403, "policy_blocked", message, { blocked_by: nameRule(rule) });
    }

    function actBeforeAnswer(rule: ActiveRule): void {
      report(rule);
      if (findAction(rule, "block")) block(rule, explainBlock(rule, turn));
      const action = findAction(rule, "redirect");
      const redirect = action && readRedirect(action);
      if (!redirect || (told.size === MOST_REDIRECTS && !told.has(redirect))) return;
      told.add(redirect);
      redirected.add(rule);
    }

    return {
      /** For a rule that matches in what leaves. It may refuse the turn. */
      actBeforeAnswer,

      /** Runs a function that applies patterns, so that nobody waits for a slow one. The function may run again. */
      runSearches: <Result>(work: () => Result) => heavyWork.runSearches(turn.accountId, work),

      /** The turn without the vendors that an allowlist leaves out. Refuses when the picked one, or all, are among them. */
      restrictVendors(): Turn {
        let blockedVendors = turn.routing?.blockedVendors ?? [];
        for (const rule of rules) {
          if (rule.trigger.type !== "vendor_allowlist") continue;
          const { vendors } = rule.trigger;
          blockedVendors = [...blockedVendors, ...VENDOR_IDS.filter((vendor) => !vendors.includes(vendor))];
          const reachable = keys.resolve(turn);
          const named = parsePin(turn.pin ?? "", reachable);
          const picked = named && mustAnswer(turn, named) ? named.vendor : undefined;
          const leavesNone =
            reachable.length > 0 && reachable.every(({ vendor }) => blockedVendors.includes(vendor));
          if (!leavesNone && (!picked || vendors.includes(picked))) continue;
          report(rule);
          const names = vendors.map(vendorLabel).join(", ");
          block(rule, explainBlock(rule, turn, `lets only these vendors answer: ${names}.`));
        }
        return blockedVendors.length > 0 ? { ...turn, routing: { ...turn.routing, blockedVendors } } : turn;
      },

      /** It may refuse the turn. */
      checkCost(expectedUsd: number, sumToday: () => number): void {
        for (const rule of rules) {
          const { trigger } = rule;
          if (trigger.type !== "cost_gate" && trigger.type !== "budget_cap") continue;
          const sum = trigger.type === "budget_cap" ? sumToday() + expectedUsd : expectedUsd;
          if (sum > trigger.thresholdUsd) actBeforeAnswer(rule);
        }
      },

      /** Whether vendors shall keep the standing instructions in their cache. */
      cachesInstructions: has("instruction_cache"),

      /** What a rule wants the user to know of a finished answer; empty for nothing. */
      findFaults: (answer: string): string => (has("json_check") ? describeBrokenJson(answer) : ""),

      /** For the model's instructions, as one text: all rules search each that leaves. Empty for nothing. */
      writeRedirects: (): string => [...told].map(describeRedirect).join("\n\n"),

      /** Whether the answer must pass `holdStream` or `checkAnswer` before the user sees any of it. */
      mayChangeAnswer: changingRules.length > 0,

      /** Whether a match could make the whole answer anew, so that none of it may be shown before its end. */
      mayReplaceAnswer: changingRules.some((rule) => findAction(rule, "redirect")),

      /** Shows an answer while it comes. `onBlock` runs when a rule ends it. */
      holdStream(onText: (text: string) => void, onBlock: () => void) {
        const phrases = changingRules.map(({ trigger }) => phrasesOf(trigger));
        const isBlocking = (rule: ActiveRule) => findAction(rule, "block") !== undefined;
        // The whole answer is written anew for a redirect that the model did not know of.
        const isRewriting = (rule: ActiveRule) =>
          findAction(rule, "redirect") !== undefined && !redirected.has(rule);
        const stream = createHeldStream(
          {
            phrases: phrases.flatMap((known) => known ?? []),
            needsSentences: phrases.includes(undefined),
            findSpans: (text) => changingRules.flatMap((rule) => findInAnswer(rule, text)),
            check(text) {
              let ending: ActiveRule | undefined;
              const shown = runAnswerRules(changingRules, text, (rule) => {
                if (isBlocking(rule) || isRewriting(rule)) ending = rule;
                return ending && "stop";
              });
              if (ending && isBlocking(ending)) onBlock();
              return ending ? undefined : shown;
            },
          },
          onText,
        );
        let last = Promise.resolve();
        /** Each piece waits for the one before it, which a thread may still search. */
        function inTurn(step: () => void, isRemembered: boolean): Promise<void> {
          last = last.then(() => heavyWork.runSearches(turn.accountId, step, isRemembered));
          // Whoever does not wait for each piece learns of a failure from `flush`.
          last.catch(() => {});
          return last;
        }
        return {
          push: (piece: string) => inTurn(() => stream.push(piece), false),
          // The whole answer is checked next, which may be the same text.
          flush: () => inTurn(stream.flush, true),
        };
      },

      checkAnswer(answer: string): CheckedAnswer {
        const redirects: string[] = [];
        let blocker: ActiveRule | undefined;
        for (const rule of audits) report(rule);
        const text = runAnswerRules(answerRules, answer, (rule) => {
          report(rule);
          const redirect = findAction(rule, "redirect");
          if (redirect && !redirected.has(rule)) redirects.push(readRedirect(redirect));
          if (findAction(rule, "block")) blocker = rule;
          return blocker && "stop";
        });
        // Several texts of one turn may be blocked; the reports count the turn.
        if (blocker && !answerBlocker) bookBlock(turn);
        answerBlocker ??= blocker;
        return blocker
          ? { text: explainBlock(blocker, turn), isBlocked: true, redirects: [] }
          : { text, isBlocked: false, redirects };
      },

      describeBlocker: () => answerBlocker && { blocked_by: nameRule(answerBlocker) },

      /** For the trace. */
      listActions: (): PolicyAction[] =>
        [...matched].flatMap(({ actions, policy }) =>
          actions.map(({ type }) => ({ action: type, code: policy.slug })),
        ),
      listNames: (): string[] => [...new Set(rules.map(({ policy }) => policy.name))],
    };
  }

  return {
    listRules,
    open,
    /**
     * For the web app, which replaces addresses before a rule could find them. A team's members must not read its owner's
     * phrases, which are often the very secrets. What the page has replaced of them does not leave either.
     */
    listBlockedPhrases: (accountId: string): string[] =>
      listActiveRules(accountId).flatMap((rule) =>
        rule.isOwn &&
        rule.trigger.type === "blocked_phrases" &&
        rule.phases.includes("pre") &&
        findAction(rule, "block")
          ? rule.trigger.phrases
          : [],
      ),
  };
}

/** What the user reads in place of an answer that such a rule keeps back. */
export const WITHHELD = "One of your rules keeps this answer back.";

export const describeRedirect = (redirect: string): string =>
  `One of the user's own rules keeps this subject out. Do not answer it as asked. Instead: ${redirect}`;
