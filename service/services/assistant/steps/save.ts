/** The step "save": what the service keeps of a chat turn. The page uploads the conversation itself. */
import type { OrchestrateResult } from "#common/chat/wire.ts";
import { pluralize } from "#common/text.ts";
import { isPdf } from "#node/vendors/messages.ts";
import type { ServiceContext } from "../../../context.ts";
import { createAccounts } from "../../accounts.ts";
import { createConversations } from "../../conversations/conversations.ts";
import { createLocalConversations, LOCAL_VENDOR } from "../../conversations/localConversations.ts";
import { createProgramTurns } from "../../conversations/programTurns.ts";
import { createConversationTurns, type TurnNotes } from "../../conversations/turns.ts";
import { createTurnNotes } from "../../ledger/turnNotes.ts";
import { createReadingLog } from "../../memories/learning/readingLog.ts";
import { createAttachedTexts } from "../attachedTexts.ts";
import { createKeptOriginals, type Original } from "../keptOriginals.ts";
import { createRecentAnswers } from "../recentAnswers.ts";
import type { StepResult, TextFile, Turn } from "../types.ts";
import type { RoutedTurn } from "./generate.ts";
import { CHAT_PURPOSES } from "./policyPre.ts";

export interface Saved extends StepResult {
  /** Under this id the answer can be rewritten for an hour. */
  readonly messageId?: string;
  /** The names of the files that later questions are given without their client's help. */
  readonly keptFiles?: readonly string[];
}

/** Figures and decisions only: no word of the prompt, the answer or a memory. */
function traceOf(reply: OrchestrateResult) {
  const { vendor, model, mode, usage, latency_ms, cache_hit, timing, timeline, routing_decision } = reply;
  const { policy_actions, redactions, prompt_engineering, compaction_stats } = reply;
  return {
    stages: reply.trace_stages?.map(({ sources: _, ...stage }) => stage),
    context_meta: { ...reply.context_meta, sources: undefined },
    tokens_in: usage?.input_tokens,
    tokens_out: usage?.output_tokens,
    cache_read_tokens: usage?.cache_read_tokens,
    cost_usd: usage?.cost_usd,
    ...{ vendor, model, mode, latency_ms, cache_hit, timing, timeline, routing_decision },
    ...{ policy_actions, redactions, prompt_engineering, compaction_stats },
  };
}

function snapshotOf(
  { turn, screened, retrieved, route, ledger }: RoutedTurn,
  reply: OrchestrateResult,
): TurnNotes["snapshot"] {
  const attempts = route.mode === "single" ? ledger.booked.filter(({ role }) => role === "answer") : [];
  return {
    ...(turn.personaId && { persona_id: turn.personaId }),
    vendor: reply.vendor ?? "",
    model: reply.model ?? "",
    privacy_mode: turn.privacyMode,
    // A model on this computer has no key.
    call_mode: reply.key_owner && (reply.key_owner === "own" ? "byok" : "managed"),
    tokens_in: ledger.sum("inputTokens"),
    tokens_out: ledger.sum("outputTokens"),
    cost_usd: ledger.sum("costUsd"),
    latency_ms: reply.latency_ms ?? 0,
    artifacts_active: [
      ...screened.policies.listNames(),
      ...retrieved.instructions.flatMap(({ artifactName }) => artifactName ?? []),
    ],
    fallback_chain: attempts.map(({ vendor, modelId, errorCode, latencyMs }) => ({
      vendor,
      model: modelId,
      reason: errorCode?.toLowerCase() ?? "success",
      latency_ms: latencyMs,
    })),
  };
}

/** The texts of the files that this question brought. A scanned or drawn PDF has none, and is known by its name. */
const listNewTexts = ({ textFiles = [], mediaFiles = [] }: Turn): TextFile[] => [
  ...textFiles.flatMap(({ name, text, isEarlier }) => (isEarlier ? [] : { name, text })),
  ...mediaFiles.flatMap((file) =>
    isPdf(file) && !file.isEarlier ? { name: file.name, text: file.text ?? "", isExtract: true } : [],
  ),
];

/** Of a text that is kept already, the original says no more. */
const listNewOriginals = ({ textFiles = [], mediaFiles = [] }: Turn, texts: readonly string[]): Original[] =>
  [...textFiles.filter(({ name }) => !texts.includes(name)), ...mediaFiles].filter(
    ({ isEarlier }) => !isEarlier,
  );

export function createSave({ use }: ServiceContext) {
  const [accounts, conversations, turns] = [
    use(createAccounts),
    use(createConversations),
    use(createConversationTurns),
  ];
  const [attachedTexts, recentAnswers] = [use(createAttachedTexts), use(createRecentAnswers)];
  const originals = use(createKeptOriginals);
  const localConversations = use(createLocalConversations);
  const keepProgramTurn = use(createProgramTurns);
  const [turnNotes, readingLog] = [use(createTurnNotes), use(createReadingLog)];

  /**
   * The questions before this one. Not all of them go along with each question, so the place that the page names holds. A turn
   * that is sent without either counts as the newest.
   */
  function countEarlierTurns(
    { accountId, messages = [], layers, turnIndex }: Turn,
    conversationId: string,
  ): number {
    // What was said in private goes along before a first question that is saved, and has no place of its own.
    if (turnIndex !== undefined && (turnIndex > 0 || messages.length > 0)) return turnIndex >> 1;
    return messages.length > 0 || layers.includes("history")
      ? messages.filter(({ role }) => role === "user").length
      : turns.snapshotsOf(accountId, conversationId).length;
  }

  /** With its conversation or its account, all that is kept of a turn has gone, and nothing may come after. */
  const isDeleted = ({ accountId, conversationId, isStored }: Turn): boolean =>
    !accounts.findById(accountId) ||
    (isStored && conversationId !== undefined && !conversations.find(accountId, conversationId));

  return {
    /** `reply` is the finished answer with the trace of all earlier steps. */
    run(routed: RoutedTurn, reply: OrchestrateResult): Saved {
      const { turn } = routed;
      const { accountId, conversationId, teamId, projectId, privacyMode } = turn;
      const isFromChat = CHAT_PURPOSES.includes(turn.purpose);
      if (isDeleted(turn)) return { trace: { status: "skipped", detail: "deleted meanwhile" } };
      if (conversationId && isFromChat && reply.vendor) {
        const answer = { vendor: reply.vendor, pin: reply.model ?? reply.vendor };
        if (privacyMode === "incognito")
          localConversations.noteUnsavedAnswer(accountId, conversationId, answer);
        // A vendor may have been asked aside. The page's upload tells, and may be lost with the connection.
        else if (
          answer.vendor === LOCAL_VENDOR ||
          conversations.find(accountId, conversationId)?.vendor !== LOCAL_VENDOR
        )
          localConversations.noteAnswer(accountId, conversationId, answer);
      }
      if (privacyMode === "incognito") return { trace: { status: "skipped", detail: "incognito" } };
      if (turn.mustBeSaved && turn.program !== undefined)
        keepProgramTurn({
          accountId,
          program: turn.program,
          conversationId,
          projectId,
          messages: [...(turn.messages ?? []), { role: "user", content: turn.prompt }],
          answer: reply.answer ?? "",
          vendor: reply.vendor,
          model: reply.model,
        });
      if (!conversationId || !isFromChat) return { trace: { status: "skipped" } };
      turns.record(accountId, conversationId, {
        turnIndex: countEarlierTurns(turn, conversationId),
        snapshot: snapshotOf(routed, reply),
        trace: traceOf(reply),
      });

      // With private encryption the service may hold no word of a conversation.
      const mayKeepText = privacyMode === "smart" && accounts.get(accountId).encryption_mode === "shared";
      if (!mayKeepText) return { trace: { detail: "trace only" } };
      const { model, answer: text = "" } = reply;
      recentAnswers.keep(turn.id, { accountId, conversationId, teamId, projectId, model, text });
      // Memory learns from a question only where it may also answer it.
      if (!turn.isUnsaved && turn.layers.includes("memory") && reply.vendor)
        readingLog.noteTurn(accountId, conversationId, {
          turnIndex: turn.turnIndex ?? countEarlierTurns(turn, conversationId),
          vendor: reply.vendor,
        });
      const stages = reply.trace_stages ?? [];
      if (!turn.isUnsaved)
        turnNotes.keep({
          accountId,
          conversationId,
          turnId: turn.runId ?? turn.id,
          prompt: routed.screened.prompt,
          stages,
        });
      const files = turn.remembersFiles ? listNewTexts(turn) : [];
      const kept = files.length > 0 ? attachedTexts.add(accountId, conversationId, files) : 0;
      const texts = attachedTexts
        .list(accountId, conversationId)
        .flatMap(({ name, isExtract }) => (isExtract ? [] : name));
      if (turn.keepsOriginals && !turn.isUnsaved)
        originals.keep(accountId, conversationId, listNewOriginals(turn, texts));
      const keptFiles = [...new Set([...texts, ...originals.listNames(accountId, conversationId)])];
      if (files.length === 0) return { messageId: turn.id, keptFiles, trace: { detail: "trace" } };
      return {
        messageId: turn.id,
        keptFiles,
        trace: { detail: `trace, and the text of ${kept} of ${pluralize(files.length, "file")}` },
      };
    },
  };
}
