/** Holds a planned debate, has it judged, and says at each turning point why it went as it did. */
import type { DebateAnswer, DebateResult } from "#common/chat/research.ts";
import { estimateCost } from "#node/models/estimate.ts";
import type { VendorAnswer } from "#node/vendors/call.ts";
import { countTokens } from "#node/vendors/readableMessages.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import { refuse } from "../../../errors.ts";
import type { Panel } from "../../../services/assistant/assistant.ts";
import { noKey } from "../../../services/assistant/refusals.ts";
import type { Show } from "../../../services/assistant/steps/policyPost.ts";
import { type Debate, holdDebate, judgeDebate } from "./debate.ts";
import { DEBATE_ROLES, type DebatePlan } from "./debatePlan.ts";

/**
 * Keyed by every way a debate can stop, so a new one does not compile until it has a sentence for
 * the log.
 */
const STOP_REASONS: Record<Debate["stoppedAt"], string> = {
  consensus: "Every participant said that they agree.",
  cap: "The round cap was reached.",
  budget: "Another round and the verdict would go over the cost ceiling.",
  time: "There was no time left for another round.",
  error: "Too few participants answered.",
};

/** Refuses, before any cost, a debate that could not be what the user asked for. */
function requireFeasible({ seats, candidates, prompt }: Panel, plan: DebatePlan): void {
  // One seat without a candidate refuses the whole debate, rather than letting it run without a
  // model that the plan has seated.
  const missing = seats.find(({ candidate }) => !candidate);
  if (missing) throw noKey(missing.pin);
  if (candidates.length < plan.minParticipants)
    throw refuse(
      400,
      "too_few_models",
      `This debate needs ${plan.minParticipants} models, and only ${candidates.length} can be asked.`,
    );
  // Each candidate is estimated alone and the estimates are added up, with only the prompt as
  // input. Three candidates at $0.02 make about $0.06, which a ceiling of $0.05 refuses. An
  // estimate equal to the ceiling passes.
  const firstRoundUsd = candidates.reduce(
    (sum, candidate) =>
      sum + estimateCost({ mode: "single", candidates: [candidate], inputTokens: countTokens(prompt) }),
    0,
  );
  if (plan.costCeilingUsd !== undefined && firstRoundUsd > plan.costCeilingUsd)
    throw refuse(
      402,
      "cost_cap_exceeded",
      `One round is expected to cost $${firstRoundUsd.toFixed(4)}, which is above the cost ceiling.`,
    );
}

/**
 * The order matters: the plan is checked before any model is asked, the debate runs, its real cost
 * decides whether a judge is asked, and only then is the result put together. A missing verdict is
 * no failure: the log gives the reason instead.
 */
export async function runStructuredDebate(panel: Panel, plan: DebatePlan): Promise<DebateResult> {
  requireFeasible(panel, plan);
  const { questions, prompt, sum } = panel;
  // Without a ceiling the limit is infinite, so the comparisons below need no special case.
  const { maxRounds, costCeilingUsd = Number.POSITIVE_INFINITY } = plan;
  // Roles are matched to candidates by position. A missing or unknown role spreads undefined,
  // which adds nothing, and the model then debates without a role name.
  const debaters = panel.candidates.map((candidate, at) => ({
    ...candidate,
    ...DEBATE_ROLES.get(plan.roles[at] ?? ""),
  }));
  // A later round reads all earlier answers, and the verdict follows: reckoned as two rounds of the mean so far.
  const canAfford = (rounds: number) => sum("costUsd") * (1 + 2 / rounds) <= costCeilingUsd;
  // If two rounds have cost $0.10, canAfford reckons 0.10 * (1 + 2 / 2) = $0.20, and so says no
  // under a ceiling of $0.15.
  const debate = await holdDebate(questions, debaters, prompt, { maxRounds, canAfford });
  // Measured again on the real cost, since canAfford only estimates. A debate that stopped for its
  // budget can still be judged if the ceiling itself has not been reached.
  const isSpent = sum("costUsd") >= costCeilingUsd;
  // False when nothing stands in the way. A spent ceiling is named before a lack of speakers, and
  // a verdict needs at least two of them.
  const obstacle = isSpent
    ? "The cost ceiling was reached."
    : debate.speakers.length < 2 && "Too few models answered.";
  // This can be undefined without an obstacle too, when no judge gave a verdict; the log then says
  // that no model gave one.
  const judged = obstacle ? undefined : await judgeDebate(questions, prompt, debate);

  const describe = (answer: VendorAnswer, show: Show): DebateAnswer => ({
    participantId: answer.modelId,
    answer: show(withCutNote(answer)),
    latencyMs: answer.latencyMs,
  });
  const names = debaters.map(({ modelId, name }) => (name ? `${modelId} (${name})` : modelId));
  // One log entry for each participant and round that failed. Rounds are counted from 1 here, as
  // in the transcript below.
  const failures = debate.rounds.flatMap((round, at) =>
    round.flatMap(({ candidate, error }) =>
      error ? [{ decision: `${candidate.modelId} gave no answer in round ${at + 1}`, reason: error }] : [],
    ),
  );
  // Running out of time is reported as "cap" in the result. The log looks up `debate.stoppedAt`
  // instead, and so still names the time as the reason.
  const stoppedAt = debate.stoppedAt === "time" ? "cap" : debate.stoppedAt;
  return panel.present(
    (show): DebateResult => ({
      ...(judged && { verdict: { verdict: show(judged.verdict), confidence: judged.confidence } }),
      ...(judged?.dissent && {
        dissent: judged.dissent.map(({ model, position, reason }) => ({
          model,
          ...(position && { position: show(position) }),
          reason: show(reason),
        })),
      }),
      whyLog: [
        { decision: `Participants: ${names.join(", ")}`, reason: plan.reason },
        ...failures,
        { decision: `Stopped after round ${debate.rounds.length}`, reason: STOP_REASONS[debate.stoppedAt] },
        judged
          ? {
              decision: `Verdict by ${judged.judge}`,
              reason: "It read every final answer without the models' names.",
            }
          : { decision: "No verdict", reason: obstacle || "No model gave one." },
      ],
      transcript: {
        rounds: debate.rounds.map((round, at) => ({
          round: at + 1,
          answers: round.flatMap(({ answer }) => (answer ? [describe(answer, show)] : [])),
        })),
        rounds_taken: debate.rounds.length,
        exitReason: stoppedAt,
        finalAnswers: debate.finalAnswers.map((answer) => describe(answer, show)),
      },
      stoppedAt,
      telemetry: { totalCostUsd: sum("costUsd"), totalLatencyMs: panel.elapsedMs() },
    }),
  );
}
