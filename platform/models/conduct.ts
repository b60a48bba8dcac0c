/**
 * One turn of a conversation, answered in the way its mode says: by one model, by several side by side, or by
 * several that advise, argue, criticise or check each other.
 */
import { setTimeout as delay } from "node:timers/promises";
import { isCodedError, messageOf } from "../../core/shared/errors.ts";
import type { Message } from "../../core/shared/vendors/dialects.ts";
import { callVendor, type VendorAnswer, type VendorCall, type VendorConnection } from "./call.ts";
import { findModel } from "./catalogue.ts";
import { vendorOf } from "./vendors.ts";

export const MODES = [
  "auto",
  "single",
  "council",
  "drift",
  "ensemble",
  "compare",
  "debate",
  "pipeline",
] as const;
export type Mode = (typeof MODES)[number];

/** A model that can be asked, with the connection that reaches it. */
export interface Member {
  readonly connection: VendorConnection;
  readonly modelId: string;
}

export interface Stage {
  readonly label: string;
  detail: string;
  status: "running" | "completed" | "failed";
}

export type AnsweredCall = Omit<VendorAnswer, "text">;

export interface Turn
  extends Pick<VendorCall, "signal" | "origins" | "fetch" | "onText" | "temperature" | "maxTokens"> {
  readonly prompt: string;
  readonly messages: readonly Message[];
  /** Standing instructions and context, in front of every question to every model. */
  readonly system?: string;
  readonly mode: Mode;
  /** Whoever can be asked, the preferred one first. At least one. */
  readonly members: readonly Member[];
  /** Who may answer in place of the preferred one when a single answer is wanted and it gives none. */
  readonly fallbacks?: readonly Member[];
  /** Runs for every call that a vendor has answered, also when the turn fails in the end. */
  readonly onCall?: (call: AnsweredCall) => void;
  /** Runs whenever a stage begins or ends. */
  readonly onStage?: (stage: Stage) => void;
  readonly timeoutMs?: number;
}

export interface TurnAnswer {
  readonly content: string;
  readonly vendor: string;
  readonly modelId: string;
  /** The mode that ran; never "auto". */
  readonly mode: Mode;
  readonly calls: readonly AnsweredCall[];
  readonly latencyMs: number;
  readonly stages: readonly Stage[];
}

const PANEL_SIZE = 4;
/** Of the time that is left: a model that hangs leaves the rest to whoever comes after it. */
const PATIENCE = 0.6;

export const nameOf = ({ connection, modelId }: Member): string =>
  `${vendorOf(connection.vendor).label} · ${findModel(connection.vendor, modelId)?.displayName ?? modelId}`;

/** Each model once, where it stands first. */
export const distinct = (members: readonly Member[]): Member[] =>
  members.filter((member, at) => members.findIndex((other) => nameOf(other) === nameOf(member)) === at);

const DECISION =
  /\b(should (i|we)|pros and cons|trade-?offs?|which (one )?is (better|best)|decide between)\b/i;
const LONG_TASK = 1_500;

/** Several models are worth their price for a decision, a draft with a second look for a long task. */
function modeFor(prompt: string, members: readonly Member[]): Exclude<Mode, "auto"> {
  if (members.length > 1 && DECISION.test(prompt)) return "council";
  return prompt.length > LONG_TASK ? "drift" : "single";
}

interface Asking {
  /** The answer is the turn's own and may be shown while it is written. */
  readonly final?: boolean;
  /** Nobody comes after this one. */
  readonly last?: boolean;
  readonly signal?: AbortSignal | undefined;
}

/** A turn whose models may each be asked several times. */
function createRun(turn: Turn) {
  const { members, messages, onStage } = turn;
  const deadline = Date.now() + (turn.timeoutMs ?? 110_000);
  const stages: Stage[] = [];
  const calls: AnsweredCall[] = [];
  let written = false;
  let author: AnsweredCall | undefined;
  const timeLeft = () => Math.max(deadline - Date.now(), 1);
  const report = (stage: Stage) => onStage?.({ ...stage });
  const onText = (piece: string) => {
    written = true;
    turn.onText?.(piece);
  };

  async function ask(
    label: string,
    member: Member,
    content: string,
    { final = false, last = final, signal = turn.signal }: Asking = {},
  ): Promise<VendorAnswer> {
    const stage: Stage = { label, detail: nameOf(member), status: "running" };
    stages.push(stage);
    report(stage);
    try {
      const answer = await callVendor({
        connection: member.connection,
        modelId: member.modelId,
        messages: [...messages, { role: "user", content }],
        timeoutMs: Math.ceil(timeLeft() * (last ? 1 : PATIENCE)),
        ...(turn.system && { system: turn.system }),
        ...(signal && { signal }),
        ...(turn.origins && { origins: turn.origins }),
        ...(turn.fetch && { fetch: turn.fetch }),
        ...(turn.temperature !== undefined && { temperature: turn.temperature }),
        ...(turn.maxTokens && { maxTokens: turn.maxTokens }),
        ...(final && turn.onText && { onText }),
      });
      stage.status = "completed";
      const { text: _, ...call } = answer;
      calls.push(call);
      author = call;
      turn.onCall?.(call);
      return answer;
    } catch (failure) {
      stage.status = "failed";
      stage.detail = `${stage.detail}: ${isCodedError(failure) ? messageOf(failure) : "no answer"}`;
      throw failure;
    } finally {
      report(stage);
    }
  }

  /** The first member that answers. When none does, the first one's failure is the one to report. */
  async function askFirst(label: string, candidates: readonly Member[], content: string, final = false) {
    let first: unknown;
    const able = distinct(candidates);
    for (const member of able) {
      try {
        return await ask(label, member, content, { final, last: member === able.at(-1) });
      } catch (failure) {
        first ??= failure;
        // Another answer after half of one would be read as its end.
        if (written || turn.signal?.aborted) break;
      }
    }
    throw first;
  }

  /** Everyone at once; at least one has to answer. Who hangs is not waited for to the end once another has. */
  async function askAll(label: string, content: string): Promise<{ member: Member; text: string }[]> {
    const panel = members.slice(0, PANEL_SIZE);
    const enough = new AbortController();
    const signal = turn.signal ? AbortSignal.any([turn.signal, enough.signal]) : enough.signal;
    const asked = panel.map((member) => ask(label, member, content, { last: true, signal }));
    const settled = Promise.allSettled(asked);
    const patience = delay(timeLeft() * PATIENCE, undefined, { signal: enough.signal });
    await Promise.race([settled, patience.then(() => Promise.any(asked)).catch(() => settled)]);
    enough.abort();
    const outcomes = await settled;
    const answers = outcomes.flatMap((outcome, at) => {
      const member = panel[at];
      return outcome.status === "fulfilled" && member ? [{ member, answer: outcome.value }] : [];
    });
    const [first] = answers;
    if (!first) throw (outcomes[0] as PromiseRejectedResult).reason;
    author = first.answer;
    return answers.map(({ member, answer }) => ({ member, text: answer.text }));
  }

  /** What a later stage makes of a text. When it fails, the text that is already there stays the answer. */
  async function improve(text: string, stage: () => Promise<VendorAnswer>): Promise<string> {
    try {
      return (await stage()).text;
    } catch (failure) {
      if (turn.signal?.aborted) throw failure;
      return text;
    }
  }

  return {
    fallbacks: turn.fallbacks ?? [],
    ask,
    askFirst,
    askAll,
    improve,
    stages,
    calls,
    /** Who gave the last answer, or the first of several that stand side by side. */
    author: () => author,
  };
}

type Run = ReturnType<typeof createRun>;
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
    if (answers.length === 1 && only) return only.text;
    const given = answers.map(({ text }, at) => part(`answer-${at + 1}`, text)).join("\n\n");
    return run.improve(sideBySide(answers), () =>
      run.askFirst("Combine", members, `${part("question", prompt)}\n\n${given}\n\n${task}`, true),
    );
  };

const CONDUCTS: Record<Exclude<Mode, "auto">, Conduct> = {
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

  async debate(run, prompt, [first, second = first, judge = first]) {
    const question = part("question", prompt);
    const { text: position } = await run.askFirst("Propose", [first, second], prompt);
    const objection = await run.improve("", () =>
      run.ask(
        "Object",
        second,
        `${question}\n\n${part("answer", position)}\n\nArgue against this answer. Name its strongest errors, gaps and counter-arguments.`,
      ),
    );
    if (objection === "") return position;
    const debate = `${question}\n\n${part("answer", position)}\n\n${part("objections", objection)}`;
    const reply = await run.improve("", () =>
      run.ask(
        "Reply",
        first,
        `${debate}\n\nReply to the objections. Concede what is right and defend what holds.`,
      ),
    );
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
  const run = createRun(turn);
  const started = performance.now();
  const content = await CONDUCTS[mode](run, turn.prompt, [preferred, ...others]);
  const { calls, stages } = run;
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
