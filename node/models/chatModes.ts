/**
 * One turn of a conversation, answered in the way its mode says: by one model, by several side by side, or by
 * several that advise, argue, criticise or check each other.
 */

import type { CutReason } from "#common/chat/cutNotes.ts";
import { isLocalVendor } from "#common/vendors.ts";
import type { ChatMode, VerifyLevel } from "#common/vocabulary.ts";
import type { VendorAnswer } from "../vendors/call.ts";
import { keepReadable } from "../vendors/readableMessages.ts";
import type { WebSource } from "../vendors/sources.ts";
import { withCutNote } from "../vendors/stopReasons.ts";
import {
  type AnsweredCall,
  type Candidate,
  type Contribution,
  createQuestions,
  modelOf,
  type PanelAnswer,
  type QuestionOptions,
  type Questions,
  type Stage,
} from "./askModels.ts";
import { BETWEEN_ANSWERS, ownAnswerIn, quoteAnswer } from "./sideBySide.ts";
import { type Verification, verifyAnswer } from "./verify.ts";
import { wrapInTag } from "./wrapInTag.ts";

export { wrapInTag };

/** A way to answer; "auto" has become one of them before any model is asked. */
export type RunMode = Exclude<ChatMode, "auto">;

export interface TurnQuestion extends QuestionOptions {
  readonly prompt: string;
  readonly mode: RunMode;
  /** Who may answer in place of the preferred one when a single answer is wanted and it gives none. */
  readonly fallbacks?: readonly Candidate[];
  readonly verifyLevel?: VerifyLevel;
}

export interface TurnAnswer {
  readonly content: string;
  /** Set when `content` is not the whole answer. Whoever shows it must say so, see `withCutNote`. */
  readonly cut?: CutReason;
  readonly vendor: string;
  readonly modelId: string;
  readonly mode: RunMode;
  readonly calls: readonly AnsweredCall[];
  readonly latencyMs: number;
  readonly stages: readonly Stage[];
  /** What each model wrote on the way. */
  readonly contributions: readonly Contribution[];
  readonly sources: readonly WebSource[];
  /** Several were to answer, and what came is one model's answer that no other has added to or checked. */
  readonly isOneModels?: boolean;
  readonly verification?: Verification;
}

type Run = Questions & { readonly fallbacks: readonly Candidate[] };
type Conducted = VendorAnswer & Pick<TurnAnswer, "isOneModels">;
type Conduct = (
  run: Run,
  prompt: string,
  candidates: readonly [Candidate, ...Candidate[]],
) => Promise<Conducted>;

const alone = (answer: VendorAnswer): Conducted => ({ ...answer, isOneModels: true });

/** Whoever has not written `answer`, so that it is a second model that looks at it. Its author, where that is alone. */
function othersThan({ vendor, modelId }: VendorAnswer, candidates: readonly Candidate[]) {
  const isAuthor = (candidate: Candidate) =>
    candidate.modelId === modelId && candidate.connection.vendor === vendor;
  const others = candidates.filter((candidate) => !isAuthor(candidate));
  const authors = candidates.filter(isAuthor);
  return { authors, others: others.length > 0 ? others : authors };
}

/** Without their authors' names, so that no model favours its own. */
export const numberAnswers = (answers: readonly VendorAnswer[]): string =>
  answers.map((answer, at) => wrapInTag(`answer-${at + 1}`, withCutNote(answer))).join("\n\n");

export const COMBINE_ADVICE =
  "Several advisers answered the question independently. Give the best single answer. Keep what they agree on, and say plainly where they disagree and which side is better founded.";

function sideBySide(first: VendorAnswer, panel: readonly PanelAnswer[]): VendorAnswer {
  const { cut: _, ...whole } = first;
  return { ...whole, text: panel.map(quoteAnswer).join(BETWEEN_ANSWERS) };
}

/** Several answer on their own; the preferred model makes one answer of them. */
const combine =
  (label: string, task: string): Conduct =>
  async (run, prompt, candidates) => {
    const { panel, answers } = await run.askAll(label, prompt);
    if (answers.length === 1) return alone(answers[0]);
    const given = numberAnswers(answers);
    const combined = await run.attempt(() =>
      run.askFirst("Combine", candidates, `${wrapInTag("question", prompt)}\n\n${given}\n\n${task}`, {
        final: true,
      }),
    );
    return combined ?? sideBySide(answers[0], panel);
  };

const CONDUCTS: Record<RunMode, Conduct> = {
  single: (run, prompt, [preferred]) =>
    run.askFirst("Answer", [preferred, ...run.fallbacks], prompt, { final: true }),

  async compare(run, prompt) {
    // Whoever reads along sees each answer once it and those before it are there. Failures alone are no answer.
    let waiting = "";
    let hasAnswer = false;
    const { panel, answers } = await run.askAll("Answer", prompt, undefined, (member, at) => {
      waiting += (at > 0 ? BETWEEN_ANSWERS : "") + quoteAnswer(member);
      hasAnswer ||= member.answer !== undefined;
      if (!hasAnswer) return;
      run.write(waiting);
      waiting = "";
    });
    return sideBySide(answers[0], panel);
  },

  council: combine("Advise", COMBINE_ADVICE),

  ensemble: combine(
    "Draft",
    "These are independent drafts of one answer. Merge them into one: keep every correct point once, drop what only one draft claims without a reason, and do not mention the drafts.",
  ),

  async debate(run, prompt, candidates) {
    const position = await run.askFirst("Propose", candidates, prompt, { last: false });
    const { authors, others } = othersThan(position, candidates);
    const proposed = `${wrapInTag("question", prompt)}\n\n${wrapInTag("answer", withCutNote(position))}`;
    const objection = await run.attempt(() =>
      run.askFirst(
        "Object",
        others,
        `${proposed}\n\nArgue against this answer. Name its strongest errors, gaps and counter-arguments.`,
        { last: false },
      ),
    );
    if (!objection) return alone(position);
    const debate = `${proposed}\n\n${wrapInTag("objections", objection.text)}`;
    const reply = await run.attempt(() =>
      run.askFirst(
        "Reply",
        authors,
        `${debate}\n\nReply to the objections. Concede what is right and defend what holds.`,
        { last: false },
      ),
    );
    const judgement = await run.attempt(() =>
      run.askFirst(
        "Judge",
        // Best one who has taken no side.
        [...othersThan(objection, others).others, ...authors, ...others],
        `${debate}\n\n${wrapInTag("reply", reply?.text ?? "")}\n\nJudge this debate: give the conclusion as the answer to the question, then the arguments that decided it.`,
        { final: true },
      ),
    );
    return judgement ?? alone(position);
  },

  async drift(run, prompt, candidates) {
    const draft = await run.askFirst("Draft", candidates, prompt, { last: false });
    const { authors, others } = othersThan(draft, candidates);
    const drafted = `${wrapInTag("question", prompt)}\n\n${wrapInTag("draft", withCutNote(draft))}`;
    const critique = await run.attempt(() =>
      run.askFirst(
        "Critique",
        others,
        `${drafted}\n\nCriticise this draft: errors, gaps, unclear passages. List only what should change.`,
        { last: false },
      ),
    );
    if (!critique) return alone(draft);
    const refined = await run.attempt(() =>
      run.askFirst(
        "Refine",
        authors,
        `${drafted}\n\n${wrapInTag("critique", critique.text)}\n\nWrite the final answer to the question. Use the critique where it is right, and mention neither draft nor critique.`,
        { final: true },
      ),
    );
    return refined ?? alone(draft);
  },

  async pipeline(run, prompt, [planner, worker = planner, checker = planner]) {
    const question = wrapInTag("question", prompt);
    const { text: plan } = await run.askFirst(
      "Plan",
      [planner, worker],
      `${question}\n\nPlan how to answer this well: at most seven short steps. Do not answer yet.`,
    );
    const result = await run.askFirst(
      "Carry out",
      [worker, planner],
      `${question}\n\n${wrapInTag("plan", plan)}\n\nAnswer the question by following the plan. Give only the answer.`,
    );
    const checked = await run.attempt(() =>
      run.ask(
        "Check",
        checker,
        `${question}\n\n${wrapInTag("answer", withCutNote(result))}\n\nCheck this answer against the question and correct what is wrong or missing. Give only the corrected answer.`,
        { final: true },
      ),
    );
    return checked ?? alone(result);
  },
};

/** Fails only when no model gave anything that could stand as the answer, with that model's coded error. */
export async function conductTurn(turn: TurnQuestion): Promise<TurnAnswer> {
  const [preferred, ...others] = turn.candidates;
  if (!preferred) throw new Error("A turn needs at least one model.");
  const { mode } = turn;
  // Who compares again wants to hear from each model what it thinks itself.
  const withOwnAnswers = (candidate: Candidate) =>
    turn.messages.map((message) =>
      message.role === "assistant"
        ? { ...message, content: ownAnswerIn(message.content, candidate) }
        : message,
    );
  const earlierFor = (candidate: Candidate) =>
    keepReadable(modelOf(candidate), mode === "compare" ? withOwnAnswers(candidate) : turn.messages, {
      texts: [turn.system ?? "", turn.material ?? "", turn.prompt],
      maxTokens: turn.maxTokens,
    });
  const run = {
    ...createQuestions(turn, earlierFor),
    fallbacks: turn.fallbacks ?? [],
  };
  const started = performance.now();
  const answer = await CONDUCTS[mode](run, turn.prompt, [preferred, ...others]);
  const contributions = [...run.contributions];
  const isOneModels =
    mode !== "single" &&
    (answer.isOneModels ||
      new Set(contributions.map(({ vendor, modelId }) => `${vendor}:${modelId}`)).size < 2);
  // What a model on this computer has answered alone is reviewed here, too.
  const reviewers =
    mode === "single" && isLocalVendor(answer.vendor)
      ? [...turn.candidates, ...run.fallbacks].filter(({ connection }) => isLocalVendor(connection.vendor))
      : turn.candidates;
  // A model is a poor judge of its own answer, so the author reviews only when there is nobody else.
  const reviewer = reviewers.find(({ modelId }) => modelId !== answer.modelId) ?? reviewers[0] ?? preferred;
  const verification = await verifyAnswer({
    level: turn.verifyLevel ?? "off",
    question: turn.prompt,
    answer: answer.text,
    given: `${turn.system ?? ""}\n${turn.material ?? ""}`,
    async review(text) {
      // Whoever knows no date takes the one that follows from "next week" for an error, and nobody can check a sum without
      // the table that was added up.
      const material = turn.material && wrapInTag("context", turn.material);
      const told = [turn.day, material, text].filter(Boolean).join("\n\n");
      return (await run.ask("Verify", reviewer, told, { last: true, alone: true })).text;
    },
  });
  return {
    content: answer.text,
    ...(answer.cut && { cut: answer.cut }),
    vendor: answer.vendor,
    modelId: answer.modelId,
    mode,
    calls: run.calls,
    stages: run.stages,
    contributions,
    sources: answer.sources,
    ...(isOneModels && { isOneModels }),
    ...(verification && { verification }),
    latencyMs: Math.round(performance.now() - started),
  };
}
