/**
 * One turn of a conversation, answered in the way its mode says: by one model, by several side by side, or by
 * several that advise, argue, criticise or check each other.
 */
import type { ChatMode } from "../../common/vocabulary.ts";
import {
  type AnsweredCall,
  createQuestions,
  type Member,
  nameOf,
  type QuestionOptions,
  type Questions,
  type Stage,
} from "./questions.ts";

export interface Turn extends QuestionOptions {
  readonly prompt: string;
  readonly mode: ChatMode;
  /** Who may answer in place of the preferred one when a single answer is wanted and it gives none. */
  readonly fallbacks?: readonly Member[];
}

export interface TurnAnswer {
  readonly content: string;
  readonly vendor: string;
  readonly modelId: string;
  /** The mode that ran; never "auto". */
  readonly mode: ChatMode;
  /**
   * The calls that brought an answer, in the order they finished, those of intermediate stages
   * included. Failed ones show up only in the stages.
   */
  readonly calls: readonly AnsweredCall[];
  readonly latencyMs: number;
  readonly stages: readonly Stage[];
}

const DECISION =
  /\b(should (i|we)|pros and cons|trade-?offs?|which (one )?is (better|best)|decide between)\b/i;
const LONG_TASK = 1_500;

/** Several models are worth their price for a decision, a draft with a second look for a long task. */
function modeFor(prompt: string, members: readonly Member[]): Exclude<ChatMode, "auto"> {
  // Tested before the length, so a 2,000-character prompt with "should we" goes to council when
  // there are two members. With one member it goes to drift, as a council needs several.
  if (members.length > 1 && DECISION.test(prompt)) return "council";
  return prompt.length > LONG_TASK ? "drift" : "single";
}

type Run = Questions & { readonly fallbacks: readonly Member[] };
/**
 * The tuple guarantees a first member, to which the roles below fall back when fewer members are
 * given.
 */
type Conduct = (run: Run, prompt: string, members: readonly [Member, ...Member[]]) => Promise<string>;

const part = (tag: string, text: string) => `<${tag}>\n${text}\n</${tag}>`;
const sideBySide = (answers: readonly { member: Member; text: string }[]) =>
  answers.map(({ member, text }) => `## ${nameOf(member)}\n\n${text}`).join("\n\n");

/** Several answer on their own; the preferred model makes one answer of them. */
const combine =
  (label: string, task: string): Conduct =>
  async (run, prompt, members) => {
    const answers = await run.askAll(label, prompt);
    const [only] = answers;
    // With nothing to merge, a second call is saved. This text was not streamed, as askAll does
    // not pass the final flag that lets onText through.
    if (answers.length === 1 && only) return only.text;
    // Numbered by place among the answers that came, without model names: if the first of three
    // members fails, the second one's text becomes answer-1.
    const given = answers.map(({ text }, at) => part(`answer-${at + 1}`, text)).join("\n\n");
    // If no candidate manages the merge, the separate answers stand under their headings. The
    // candidates are all members, also those who failed before or stood beyond the panel.
    return run.improve(sideBySide(answers), () =>
      run.askFirst("Combine", members, `${part("question", prompt)}\n\n${given}\n\n${task}`, true),
    );
  };

const CONDUCTS: Record<Exclude<ChatMode, "auto">, Conduct> = {
  // The fallbacks are used in this mode alone. askFirst tries them in order, but stops once a
  // piece of text has been passed on.
  single: async (run, prompt, [preferred]) =>
    (await run.askFirst("Answer", [preferred, ...run.fallbacks], prompt, true)).text,

  compare: async (run, prompt) => sideBySide(await run.askAll("Answer", prompt)),

  council: combine(
    "Advise",
    "Several advisers answered the question independently. Give the best single answer. Keep what they agree on, and say plainly where they disagree and which side is better founded.",
  ),

  ensemble: combine(
    "Draft",
    "These are independent drafts of one answer. Merge them into one: keep every correct point once, drop what only one draft claims without a reason, and do not mention the drafts.",
  ),

  // With two members the first one also judges; a lone member plays all three parts.
  async debate(run, prompt, [first, second = first, judge = first]) {
    const question = part("question", prompt);
    // Not wrapped in improve, since there is no text yet to fall back on: if both fail, the turn
    // fails.
    const { text: position } = await run.askFirst("Propose", [first, second], prompt);
    // On failure improve gives back the text handed in here, which the check below takes as no
    // objection, so the position becomes the answer.
    const objection = await run.improve("", () =>
      run.ask(
        "Object",
        second,
        `${question}\n\n${part("answer", position)}\n\nArgue against this answer. Name its strongest errors, gaps and counter-arguments.`,
      ),
    );
    if (objection === "") return position;
    const debate = `${question}\n\n${part("answer", position)}\n\n${part("objections", objection)}`;
    // A failed reply does not end the debate; the judge still has the position and the objections.
    const reply = await run.improve("", () =>
      run.ask(
        "Reply",
        first,
        `${debate}\n\nReply to the objections. Concede what is right and defend what holds.`,
      ),
    );
    // The first member steps in for a failing judge, and the position stands if that fails too.
    return run.improve(position, () =>
      run.askFirst(
        "Judge",
        [judge, first],
        `${debate}\n\n${part("reply", reply)}\n\nJudge this debate: give the conclusion as the answer to the question, then the arguments that decided it.`,
        true,
      ),
    );
  },

  async drift(run, prompt, [writer, critic = writer]) {
    const question = part("question", prompt);
    const { text: draft } = await run.askFirst("Draft", [writer, critic], prompt);
    const critique = await run.improve("", () =>
      run.ask(
        "Critique",
        critic,
        `${question}\n\n${part("draft", draft)}\n\nCriticise this draft: errors, gaps, unclear passages. List only what should change.`,
      ),
    );
    if (critique === "") return draft;
    // The final flag also marks this call as the last, so it may use all the time left instead of
    // a share of it.
    return run.improve(draft, () =>
      run.ask(
        "Refine",
        writer,
        `${question}\n\n${part("draft", draft)}\n\n${part("critique", critique)}\n\nWrite the final answer to the question. Use the critique where it is right, and mention neither draft nor critique.`,
        { final: true },
      ),
    );
  },

  async pipeline(run, prompt, [planner, worker = planner, checker = planner]) {
    const question = part("question", prompt);
    // The worker plans if the planner fails. Without a plan from either, the turn fails.
    const { text: plan } = await run.askFirst(
      "Plan",
      [planner, worker],
      `${question}\n\nPlan how to answer this well: at most seven short steps. Do not answer yet.`,
    );
    const { text: result } = await run.askFirst(
      "Carry out",
      [worker, planner],
      `${question}\n\n${part("plan", plan)}\n\nAnswer the question by following the plan. Give only the answer.`,
    );
    // A failed check leaves the unchecked result as the answer.
    return run.improve(result, () =>
      run.ask(
        "Check",
        checker,
        `${question}\n\n${part("answer", result)}\n\nCheck this answer against the question and correct what is wrong or missing. Give only the corrected answer.`,
        { final: true },
      ),
    );
  },
};

/** Fails only when no model gave anything that could stand as the answer, with that model's coded error. */
export async function conductTurn(turn: Turn): Promise<TurnAnswer> {
  const [preferred, ...others] = turn.members;
  if (!preferred) throw new Error("A turn needs at least one model.");
  const mode = turn.mode === "auto" ? modeFor(turn.prompt, turn.members) : turn.mode;
  // The copy shares the calls and stages arrays with the functions of createQuestions, so what
  // those push later is seen here.
  const run = { ...createQuestions(turn), fallbacks: turn.fallbacks ?? [] };
  const started = performance.now();
  const content = await CONDUCTS[mode](run, turn.prompt, [preferred, ...others]);
  const { calls, stages } = run;
  // Read after the conduct has run, because the author changes with each answer. In single mode it
  // can be a fallback instead of the preferred member.
  const { vendor, modelId } = run.author() ?? { vendor: preferred.connection.vendor, ...preferred };
  return {
    content,
    vendor,
    modelId,
    mode,
    calls,
    stages,
    latencyMs: Math.round(performance.now() - started),
  };
}
