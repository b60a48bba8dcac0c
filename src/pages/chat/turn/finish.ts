/** Turns a reply into the turn's answer, and starts what follows it: verification and the save to history. */
import type { OrchestrateResult, Redaction, TraceStage } from "#common/chat/wire.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";
import { PLACEHOLDER } from "../../../lib/chat/privacy/placeholders.ts";
import { normalizeTraceStage, normalizeTraceTiming } from "../../../lib/inspector/trace.ts";
import { isHistoryEncrypted } from "../../../lib/stores/auth.ts";
import { followEncryptionMode } from "../../../lib/vault/encryptionMode.ts";
import { addCost, changeSettings } from "../state/conversation.ts";
import { saveToHistory } from "../state/history.ts";
import { listMissingFiles } from "./earlierFiles.ts";
import { findLostFigures } from "./lostFigures.ts";
import { markChatPerf, markServerTiming } from "./perfMarks.ts";
import { fallbackReason, replyLogLines } from "./replyTexts.ts";
import { reportedStages, routedModel } from "./stages.ts";
import type { Turn } from "./turn.ts";
import { restoreAll, verifyAcrossModels } from "./verify.ts";

export const replyText = (reply: OrchestrateResult): string => reply.answer ?? reply.content ?? "";

/** After an ended session the client gives a reply without any field. */
export const isEmptyReply = (reply: object): boolean => Object.keys(reply).length === 0;

const KEY_SOURCE_LABELS = {
  own: "Your key (Bring your own key)",
  team: "Your team's key",
  shared: "Platform key (free/dev routing)",
};

/** What this device replaced in the question and the messages before it; the service knows only what it hid itself. */
export function listLocalRedactions({ conversation, plan, sentContext }: Turn): Redaction[] {
  const asked = conversation.getState().messages.findLast(({ id }) => id === plan.id)?._wireText ?? "";
  const sent = [asked, ...sentContext.map(({ content }) => content)].join("\n");
  const counts = new Map<string, number>();
  for (const placeholder of new Set(sent.match(PLACEHOLDER))) {
    const type = placeholder.slice(1, placeholder.lastIndexOf("_")).toLowerCase();
    if (conversation.reversalMap.has(placeholder)) counts.set(type, (counts.get(type) ?? 0) + 1);
  }
  return Array.from(counts, ([type, count]) => ({
    type,
    count,
    field: type,
    reason: `${count} replaced on this device`,
  }));
}

function toMessage(turn: Turn, received: OrchestrateResult): Omit<ChatMessage, "role"> {
  const { conversation } = turn;
  const reply = restoreAll(received, conversation);
  const { answer: _, key_owner, trace, ...details } = reply;
  return {
    ...details,
    content: replyText(reply),
    // An answer that broke off ends without its details.
    model: reply.model ?? routedModel(conversation.getState().liveStages),
    trace,
    trace_stages:
      (reply.trace_stages?.map(normalizeTraceStage) as TraceStage[] | undefined) ??
      reportedStages(conversation.getState().liveStages),
    timeline: reply.timeline ?? trace?.timeline,
    routing_decision: reply.routing_decision ?? trace?.routing_decision,
    policy_actions: reply.policy_actions ?? trace?.policy_actions,
    redactions: [...listLocalRedactions(turn), ...(reply.redactions ?? trace?.redactions ?? [])],
    latency_ms: reply.latency_ms ?? reply.usage?.latency_ms,
    timing: normalizeTraceTiming(reply),
    key_source: key_owner && KEY_SOURCE_LABELS[key_owner],
    fallback_reason: fallbackReason(reply),
    // An answer that broke off does not tell which files the model got.
    missing_files: reply.interrupted && !reply.context_meta ? undefined : listMissingFiles(turn, reply),
    plan: turn.plan,
    session_id: conversation.id,
    turn_idx: turn.countEarlier(),
    _wireText: replyText(received),
    _receivedAt: new Date().toISOString(),
  };
}

/** Private turns are stored only under encryption. */
export const isStored = ({ ephemeral, plan, privacy }: Turn): boolean =>
  !ephemeral && plan.saveHistory && (privacy !== "private" || isHistoryEncrypted());

export function saveTurn(turn: Turn): void {
  const { conversation, log } = turn;
  if (turn.ephemeral || !turn.plan.saveHistory) return;
  const save = () => saveToHistory({ conversation, log });
  if (isStored(turn)) return void save();
  // Another device may have switched encryption on since this page last looked.
  void followEncryptionMode().then(() => {
    if (isStored(turn)) save();
    else log("info", "Not saved to history: a private turn is stored only with end-to-end encryption");
  });
}

function announceAnswer(turn: Turn, answer: ChatMessage): void {
  const { page } = turn;
  page.host?.showTrace(answer);
  if (page.getState().vendorAuthError === answer.vendor) page.setState({ vendorAuthError: null });
  const detail = {
    threadId: turn.conversation.id,
    sources: answer.search_results?.sources ?? [],
    attribution: answer.attribution ?? [],
  };
  window.dispatchEvent(new CustomEvent("dw:usage-update"));
  window.dispatchEvent(new CustomEvent("dw:thread-context", { detail }));
}

/** The default model that answers first is the conversation's from then on. */
function keepUsualModel({ conversation, plan }: Turn, { vendor, model }: OrchestrateResult): void {
  // What one on this computer has answered stays there, whoever has chosen it.
  const pin = vendor === "ollama" && model ? model : plan.modelPin;
  const isDefault = !plan.turnModelOverride && !plan.freeRouter && pin !== "auto";
  if (isDefault && !conversation.getState().settings.usualModel)
    changeSettings(conversation, { usualModel: pin });
}

/**
 * An answer whose stream ended without its figures gets them from the service, which has ended the turn by then. So does the
 * error in its place, for the next try.
 */
export async function fetchFigures(turn: Turn): Promise<void> {
  const { serviceId, conversation, answerId } = turn;
  const usage = serviceId && (await findLostFigures(serviceId, turn));
  if (!usage) return;
  addCost(conversation, answerId, usage);
  const answer = conversation.getState().messages.findLast(({ id }) => id === answerId);
  if (answer && !answer.error) saveTurn(turn);
}

export function finishTurn(turn: Turn, reply: OrchestrateResult, extra: Partial<ChatMessage> = {}): void {
  keepUsualModel(turn, reply);
  const answer = turn.putAnswer({ ...toMessage(turn, reply), ...extra });
  markChatPerf("complete");
  markServerTiming(reply);
  for (const [type, text] of replyLogLines(reply)) turn.log(type, text);
  if (turn.isOpen()) announceAnswer(turn, answer);
  saveTurn(turn);
  if (reply.interrupted && !reply.usage) void fetchFigures(turn);
  if (turn.settings.verifyMode && !reply.verification && !reply.interrupted)
    void verifyAcrossModels(turn).then((isChecked) => isChecked && saveTurn(turn));
}
