/** What the user can do to start, continue or stop a turn. A conversation runs one at a time. */
import { endsInCode } from "#common/chat/cutNotes.ts";
import type { ModelPin } from "#common/chat/wire.ts";
import { announce } from "#ui/index.ts";
import { isOnline } from "../../../lib/api/connection.ts";
import { failureText } from "../../../lib/api/errors.ts";
import { writeConversationSettings } from "../../../lib/chat/conversationSettings.ts";
import type { ChatMessage, TurnPlan } from "../../../lib/chat/messages.ts";
import { chosenModel, isFreeModel, vendorOfPin } from "../../../lib/chat/models.ts";
import { nameConversation } from "../../../lib/chat/outbound.ts";
import { trackProductEvent } from "../../../lib/consent/productEvents.ts";
import { holdForAnswer } from "../../../lib/drafts/holdTab.ts";
import { randomId } from "../../../lib/randomId.ts";
import { patchAppPrefs, previewPseudonyms } from "../api.ts";
import {
  type Conversation,
  changeSettings,
  holdConversation,
  putMessage,
  removeMessage,
} from "../state/conversation.ts";
import { followStoredTurns, forgetQuestion, keepQuestion } from "../state/history.ts";
import { settleModelPin } from "../state/modelPin.ts";
import type { ChatPage, PageState } from "../state/page.ts";
import { formatCommandResult, parseAiCommand, resolveAiCommand } from "./aiCommand.ts";
import { showStopped } from "./failures.ts";
import { finishTurn, isStored } from "./finish.ts";
import { refusePrivateFiles } from "./localStep.ts";
import { planAgain, planRetry, planTurn, planWithAnotherModel } from "./plan.ts";
import { runConfirmedTurn, runTurn } from "./run.ts";
import { createTurn, type Turn, untilAborted } from "./turn.ts";

/** Gives the open conversation to one piece of work, unless it has one already. Never rejects. */
async function occupy(
  page: ChatPage,
  work: (conversation: Conversation, signal: AbortSignal) => Promise<void>,
) {
  const { conversation } = page.getState();
  if (conversation.getState().phase !== "idle") return;
  const abort = new AbortController();
  const [release, stopHolding] = [holdConversation(conversation), holdForAnswer()];
  conversation.abort = abort;
  conversation.setState({ phase: "preparing" });
  try {
    await work(conversation, abort.signal);
  } catch (failure) {
    if (!abort.signal.aborted)
      conversation.setState({
        notice: failureText(failure, "Could not send your message. Please try again."),
      });
  } finally {
    conversation.abort = null;
    conversation.setState({ phase: "idle", liveUsage: null, liveStages: [] });
    release();
    stopHolding();
  }
}

function showTurn(turn: Turn): void {
  const { page, conversation } = turn;
  turn.showPrompt();
  if (isStored(turn)) keepQuestion(conversation, turn.plan.id, turn.projectId);
  // It was asked in a mode that is stored, and is tried again in one that is not.
  else if (conversation.asked === turn.plan.id) forgetQuestion(conversation, turn.plan.id);
  // From its first turn on, a conversation keeps its settings whatever becomes of the defaults.
  writeConversationSettings(conversation.id, turn.settings);
  if (turn.isOpen()) page.host?.setThreadParam(conversation.id);
  if (!page.hasTrackedConversation) trackProductEvent("conversation_started");
  page.hasTrackedConversation = true;
}

function completeOnboarding(page: ChatPage): void {
  if (!page.getState().showOnboardingBanner) return;
  page.setState({ showOnboardingBanner: false });
  patchAppPrefs({ onboarding_completed_at: new Date().toISOString() }).catch(() => {});
}

async function sendCommand(page: ChatPage, conversation: Conversation, request: string, signal: AbortSignal) {
  const { settings } = conversation.getState();
  const privacyMode = settings.composerPrivacy;
  if (!request) throw new Error("Add a request after /ai.");
  if (privacyMode !== "smart") throw new Error("/ai works in Smart mode only.");
  const content = page.getState().input.trim();
  const id = randomId();
  putMessage(conversation, { id, role: "user", content });
  page.setState({ input: "" });
  conversation.setState({ notice: null });
  const usual = settleModelPin(page.getState(), settings);
  // Any vendor may take a default model's place, unless that is on this computer.
  const model_pin = settings.model ?? (vendorOfPin(usual) === "ollama" ? usual : null);
  const name = nameConversation(conversation.id, conversation.getState().messages);
  const place = { ...name, prompt_options: { model_pin } };
  const result = await resolveAiCommand(place, request, { signal, privacyMode }).catch((failure) => {
    if (!page.getState().input) {
      removeMessage(conversation, id);
      page.setState({ input: content });
    }
    throw failure;
  });
  if (result)
    putMessage(conversation, { id: randomId(), role: "assistant", content: formatCommandResult(result) });
}

/** True when the service found personal data, and the review dialog has the turn now. */
async function holdForReview(turn: Turn): Promise<boolean> {
  const { plan } = turn;
  // The preview would take the prompt off the device as it was typed.
  if (turn.privacy === "private") return false;
  const preview = await previewPseudonyms(plan.prompt, turn.requestOptions).catch(() => undefined);
  if (!preview?.spans?.length || preview.mode === "off") return false;
  turn.conversation.setState({
    waitsFor: {
      kind: "personalData",
      plan,
      redactedPrompt: preview.redacted_prompt ?? "",
      spans: preview.spans,
    },
  });
  return true;
}

/** False when the wait was stopped or the conversation left, and when another press of Enter waits already. */
function untilOpen(page: ChatPage, conversation: Conversation): Promise<boolean> {
  if (conversation.getState().sendsOnceOpen) return Promise.resolve(false);
  conversation.setState({ sendsOnceOpen: true });
  return new Promise((resolve) => {
    const look = () => {
      const state = conversation.getState();
      const isLeft = page.getState().conversation !== conversation;
      if (state.phase === "opening" && state.sendsOnceOpen && !isLeft) return;
      for (const stop of stops) stop();
      conversation.setState({ sendsOnceOpen: false });
      resolve(state.sendsOnceOpen && !isLeft);
    };
    const stops = [conversation.subscribe(look), page.subscribe(look)];
  });
}

/** Sends the draft. */
export async function submit(page: ChatPage): Promise<void> {
  const { input: asked } = page.getState();
  if (!asked.trim()) return;
  // Enter also gets here, for which nothing on the page changes then.
  if (!isOnline()) return announce("Not sent: there is no connection.");
  const { conversation } = page.getState();
  const { phase } = conversation.getState();
  if (phase === "loading" || phase === "streaming")
    return announce("Not sent: the answer before it is still coming.");
  if (phase === "opening" && !(await untilOpen(page, conversation))) return;
  await occupy(page, async (conversation, signal) => {
    if (page.loading !== null) await untilAborted(page.loading, signal);
    if (page.attaching !== null) {
      await untilAborted(page.attaching, signal);
      // The question is about a file that was not taken.
      if (page.getState().attachError) return;
    }
    // Who has left the page meanwhile finds the text in the message box, and would ask a second time.
    if (!page.host) return;
    const state = page.getState();
    if (state.conversation !== conversation || !state.input.trim()) return;
    const command = parseAiCommand(state.input);
    if (command !== null) return sendCommand(page, conversation, command, signal);

    // Who types on meanwhile has begun the next question: this one would leave with half of it.
    const next = state.input.startsWith(asked) ? state.input.slice(asked.length) : "";
    const turn = createTurn(page, conversation, planTurn(state, next ? asked : state.input), signal);
    const attachError = refusePrivateFiles(turn.privacy, state.attachments);
    if (attachError) return page.setState({ attachError });
    showTurn(turn);
    page.setState({ input: next.trimStart(), attachments: [], attachError: null });
    if (await holdForReview(turn)) return;
    if (signal.aborted) return showStopped(turn, "");
    completeOnboarding(page);
    await runTurn(turn);
  });
}

/** Runs a plan. One whose question is on screen already, after a review or for a retry, adds no second one. */
export const runPlan = (page: ChatPage, plan: TurnPlan): Promise<void> =>
  occupy(page, async (conversation, signal) => {
    conversation.setState({ waitsFor: null });
    const isAnsweredHere = () =>
      nameConversation(conversation.id, conversation.getState().messages).answered_here === true;
    const wasAnsweredHere = isAnsweredHere();
    // Another device may have gone on with files for a model there. The service adds them, unless this page names them.
    await untilAborted(followStoredTurns(conversation), signal).catch(() => signal.throwIfAborted());
    // What that model was told goes along now, and not to the vendor of the plan. An earlier question leaves it out.
    const isTakenOver = !plan.repeats && !wasAnsweredHere && isAnsweredHere();
    const current = isTakenOver ? planRetry({ ...page.getState(), conversation }, plan) : plan;
    const turn = createTurn(page, conversation, current, signal);
    showTurn(turn);
    completeOnboarding(page);
    await runTurn(turn);
  });

export const retryTurn = (page: ChatPage, plan: TurnPlan): Promise<void> =>
  runPlan(page, planRetry(page.getState(), plan));

/**
 * What a model on this computer answers stays here until another one is picked. A vendor's that was picked before would get
 * it with the next question.
 */
function keepHere({ conversation }: PageState, pin: ModelPin | null): void {
  const { model } = conversation.getState().settings;
  if (vendorOfPin(pin) === "ollama" && model && vendorOfPin(model) !== "ollama")
    changeSettings(conversation, { model: pin, modelOptions: {} });
}

/** This once by another model than the picked one. */
export function askOther(page: ChatPage, plan: TurnPlan, other: ModelPin): Promise<void> {
  // Whoever has no balance is offered a free one. It goes on with the chat, or each next question would fail first.
  if (isFreeModel(other)) changeSettings(page.getState().conversation, { model: other, modelOptions: {} });
  keepHere(page.getState(), other);
  return runPlan(page, {
    ...planRetry(page.getState(), plan),
    ...{
      turnModelOverride: other,
      modelOptions: {},
      mode: "single",
      expectedMode: "single",
      vendorHint: other,
      failedVendors: [
        ...(plan.failedVendors ?? []),
        vendorOfPin(chosenModel(plan.turnModelOverride, plan.modelPin)),
      ],
    },
  });
}

/** For a question that was held back: its conversation goes on with this model. */
export function sendTo(page: ChatPage, plan: TurnPlan, model: ModelPin): Promise<void> {
  const { conversation, input } = page.getState();
  changeSettings(conversation, { model, modelOptions: {} });
  const isInThread = conversation.getState().messages.some(({ id }) => id === plan.id);
  // It went back into the message box, and what was taken out of it there must not leave.
  return input.trim() && !isInThread && !plan.repeats ? submit(page) : retryTurn(page, plan);
}

/** For a question that stands in the thread without an answer, as after a reload. */
export const askAgain = (page: ChatPage, question: ChatMessage): Promise<void> =>
  runPlan(page, planAgain(page.getState(), question));

const GO_ON = "Go on exactly where your last answer stopped. Repeat nothing of it.";
/** A model that goes on in the middle of a program opens no block for it, and the page would take the code for Markdown. */
const GO_ON_IN_CODE = `${GO_ON} It stopped within a code block, so begin with a new code block.`;

/**
 * For an answer that has reached the length limit: it stays, and the rest comes as the next one, from the model that has
 * written it. Another one goes on where it was picked since then, and where the conversation stays on this computer.
 */
export function continueAnswer(
  page: ChatPage,
  { content, model, picked_model, _privacy }: ChatMessage,
): Promise<void> {
  const state = page.getState();
  const asked = planTurn(state, endsInCode(content) ? GO_ON_IN_CODE : GO_ON);
  const plan = { ...asked, attachments: [], ...(_privacy && { privacyMode: _privacy }) };
  const { messages, settings } = state.conversation.getState();
  const isPickedSince = picked_model !== (settings.model ?? "auto");
  const staysHere = nameConversation(state.conversation.id, messages).answered_here;
  const isSame = model === chosenModel(plan.turnModelOverride, plan.modelPin);
  if (!model || isSame || isPickedSince || staysHere || plan.freeRouter) return runPlan(page, plan);
  return runPlan(page, {
    ...plan,
    ...{ turnModelOverride: model, vendorHint: model, modelOptions: {} },
    ...{ mode: "single", expectedMode: "single" },
  });
}

export function tryAnotherModel(page: ChatPage, question: ChatMessage, pin: ModelPin | null): Promise<void> {
  keepHere(page.getState(), pin);
  return runPlan(page, planWithAnotherModel(page.getState(), question, pin));
}

/** The same question to several models, side by side. */
export const askSeveral = (page: ChatPage, question: ChatMessage): Promise<void> =>
  runPlan(page, {
    ...planWithAnotherModel(page.getState(), question, null),
    mode: "compare",
    expectedMode: "compare",
  });

export const proceedWithExpensiveCall = (page: ChatPage, choice?: "cached"): Promise<void> =>
  occupy(page, async (conversation, signal) => {
    const { waitsFor } = conversation.getState();
    if (waitsFor?.kind !== "cost") return;
    const { reply, request, plan, spentBefore } = waitsFor;
    const turn = createTurn(page, conversation, plan, signal);
    turn.spentBefore.push(...spentBefore);
    conversation.setState({ waitsFor: null });
    if (choice !== "cached") return runConfirmedTurn(turn, request, reply.confirm_token);
    turn.patchPrompt({ _unsent: false });
    finishTurn(turn, { content: reply.cached_match || "Using cached response.", cache_hit: true });
  });

export function stopGeneration(page: ChatPage): void {
  const { conversation } = page.getState();
  conversation.setState({ sendsOnceOpen: false });
  conversation.abort?.abort();
}
