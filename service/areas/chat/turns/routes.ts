/** AI turns: their answers in one piece or as a stream, the stages on the way, and what they will cost. */

import type { Context } from "hono";
import { chatApi, type TurnBody } from "#common/api/chat.ts";
import type { OrchestrateResult } from "#common/chat/wire.ts";
import { isTimeZone } from "#common/preferences.ts";
import { noteUse } from "#node/errors.ts";
import { notFound, Refusal } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import type { Strategy } from "../../../services/artifacts/strategy.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { readConversation, readPrivacyMode, readProgramMode } from "../../../services/assistant/callers.ts";
import { withPromptDefaults } from "../../../services/assistant/contextLayers.ts";
import { createKeptOriginals, isMedia } from "../../../services/assistant/keptOriginals.ts";
import { CostNeedsConfirmation } from "../../../services/assistant/refusals.ts";
import { createTurnResolver } from "../../../services/assistant/resolveTurn.ts";
import { createInstructions } from "../../../services/assistant/steps/instructions.ts";
import type { Route } from "../../../services/assistant/steps/route.ts";
import type { TextFile, Turn, TurnRequest } from "../../../services/assistant/types.ts";
import { createApiKeys } from "../../../services/auth/apiKeys.ts";
import { isApplicationKey } from "../../../services/auth/sessions.ts";
import { createEvents } from "../../../services/events.ts";
import { createCalls } from "../../../services/ledger/calls.ts";
import { createPreferences } from "../../../services/preferences.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { addPdfTexts, nameAsInPdfs } from "./attachments.ts";
import { createBoardQuestions } from "./boardQuestions.ts";
import { createConfirmations } from "./confirmations.ts";
import { createEstimates } from "./estimates.ts";
import { createStrategies } from "./strategies.ts";
import { streamTurn, streamWhole } from "./stream.ts";
import { createTurnCosts } from "./turnCosts.ts";
import {
  type Caller,
  listUnsupported,
  readContextOptions,
  readTurnRequest,
  withoutAdvancedParameters,
  withoutExemptions,
} from "./turnRequest.ts";

/**
 * The account id leads the topic, so equal session ids of two accounts stay apart. Publisher and
 * subscriber must both build the name here, or the stages reach no one.
 */
const traceTopic = (accountId: string, sessionId = "") => `trace ${accountId} ${sessionId}`;

/**
 * A chat's plan holds no risky step: no file is written, no command run and nothing paid. Its vendor's web search is
 * switched on by the user, and runs where the question goes anyway.
 */
const wantsPreview = (
  { prompt_options: options, stream }: TurnBody,
  { preferences, purpose, isCostConfirmed }: Pick<Turn, "preferences" | "purpose" | "isCostConfirmed">,
) => (preferences.always_preview || options.show_preview) && stream && purpose === "chat" && !isCostConfirmed;

/**
 * Services are taken once here and shared by the closures and handlers below. What belongs to one
 * request, such as its abort controller and its trace topic, is made inside the function that
 * answers it.
 */
export default defineRoutes(chatApi, ({ use, log }) => {
  const [assistant, calls, events] = [use(createAssistant), use(createCalls), use(createEvents)];
  const [confirmations, estimates, strategies] = [
    use(createConfirmations),
    use(createEstimates),
    use(createStrategies),
  ];

  const [apiKeys, preferences, limits] = [use(createApiKeys), use(createPreferences), use(createRateLimits)];
  const [resolveTurn, instructions] = [use(createTurnResolver), use(createInstructions)];
  const originals = use(createKeptOriginals);
  const askOnBoard = use(createBoardQuestions);
  const costs = use(createTurnCosts);

  // Takes the failures of streams, which come up after the handler has returned and so can no
  // longer become an error response. A `Refusal` is left out of the log.
  function logFault(failure: unknown): void {
    if (!(failure instanceof Refusal)) log(`A turn failed: ${(failure as Error)?.stack}`);
  }

  /** Telegram, agents and tasks have no page that says where their user is. The profile shows it, and can name another. */
  function noteTimeZone({ accountId, privacyMode, timeZone = "" }: TurnRequest): void {
    // An incognito turn changes nothing in the profile.
    if (privacyMode === "incognito" || !isTimeZone(timeZone)) return;
    noteUse(() => preferences.change(accountId, { profile_timezone: timeZone }));
  }

  /** A turn at the place of an answered one repeats it. Without the earlier messages its place is not known. */
  function markRetry(
    { turn_idx, prompt_options }: TurnBody,
    { accountId, conversationId, turnIndex, privacyMode }: Turn,
  ) {
    // A `turnIndex` alone is not enough. With `inject_context: false` and no `turn_idx` there is
    // no place, while leaving `inject_context` unset counts as having the earlier messages. The
    // comparison is with undefined because a `turn_idx` of 0 is a real place.
    const hasPlace =
      turnIndex !== undefined && (turn_idx !== undefined || prompt_options.inject_context !== false);
    if (conversationId && hasPlace && privacyMode !== "incognito")
      noteUse(() => calls.markRetried({ accountId, conversationId, turnIndex, model: "" }));
  }

  /** The files that the service has kept of the conversation go along where the page has not sent them again. */
  function addOriginals(request: TurnRequest, { prompt_options: options }: TurnBody): TurnRequest {
    const { accountId, conversationId, purpose, textFiles = [], mediaFiles = [] } = request;
    // Only chats in the "smart" mode get kept files. An unset `inject_context` counts as yes, and
    // only an explicit false turns it off.
    const isWanted =
      purpose === "chat" && request.privacyMode === "smart" && options.inject_context !== false;
    if (!conversationId || !isWanted) return request;
    // The files already in the request are handed over along with a test on names. With
    // `excluded_source_ids` holding "file:plan.txt", the kept plan.txt is turned down; without
    // such a list the test lets every name through.
    const kept = originals.choose(
      accountId,
      conversationId,
      [...textFiles, ...mediaFiles],
      (name) => !options.excluded_source_ids?.includes(`file:${name}`),
    );
    // Builds a new request and leaves the one passed in as it was. The cast is needed because a
    // negated `isMedia` does not narrow the type inside `filter`.
    return {
      ...request,
      textFiles: [...textFiles, ...kept.filter((file) => !isMedia(file))] as TextFile[],
      // The page sends what came since, such as the new version of a plan with a question that was stopped.
      mediaFiles: [...kept.filter(isMedia), ...mediaFiles],
    };
  }

  /** With the files that later questions are given, and the texts of PDFs for models that read none. */
  async function readWholeRequest(body: TurnBody, caller: Caller): Promise<TurnRequest> {
    // The kept files are added first, so that kept PDFs go through the next two steps just like
    // those sent now.
    const request = addOriginals(readTurnRequest(body, caller), body);
    const mediaFiles = await addPdfTexts(limits.placeOf(caller.accountId), request.mediaFiles);
    return nameAsInPdfs({ ...request, mediaFiles });
  }

  // The token is issued for the body with the prompt defaults merged in, and `redeem` is given the
  // body in that same form. Keep both sides alike when changing how a body is prepared.
  const showPlan = (accountId: string, body: TurnBody, route: Pick<Route, "expectedUsd" | "decision">) => ({
    ...confirmations.issue(accountId, body, { expectedUsd: route.expectedUsd }),
    routing_plan: route.decision,
  });

  const askAboutCost = (accountId: string, body: TurnBody, { expectedUsd, message }: CostNeedsConfirmation) =>
    confirmations.issue(accountId, body, { expectedUsd, reason: message });

  // Reads the request, plans it, and then either shows the plan, answers in one piece or opens a
  // stream. `assistant.run` needs the result of `assistant.plan`, so nothing is run before the
  // preview has been ruled out.
  async function answerTurn(sent: TurnBody, caller: Caller, c: Context) {
    const { accountId } = caller;
    const { prompt_defaults, profile_timezone } = preferences.get(accountId);
    const body = { ...sent, prompt_options: withPromptDefaults(sent.prompt_options, prompt_defaults) };
    const topic = traceTopic(accountId, body.session_id);
    // The "close" event is what makes the trace route end its stream, so each return below has to
    // see to it, directly or once the turn is over.
    const closeTrace = () => events.publish(topic, {}, "close");
    const stop = new AbortController();
    // Set only for turns that will really be streamed. A body with a `confirm_token` is answered
    // in one piece even if `stream` is true, so its id is not used here.
    const streamedId = body.stream && body.confirm_token === undefined ? body.turn_id : undefined;
    // The fields are worked out in the order written: a request that cannot be read never gets as
    // far as redeeming its token. The signal fires when either the incoming request or `stop` is
    // aborted.
    const request = {
      ...(await readWholeRequest(body, caller)),
      signal: AbortSignal.any([c.req.raw.signal, stop.signal]),
      isCostConfirmed: confirmations.redeem(accountId, body),
      lostCalls: await costs.endLost(accountId, streamedId),
    };
    // Only fills a gap: a time zone that the profile already holds is not overwritten by the
    // page's.
    if (!profile_timezone) noteTimeZone(request);

    try {
      const routed = await assistant.plan(request, (stage) => events.publish(topic, stage, "stage"));
      const { turn, route } = routed;
      // Comes before `markRetry`, since a plan that is only shown answers nothing and must not
      // mark the earlier turn as repeated.
      if (wantsPreview(body, turn)) {
        closeTrace();
        return showPlan(accountId, body, route);
      }
      markRetry(body, routed.turn);
      const ignored = [...routed.route.ignored, ...listUnsupported(body)];
      // Names the parameters that had no effect, from the route and from the body. Two of them, a
      // and b, give `param_ignored:a,b`; with none the header is left out.
      const headers: Record<string, string> =
        ignored.length > 0 ? { "X-DW-Mode-Warnings": `param_ignored:${ignored.join(",")}` } : {};

      if (!body.stream || body.confirm_token !== undefined) {
        // Awaited inside the `try`, so that a cost question raised during the run still reaches
        // the `catch` below.
        const { reply } = await assistant.run(routed);
        closeTrace();
        return c.json(reply, 200, headers);
      }
      return events.openStream(
        (stream) => {
          // `stop` is part of the request's signal, so a closed stream also aborts the work behind
          // it. Registered before the run starts, so that an early hang-up is not missed.
          stream.onClose(() => stop.abort());
          const running = streamTurn(stream, routed, (listener) => assistant.run(routed, listener));
          // The same run and its bookings are watched under two ids: the planned turn's and the
          // one the page sent, which `endLost` was given above. Only the second watch is handed
          // `stop`.
          costs.watch(accountId, turn.id, running, routed.ledger.booked);
          costs.watch(accountId, streamedId, running, routed.ledger.booked, stop);
          // The handler has returned by the time this settles, so the `catch` below cannot see the
          // failure. The trace is closed after success and failure alike.
          running.catch(logFault).finally(closeTrace);
        },
        { headers, heartbeat: {} },
      );
    } catch (failure) {
      closeTrace();
      // In a chat the cost question is a normal answer with a token to confirm. For other purposes
      // the failure goes on to the caller.
      if (failure instanceof CostNeedsConfirmation && request.purpose === "chat")
        return askAboutCost(accountId, body, failure);
      throw failure;
    }
  }

  /** `stop` ends the vendors' requests when the page has hung up. */
  const answerWhole = (running: Promise<OrchestrateResult>, stop: AbortController) =>
    events.openStream(
      (stream) => {
        stream.onClose(() => stop.abort());
        void streamWhole(stream, running).catch(logFault);
      },
      { heartbeat: {} },
    );

  /** The prompt is what stands behind the strategy's name. */
  async function answerOwnStrategy(strategy: Strategy, prompt: string, sent: TurnBody, caller: Caller) {
    const { accountId } = caller;
    const stored = preferences.get(accountId);
    const body = { ...sent, prompt_options: withPromptDefaults(sent.prompt_options, stored.prompt_defaults) };
    const stop = new AbortController();
    // `caller.signal` is optional, and `AbortSignal.any` accepts no undefined entries, hence the
    // spread of an empty list.
    const signal = AbortSignal.any([stop.signal, ...(caller.signal ? [caller.signal] : [])]);
    // The replaced prompt goes only into the request. The token is redeemed, and issued below, for
    // the body with the prompt as it was sent.
    const request = {
      ...(await readWholeRequest({ ...body, prompt }, { ...caller, signal })),
      isCostConfirmed: confirmations.redeem(accountId, body),
    };
    // No turn has been resolved on this path, so the stored preferences are added for the check.
    if (wantsPreview(body, { ...request, preferences: stored }))
      return showPlan(accountId, body, await strategies.planOwn(strategy, request));
    const running = strategies.runOwn(strategy, request).catch((failure): OrchestrateResult => {
      if (!(failure instanceof CostNeedsConfirmation) || request.purpose !== "chat") throw failure;
      // A stream has begun by then. Its last event brings the question.
      return { answer: "", ...askAboutCost(accountId, body, failure) };
    });
    return body.stream && body.confirm_token === undefined ? answerWhole(running, stop) : running;
  }

  return {
    "POST /v1/orchestrate": ({ account, session, body: given, signal, c }) => {
      // The cases are tried in a fixed order and the first match wins: whiteboard, own strategy,
      // other strategy, answer to verify, plain turn.
      const program = apiKeys.findProgram(session)?.name;
      // Both reductions come before any case is chosen. Code further down should use `body`, as
      // `given` still holds what this session may not set.
      const sent = apiKeys.isSimple(session) ? withoutAdvancedParameters(given) : given;
      const body = program === undefined ? sent : withoutExemptions(sent);
      const privacyMode = isApplicationKey(session)
        ? readProgramMode(c, preferences.get(account.id))
        : readPrivacyMode(c);
      const caller = { accountId: account.id, privacyMode, signal, program };
      if (body.whiteboard_id !== undefined)
        return askOnBoard(body.whiteboard_id, readTurnRequest(body, caller));
      // A body that brings an answer to verify is not searched for a strategy command.
      const found = body.answer === undefined ? strategies.findCommanded(account.id, body.prompt) : undefined;
      // Reading the request decodes its files, which most turns can be spared here.
      const commanded = found && readTurnRequest(body, caller).purpose === "chat" ? found : undefined;
      const strategyId = body.strategy_id ?? commanded?.strategyId;
      // `||` rather than `??`: a command with no text after it falls back to the whole prompt.
      const prompt = commanded?.request || body.prompt;
      const own = strategyId && strategies.findOwn(account.id, strategyId);
      if (own) return answerOwnStrategy(own, prompt, body, caller);
      // Own strategies have been answered above. A strategy that was only named by a command and
      // is not an own one does not get in here, because the test is on the body's fields.
      if (body.mode === "strategy" || body.strategy_id !== undefined)
        return strategies.run(body.strategy_id, body.turn_id, {
          ...{ ...caller, ...readConversation(body) },
          prompt: body.prompt,
        });
      if (body.answer !== undefined) return strategies.verify(readTurnRequest(body, caller), body.answer);
      return answerTurn(body, caller, c);
    },

    "GET /v1/orchestrate/trace/:sessionId": ({ account, params }) =>
      events.openStream((stream) => {
        // Events are passed on under their own names, "close" included, before the stream ends.
        // The topic is built from the signed-in account, so a foreign session id leads to no one
        // else's stages.
        const unsubscribe = events.subscribe(traceTopic(account.id, params.sessionId), (data, name) => {
          stream.send(data, name);
          if (name === "close") stream.end();
        });
        stream.onClose(unsubscribe);
      }),

    "GET /v1/orchestrate/turns/:id/usage": async ({ account, params }) => {
      const usage = await costs.find(account.id, params.id);
      if (!usage) throw notFound();
      return { usage };
    },

    "POST /v1/orchestrate/instructions": ({ account, body }) => {
      const { prompt, context: messages } = body;
      const request = { ...readContextOptions(body), accountId: account.id, prompt, messages };
      // Purpose and privacy mode are fixed here, whatever the request's headers say. The turn is
      // resolved directly, without the routing that `assistant.plan` brings.
      const turn = resolveTurn({ ...request, purpose: "chat", privacyMode: "private" });
      return { instructions: instructions.listForDevice(turn) };
    },

    "POST /v1/orchestrate/estimate": async ({ account, body, c }) => {
      const caller = { accountId: account.id, privacyMode: readPrivacyMode(c) };
      // The test is for presence, so `include_injection: false` also gets the estimate of the
      // injection. It goes before a `strategy_id`, and a body with neither is estimated as a
      // draft.
      if (body.include_injection !== undefined)
        return { injected: await estimates.ofInjection(body, caller) };
      if (body.strategy_id !== undefined)
        return strategies.estimate(body.strategy_id, {
          ...{ ...caller, ...readConversation(body) },
          prompt: body.input,
        });
      return estimates.ofDraft(body, caller);
    },
  };
});
