/**
 * The step "route": chooses the mode and the models, says why, and works out what the turn is expected to cost. What it
 * goes by lies in `routing/`, beside the routes of panels (`panelRoute.ts`) and of other programs (`relayRoute.ts`).
 */
import type { OrchestrateResult } from "#common/chat/wire.ts";
import type { PromptClassification } from "#common/classifier/classifyPrompt.ts";
import { isLocalVendor } from "#common/vendors.ts";
import { dedupeCandidates, describeCandidate, isSameCandidate, modelOf } from "#node/models/askModels.ts";
import type { RunMode } from "#node/models/chatModes.ts";
import { countCalls, estimateCost, keepWithinLimit, OUTPUT_TOKENS, roundsOf } from "#node/models/estimate.ts";
import { type AnswerSettings, supports } from "#node/vendors/capabilities.ts";
import type { ModelRef } from "#node/vendors/catalogue.ts";
import { vendorOf } from "#node/vendors/chatModels.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal, refuse } from "../../../errors.ts";
import { createBudgets } from "../../budgets/budgets.ts";
import { isPicked } from "../audience.ts";
import { isBlocked, type KeyedCandidate, pinOf } from "../models.ts";
import { applyBudget, createPayableCandidates } from "../routing/budgetEffects.ts";
import { createCandidates, type RankedCandidate } from "../routing/candidates.ts";
import { findMisfit, preferFitting, requireFit } from "../routing/fittingModels.ts";
import { explainNoCandidate, explainNoVendor } from "../routing/noModel.ts";
import { chooseCandidates, chooseFallbacks, chooseMode, isForSeveral } from "../routing/participants.ts";
import { resolvePin } from "../routing/pinnedModel.ts";
import { createRoutingFacts, type RoutingFacts } from "../routing/routingFacts.ts";
import { measureTurn } from "../routing/turnSize.ts";
import type { StepResult, Turn } from "../types.ts";
import type { Retrieved } from "./retrieve.ts";

export interface Route extends StepResult {
  readonly mode: RunMode;
  readonly candidates: readonly [KeyedCandidate, ...KeyedCandidate[]];
  readonly fallbacks: readonly KeyedCandidate[];
  /** Nobody has picked the model for this. */
  readonly isAutomatic?: boolean;
  readonly settings: AnswerSettings;
  /** The budget is nearly used up, so the answer is kept short. */
  readonly isLimited?: boolean;
  /** Added to the instructions. */
  readonly instruction: string | undefined;
  readonly expectedUsd: number;
  /** What counts in the budgets while the call is under way, where a caller knows the most that it can take. */
  readonly held?: { readonly expectedUsd: number; readonly expectedTokens: number };
  readonly expectedTokens: number;
  /** How much of the conversation all of the models can read, with room for their answer. */
  readonly messageTokens: number;
  readonly callCount: number;
  /** How often each candidate is expected to be asked, a review of the answer included. */
  readonly rounds: readonly number[];
  readonly decision: string;
  /** What was asked for and the model cannot take, under the request's names. */
  readonly ignored: readonly string[];
  readonly notices: Pick<
    OrchestrateResult,
    "fallback" | "model_switched" | "budget_warning" | "may_ask_several"
  >;
}

function listIgnored({ settings = {}, routing }: Turn, candidate: KeyedCandidate): string[] {
  const asked = [
    ["top_p", "topP", settings.topP !== undefined],
    ["reasoning", "reasoning", settings.reasoning !== undefined],
    ["web_search", "webSearch", routing?.webSearch === true],
  ] as const;
  return asked.flatMap(([name, needs, isSet]) =>
    isSet && !supports(modelOf(candidate), needs) ? [name] : [],
  );
}

const pickModel = (label: string, model: ModelRef) => ({ label, kind: "pick_model", target: pinOf(model) });

/** Whoever has picked a model in a chat may want nobody but its vendor to read it, so another one is only offered. */
const offerOther = ({ status, code, message }: Refusal, other: KeyedCandidate): Refusal =>
  refuse(status, code, message, {
    action: { secondary: pickModel(`Ask ${describeCandidate(other)}`, modelOf(other)) },
  });

/** Who could answer that is not on this computer, so that the user can say whether the conversation may go there. */
function askToLeave(failure: Refusal, { candidates, mode }: Route): Refusal {
  const others = candidates.filter(({ connection }) => !isLocalVendor(connection.vendor));
  const [first] = others;
  if (!first) return failure;
  const vendors = [...new Set(others.map(({ connection }) => vendorOf(connection.vendor).label))];
  const label = mode === "single" ? describeCandidate(first) : vendors.join(", ");
  return refuse(
    403,
    "stays_here",
    `This chat is for a local model, so nothing of it was sent. ${failure.message}`,
    { action: { primary: pickModel(`Send it to ${label}`, modelOf(first)) } },
  );
}

export function createRoute({ use }: ServiceContext) {
  const [gatherFacts, ranking, budgets] = [
    use(createRoutingFacts),
    use(createCandidates),
    use(createBudgets),
  ];
  const { leaveOutSpentKeys, listPayable } = use(createPayableCandidates);

  /** A team's key fails for all its members at once, and they can't mend it: the operator's keys answer then. */
  function listStandby(
    turn: Turn,
    facts: RoutingFacts,
    { first, inputTokens, fixed }: { first: RankedCandidate; inputTokens: number; fixed: number },
  ): RankedCandidate[] {
    if (first.connection.source !== "team") return [];
    const keys = facts.keys.filter(({ source }) => source === "shared");
    return leaveOutSpentKeys(turn, ranking.list(turn, { ...facts, keys }), inputTokens).filter(
      (candidate) => !findMisfit(turn, candidate, fixed),
    );
  }

  function choose(turn: Turn, retrieved: Retrieved, classification: PromptClassification): Route {
    const facts = gatherFacts(turn, classification);
    const { pinned, missing, unknown } = turn.pin
      ? resolvePin({ ...turn, pin: turn.pin }, facts)
      : ({} as ReturnType<typeof resolvePin>);
    const size = measureTurn(turn, retrieved);
    const fixed = size.fixedCharacters;
    const ranked = dedupeCandidates([...(pinned ? [pinned] : []), ...ranking.list(turn, facts)]);
    const payable = listPayable(turn, ranked, size.wholeTokens);
    const [first, ...others] =
      pinned && !turn.isDefaultPin
        ? dedupeCandidates([pinned, ...payable])
        : preferFitting(turn, payable, fixed);
    if (!first) throw explainNoCandidate(turn, facts);
    if (missing && turn.purpose === "chat" && isPicked(turn))
      throw offerOther(explainNoVendor(turn, missing), first);
    requireFit(turn, first, fixed);

    const mode = chooseMode(turn, facts, pinned !== undefined);
    const candidates = chooseCandidates(turn, mode, [first, ...others]);
    const asked = mode === "single" ? [first] : candidates;
    const budgeted = applyBudget(turn, facts, asked);
    const { messageTokens, inputTokens, searchUsd } = size.fitTo(asked, budgeted.settings);
    const isReviewed = turn.verifyLevel === "full";
    const planned = { mode, candidates, inputTokens, maxTokens: budgeted.settings.maxTokens, isReviewed };
    const expectedUsd = estimateCost(planned) + searchUsd;
    const isAutomatic = !pinned || turn.isDefaultPin === true;
    const fallbacks = isAutomatic
      ? chooseFallbacks(
          turn,
          [first, ...others, ...listStandby(turn, facts, { first, inputTokens, fixed })],
          // Where the first one sees the earlier pictures, so does whoever steps in.
          preferFitting(
            turn,
            [first, ...leaveOutSpentKeys(turn, ranking.listChain(turn, facts), inputTokens)],
            fixed,
          ),
        )
      : [];
    const limitUsd = fallbacks.length > 0 ? budgets.findAnswerLimit(turn) : null;
    const model = modelOf(first);
    const replaced =
      unknown ?? (pinned && !isSameCandidate(pinned, first) ? pinOf(modelOf(pinned)) : undefined);
    const warning = budgets.findWarning(turn);
    const takesNoTemperature = turn.settings?.temperature !== undefined && !supports(model, "temperature");
    return {
      mode,
      candidates,
      fallbacks: keepWithinLimit(fallbacks, planned, { limitUsd, expectedUsd }),
      isAutomatic,
      ...budgeted,
      expectedUsd,
      expectedTokens: countCalls(planned) * (inputTokens + OUTPUT_TOKENS),
      messageTokens,
      callCount: countCalls({ mode, candidates }),
      rounds: roundsOf(planned),
      decision: `${describeCandidate(first)}: ${first.reason}.${takesNoTemperature ? " It takes no temperature." : ""}`,
      ignored: listIgnored(turn, first),
      notices: {
        ...(missing && {
          fallback: {
            from: missing,
            to: model.vendor,
            reason: isBlocked(turn, missing) ? "vendor_blocked" : "no_vendor_key",
          },
        }),
        ...(replaced && { model_switched: { previous_vendor: replaced, new_vendor: pinOf(model) } }),
        ...(warning && { budget_warning: warning }),
        ...(isForSeveral(turn, facts, ranked.length) && mode === "single" && { may_ask_several: true }),
      },
      trace: { detail: `${mode} · ${first.reason}`, model: pinOf(model) },
    };
  }

  /** Where no model on this computer can go on with a conversation that has stayed here, its user is asked first. */
  function run(turn: Turn, retrieved: Retrieved, classification: PromptClassification): Route {
    if (!turn.mayBeAsked) return choose(turn, retrieved, classification);
    try {
      const route = choose(turn, retrieved, classification);
      if (route.mode !== "single" && route.candidates.length < 2)
        throw refuse(400, "no_model", "There is only one model on this computer to ask.");
      return route;
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      let elsewhere: Route;
      try {
        const { pin: _, ...unpinned } = turn;
        elsewhere = choose({ ...unpinned, staysHere: false }, retrieved, classification);
      } catch {
        throw failure;
      }
      throw askToLeave(failure, elsewhere);
    }
  }

  return { run };
}
