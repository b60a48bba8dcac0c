/**
 * The one model that answers a request in a vendor's own form: the pinned one, or no other. Whether it can read so
 * much is left to its vendor, whose words the calling program knows how to handle.
 */
import type { PromptClassification } from "#common/classifier/classifyPrompt.ts";
import { modelOf } from "#node/models/askModels.ts";
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { costOf, estimateTokens, isPriceKnown } from "#node/vendors/catalogue.ts";
import { countFileTokens } from "#node/vendors/readableMessages.ts";
import type { ServiceContext } from "../../../context.ts";
import { refuse } from "../../../errors.ts";
import { isBlocked, type KeyedCandidate, type ModelChoice, parsePin, reach } from "../models.ts";
import type { Route } from "../steps/route.ts";
import type { Turn } from "../types.ts";
import { createPayableCandidates } from "./budgetEffects.ts";
import { createCandidates } from "./candidates.ts";
import { requirePrivate } from "./fittingModels.ts";
import { explainNoCandidate, explainNoLocalModel, explainNoVendor, explainUnreachable } from "./noModel.ts";
import { findBehindRouter } from "./pinnedModel.ts";
import { createRoutingFacts, type RoutingFacts } from "./routingFacts.ts";

/**
 * Settles on one candidate and estimates its cost, or throws the refusal that fits. The keys are
 * first narrowed by what the turn lists as refused, and each later step works from that narrowed
 * list. A pin must have a key and no blocked maker behind it before its model is looked up.
 * Requests for vectors, pinned requests and open ones each find their candidate in their own way,
 * and all pass the same privacy check at the end.
 */
export interface RelayRoute extends Pick<Route, "expectedUsd" | "expectedTokens"> {
  readonly candidate: KeyedCandidate;
}

/** No list of models names those for vectors, and none can take another's place. */
function reachVectors(choice: ModelChoice | undefined, keys: RoutingFacts["keys"]): KeyedCandidate {
  const connection = keys.find(({ vendor }) => vendor === choice?.vendor);
  // A pin that names only a vendor is refused too, as no default is put in for it.
  if (!connection || !choice?.modelId)
    throw refuse(400, "model_required", "Name the model for embeddings. No other one's would fit to them.");
  const model = { vendor: choice.vendor, modelId: choice.modelId };
  // With the shared key, a model must have a known price; other keys are let through without one.
  if (connection.source === "shared" && !isPriceKnown(model)) throw explainUnreachable(choice);
  return { connection, modelId: choice.modelId };
}

/** The best of those that can serve the request as it is. Where none can, the best one's refusal says what is in the way. */
const preferServing = (ranked: readonly KeyedCandidate[], canServe = (_candidate: KeyedCandidate) => true) =>
  ranked.find(canServe) ?? ranked[0];

export function createRelayRoute({ use }: ServiceContext) {
  const [gatherFacts, ranking] = [use(createRoutingFacts), use(createCandidates)];
  const { listPayable } = use(createPayableCandidates);

  return function routeRelay(
    turn: Turn,
    characters: number,
    task: PromptClassification,
    canServe?: (candidate: KeyedCandidate) => boolean,
  ): RelayRoute {
    // May itself throw, when every vendor with a key is blocked. The full list is renamed so that
    // `keys` below means the narrowed one.
    const { keys: known, ...gathered } = gatherFacts(turn, task);
    const { refusedModels = [], refusedVendors = [] } = turn;
    // Refused models join each key's retired ones, whatever its vendor. The keys are copied for
    // this, so those that were gathered stay as they are.
    const facts = {
      ...gathered,
      keys: known
        .filter(({ vendor }) => !refusedVendors.includes(vendor))
        .map((key) => ({ ...key, retiredModels: [...(key.retiredModels ?? []), ...refusedModels] })),
    };
    const choice = turn.pin ? parsePin(turn.pin, facts.keys) : undefined;
    // A local model needs its own explanation, because a missing key is not what keeps it away; if
    // it is blocked, the usual refusal holds.
    if (choice && !facts.keys.some(({ vendor }) => vendor === choice.vendor))
      throw choice.vendor === "ollama" && !isBlocked(turn, "ollama")
        ? explainNoLocalModel(choice.modelId)
        : explainNoVendor(turn, choice.vendor);
    // The router's own vendor may be open while the maker of the model is blocked. No free model
    // steps in here, unlike in `resolvePin`.
    const blocked = choice && findBehindRouter(choice, facts.keys);
    if (blocked) throw explainNoVendor(turn, blocked);
    const inputTokens = estimateTokens(characters) + countFileTokens(turn.mediaFiles);
    // Vectors are asked about first, so that such a request without a pin is refused and never
    // given a ranked chat model. `canServe` has a say only where nothing is pinned.
    const candidate = turn.wantsVectors
      ? reachVectors(choice, facts.keys)
      : choice
        ? reach(choice, facts.keys, { isForProgram: true })
        : preferServing(listPayable(turn, ranking.list(turn, facts), inputTokens), canServe);
    // `reachVectors` returns a candidate or throws, so what fails here is a pinned model that
    // could not be reached.
    if (!candidate && choice)
      throw choice.vendor === "ollama" ? explainNoLocalModel(choice.modelId) : explainUnreachable(choice);
    if (!candidate) throw explainNoCandidate(turn, facts);
    requirePrivate(turn, modelOf(candidate));
    // Three answers count the output three times but the input once; vectors have no output to pay
    // for.
    const outputTokens = turn.wantsVectors ? 0 : OUTPUT_TOKENS * (turn.answerCount ?? 1);
    return {
      candidate,
      expectedUsd: costOf(modelOf(candidate), inputTokens, outputTokens),
      expectedTokens: inputTokens + outputTokens,
    };
  };
}
