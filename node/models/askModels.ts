/**
 * The questions that one turn puts to its models: to one, to the first that answers, or to all at once. They share
 * the turn's time, and a model that hangs leaves some of it to the next.
 */
import { setTimeout as delay } from "node:timers/promises";
import { asRecord, oneOf } from "#common/normalise.ts";
import { vendorLabel } from "#common/vendors.ts";
import { isCodedError } from "../errors.ts";
import {
  type AnsweredCall,
  callVendor,
  type FailedCall,
  type VendorAnswer,
  type VendorCall,
} from "../vendors/call.ts";
import type { AnswerSettings } from "../vendors/capabilities.ts";
import {
  describeModel,
  findSuccessor,
  type ModelRef,
  type ReachedModel,
  refer,
} from "../vendors/catalogue.ts";
import { explainNoneLeft, passOver } from "../vendors/chatModels.ts";
import { isPdf, type MediaFile, type Message } from "../vendors/messages.ts";
import { ANSWER_TIMEOUT_MS } from "../vendors/patience.ts";
import { isClosedHere, isClosedToKey } from "../vendors/refusals.ts";
import type { VendorConnection } from "../vendors/vendors.ts";
import { fitFiles } from "./readableFiles.ts";
import { wrapInTag } from "./wrapInTag.ts";

export type { AnsweredCall };

/** A model that can be asked, with the connection that reaches it. */
export interface Candidate {
  readonly connection: VendorConnection;
  readonly modelId: string;
}

/** One question to one model, as a trace shows it. */
export interface Stage extends ModelRef {
  readonly label: string;
  detail: string;
  status: "running" | "completed" | "failed";
  /** Of a failed stage; the text is for the user. */
  errorCode?: string;
  error?: string;
}

const MODEL_GONE = "PROVIDER_MODEL_GONE";
/** Of a stage alone: the key can't ask this model, which nobody has picked. */
const MODEL_NOT_FREE = "MODEL_NOT_FREE";

/** The vendor no longer has the model, and another of its models was asked in its place. */
export const isGone = ({ errorCode }: Stage): boolean => errorCode === MODEL_GONE;

/** Another of the vendor's models was asked in its place, for whatever reason. */
export const isReplaced = (stage: Stage): boolean => isGone(stage) || stage.errorCode === MODEL_NOT_FREE;

/** An answer with the label of the stage that asked for it. */
export interface Contribution extends VendorAnswer {
  readonly label: string;
}

/** What one of several models said, or why it said nothing. */
export interface PanelAnswer {
  readonly candidate: Candidate;
  /** Who was to answer. The vendor's next model is the `candidate` where this one has gone. */
  readonly asked: Candidate;
  readonly answer?: VendorAnswer;
  readonly error?: string;
}

export interface QuestionOptions
  extends AnswerSettings,
    Pick<
      VendorCall,
      | "signal"
      | "origins"
      | "fetch"
      | "fetchNamed"
      | "onText"
      | "timeoutMs"
      | "idleTimeoutMs"
      | "cachedPrefix"
      | "keepsEarlier"
    > {
  readonly messages: readonly Message[];
  /** Pictures and PDFs that go along with every question. */
  readonly files?: readonly MediaFile[];
  /** Standing instructions and context, in front of every question to every model. */
  readonly system?: string;
  /** What only this question is told. */
  readonly material?: string;
  /** As `system` tells it, for who is asked without that. */
  readonly day?: string;
  /** Whoever can be asked, the preferred one first. At least one. */
  readonly candidates: readonly Candidate[];
  /** Nobody has picked the model, so the vendor's next one may answer where the key can't ask it without billing. */
  readonly isAutomatic?: boolean;
  /** Runs for every call that a vendor has answered, also when the turn fails in the end. */
  readonly onCall?: (call: AnsweredCall, label: string) => void;
  readonly onFailedCall?: (call: FailedCall, label: string) => void;
  /** Runs when a vendor has refused a model because of its name. Gives the connection with the models that it has now. */
  readonly onModelGone?: (candidate: Candidate) => Promise<VendorConnection>;
  /** Runs whenever a stage begins or ends, with the stage's place among all. */
  readonly onStage?: (stage: Stage, index: number) => void;
}

/** An earlier message as a client sends it along; undefined for one without words. */
export function readMessage(value: unknown): Message | undefined {
  const { role, content } = asRecord(value);
  if (typeof content !== "string" || content === "") return undefined;
  return { role: oneOf(role, ["assistant"], "user"), content };
}

/** How many models answer side by side at the most. */
export const PANEL_SIZE = 4;
/** Of the time that is left: a model that hangs leaves the rest to whoever comes after it. */
const PATIENCE = 0.6;
/** As much is enough for the next one. Whoever thinks for minutes is not given up for more: both would be paid for. */
const MOST_LEFT_MS = 120_000;

export const modelOf = ({ connection, modelId }: Candidate): ReachedModel => refer(connection, modelId);

export const describeCandidate = (candidate: Candidate): string =>
  `${vendorLabel(candidate.connection.vendor)} · ${describeModel(modelOf(candidate)).displayName}`;

export const isSameCandidate = (one: Candidate, other: Candidate): boolean =>
  one.modelId === other.modelId && one.connection.vendor === other.connection.vendor;

/** Each model once, where it stands first. */
export const dedupeCandidates = <M extends Candidate>(candidates: readonly M[]): M[] =>
  candidates.filter(
    (candidate, at) => candidates.findIndex((other) => isSameCandidate(other, candidate)) === at,
  );

export const failureText = (failure: unknown): string =>
  isCodedError(failure) ? failure.message : "It did not answer in time.";

const joinTexts = (...texts: readonly string[]) => texts.filter(Boolean).join("\n\n");

/** Programs write a plan's next version under the old name. */
const mayBeNewVersion = (file: MediaFile, at: number, files: readonly MediaFile[]): boolean =>
  isPdf(file) && files.slice(0, at).some(({ name, isEarlier }) => isEarlier && name === file.name);

/**
 * Most vendors show their models no names of files: of two leases or two photographs, nobody could tell "old" from "new" or
 * "before" from "after". Names that are all alike, as a phone's, tell nothing.
 */
function nameFiles(files: readonly MediaFile[]): string {
  const names = new Set(files.map(({ name }) => name));
  const hasVersions = files.some(mayBeNewVersion);
  if (names.size < 2 && !hasVersions) return "";
  const all = files.map(({ name }) => `“${name}”`).join(", ");
  const newest = hasVersions
    ? " Of PDFs with one name, the last came last, and may be the new version of the others."
    : "";
  return `(The pictures and PDFs of this conversation, in their order: ${all}.${newest})`;
}

/**
 * Vendors charge a tenth or less for a beginning that comes again word for word. So what only this question brings stands
 * with it, behind the conversation, and the files of earlier questions stay at its beginning.
 */
function arrange(
  {
    system = "",
    material = "",
    messages,
    keepsEarlier = true,
  }: Pick<QuestionOptions, "system" | "material" | "messages" | "keepsEarlier">,
  earlier: readonly Message[],
  question: Omit<Message, "role">,
): Pick<VendorCall, "system" | "messages" | "keepsEarlier"> {
  const [first, ...others] = earlier;
  const { content, files = [] } = question;
  const told = material && wrapInTag("context", material);
  if (first?.role !== "user")
    return {
      system: joinTexts(system, told),
      messages: [...earlier, { role: "user", ...question, content: joinTexts(nameFiles(files), content) }],
    };
  const again = files.filter(({ isEarlier }) => isEarlier);
  const own = files.filter(({ isEarlier }) => !isEarlier);
  return {
    system,
    messages: [
      { ...first, files: again },
      ...others,
      {
        role: "user",
        content: joinTexts(nameFiles([...again, ...own]), told, content),
        files: own,
      },
    ],
    // Once the oldest messages stay out, each question begins with another one, and what is cached is paid for in vain.
    keepsEarlier: keepsEarlier && earlier.length === messages.length,
  };
}

interface Asking {
  /** The answer is the turn's own and may be shown while it is written. */
  readonly final?: boolean;
  /** No other question comes after this one, so it may take all the time that is left. */
  readonly last?: boolean;
  /** The question goes without the turn's instructions, earlier messages, files and settings. */
  readonly alone?: boolean;
  readonly signal?: AbortSignal | undefined;
}

export type Questions = ReturnType<typeof createQuestions>;

export function createQuestions(
  turn: QuestionOptions,
  /** What was said before, as this model is to see it. */
  earlierFor: (candidate: Candidate) => readonly Message[] = () => turn.messages,
) {
  const { candidates, files = [], origins, fetch, fetchNamed, idleTimeoutMs } = turn;
  const { temperature, topP, maxTokens, maxBilledTokens, reasoning, webSearch, cachedPrefix } = turn;
  const settings = { temperature, topP, maxTokens, maxBilledTokens, reasoning, webSearch } satisfies {
    [Name in keyof Required<AnswerSettings>]: unknown;
  };
  const deadline = Date.now() + (turn.timeoutMs ?? ANSWER_TIMEOUT_MS);
  const stages: Stage[] = [];
  const calls: AnsweredCall[] = [];
  const contributions: Contribution[] = [];
  const failed: Candidate[] = [];
  /** Who answers for models that their vendors have retired. */
  const successors = new Map<string, Candidate>();
  const idOf = ({ connection, modelId }: Candidate) => `${connection.vendor}:${modelId}`;
  let written = false;
  const timeLeft = () => Math.max(deadline - Date.now(), 1);
  const onText = (piece: string) => {
    written = true;
    turn.onText?.(piece);
  };

  function readCode(failure: unknown): string {
    if (!isCodedError(failure)) return "ABORTED";
    const isClosed = failure.code === MODEL_GONE && isClosedHere(failure.message);
    if (turn.isAutomatic) return isClosed || isClosedToKey(failure.message) ? MODEL_NOT_FREE : failure.code;
    // Whoever has picked a maker's model may want no other maker to read the question.
    return isClosed ? "PROVIDER_REFUSED" : failure.code;
  }

  async function askOne(
    label: string,
    candidate: Candidate,
    content: string,
    { final = false, last = final, alone = false, signal = turn.signal }: Asking = {},
  ): Promise<VendorAnswer> {
    const stage: Stage = {
      label,
      vendor: candidate.connection.vendor,
      modelId: candidate.modelId,
      detail: describeCandidate(candidate),
      status: "running",
    };
    const index = stages.push(stage) - 1;
    turn.onStage?.({ ...stage }, index);
    const isStreamed = final && turn.onText !== undefined;
    const left = last ? 0 : Math.min(timeLeft() * (1 - PATIENCE), MOST_LEFT_MS);
    const share = Math.ceil(timeLeft() - left);
    const question = fitFiles(modelOf(candidate), content, files);
    try {
      const answer = await callVendor({
        connection: candidate.connection,
        modelId: candidate.modelId,
        ...(alone
          ? { messages: [{ role: "user", content }] }
          : { ...arrange(turn, earlierFor(candidate), question), cachedPrefix, ...settings }),
        timeoutMs: share,
        idleTimeoutMs,
        ...(isStreamed && { onText }),
        signal,
        origins,
        fetch,
        fetchNamed,
        onFailedCall: (call) => turn.onFailedCall?.(call, label),
      });
      const { text: _text, sources: _sources, cut, ...call } = answer;
      stage.status = "completed";
      if (cut) stage.detail += ": cut off";
      calls.push(call);
      contributions.push({ ...answer, label });
      turn.onCall?.(call, label);
      return answer;
    } catch (failure) {
      stage.status = "failed";
      failed.push(candidate);
      stage.errorCode = readCode(failure);
      stage.error = failureText(failure);
      stage.detail += `: ${isCodedError(failure) ? failure.message : "no answer"}`;
      throw failure;
    } finally {
      turn.onStage?.({ ...stage }, index);
    }
  }

  /** A model that its vendor has retired, or sells alone, never ends a question: the vendor's next one is asked. */
  async function ask(
    label: string,
    candidate: Candidate,
    content: string,
    asking?: Asking,
  ): Promise<VendorAnswer> {
    const wanted = successors.get(idOf(candidate)) ?? candidate;
    try {
      return await askOne(label, wanted, content, asking);
    } catch (failure) {
      const code = readCode(failure);
      if (code !== MODEL_GONE && code !== MODEL_NOT_FREE) throw failure;
      const { modelId } = wanted;
      const isRetired = code === MODEL_GONE;
      // A model that is closed in a country is there again for whoever picks it at home.
      const connection = isClosedHere(failureText(failure))
        ? passOver(wanted.connection, [modelId])
        : (isRetired && (await turn.onModelGone?.(wanted))) || wanted.connection;
      const refused = stages.filter(isReplaced).map((stage) => stage.modelId);
      const successor = findSuccessor(connection, modelId, refused);
      if (!successor) throw isRetired ? explainNoneLeft(connection, failure) : failure;
      successors.set(idOf(candidate), { connection, modelId: successor });
      return ask(label, candidate, content, asking);
    }
  }

  /** The first candidate that answers. When none does, the first one's failure is the one to report. */
  async function askFirst(
    label: string,
    candidates: readonly Candidate[],
    content: string,
    asking: Asking = {},
  ) {
    let first: unknown;
    // Whoever has failed in this turn would mostly fail again, and may take long about it.
    const hasFailed = (candidate: Candidate) => failed.some((other) => isSameCandidate(other, candidate));
    const able = dedupeCandidates([...candidates.filter((one) => !hasFailed(one)), ...candidates]);
    for (const candidate of able) {
      try {
        return await ask(label, candidate, content, { last: candidate === able.at(-1), ...asking });
      } catch (failure) {
        first ??= failure;
        // Another answer after half of one would be read as its end.
        if (written || turn.signal?.aborted) break;
      }
    }
    throw first;
  }

  /** Everyone at once; at least one has to answer. Once one has, a model that hangs is not waited for to the end. */
  async function askAll(
    label: string,
    content: string | ((candidate: Candidate, index: number) => string),
    asked: readonly Candidate[] = candidates.slice(0, PANEL_SIZE),
    /** Hears of each one's answer as soon as it and those before it are there. */
    onAnswer: (answer: PanelAnswer, index: number) => void = () => {},
  ): Promise<{ panel: PanelAnswer[]; answers: [VendorAnswer, ...VendorAnswer[]] }> {
    const panelAnswer = (outcome: PromiseSettledResult<VendorAnswer>, at: number): PanelAnswer => {
      const wanted = asked[at] as Candidate;
      const candidate = successors.get(idOf(wanted)) ?? wanted;
      return outcome.status === "fulfilled"
        ? { candidate, asked: wanted, answer: outcome.value }
        : { candidate, asked: wanted, error: failureText(outcome.reason) };
    };
    const enough = new AbortController();
    const signal = turn.signal ? AbortSignal.any([turn.signal, enough.signal]) : enough.signal;
    const pending = asked.map((candidate, index) =>
      ask(label, candidate, typeof content === "string" ? content : content(candidate, index), {
        last: true,
        signal,
      }),
    );
    const settled = Promise.allSettled(pending);
    const told = pending.reduce(
      (before, answer, at) =>
        before.then(async () => {
          const [outcome] = await Promise.allSettled([answer]);
          // Who was stopped has not failed to answer.
          if (!turn.signal?.aborted) onAnswer(panelAnswer(outcome, at), at);
        }),
      Promise.resolve(),
    );
    const patience = delay(timeLeft() * PATIENCE, undefined, {
      signal: enough.signal,
    });
    await Promise.race([settled, patience.then(() => Promise.any(pending)).catch(() => settled)]);
    enough.abort();
    const outcomes = await settled;
    turn.signal?.throwIfAborted();
    await told;
    const panel = outcomes.map(panelAnswer);
    const [first, ...others] = panel.flatMap(({ answer }) => answer ?? []);
    if (!first) throw (outcomes[0] as PromiseRejectedResult).reason;
    return { panel, answers: [first, ...others] };
  }

  /** A stage that the turn can do without: undefined when it fails. */
  async function attempt<Result>(stage: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await stage();
    } catch (failure) {
      if (turn.signal?.aborted) throw failure;
      return undefined;
    }
  }

  return { ask, askFirst, askAll, attempt, write: onText, timeLeft, stages, calls, contributions };
}
