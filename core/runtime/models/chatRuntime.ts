/** One chat turn: to the daemon with its context, back as a bounded result, and into the history. */

import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import { asRecord, asText, capList, clampNumber, cutText, isRecord, oneOf } from "#common/normalise.ts";
import { CHAT_MODES, VERIFY_LEVELS } from "#common/vocabulary.ts";
import { LOCAL_ONLY } from "#node/privacySettings.ts";
import type { Message } from "#node/vendors/messages.ts";
import { fitAnswer } from "#node/vendors/stopReasons.ts";
import type { Payload, Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import type { FileContext } from "../../files/fileRecall.ts";
import type { ReplyOf, Unread } from "../daemonCommands.ts";
import {
  createDriftwellIpcClient,
  type IpcClient,
  keepCode,
  MODEL_TIMEOUT_MS,
} from "../driftwellIpcClient.ts";
import type { SharedHistory } from "../history/sharedHistory.ts";
import { createTurnRecord, explainUnsaved } from "../history/turnRecord.ts";
import { readReply } from "../readReply.ts";
import { createLiveAnswers, type LiveAnswer } from "./liveAnswers.ts";

/**
 * Used twice: as the number of bytes the default client accepts for a reply, and as the number of
 * characters to which the content is cut.
 */
const CHAT_REPLY_CAP = 8 * 1024 * 1024;
const TEXT_MAX = 100_000;

/**
 * Takes versions 1 to 8 with the standard variant digit (8, 9, a or b), in upper or lower case.
 * The anchors refuse an id with anything around it.
 */
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

type Turn = Result<"chat.send">;

/** The first of the values that is there. A wrong one ends the search all the same. */
const firstOf = (...values: unknown[]): unknown =>
  values.find((value) => value !== undefined && value !== null);
/**
 * Throws instead of returning an empty text, because a flag without a code has to disappear as a
 * whole: `[{ code: "" }, { code: "a" }]` leaves one flag. A code that is there is cut to 80
 * characters.
 */
function needText(value: unknown): string {
  if (typeof value !== "string" || value === "") throw new Error("A text is missing.");
  return value.slice(0, 80);
}
/**
 * Unlike `firstOf`, this passes over a value of the wrong type and goes on searching. An empty
 * array does end the search.
 */
const listOf = (...values: unknown[]): unknown => values.find(Array.isArray);

/**
 * Brings loose parameters into bounds without refusing any; the check for an empty prompt follows
 * in `answer`. Context and history are on unless they are exactly `false`, while going over the
 * limit and `byService` need exactly `true`. A model is passed on only with both its vendor and
 * its id, so half a choice counts as none.
 */
function requestOf(params: Payload<"chat.send">) {
  const { vendor, modelId } = asRecord(params.model);
  const model = { vendor: cutText(vendor, 64), modelId: cutText(modelId, 128) };
  return {
    sessionId: UUID.test(cutText(params.sessionId, 64)) ? params.sessionId : randomUUID(),
    prompt: cutText(params.prompt, TEXT_MAX),
    messages: capList(Array.isArray(params.messages) ? params.messages.slice(-100) : [], 100, (entry) => {
      // Entries without text fall out of the list. Every role but "assistant" becomes "user", so a
      // "system" message from the window gains no special standing.
      const { role, content, at } = asRecord(entry);
      const text = asText(content);
      return text === ""
        ? undefined
        : {
            role: oneOf(role, ["assistant"], "user" as const),
            content: text,
            ...(at ? { at: cutText(at, 50) } : {}),
          };
    }),
    mode: oneOf(params.mode, CHAT_MODES, "auto"),
    contextEnabled: params.contextEnabled !== false,
    saveHistory: params.saveHistory !== false,
    verifyLevel: oneOf(params.verifyLevel, VERIFY_LEVELS, "basic"),
    confirmOverLimit: params.confirmOverLimit === true,
    answeredHere: cutText(params.answeredHere, 256),
    byService: params.byService === true,
    continuedFrom: cutText(params.continuedFrom, 256),
    ...(model.vendor && model.modelId && { model }),
  };
}

/** The fields of an answer, also under the names that older daemons gave them. */
function resultOf(
  reply: Unread<ReplyOf<"ORCHESTRATE_CHAT">["result"]>,
  request: ReturnType<typeof requestOf>,
  files: readonly string[],
): Turn {
  // The same reply as a plain record, for reading names that its type does not have.
  const older = asRecord(reply);
  const { usage, context_meta: meta, verification } = reply;
  const [olderUsage, retrieval] = [asRecord(usage), asRecord(older.retrieval)];
  // `||` rather than `??`, because `cutText` can leave an empty text, and that has to fall through
  // to the requested model as well.
  const model = cutText(reply.model, 256) || request.model?.modelId || "Driftwell managed";
  // "acme:one" gives "acme". Without the check for a colon, `indexOf` would return -1 and `slice`
  // would merely drop the last character. The prefix serves as vendor only when neither the reply
  // nor the request names one; if it is empty too, "auto" remains.
  const prefix = model.includes(":") ? model.slice(0, model.indexOf(":")) : "";
  const evidence = verification?.evidence_summary;
  // The first object sorts the reply's fields under the names of the contract, still unchecked.
  // The second gives `readReply` the defaults and the readers for single fields. Files found on
  // this side count as context beside the daemon's chunks: two files and a `chunk_count` of 3 make
  // a count of 5, with the files first among the sources.
  return readReply(
    "chat.send",
    {
      content: firstOf(reply.content, older.answer),
      model,
      vendor: reply.vendor,
      retired: reply.retired,
      persona: reply.persona,
      byService: reply.by_service,
      isLone: reply.lone_answer,
      mode: reply.mode,
      usage: {
        inputTokens: firstOf(usage?.input_tokens, olderUsage.tokensIn),
        outputTokens: firstOf(usage?.output_tokens, olderUsage.tokensOut),
        costUsd: firstOf(usage?.cost_usd, olderUsage.costUsd, asRecord(older.summary).total_cost_usd),
        costUnknown: usage?.cost_unknown,
        latencyMs: firstOf(usage?.latency_ms, olderUsage.latencyMs, older.latency_ms),
      },
      destinations: reply.destinations,
      context: {
        enabled: request.contextEnabled && meta?.enabled !== false,
        count: files.length + clampNumber(firstOf(meta?.chunk_count, retrieval.retrieved_count)),
        tokens: firstOf(meta?.tokens_used, retrieval.total_tokens),
        sources: [...files.map((path) => ({ id: path, title: basename(path) })), meta?.sources ?? []].flat(),
      },
      trace: listOf(reply.trace_stages, older.stages),
      verification: isRecord(verification)
        ? {
            level: verification.verify_level,
            verdict: verification.verdict,
            score: verification.score,
            autoUpgraded: verification.auto_upgraded,
            flags: verification.flags,
            evidence: isRecord(evidence)
              ? {
                  agreementPct: evidence.agreement_pct,
                  citationsValidated: evidence.citations_validated,
                  webCorroborated: evidence.web_corroborated,
                  numericalVerified: evidence.numerical_verified,
                }
              : undefined,
          }
        : undefined,
    },
    {
      // Content that is no text comes out empty here, and `answer` then refuses the turn.
      content: (content) => fitAnswer(cutText(content, CHAT_REPLY_CAP)),
      vendor: request.model?.vendor || prefix.slice(0, 128) || "auto",
      mode: request.mode,
      destinations: { model: (_, { modelId }) => cutText(modelId, 256) },
      trace: {
        // A reader gets the field and the entry around it, which is how older names are found: `{
        // name: "Draft", message: "x" }` gives the label "Draft" and the detail "x".
        label: (label, { name, stage }) => cutText(firstOf(label, name, stage), 120),
        detail: (detail, { message }) => cutText(firstOf(detail, message), 500),
      },
      verification: {
        level: "basic",
        verdict: "unknown",
        // Held between 0 and 100, so a score of 250 becomes 100.
        score: (score) => clampNumber(score, 0, 100),
        flags: { code: needText },
      },
    },
  );
}

/** For these refusals the window offers a way out, so their codes reach it. */
const WITH_A_WAY_OUT = ["PROVIDER_NOT_CONNECTED", "PROVIDER_AUTH", "SPEND_LIMIT_EXCEEDED", LOCAL_ONLY];

/**
 * A turn goes from `send` through `liveAnswers.run` into `answer`, which checks the request,
 * gathers context, follows the daemon, asks, reads the reply and records it. Without a context
 * provider the question goes out with no context text. A client passed in brings its own time and
 * size limits; the defaults here apply only to the one created in its absence.
 */
export function createChatRuntimeProvider(
  client: IpcClient = createDriftwellIpcClient({
    timeoutMs: MODEL_TIMEOUT_MS,
    maxResponseBytes: CHAT_REPLY_CAP,
  }),
  contextProvider?: { getContext(question: string, earlier: readonly Message[]): Promise<FileContext> },
  sharedHistory?: Pick<SharedHistory, "keep">,
  /** Hears of each turn that is not saved. */
  onUnsaved: (sessionId: string) => void = () => {},
  liveAnswers = createLiveAnswers(),
): Provider<"chat"> {
  const record = createTurnRecord(client, sharedHistory);

  /** Reads along with the daemon. Closing this connection stops the answer there; a daemon without it answers whole. */
  async function follow(turnId: string, { signal, onText }: LiveAnswer) {
    // A failed subscription is no failed turn: it yields `undefined`, and `answer` then sends no
    // `turn_id`.
    const connection = await client
      .subscribe("FOLLOW_ANSWER", { turn_id: turnId }, ({ text }) => {
        if (typeof text === "string" && text) onText?.(text);
      })
      .catch(() => undefined);
    // The stop may have come while the subscription was still being set up. A signal that is
    // already aborted fires no further event, so the connection has to be closed directly in that
    // case.
    if (signal?.aborted) connection?.close();
    else signal?.addEventListener("abort", () => connection?.close(), { once: true });
    return connection;
  }

  return {
    stop: async ({ turnId }) => ({ stopped: await liveAnswers.stop(turnId) }),

    // Without a `turnId`, `run` hands over an empty `live`: there is no signal to stop the turn
    // and nobody to read along.
    send: (params) => liveAnswers.run(params.turnId, (live) => answer(params, live)),
  };

  async function answer(params: Payload<"chat.send">, live: LiveAnswer): Promise<Turn> {
    const request = requestOf(params);
    // Checked before any context is gathered, so a blank prompt costs no search and reaches no
    // daemon. The prompt itself is sent untrimmed.
    if (request.prompt.trim() === "") throw new Error("Prompt is required.");
    // Context is a help, not a condition: if it cannot be found, the question goes out without it.
    const files = request.contextEnabled
      ? await contextProvider?.getContext(request.prompt, request.messages).catch(() => undefined)
      : undefined;

    // Following starts before the request, so that the first pieces of the answer find a listener.
    const followed = params.turnId ? await follow(params.turnId, live) : undefined;
    // A stop during the context search or the subscription ends the turn here, before the daemon
    // is asked.
    live.signal?.throwIfAborted();
    // `turn_id` goes along only if following succeeded, `question_id` whenever the window gave a
    // turn. `|| undefined` turns `false` and empty texts into absent fields. The connection is
    // closed after a reply and after an error alike.
    const reply = await client
      .request("ORCHESTRATE_CHAT", {
        turn_id: followed && params.turnId,
        question_id: params.turnId,
        prompt: request.prompt,
        messages: request.messages,
        mode: request.mode,
        allow_context: request.contextEnabled,
        save_history: request.saveHistory,
        session_id: request.sessionId,
        verify_level: request.verifyLevel,
        confirm_over_limit: request.confirmOverLimit || undefined,
        context_text: files?.text || undefined,
        answered_here: request.answeredHere || undefined,
        by_service: request.byService || undefined,
        continued_from: request.continuedFrom || undefined,
        model: request.model,
      })
      .catch(keepCode(WITH_A_WAY_OUT))
      .finally(() => followed?.close());
    // What was written of a stopped answer comes back too, and goes into the history like any other.
    const turn = resultOf(reply.result ?? {}, request, files?.paths ?? []);
    // Comes before the history, so an empty answer is not recorded.
    if (turn.content === "") throw new Error("The model returned an empty response.");
    // Here the request asked for no history, and `onUnsaved` gets the session id. A recording that
    // fails shows in the turn's `unsaved` field instead.
    if (!request.saveHistory) {
      onUnsaved(request.sessionId);
      return turn;
    }
    if (reply.kept_for_account === true) return turn;
    // A turn that could not be recorded has still been answered.
    const asked = { ...request, turnId: params.turnId, projectId: cutText(reply.project_id, 64) };
    // `turn` is spread last on purpose: its `model` is the name of the model that answered and has
    // to replace the request's `model`, an object with vendor and id. Its `mode` wins in the same
    // way. A failure becomes an explanation in the result rather than an error.
    const unsaved = await record({ ...asked, ...turn }).catch(explainUnsaved);
    return { ...turn, ...(unsaved && { unsaved }) };
  }
}
