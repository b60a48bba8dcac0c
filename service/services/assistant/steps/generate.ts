/** The step "generate": the only place where the service calls a vendor for an answer. Every call is booked. */

import { pickTimeZone } from "#common/preferences.ts";
import { createStreamRevealer } from "#common/redaction/pseudonyms.ts";
import { pluralize } from "#common/text.ts";
import {
  createQuestions,
  modelOf,
  type QuestionOptions,
  type Questions,
  type Stage,
} from "#node/models/askModels.ts";
import { conductTurn, type TurnAnswer } from "#node/models/chatModes.ts";
import { canRead, tellToAsk } from "#node/models/readableFiles.ts";
import { tellDay, tellEarlierDays } from "#node/models/tellDay.ts";
import type { AnsweredCall } from "#node/vendors/call.ts";
import { isPdf, type MediaFile } from "#node/vendors/messages.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { createConversationTurns } from "../../conversations/turns.ts";
import { createWayOut } from "../../wayOut.ts";
import { roleOf, type TurnLedger } from "../ledger.ts";
import { pinOf } from "../models.ts";
import { explainVendorFailure } from "../refusals.ts";
import type { Trace } from "../trace.ts";
import type { StepResult, Turn, TurnListener, TurnRequest } from "../types.ts";
import { createVendorLists } from "../vendorModels.ts";
import type { Screened } from "./policyPre.ts";
import type { Retrieved } from "./retrieve.ts";
import type { Route } from "./route.ts";

/** A turn that has passed every step before this one. */
export interface RoutedTurn<R extends Route = Route> {
  readonly request: TurnRequest;
  readonly turn: Turn;
  readonly screened: Screened;
  readonly retrieved: Retrieved;
  readonly route: R;
  readonly ledger: TurnLedger;
  readonly trace: Trace;
}

export interface Generated extends StepResult {
  /** Its texts still hold the turn's placeholders. */
  readonly answer: TurnAnswer;
}

/** What the finished answer is rewritten to follow. A comparison would become one text by it. */
export const listRewriteRules = ({ retrieved, route }: RoutedTurn): string[] =>
  route.mode === "compare"
    ? []
    : retrieved.instructions.flatMap(({ text, rewrites }) => (rewrites ? text : []));

/**
 * A question without any context gets no date either. Whoever checks an answer needs the day that its author knew, and a
 * room's notes speak of tomorrow in every privacy mode.
 */
const knowsDay = ({ layers, purpose }: Turn) =>
  layers.length > 0 || ["routine", "agent", "verification", "room"].includes(purpose);

/** A model that isn't told answers as if it still saw them: its own earlier answers speak of them. */
function tellLostPictures(
  { earlierPictures = 0 }: Turn,
  files: readonly MediaFile[],
  { mode, candidates }: Route,
): string {
  const again = files.filter((file) => file.isEarlier && !isPdf(file));
  const asked = candidates.slice(0, mode === "single" ? 1 : candidates.length);
  const seen = again.filter((file) => asked.some((candidate) => canRead(modelOf(candidate), file)));
  const lost = earlierPictures - seen.length;
  if (lost <= 0) return "";
  const pictures = pluralize(lost, "picture");
  const remedy = seen.length < again.length ? "choose a model that reads pictures" : undefined;
  return [
    `${pictures} that came with earlier messages of this chat can no longer be seen.`,
    tellToAsk(remedy),
  ].join(" ");
}

/** What stands for one, whether the page or the service has hidden it. */
const HIDDEN_PHONE = /\[PHONE(?:_NUMBER)?_\d{1,6}\]/;

/** A model that isn't told writes "+49" before the whole number, or asks for the one that its user sees there. */
function tellHiddenPhones({ purpose }: Turn, { prompt, material, messages }: Retrieved): string {
  if (purpose !== "chat" && purpose !== "telegram") return "";
  const texts = [prompt, material, ...messages.map(({ content }) => content)];
  const [token] = HIDDEN_PHONE.exec(texts.join("\n")) ?? [];
  if (!token) return "";
  return [
    `${token} and its like stand for phone numbers that are hidden from you. The user sees each one whole in its place, as it was first written.`,
    "So never write digits beside one, such as a country's code, and never put one into a link to call or to chat.",
    "Where the digits themselves are needed, as for another way of writing or for a country or town, and no picture or document shows them, say that Corvane hides phone numbers from AI models.",
    "Then explain how the user can do it by hand, or ask for the first four to six digits alone, which reach you.",
  ].join(" ");
}

const STAGE_STATUSES = { running: "running", completed: "done", failed: "failed" } as const;

export function createGenerate({ config, now, use, onClose }: ServiceContext) {
  const { fetchNamed } = use(createWayOut);
  const [lists, conversationTurns] = [use(createVendorLists), use(createConversationTurns)];
  const closing = new AbortController();
  const running = new Set<Promise<unknown>>();
  // Calls that are cut off by the service's end are still booked, so the database must wait for them.
  onClose(() => {
    closing.abort();
    return Promise.allSettled(running);
  });

  /** Those of this service's own turns, and before them those of a chat that was imported. */
  function listEarlierTimes({
    accountId,
    conversationId,
    purpose,
    turnIndex = 0,
    askedAt = [],
  }: Turn): number[] {
    if (!conversationId || purpose !== "chat") return [];
    const noted = conversationTurns.listTimesBefore(accountId, conversationId, turnIndex >> 1);
    const imported = askedAt.slice(0, Math.max(askedAt.length - noted.length, 0));
    return [...imported.slice(imported.findLastIndex(Number.isNaN) + 1), ...noted];
  }

  async function questionOptionsOf({
    turn,
    screened,
    retrieved,
    route,
    ledger,
    trace,
  }: RoutedTurn): Promise<QuestionOptions> {
    const keyOf = ({ vendor }: Pick<AnsweredCall, "vendor">) =>
      [...route.candidates, ...route.fallbacks].find(({ connection }) => connection.vendor === vendor)
        ?.connection;
    const book = (call: AnsweredCall, label: string, errorCode?: string) =>
      ledger.book({
        ...call,
        role: roleOf(label),
        keySource: keyOf(call)?.source ?? "own",
        keyTeamId: keyOf(call)?.teamId,
        ...(errorCode && { errorCode }),
      });

    function reportCall(stage: Stage, index: number): void {
      // The one call of a plain answer is the step itself.
      if (route.mode === "single" && index === 0 && stage.status !== "failed") return;
      const { label, detail, status } = stage;
      const id = `${roleOf(label)}_${index + 1}`;
      trace.report({ stage: id, label, detail, status: STAGE_STATUSES[status] });
    }

    const redirects = screened.policies.writeRedirects();
    const told = redirects && (await screened.hide(redirects));
    const zone = pickTimeZone(turn.timeZone, turn.preferences.profile_timezone);
    const earlier = retrieved.messages.length > 0 ? listEarlierTimes(turn) : [];
    const day = knowsDay(turn) && tellDay(now(), zone);
    const earlierDays = knowsDay(turn) && tellEarlierDays(earlier, now(), zone);
    const lostPictures = tellLostPictures(turn, screened.mediaFiles, route);
    const hiddenPhones = tellHiddenPhones(turn, retrieved);
    return {
      ...route.settings,
      candidates: route.candidates,
      isAutomatic: route.isAutomatic,
      system: [retrieved.lasting, route.instruction, told, day].filter(Boolean).join("\n\n"),
      material: [retrieved.material, earlierDays, lostPictures, hiddenPhones].filter(Boolean).join("\n\n"),
      ...(day && { day }),
      cachedPrefix: retrieved.cachedPrefix,
      keepsEarlier: retrieved.keepsEarlier,
      messages: retrieved.messages,
      files: screened.mediaFiles,
      origins: config.vendorOrigins,
      fetchNamed,
      signal: turn.signal ? AbortSignal.any([turn.signal, closing.signal]) : closing.signal,
      ...(turn.timeoutMs && { timeoutMs: turn.timeoutMs }),
      onCall: book,
      onFailedCall: ({ code, ...call }, label) => book(call, label, code),
      // Some refusals repeat the user's own words. On a key that others use too, the vendor's list has to agree.
      onModelGone: ({ connection, modelId }) =>
        lists.forgetModel(connection, modelId, { isCertain: keyOf(connection)?.source === "own" }),
      onStage: reportCall,
    };
  }

  async function watch<Result>({ turn, ledger }: RoutedTurn, work: Promise<Result>) {
    running.add(work);
    try {
      const result = await work;
      const figures = {
        tokens_in: ledger.sum("inputTokens"),
        tokens_out: ledger.sum("outputTokens"),
        cost: ledger.sum("costUsd"),
      };
      return { result, figures };
    } catch (failure) {
      if (turn.signal?.aborted || closing.signal.aborted)
        throw refuse(408, "cancelled", "The turn was stopped.");
      throw explainVendorFailure(failure, ledger.booked);
    } finally {
      running.delete(work);
    }
  }

  /** What the user sees of an answer while it comes. */
  function openStream(
    routed: RoutedTurn,
    onText: (text: string) => void,
    onBlock: () => void,
  ): { push(piece: string): void; flush(): unknown } {
    const { policies, reveal } = routed.screened;
    // A draft that a guideline has rewritten is never shown.
    if (listRewriteRules(routed).length > 0) return createStreamRevealer(reveal, () => {});
    if (!policies.mayChangeAnswer) return createStreamRevealer(reveal, onText);
    const held = policies.holdStream(onText, onBlock);
    const revealer = createStreamRevealer(reveal, (text) => void held.push(text));
    return {
      push: revealer.push,
      flush() {
        revealer.flush();
        return held.flush();
      },
    };
  }

  /** An answer that a rule has ended. The next step puts the rule's text in its place. */
  function endEarly({ route, ledger, trace }: RoutedTurn, content: string): TurnAnswer {
    const { vendor, modelId } = ledger.booked.at(-1) ?? modelOf(route.candidates[0]);
    const latencyMs = trace.elapsedMs();
    return {
      ...{ content, vendor, modelId, latencyMs, mode: route.mode },
      ...{ calls: [], stages: [], contributions: [], sources: [] },
    };
  }

  return {
    async run(routed: RoutedTurn, { onText }: TurnListener): Promise<Generated> {
      const { turn, retrieved, route } = routed;
      const blocking = new AbortController();
      const options = await questionOptionsOf(routed);
      let written = "";
      const stream = onText && openStream(routed, onText, () => blocking.abort());
      const conducted = conductTurn({
        ...(stream && {
          onText(piece: string) {
            written += piece;
            stream.push(piece);
          },
        }),
        ...options,
        signal: options.signal ? AbortSignal.any([options.signal, blocking.signal]) : blocking.signal,
        prompt: retrieved.prompt,
        mode: route.mode,
        fallbacks: route.fallbacks,
        verifyLevel: turn.verifyLevel ?? "off",
      }).catch((failure): TurnAnswer => {
        if (!blocking.signal.aborted || options.signal?.aborted) throw failure;
        return endEarly(routed, written);
      });
      const { result: answer, figures } = await watch(routed, conducted).finally(() => stream?.flush());
      return {
        answer,
        trace: { ...figures, model: pinOf(answer), ...(answer.cut && { detail: "cut off" }) },
      };
    },

    /** Lets the caller put its own questions to the route's models. */
    async runPanel<Result>(routed: RoutedTurn, conduct: (questions: Questions) => Promise<Result>) {
      const questions = createQuestions(await questionOptionsOf(routed));
      const { result, figures } = await watch(routed, conduct(questions));
      return { result, trace: figures };
    },
  };
}
