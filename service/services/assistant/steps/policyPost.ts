/** The step "policy_post": makes what the models wrote fit for the user. Every text of a model passes `present`. */

import { modelOf } from "#node/models/askModels.ts";
import { type TurnAnswer, wrapInTag } from "#node/models/chatModes.ts";
import { mapVerificationTexts } from "#node/models/verify.ts";
import type { ServiceContext } from "../../../context.ts";
import { describeRedirect, type TurnPolicies, WITHHELD } from "../rules/policies.ts";
import type { StepResult } from "../types.ts";
import { createGenerate, listRewriteRules, type RoutedTurn } from "./generate.ts";

export interface Presented extends StepResult {
  readonly answer: TurnAnswer;
  /** The rule that has stopped the answer itself. One that only stops a voice on the way leaves the answer whole. */
  readonly blocker: ReturnType<TurnPolicies["describeBlocker"]>;
}

/** Makes a model's text fit for the user. */
export type Show = (text: string) => string;

const REWRITE_TASK =
  "Rewrite the answer so that it follows the rules. Keep its language and its placeholders in square brackets, and reply with the new text alone.";

export function createPolicyPost({ use }: ServiceContext) {
  const generate = use(createGenerate);

  /** Placeholders that the page has made itself, such as [PERSON_001], stay as they are. */
  const check = ({ screened }: RoutedTurn, text: string) =>
    screened.policies.checkAnswer(screened.reveal(text));
  const checkWhole = (routed: RoutedTurn, text: string) =>
    routed.screened.policies.runSearches(() => check(routed, text));

  /** What a rule finds wrong with a text stands under it, where every surface shows it. */
  function addFaults({ screened }: RoutedTurn, text: string): string {
    const faults = screened.policies.findFaults(text);
    return faults ? `${text.trimEnd()}\n\n${faults}` : text;
  }

  /** Builds what the user sees of texts that all pass `show`. After a slow search in a thread, `build` runs again. */
  function present<Result>(routed: RoutedTurn, build: (show: Show) => Result): Promise<Result> {
    function show(text: string): string {
      const checked = check(routed, text);
      return checked.redirects.length > 0 ? WITHHELD : addFaults(routed, checked.text);
    }
    return routed.screened.policies.runSearches(() => build(show));
  }

  /** One more call, to the answer's author. Undefined when it fails or is cut off. */
  async function rewrite(routed: RoutedTurn, answer: TurnAnswer, rules: readonly string[]) {
    const { candidates, fallbacks } = routed.route;
    const author =
      [...candidates, ...fallbacks].find((candidate) => modelOf(candidate).vendor === answer.vendor) ??
      candidates[0];
    const task = [
      REWRITE_TASK,
      wrapInTag("rules", await routed.screened.hide(rules.join("\n\n"))),
      // A rubric weighs the answer against what was asked.
      wrapInTag("question", routed.screened.prompt),
      wrapInTag("answer", answer.content),
    ].join("\n\n");
    const { result } = await generate.runPanel(routed, ({ ask, attempt }) =>
      attempt(() => ask("Rewrite", author, task, { alone: true, last: true })),
    );
    return result && !result.cut ? result.text : undefined;
  }

  async function presentAnswer(routed: RoutedTurn, answer: TurnAnswer) {
    const { text, isBlocked, redirects } = await checkWhole(routed, answer.content);
    if (isBlocked) return { content: text, detail: "blocked by a rule", isReplaced: true };
    const rules = [...listRewriteRules(routed), ...redirects.map(describeRedirect)];
    if (rules.length === 0) {
      const isRedacted = text !== routed.screened.reveal(answer.content);
      return {
        content: text,
        detail: isRedacted
          ? "redacted by a rule"
          : text === answer.content
            ? undefined
            : "hidden details restored",
      };
    }
    const rewritten = await rewrite(routed, answer, rules);
    if (rewritten === undefined)
      return {
        content: redirects.length > 0 ? WITHHELD : text,
        detail: "the rewrite failed",
        isReplaced: redirects.length > 0,
      };
    return {
      content: (await checkWhole(routed, rewritten)).text,
      detail: "rewritten to follow your rules",
      isReplaced: true,
    };
  }

  return {
    present,

    async run(routed: RoutedTurn, answer: TurnAnswer): Promise<Presented> {
      const { content: checked, detail, isReplaced } = await presentAnswer(routed, answer);
      const blocker = routed.screened.policies.describeBlocker();
      const content = addFaults(routed, checked);
      // A comparison is shown answer by answer, which must not bring back what a rule has replaced.
      const voices = isReplaced && answer.mode === "compare" ? [] : answer.contributions;
      const shown = await present(routed, (show) => ({
        contributions: voices.map((given) => ({ ...given, text: show(given.text) })),
        ...(answer.verification && { verification: mapVerificationTexts(answer.verification, show) }),
      }));
      return {
        answer: {
          ...answer,
          content,
          ...shown,
        },
        blocker,
        trace: detail ? { detail } : { status: "skipped", detail: "nothing to change" },
      };
    },
  };
}
