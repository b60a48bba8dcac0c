/** The step "route" for a caller that names its seats and conducts the models itself. */

import type { PromptClassification } from "#common/classifier/classifyPrompt.ts";
import { describeCandidate, isSameCandidate, modelOf } from "#node/models/askModels.ts";
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { costOf } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../../context.ts";
import { type KeyedCandidate, parsePin, pinOf, reach } from "../models.ts";
import type { Retrieved } from "../steps/retrieve.ts";
import type { Route } from "../steps/route.ts";
import type { Turn } from "../types.ts";
import { applyBudget, createPayableCandidates } from "./budgetEffects.ts";
import { createCandidates } from "./candidates.ts";
import { requireFit } from "./fittingModels.ts";
import { explainNoCandidate, explainNoVendor } from "./noModel.ts";
import { createRoutingFacts } from "./routingFacts.ts";
import { measureTurn } from "./turnSize.ts";

/**
 * Turns a caller's list of pins into seats, and the seats into one priced route. Named models are
 * reached first, then the ranked remainder fills the open seats and tops up the panel; both steps
 * draw on the same `unseated` list. The models seated are then budgeted, measured and checked
 * together, so one that does not fit refuses the whole panel. Without a single model to ask, a
 * refusal is thrown.
 */
export interface PanelPlan {
  /** A pin for each seat; null leaves the choice to the service. */
  readonly pins: readonly (string | null)[];
  /** Seats are added, as far as there are models, until this many can be asked. */
  readonly minCandidates: number;
  /** When the models run out, the first one takes the seats that are left; otherwise these are dropped. */
  readonly repeatsModels?: boolean;
  /** For the estimate. */
  readonly callsPerCandidate: number;
}

/** `candidate` is missing where no key reaches the model that was named. */
export interface Seat {
  /**
   * For a seat with a candidate this is the pin of the model reached, which can differ from the
   * one the caller gave; otherwise it is the caller's own.
   */
  readonly pin: string;
  readonly candidate: KeyedCandidate | undefined;
}

export interface PanelRoute extends Route {
  readonly seats: readonly Seat[];
}

export function createPanelRoute({ use }: ServiceContext) {
  const [gatherFacts, ranking] = [use(createRoutingFacts), use(createCandidates)];
  const { listPayable } = use(createPayableCandidates);

  return function routePanel(
    turn: Turn,
    retrieved: Retrieved,
    classification: PromptClassification,
    plan: PanelPlan,
  ): PanelRoute {
    const facts = gatherFacts(turn, classification);
    // Runs parallel to `plan.pins`, which the seating below relies on when it reads `named[at]`.
    const named = plan.pins.map((pin) => (pin ? reach(parsePin(pin, facts.keys), facts.keys) : undefined));
    const size = measureTurn(turn, retrieved);
    // Who will be asked is not settled yet, so the whole conversation is the measure here; `fitTo`
    // narrows it once the candidates are known.
    const ranked = listPayable(turn, ranking.list(turn, facts), size.wholeTokens);
    // Models named at any seat are taken out beforehand, so that an open seat does not use up one
    // that a later pin names. The filter also makes a new array, which keeps `ranked` whole when
    // `shift` empties this one.
    const unseated = ranked.filter(
      (candidate) => !named.some((other) => other && isSameCandidate(other, candidate)),
    );
    const seatOf = (candidate: KeyedCandidate): Seat => ({ pin: pinOf(modelOf(candidate)), candidate });
    const seats = plan.pins.flatMap((pin, at) => {
      // With A, B, C ranked and the pins null, B, null, null, the seats become A, B, C, and then A
      // again if models repeat; if not, the fourth is dropped.
      const candidate = pin ? named[at] : (unseated.shift() ?? (plan.repeatsModels ? ranked[0] : undefined));
      // A pin that nobody reached keeps its seat without a candidate, while an open seat that
      // stays empty disappears.
      return candidate ? [seatOf(candidate)] : pin ? [{ pin, candidate }] : [];
    });
    // Seats without a candidate do not count: a minimum of 3 with one pin reached and one not
    // leaves 2 to add. A surplus makes this negative, and `slice` would read that as an end
    // counted from the back, hence the floor of 0.
    const lacking = plan.minCandidates - seats.filter(({ candidate }) => candidate).length;
    seats.push(...unseated.slice(0, Math.max(lacking, 0)).map(seatOf));

    const [first, ...others] = seats.flatMap(({ candidate }) => candidate ?? []);
    if (!first) {
      // Any seats left at this point are pins that were not reached, and the first one's vendor
      // decides the refusal.
      const vendor = parsePin(seats[0]?.pin ?? "")?.vendor;
      throw vendor ? explainNoVendor(turn, vendor) : explainNoCandidate(turn, facts);
    }
    const candidates = [first, ...others] as const;
    // Comes before `fitTo`, which needs the budgeted settings to know whether a web search is to
    // be counted.
    const budgeted = applyBudget(turn, facts, candidates);
    const { messageTokens, inputTokens, searchUsd } = size.fitTo(candidates, budgeted.settings);
    for (const candidate of candidates) requireFit(turn, candidate, size.fixedCharacters);
    const onceUsd = candidates.reduce(
      (sum, candidate) => sum + costOf(modelOf(candidate), inputTokens, OUTPUT_TOKENS),
      searchUsd,
    );
    const decision = candidates.map(describeCandidate).join(", ");
    // Three candidates with two calls each give a `callCount` of 6 and `rounds` of 2, 2, 2; the
    // cost of one round, searches included, is doubled.
    return {
      mode: "compare",
      seats,
      candidates,
      fallbacks: [],
      ...budgeted,
      expectedUsd: onceUsd * plan.callsPerCandidate,
      expectedTokens: candidates.length * plan.callsPerCandidate * (inputTokens + OUTPUT_TOKENS),
      messageTokens,
      callCount: candidates.length * plan.callsPerCandidate,
      rounds: candidates.map(() => plan.callsPerCandidate),
      decision,
      ignored: [],
      notices: {},
      trace: { detail: decision },
    };
  };
}
