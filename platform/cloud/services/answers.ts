/** Answers one AI turn of an account: with the models it has keys for, else with the built-in text. */

import { z } from "zod";
import { requiredText } from "../../../common/api/schemas.ts";
import { asRecord, capList, cutText, oneOf } from "../../../common/normalise.ts";
import { CHAT_MODES, VERIFY_LEVELS } from "../../../common/vocabulary.ts";
import { isCodedError } from "../../../core/shared/errors.ts";
import type { VendorConnection } from "../../models/call.ts";
import { conductTurn, type Turn, type TurnAnswer } from "../../models/conduct.ts";
import { estimateCost } from "../../models/estimate.ts";
import { type AnsweredCall, messageIn, type Stage } from "../../models/questions.ts";
import { answerWithoutModel, RESPONDER } from "../../models/responder.ts";
import { verificationReply, verifyAnswer } from "../../models/verify.ts";
import type { ServiceContext } from "../context.ts";
import { parseInput } from "../requests.ts";
import { createCalls } from "./calls.ts";
import { connectionsIn, membersFor } from "./models.ts";
import { createRecords } from "./records.ts";

/**
 * Every part is optional. The signal and the stages cover the whole turn with its review, while
 * `onText` hears the answer alone.
 */
export interface Listener {
  readonly onText?: (piece: string) => void;
  readonly onStage?: (stage: Stage) => void;
  readonly signal?: AbortSignal;
}

/** Requests that follow a chat turn, such as a second look at its answer, bring no keys of their own. */
const KEYS_KEPT_MS = 30 * 60_000;
const PROMPT_MAX = 400_000;

/** What a question may ask for; other values leave the setting to the model. */
export const SETTING_RANGES = {
  temperature: { min: 0, max: 1 },
  maxTokens: { min: 1, max: 100_000 },
} as const;

/**
 * Both ends count as within. Text such as "0.5" is not converted, and NaN fails both comparisons.
 */
const isWithin = (value: unknown, { min, max }: { min: number; max: number }): value is number =>
  typeof value === "number" && value >= min && value <= max;

/** The codes that the clients have sentences for. Other failures tell their own. */
const STREAM_CODES: Record<string, string> = {
  PROVIDER_TIMEOUT: "provider_timeout",
  PROVIDER_RATE_LIMITED: "provider_rate_limited",
  PROVIDER_UNAVAILABLE: "provider_unavailable",
  PROVIDER_AUTH: "provider_auth",
};
/**
 * A listed code is translated, another coded error gives its own message, and everything else
 * becomes "stream_failed", so the text of an unexpected error does not reach the client.
 */
export const failureCodeOf = (failure: unknown): string =>
  isCodedError(failure) ? (STREAM_CODES[failure.code] ?? failure.message) : "stream_failed";

export type Answers = ReturnType<typeof createAnswers>;

export function createAnswers({ now, config: { vendorOrigins }, use }: ServiceContext) {
  const [records, calls] = [use(createRecords), use(createCalls)];
  // Taken out by name because `answer` declares a `calls` of its own, which hides this one.
  const book = calls.book;
  // Keyed by account id; `until` is a time on the clock of `now`, in milliseconds.
  const lately = new Map<string, { connections: VendorConnection[]; until: number }>();

  /** Keys live in memory only, and not for long. */
  function connectionsOf(accountId: string, endpoints: unknown): VendorConnection[] {
    // There is no timer. Each question, from whichever account, clears out the entries of all
    // accounts whose time is over.
    for (const [id, { until }] of lately) if (until < now()) lately.delete(id);
    // Missing endpoints mean "use the keys from before"; endpoints that are given replace them.
    const connections =
      endpoints === undefined ? lately.get(accountId)?.connections : connectionsIn(endpoints);
    if (!connections?.length) {
      // Endpoints that were sent but hold no usable connection also end the use of the older keys.
      if (endpoints !== undefined) lately.delete(accountId);
      return [];
    }
    // Every use starts the 30 minutes anew: keys sent at minute 0 and used again at minute 20 last
    // until minute 50.
    lately.set(accountId, { connections, until: now() + KEYS_KEPT_MS });
    return connections;
  }

  function read(accountId: string, body: Record<string, unknown>) {
    const { prompt } = parseInput(z.object({ prompt: requiredText(PROMPT_MAX) }), body);
    const messages = capList(body.context, 200, messageIn);
    const options = asRecord(body.prompt_options);
    const system = cutText(options.system_prompt, 20_000);
    const { temperature, max_tokens: maxTokens } = options;
    // A setting outside its range is left out, not moved to the nearest limit: a temperature of
    // 1.5 is dropped, while 0 is kept. A `max_tokens` of 250.6 becomes 251.
    const settings = {
      ...(isWithin(temperature, SETTING_RANGES.temperature) && { temperature }),
      ...(isWithin(maxTokens, SETTING_RANGES.maxTokens) && { maxTokens: Math.round(maxTokens) }),
    };
    // Stands after the check of the prompt, so a refused request leaves the remembered keys alone.
    const connections = connectionsOf(accountId, body.endpoints);
    const preferences = records.find(accountId, "preferences") ?? {};
    const mode = oneOf(body.mode, CHAT_MODES, "auto");
    const chosen = membersFor(body, connections, preferences);
    // The size on which the cost estimate rests: a prompt of 100 characters, a system text of 50
    // and two messages of 25 give 200.
    const characters = [prompt, system, ...messages.map(({ content }) => content)].join("").length;
    return { prompt, messages, system, settings, mode, characters, ...chosen };
  }
  type Question = ReturnType<typeof read>;

  return {
    read,
    expectedCost: ({ mode, members, characters }: Question) => estimateCost({ mode, members, characters }),
    forget: (accountId: string) => void lately.delete(accountId),

    /** The finished answer as the clients read it. */
    async answer(accountId: string, question: Question, verifyLevel: unknown, listener: Listener = {}) {
      const { prompt, messages, system, settings, mode, members, fallbacks, missing } = question;
      if (members.length === 0) return replyWithoutModel(question);
      // Collects the calls of the answer and of its review, since both turns use `shared`. Each
      // call is booked as it is reported, so one that finished stays booked even if the turn fails
      // later.
      const calls: AnsweredCall[] = [];
      // `onText` is kept out of `shared`; otherwise the reviewer's words would stream to the user
      // as part of the answer.
      const { onText, ...watching } = listener;
      const shared = {
        ...watching,
        origins: vendorOrigins,
        onCall(call: AnsweredCall) {
          calls.push(call);
          book({ ...call, accountId, purpose: "chat", keySource: "own" });
        },
      };
      const answer = await conductTurn({
        ...shared,
        ...settings,
        prompt,
        messages,
        mode,
        members,
        fallbacks,
        ...(system && { system }),
        ...(onText && { onText }),
      });
      // Runs once the answer is complete, so streamed text has already reached the listener. An
      // unknown level counts as "off".
      const verification = await verifyAnswer({
        level: oneOf(verifyLevel, VERIFY_LEVELS, "off"),
        question: prompt,
        answer: answer.content,
        given: system,
        async review(text) {
          // Nobody judges their own answer well where someone else can.
          const reviewers = [...members.slice(1), ...members.slice(0, 1)];
          // The first member moves to the end: A, B, C become B, C, A, and a lone A reviews
          // itself. The review gets neither the earlier messages nor the question's temperature
          // and token limit.
          const turn = { ...shared, prompt: text, messages: [], mode: "single", members: reviewers } as const;
          return (await conductTurn(turn)).content;
        },
      });
      // The collected `calls` replace those of the answer, which brings the review into the usage.
      // `fallback` appears only when a wanted vendor had no key.
      return {
        ...reply({ ...answer, calls }),
        ...(verification && { verification: verificationReply(verification) }),
        ...(missing && { fallback: { from: missing, to: answer.vendor, reason: "no_vendor_key" } }),
      };
    },
  };
}

/**
 * Has the same shape as a model's answer, with zero usage because there are no calls. "auto" is
 * reported as "single", since no mode was picked by a model.
 */
const replyWithoutModel = ({ prompt, mode, messages }: Pick<Turn, "prompt" | "mode" | "messages">) => ({
  ...reply({
    content: answerWithoutModel({
      prompt,
      mode,
      context: messages.map(({ content }) => content).join("\n"),
    }),
    ...RESPONDER,
    mode: mode === "auto" ? "single" : mode,
    calls: [],
    stages: [],
    latencyMs: 0,
  }),
  degraded: true,
  degraded_reason: "no_vendor_key",
});

function reply(answer: Omit<TurnAnswer, "contributions" | "sources">) {
  const { content, vendor, modelId, mode, calls, stages, latencyMs } = answer;
  // Adds up one field over all calls. Calls with 100 and 40 input tokens and 20 and 10 output
  // tokens give 140, 30 and a total of 170.
  const sum = (field: "inputTokens" | "outputTokens" | "costUsd") =>
    calls.reduce((total, call) => total + call[field], 0);
  const [input_tokens, output_tokens] = [sum("inputTokens"), sum("outputTokens")];
  return {
    answer: content,
    vendor,
    model: `${vendor}:${modelId}`,
    mode,
    usage: {
      input_tokens,
      output_tokens,
      total_tokens: input_tokens + output_tokens,
      cost_usd: sum("costUsd"),
      latency_ms: latencyMs,
    },
    attribution: [{ vendor, model: modelId, role: "answer" }],
    model_calls: calls.map((call) => ({
      vendor: call.vendor,
      model: call.modelId,
      latency_ms: call.latencyMs,
      cost_usd: call.costUsd,
    })),
    trace_stages: stages.map(stageReply),
  };
}

const STAGE_STATUS = { running: "running", completed: "done", failed: "failed" } as const;

/**
 * The stage's identifier is made from its label, "Second Look" becoming "second-look", so
 * rewording a label also changes what clients receive as `stage`.
 */
export const stageReply = ({ label, detail, status }: Stage) => ({
  stage: label.toLowerCase().replaceAll(" ", "-"),
  label,
  detail,
  status: STAGE_STATUS[status],
});
