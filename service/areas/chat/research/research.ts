/** The three modes of the Compare page, and the chat's check of an answer against other models. */

import type { ResearchBody } from "#common/api/research.ts";
import { type EngineResponse, PIPELINE_ROLES, type ResearchResult } from "#common/chat/research.ts";
import type { Candidate, PanelAnswer } from "#node/models/askModels.ts";
import type { VendorAnswer } from "#node/vendors/call.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import { refuse } from "../../../errors.ts";
import type { Panel } from "../../../services/assistant/assistant.ts";
import { pinOf } from "../../../services/assistant/models.ts";
import type { PanelPlan } from "../../../services/assistant/routing/panelRoute.ts";
import type { Show } from "../../../services/assistant/steps/policyPost.ts";
import { holdDebate } from "./debate.ts";
import { runPipeline } from "./pipeline.ts";
import { checkAnswer, synthesise } from "./synthesis.ts";

/** How many other models an answer is held against, where there are so many. */
const CHECKERS = 3;
const UNREACHABLE = "The service has no key for this model, or does not know it.";

/** A synthesis and a list of claims come on top of the answers: reckoned as one more call for each model. */
export function planSeats({ mode, models, rounds, stages, answer }: ResearchBody): PanelPlan {
  // Two calls are reckoned for each model: its own answer, and a share of the combining and the
  // claims that follow.
  if (answer) return { pins: models, minCandidates: CHECKERS, callsPerCandidate: 2 };
  // The debate mode below allows rounds + 1 rounds, and the synthesis is reckoned as one call
  // more: with rounds at 2 that makes 3 + 1 = 4 calls for each model. Compare needs 1 + 1 = 2.
  if (mode !== "pipeline")
    return { pins: models, minCandidates: 2, callsPerCandidate: mode === "debate" ? rounds + 2 : 2 };
  // The pins follow the order of PIPELINE_ROLES, not that of the request. A role without a stage,
  // or with an empty model, keeps its place as null, so that a seat's position still tells its
  // role.
  const pins = PIPELINE_ROLES.map((role) => stages.find((stage) => stage.role === role)?.model || null);
  return { pins, minCandidates: 0, callsPerCandidate: 1, repeatsModels: true };
}

/**
 * Three cases end here. An answer gives a full entry, an error gives a failed one with that
 * reason, and neither of them, as for a seat without a candidate, gives UNREACHABLE. The default
 * {} lets callers pass undefined for that last case.
 */
function describeResponse(
  show: Show,
  model: string,
  { answer, error }: Pick<PanelAnswer, "answer" | "error"> = {},
): EngineResponse {
  if (!answer) return { model, ok: false, error: error ?? UNREACHABLE };
  // A success takes its model from the answer itself; a failure can only repeat the pin of its
  // seat.
  return {
    model: pinOf(answer),
    ok: true,
    text: show(withCutNote(answer)),
    input_tokens: answer.inputTokens,
    output_tokens: answer.outputTokens,
    latency_ms: answer.latencyMs,
    cost_usd: answer.costUsd,
  };
}

/** An answer that was given before, which costs nothing now. */
function toVendorAnswer(text: string, pin: string): VendorAnswer {
  // Only the first colon parts vendor from model, since a model id may hold colons too: "a:b:c"
  // gives vendor "a" and model id "b:c".
  const [vendor = "", ...modelId] = pin.split(":");
  const figures = { inputTokens: 0, outputTokens: 0, costUsd: 0, latencyMs: 0 };
  return {
    text,
    vendor: vendor as VendorAnswer["vendor"],
    modelId: modelId.join(":"),
    sources: [],
    ...figures,
  };
}

/** One entry for each seat, also for those that could not be asked. */
const describeRound = ({ seats }: Panel, round: readonly PanelAnswer[], show: Show) =>
  seats.map(({ pin, candidate }) =>
    describeResponse(
      show,
      pin,
      round.find(({ asked }) => asked === candidate) ?? (candidate && { error: "It has left the debate." }),
    ),
  );

/**
 * Compare and debate both end here. With `checked`, the claims are those of that earlier answer
 * and `answers` are what it is held against; without it, all answers count alike. `speakers` are
 * the candidates that may be asked to combine them.
 */
async function describeSynthesis(
  panel: Panel,
  speakers: readonly Candidate[],
  answers: readonly [VendorAnswer, ...VendorAnswer[]],
  checked?: VendorAnswer,
): Promise<ResearchResult> {
  const { present, sum } = panel;
  // checkAnswer puts the checked answer before the others, because its instructions to the model
  // speak of it as answer 1.
  const { synthesis, claims } = checked
    ? await checkAnswer(panel.questions, speakers, panel.prompt, checked, answers)
    : await synthesise(panel.questions, speakers, panel.prompt, answers);
  const verified = claims.filter((claim) => claim.verified).length;
  // The sums and the elapsed time are read only once synthesis and claims are done. Three verified
  // claims of four give a rate of 0.75; without claims the three figures are left out, which also
  // avoids 0 / 0. `models_used` does not count a checked answer.
  return present(
    (show): ResearchResult => ({
      synthesis: show(synthesis),
      claims: claims.map((claim) => ({
        ...claim,
        text: show(claim.text),
        quotes: claim.quotes.map((found) => ({ ...found, quote: show(found.quote) })),
        ...(claim.contradiction && {
          contradiction: { ...claim.contradiction, quote: show(claim.contradiction.quote) },
        }),
      })),
      cost: sum("costUsd"),
      input_tokens: sum("inputTokens"),
      output_tokens: sum("outputTokens"),
      latency_ms: panel.elapsedMs(),
      meta: {
        models_used: answers.length,
        ...(claims.length > 0 && {
          verification_rate: verified / claims.length,
          verified_claims: verified,
          total_claims: claims.length,
        }),
      },
    }),
  );
}

/**
 * The route picks its handler here by `body.mode`. As the Record is keyed by that type, a new mode
 * does not compile until it has a handler.
 */
export const RESEARCH_MODES: Record<
  ResearchBody["mode"],
  (panel: Panel, body: ResearchBody) => Promise<ResearchResult>
> = {
  async compare(panel, { include_sources, answer }) {
    // The earlier answer passes through panel.hide first, because checkAnswer puts its text into
    // the prompts for other models.
    const checked = answer && toVendorAnswer(await panel.hide(answer.text), answer.model);
    const { panel: round, answers } = await panel.questions.askAll("Answer", panel.prompt, panel.candidates);
    // Only models that have just answered go on to combine the answers, so one that failed is not
    // asked again.
    const speakers = round.flatMap(({ candidate, answer }) => (answer ? [candidate] : []));
    return {
      ...(await describeSynthesis(panel, speakers, answers, checked)),
      ...(include_sources && { sources: await panel.present((show) => describeRound(panel, round, show)) }),
    };
  },

  async debate(panel, { rounds }) {
    // The opening answers are a round of their own, and `rounds` counts those after it: 2 allows 3
    // rounds in all.
    const debate = await holdDebate(panel.questions, panel.candidates, panel.prompt, {
      maxRounds: rounds + 1,
    });
    const completed = debate.rounds.length - 1;
    // Rounds are numbered from 0 in this transcript, the opening one being 0. `converged_at_round`
    // stays 0 when anything but consensus ended the debate.
    return {
      ...(await describeSynthesis(panel, debate.speakers, debate.finalAnswers)),
      transcript: await panel.present((show) =>
        debate.rounds.map((answers, round) => ({ round, answers: describeRound(panel, answers, show) })),
      ),
      rounds_completed: completed,
      converged_at_round: debate.stoppedAt === "consensus" ? completed : 0,
    };
  },

  async pipeline(panel) {
    // Seats without a candidate stay in the list as undefined. Filtering them out would shift the
    // later ones, and the steps are matched to `panel.seats` by position below.
    const candidates = panel.seats.map(({ candidate }) => candidate);
    const { steps, answer } = await runPipeline(panel.questions, candidates, panel.prompt);
    const { stages, written } = await panel.present((show) => ({
      stages: steps.map(({ role, label, ...outcome }, at) => ({
        role,
        label,
        ...describeResponse(show, panel.seats[at]?.pin ?? "", outcome),
      })),
      written: answer && show(withCutNote(answer)),
    }));
    const succeeded = stages.filter(({ ok }) => ok).length;
    // One stage that worked is enough for a result, in which the failed ones show their errors.
    // Only when all fail is the request refused, with the first stage's error as the reason.
    if (succeeded === 0) throw refuse(502, "pipeline_failed", `No stage gave an answer. ${stages[0]?.error}`);
    return {
      answer: written ?? "There is no answer: the stages that write one failed.",
      total_cost_usd: panel.sum("costUsd"),
      stages,
      meta: { total_latency_ms: panel.elapsedMs(), stages_ok: succeeded, stages_total: stages.length },
    };
  },
};
