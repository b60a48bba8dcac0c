/** Chat turns and their record in the history. */
import { randomUUID } from "node:crypto";
import { answerIdOf, timeAfter } from "#common/chat/mergeMessages.ts";
import { ACCOUNT_COPY_PREFIX, RECORDING_TOOL } from "#common/desktopChats.ts";
import { TEAM_MEMORY_ID } from "#common/memory.ts";
import { asRecord, capList, cutText, oneOf } from "#common/normalise.ts";
import { CHAT_MODES, VERIFY_LEVELS } from "#common/vocabulary.ts";
import { isoDate, refuseCommand, requiredText } from "#node/commands.ts";
import { noteUse } from "#node/errors.ts";
import { titleOf } from "#node/history/conversation.ts";
import { readMessage } from "#node/models/askModels.ts";
import { type Verification, verificationReply } from "#node/models/verify.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";
import { NOTHING_REMEMBERED } from "../services/accountMemories.ts";
import type { Question } from "../services/assistant.ts";
import { contextFor } from "../services/context.ts";
import { RESPONDER } from "../services/noModelAnswer.ts";

const PAYLOAD_MAX = 200_000;

const UPLOAD_NOTES = {
  "by-itself": "The question as you typed it and the answer go to your account with the next sync.",
  "by-hand": "Sync is manual: the question and the answer wait on this computer until you upload them.",
};

/** The window shows the verdict and no single claim. */
function shownVerification(verification: Verification) {
  const { claims: _, ...shown } = verificationReply(verification);
  return shown;
}

const answerStopped = () => refuseCommand("ANSWER_STOPPED", "The answer was stopped.");

export const chat = ((services) => {
  const { accountHistory, assistant, choices, choicesSync, history, privacy, session, now } = services;
  /** Who reads along while an answer is written. Leaving stops the answer, so that nobody pays for the rest. */
  const readers = new Map<string, { onText(text: string): void; signal: AbortSignal }>();

  function readerOf(turnId: string) {
    const reader = readers.get(turnId);
    // It has left before the question arrived.
    if (turnId && !reader) throw answerStopped();
    return reader;
  }

  /**
   * Where the history has the chat. What was said with "Local only" lies apart from what the account has: whoever opens
   * one part goes on with that one alone, and has let nothing go of the other.
   */
  function findPlaces(sessionId: string, earlier: readonly { readonly content: string }[]): string[] {
    const places = [`${RECORDING_TOOL}:${sessionId}`, ACCOUNT_COPY_PREFIX + sessionId];
    // No other chat has to be read for it.
    if (earlier.length === 0 || !places.some(history.findLocalModel)) return places;
    const told = new Set(earlier.map(({ content }) => content));
    return places.filter((id) => {
      const questions = history.get(id)?.messages.filter(({ role }) => role === "user") ?? [];
      return questions.length === 0 || questions.some(({ content }) => told.has(content));
    });
  }

  /** Whether the account has all of the chat. What was said with "Local only" stays here. */
  function isWholeThere(sessionId: string, hasBegun: boolean): boolean {
    const isLocal = (id: string) => history.findLocalModel(id) !== undefined;
    const hasAll = !hasBegun || isLocal(ACCOUNT_COPY_PREFIX + sessionId);
    return hasAll && !isLocal(`${RECORDING_TOOL}:${sessionId}`);
  }

  return {
    subscriptions: {
      /** Open it before the question that names the same turn. */
      FOLLOW_ANSWER(args, subscriber) {
        const turnId = requiredText(args, "turn_id", 64);
        const left = new AbortController();
        readers.set(turnId, {
          onText: (text) => subscriber.send({ event: "ANSWER_TEXT", text }),
          signal: left.signal,
        });
        subscriber.onClose(() => {
          readers.delete(turnId);
          left.abort();
        });
        return undefined;
      },
    },

    commands: defineCommands({
      /** The account's chat. Who has no account asks the vendors directly, without the daemon. */
      async ORCHESTRATE_CHAT(args, call) {
        const reader = readerOf(cutText(args.turn_id, 64));
        const signal = reader ? AbortSignal.any([call.signal, reader.signal]) : call.signal;
        await session.requireSignIn();
        const prompt = requiredText(args, "prompt", 100_000);
        const dated = capList(args.messages, 100, (entry) => {
          const message = readMessage(entry);
          return message && { ...message, at: Date.parse(cutText(asRecord(entry).at, 50)) || undefined };
        });
        const messages = dated.map(({ at: _, ...message }) => message);
        // A privacy mode or model that was chosen on the web a moment ago or a fact corrected there, holds for this turn.
        // All of it is asked for in one moment, and none of it keeps the turn waiting for long.
        await Promise.all([
          choicesSync.refresh(),
          services.retiredFacts.refresh(),
          services.usage.refreshLimits(),
        ]);
        // Whoever switches the project while the answer is written leaves the turn in the one in which it was asked.
        const project = services.projects.active();
        const isAllowed = args.allow_context === true;
        const isIncognito = args.save_history === false;
        const isForAccount = args.save_history === true && accountHistory.getsQuestions();
        const sessionId = args.save_history === true ? cutText(args.session_id, 64) : "";
        const { vendor, modelId } = asRecord(args.model);
        const places = sessionId ? findPlaces(sessionId, messages) : [];
        const localModels = [...places, cutText(args.continued_from, 256)].map(history.findLocalModel);
        const answeredHere = cutText(args.answered_here, 256) || localModels.find(Boolean);
        const wanted: Pick<Question, "model" | "localOnly"> =
          args.model !== undefined
            ? { model: choices.picked(vendor, modelId) }
            : choices.goOnHere(answeredHere ? { vendor: "ollama", modelId: answeredHere } : undefined);
        // Who gave the last answer there has read the chat, wherever it is kept.
        const mayGoOnThere =
          args.by_service === true || (isForAccount && isWholeThere(sessionId, messages.length > 0));
        // None answers on this computer.
        const isServices =
          mayGoOnThere &&
          wanted.model?.vendor === "ollama" &&
          (await services.connections.usable()).length === 0;
        const whom: Pick<Question, "model" | "localOnly" | "accountModel"> = isServices
          ? { accountModel: wanted.model }
          : wanted;
        const mode = oneOf(args.mode, CHAT_MODES, "auto");
        const verifyLevel = oneOf(args.verify_level, VERIFY_LEVELS, "basic");
        const { preferredVendors = [] } = project ?? {};
        const staysHere =
          whom.localOnly === true || (await assistant.staysHere({ ...whom, preferredVendors, mode }));
        const remembered =
          isAllowed && isForAccount
            ? await services.accountMemories.recall(prompt, project, messages, sessionId, staysHere)
            : NOTHING_REMEMBERED;
        const known = await contextFor(services, {
          staysHere,
          prompt,
          project,
          allowed: isAllowed,
          remembered,
          given: cutText(args.context_text, PAYLOAD_MAX),
          messages: dated,
        });
        const questionId = cutText(args.question_id, 64) || randomUUID();
        const keepForAccount = sessionId ? accountHistory.beginTurn(sessionId) : undefined;
        const askedAt = isoDate(now());
        const asked = assistant.ask({
          prompt,
          isTyped: true,
          messages,
          mode,
          context: known.text,
          instructions: known.instructions,
          remembered: known.remembered,
          // A raw prompt goes as it was typed. Incognito takes nothing of its user's along, and the day is none of it.
          tellsDay: isAllowed || isIncognito,
          askedAt: dated.flatMap(({ role, at }) => (role === "user" && at) || []),
          preferredVendors: known.preferredVendors,
          verifyLevel,
          incognito: isIncognito,
          areLimitsFresh: true,
          overLimitConfirmed: args.confirm_over_limit === true,
          mayAskAccount: true,
          accountProjectId: project?.synced ? project.id : undefined,
          signal,
          onText: reader?.onText,
          ...whom,
        });
        const answer = await asked.catch((failure) => {
          throw reader?.signal.aborted ? answerStopped() : failure;
        });
        const sum = (pick: (call: (typeof answer.calls)[number]) => number) =>
          answer.calls.reduce((total, call) => total + pick(call), 0);
        const said = {
          content: answer.content,
          model: answer.modelId,
          vendor: answer.vendor,
          ...(answer.retired && { retired: answer.retired }),
          usage: {
            input_tokens: sum((call) => call.inputTokens),
            output_tokens: sum((call) => call.outputTokens),
            cost_usd: sum((call) => call.costUsd),
            cost_unknown: answer.calls.some((call) => call.isPriceUnknown === true),
            latency_ms: answer.latencyMs,
          },
        };
        // By their ids, as the web app keeps them: the next question gets them again, on whichever device it is asked.
        const given = remembered.memories.flatMap(({ id }) =>
          id && id !== TEAM_MEMORY_ID ? { source: "canonical-memory", canonical_memory_id: id } : [],
        );
        // The account gets the two messages, and nothing of the files and conversations that went along.
        const isFromModel = answer.content !== "" && answer.vendor !== RESPONDER.vendor;
        const keep = () =>
          keepForAccount?.(
            [
              {
                ...{ id: questionId, role: "user", content: prompt, timestamp: askedAt },
                // Asked aside, should a model on this computer turn out to have gone on with the chat elsewhere: that part
                // is not for the vendor.
                ...(!answeredHere && { repeats: questionId }),
              },
              {
                ...{ id: answerIdOf(questionId), role: "assistant", ...said, timestamp: isoDate(now()) },
                ...(given.length > 0 && { context_meta: { chunk_count: given.length, sources: given } }),
              },
            ],
            project?.id,
          );
        // The application tells that the record is missing.
        const upload = isFromModel && noteUse(keep);
        // The upload notes it for the account's copy. Nothing was said on this computer.
        if (isFromModel && answeredHere && !isServices)
          noteUse(() => {
            for (const id of places) history.noteAnswer(id, answer.vendor, answer.modelId);
          });
        return {
          kept_for_account: Boolean(upload),
          project_id: project?.id ?? "",
          result: {
            ...said,
            ...(answer.isServices && { by_service: true }),
            ...(answer.isOneModels && { lone_answer: true }),
            ...(remembered.persona && { persona: remembered.persona }),
            mode: answer.mode,
            context_meta: {
              enabled: args.allow_context === true,
              chunk_count: known.sources.length,
              tokens_used: known.tokens,
              sources: known.sources,
            },
            destinations: answer.destinations,
            trace_stages: [
              ...answer.stages.map(({ label, status, detail }) => ({ label, status, detail })),
              ...(upload
                ? [{ label: "Account history", status: "pending", detail: UPLOAD_NOTES[upload] }]
                : []),
            ],
            verification: answer.verification && shownVerification(answer.verification),
          },
        };
      },

      /** A turn is recorded in two halves; both belong to the conversation that its session names. */
      CAPTURE(args) {
        const session = requiredText(args, "vendor_session_id", 64);
        const content = requiredText(args, "payload", PAYLOAD_MAX);
        const kind = oneOf(args.payload_kind, ["prompt", "response"], undefined);
        if (!kind) throw refuseCommand("INVALID_ARGUMENT", "Only prompts and responses are recorded.");
        const tool = cutText(args.client, 64) || "unknown";
        // A turn from another of the user's devices comes with its own time.
        const earlier = Date.parse(cutText(args.captured_at, 64));
        // This history is not encrypted. With private memory the application keeps the turn in its vault.
        const asked = args.project_id === undefined ? services.projects.active()?.id : args.project_id;
        const projectId = cutText(asked, 64) || undefined;
        if (!earlier && privacy.settings().cloudMode === "private")
          return { captured: false, project_id: projectId };
        const [id, messageId] = [`${tool}:${session}`, cutText(args.message_id, 128) || undefined];
        const at = earlier || (messageId ? timeAfter(history.findLastTime(id), now()) : now());
        const capturedAt = new Date(at).toISOString();
        const add = messageId ? history.appendShared : history.append;
        add(
          {
            id,
            tool,
            title: titleOf(content),
            timestamp: at,
            source: earlier ? "cloud" : "capture",
            ...(projectId && { projectId }),
          },
          [
            {
              id: messageId,
              role: kind === "prompt" ? "user" : "assistant",
              content,
              timestamp: capturedAt,
            },
          ],
          // Nobody looks for the sentence that no model is connected, and no model should be told it.
          { searchable: args.raw_vendor !== RESPONDER.vendor || kind === "prompt" },
        );
        const owner = cutText(args.owner, 160);
        if (earlier && owner) history.giveTo(id, owner);
        // Another device's turn may come after a later one from here, which then is the latest.
        const isLatest = !earlier || earlier >= (history.findLastTime(id) ?? 0);
        if (isLatest && kind === "response" && args.raw_vendor !== RESPONDER.vendor)
          history.noteAnswer(id, cutText(args.raw_vendor, 64), cutText(args.model, 256));
        return { captured: true, captured_at: capturedAt, project_id: projectId };
      },
    }),
  };
}) satisfies CreateCommandGroup;
