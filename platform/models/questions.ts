/**
 * The questions that one turn puts to its models: to one, to the first that answers, or to all at once. They share
 * the turn's time, and whoever hangs leaves some of it to the next.
 */
import { setTimeout as delay } from "node:timers/promises";
import { asRecord, oneOf } from "../../common/normalise.ts";
import { isCodedError, messageOf } from "../../core/shared/errors.ts";
import type { Message } from "../../core/shared/vendors/dialects.ts";
import { callVendor, type VendorAnswer, type VendorCall, type VendorConnection } from "./call.ts";
import { findModel } from "./catalogue.ts";
import { vendorOf } from "./vendors.ts";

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

export interface QuestionOptions
  extends Pick<VendorCall, "signal" | "origins" | "fetch" | "onText" | "temperature" | "maxTokens"> {
  readonly messages: readonly Message[];
  /** Standing instructions and context, in front of every question to every model. */
  readonly system?: string;
  /** Whoever can be asked, the preferred one first. At least one. */
  readonly members: readonly Member[];
  /** Runs for every call that a vendor has answered, also when the turn fails in the end. */
  readonly onCall?: (call: AnsweredCall) => void;
  /** Runs whenever a stage begins or ends. */
  readonly onStage?: (stage: Stage) => void;
  readonly timeoutMs?: number;
}

/** An earlier message as a client sends it along; undefined for one without words. */
export function messageIn(value: unknown): Message | undefined {
  const { role, content } = asRecord(value);
  if (typeof content !== "string" || content === "") return undefined;
  return { role: oneOf(role, ["assistant"], "user"), content };
}

/** How many models answer side by side at the most. */
export const PANEL_SIZE = 4;
/** Of the time that is left: a model that hangs leaves the rest to whoever comes after it. */
const PATIENCE = 0.6;

export const nameOf = ({ connection, modelId }: Member): string =>
  `${vendorOf(connection.vendor).label} · ${findModel(connection.vendor, modelId)?.displayName ?? modelId}`;

/** Each model once, where it stands first. */
export const distinct = (members: readonly Member[]): Member[] =>
  members.filter((member, at) => members.findIndex((other) => nameOf(other) === nameOf(member)) === at);

interface Asking {
  /** The answer is the turn's own and may be shown while it is written. */
  readonly final?: boolean;
  /** Nobody comes after this one. */
  readonly last?: boolean;
  readonly signal?: AbortSignal | undefined;
}

export type Questions = ReturnType<typeof createQuestions>;

export function createQuestions(turn: QuestionOptions) {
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
