/** The road of one turn: keys, the local step, preparation, the request, and what comes back. */
import type { OrchestrateRequest } from "#common/chat/wire.ts";
import { estimateFileTokens, estimateTokens, estimateTurnCost } from "../../../lib/chat/modeCosts.ts";
import { lastServedModel, modelOfPin, vendorOfPin } from "../../../lib/chat/models.ts";
import { nameReader } from "../../../lib/chat/outbound.ts";
import { usageOfFailure } from "../../../lib/chat/usage.ts";
import { holdOffSignOut } from "../../../lib/drafts/holdTab.ts";
import { needsConfirmation, postTurn, preparePrompt, streamTurn, type TurnReply } from "../api.ts";
import { removeMessage } from "../state/conversation.ts";
import { priceOf } from "../state/modelPin.ts";
import { listFilesToResend } from "./earlierFiles.ts";
import { showFailure, showStopped } from "./failures.ts";
import { runVendorFallback } from "./fallback.ts";
import { finishTurn, isEmptyReply, isStored } from "./finish.ts";
import { createLiveAnswer, type LiveAnswer } from "./liveAnswer.ts";
import {
  applyLocalStep,
  nameBlockedWords,
  type OutboundTexts,
  redactSavedInstructions,
  refusePrivateFiles,
} from "./localStep.ts";
import { markChatPerf } from "./perfMarks.ts";
import { putBack } from "./putBack.ts";
import { findNotice, ignoredParamsNotice, replyNotices } from "./replyTexts.ts";
import { buildRequest, keepsWording } from "./request.ts";
import { loadSavedKeys } from "./savedKeys.ts";
import { openTraceStream, PENDING_STAGE } from "./stages.ts";
import { type Turn, untilAborted } from "./turn.ts";
import { detectFailureInReply, detectFailureInStream, detectVendorAuthFailure } from "./vendorFailure.ts";

/**
 * Only the newest entries of the context go along to the preparation: of 50, those from 31 to 50,
 * and a shorter context goes whole. The request itself still carries all of it.
 */
const PREPARED_WITH_MESSAGES = 20;
/** The first figure of the live meter expects a short answer. */
const EXPECTED_OUTPUT_TOKENS = 512;

/** A model on this computer has no key that could be refused, and nobody else is asked in its place. */
const isForThisComputer = ({ prompt_options }: OrchestrateRequest): boolean =>
  vendorOfPin(prompt_options.model_pin) === "ollama";

/**
 * Puts the conversation into loading and fills the live meter with an estimate before anything is
 * sent. It also clears the notice and whatever the conversation was waiting for.
 */
function showSending(turn: Turn): void {
  const { prompt, attachments, expectedMode, maxTokens, turnModelOverride, modelPin } = turn.plan;
  // The sum starts at the prompt's own length, so a prompt of 200 characters after messages of 300
  // and 500 counts as 1000.
  const length = turn.earlierMessages().reduce((sum, { content }) => sum + content.length, prompt.length);
  const input_tokens =
    estimateTokens(length) + estimateFileTokens([...attachments, ...listFilesToResend(turn)]);
  // The output is priced at 512 tokens at most. A limit of 4000 or none gives 512, and a limit of
  // 100 gives 100.
  const cost_usd = estimateTurnCost(
    "",
    expectedMode,
    Math.min(maxTokens || EXPECTED_OUTPUT_TOKENS, EXPECTED_OUTPUT_TOKENS),
    input_tokens,
    priceOf(turn.page.getState(), turnModelOverride ?? modelPin),
  );
  turn.conversation.setState({
    phase: "loading",
    notice: null,
    waitsFor: null,
    liveStages: [PENDING_STAGE],
    liveUsage: { input_tokens, output_tokens: 0, cost_usd },
  });
}

/** The service may word the prompt anew; when it can't, the prompt goes as it is. */
async function prepare(turn: Turn, texts: OutboundTexts): Promise<OutboundTexts> {
  // Wording that must stay as typed never reaches the preparation call.
  if (keepsWording(turn)) return texts;
  const body = {
    ...turn.name(),
    ...nameReader(turn.plan.turnModelOverride ?? turn.plan.modelPin),
    prompt: texts.prompt,
    history_chunks: texts.context.slice(-PREPARED_WITH_MESSAGES).map(({ content }) => ({ text: content })),
    rephrase_mode: turn.settings.rephraseMode,
  };
  // A failed preparation must not stop the turn, so its error becomes undefined. That swallows an
  // abort too, which is why the signal is checked right after; without it, a stopped turn would go
  // on to be sent.
  const reply = await preparePrompt(body, turn.requestOptions).catch(() => undefined);
  turn.signal.throwIfAborted();
  // The preparation has cost something even when its wording is not used, so its usage is recorded
  // before that is decided.
  if (reply?.usage) turn.spentBefore.push(reply.usage);
  // A degraded reply or an empty wording leaves the texts as they were. Otherwise only the prompt
  // changes, and the context and attachments stay.
  return !reply?.degraded && reply?.reformulated_prompt
    ? { ...texts, prompt: reply.reformulated_prompt }
    : texts;
}

async function stream(turn: Turn, request: OrchestrateRequest, live: LiveAnswer) {
  const pin = request.prompt_options.model_pin;
  const model = pin ? modelOfPin(pin) : "auto";
  turn.log(
    "info",
    `→ Sending to ${vendorOfPin(pin) ?? pin ?? request.mode} · ${model} (${request.mode} mode)`,
  );
  markChatPerf("dispatch");
  const closeTraceStream = openTraceStream(request.session_id, live.onTraceStage);
  try {
    return await streamTurn(request, {
      ...turn.requestOptions,
      onEvent: live.onEvent,
      onFirstByte: () => markChatPerf("first-byte"),
    });
  } finally {
    // Runs after a failure as well, so the trace stream never outlives the answer it belongs to.
    closeTraceStream();
  }
}

/**
 * Handles the reply of a streamed turn and of a confirmed one alike. The question about cost comes
 * first, because such a reply holds no answer to finish.
 */
async function takeReply(turn: Turn, request: OrchestrateRequest, reply: TurnReply, headers: Headers) {
  if (needsConfirmation(reply)) {
    const { plan, spentBefore } = turn;
    turn.markUnsent();
    // The whole request is kept, so that proceedWithExpensiveCall can post the same one later,
    // with what was spent before it.
    turn.conversation.setState({ waitsFor: { kind: "cost", reply, request, plan, spentBefore } });
    return;
  }
  if (isEmptyReply(reply)) return;
  for (const [type, text] of replyNotices(reply)) turn.log(type, text);
  const lastModel = lastServedModel(turn.earlierMessages());
  // There is room for one notice: what the reply itself gives wins over the ignored parameters
  // named in the headers.
  const notice = findNotice(reply, lastModel) ?? ignoredParamsNotice(headers);
  if (notice) turn.conversation.setState({ notice });

  const failed = detectFailureInReply(reply);
  // For a model on this computer, even a reply that reads as a failure is finished as the answer,
  // since no fallback may follow.
  if (!failed || isForThisComputer(request)) return finishTurn(turn, reply);
  // The failed answer leaves the thread before the fallback starts, and the phase returns to
  // loading.
  removeMessage(turn.conversation, turn.answerId);
  turn.conversation.setState({ phase: "loading" });
  await runVendorFallback(turn, request, failed, reply.usage);
}

async function send(turn: Turn, request: OrchestrateRequest): Promise<void> {
  const live = createLiveAnswer(turn);
  let answer: Awaited<ReturnType<typeof stream>>;
  try {
    answer = await stream(turn, request, live);
  } catch (failure) {
    const { text } = live.finish();
    // This comes before the failure is sorted, or a stop by the user could be taken for a vendor's
    // failure and start a fallback. The text that had arrived is kept for display.
    if (turn.signal.aborted) return showStopped(turn, text);
    const failed =
      detectVendorAuthFailure(failure) ??
      detectFailureInStream(failure, turn.conversation.getState().liveStages);
    // What is rethrown here is shown by showingFailures.
    if (!failed || isForThisComputer(request)) throw failure;
    return runVendorFallback(turn, request, failed, usageOfFailure(failure));
  }

  const { data: reply, headers } = answer;
  const { text, isRetracted } = live.finish();
  // After a retraction, the text held by the live answer replaces the content of the reply.
  return takeReply(turn, request, isRetracted ? { ...reply, content: text } : reply, headers);
}

/**
 * Both ways of running a turn go through here, so a failure of the work ends as a message in the
 * conversation and does not reach the caller.
 */
async function showingFailures(turn: Turn, work: () => Promise<void>): Promise<void> {
  showSending(turn);
  const allowSignOut = isStored(turn) ? holdOffSignOut(() => turn.conversation.abort?.abort()) : () => {};
  try {
    await work();
  } catch (failure) {
    // A stop before the answer began ends here, hence the empty text; send deals with one during
    // the stream.
    if (turn.signal.aborted) showStopped(turn, "");
    else showFailure(turn, failure);
  } finally {
    // By now its save is under way, for which signing out waits as well.
    allowSignOut();
  }
}

export const runTurn = (turn: Turn): Promise<void> =>
  showingFailures(turn, async () => {
    const notice = refusePrivateFiles(turn.privacy, turn.plan.attachments);
    if (notice) turn.conversation.setState({ notice });
    // After a refusal the keys are not even looked for. Either way the question is put back, and
    // nothing has been sent.
    if (notice || !(await untilAborted(loadSavedKeys(turn), turn.signal)))
      return void putBack(turn.page, turn.conversation, turn.plan);
    // The local step must come before prepare, which already posts the prompt to the service. The
    // keys are loaded earlier still, because buildRequest reads them.
    const texts = await untilAborted(applyLocalStep(turn), turn.signal);
    const built = buildRequest(turn, await prepare(turn, texts));
    const redacted = await untilAborted(redactSavedInstructions(turn, built), turn.signal);
    const request = await untilAborted(nameBlockedWords(turn, redacted), turn.signal);
    // The prompt counts as sent only once every check before it has passed. The text stored is
    // that of the local step, not the wording from prepare.
    turn.patchPrompt({ _unsent: false, _wireText: texts.prompt });
    turn.sentContext = request.context;
    await send(turn, request);
  });

/** Posts a turn again, as it was sent, with the token that allows its cost. One that has expired has the user asked anew. */
export const runConfirmedTurn = (turn: Turn, request: OrchestrateRequest, token: string): Promise<void> =>
  showingFailures(turn, async () => {
    // The request has been through the local steps already, so none of them runs again.
    turn.patchPrompt({ _unsent: false });
    turn.sentContext = request.context;
    const { data, headers } = await postTurn({ ...request, confirm_token: token }, turn.requestOptions);
    await takeReply(turn, request, data, headers);
  });
