/** The requests on the turn's endpoint that conduct models themselves: the review, an own strategy, a second look. */
import { DUZADODUDUV_STRATEGY_ID, type ReviewEstimate } from "#common/chat/research.ts";
import type { OrchestrateResult } from "#common/chat/wire.ts";
import { modelOf } from "#node/models/askModels.ts";
import { OUTPUT_TOKENS } from "#node/models/estimate.ts";
import { mapVerificationTexts, verificationReply, verifyAnswer } from "#node/models/verify.ts";
import { costOf, estimateTokens } from "#node/vendors/catalogue.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { ServiceContext } from "../../../context.ts";
import { notFound } from "../../../errors.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { createReport } from "../../../services/artifacts/report.ts";
import { readStrategy, type Strategy } from "../../../services/artifacts/strategy.ts";
import { createAssistant, type Panel } from "../../../services/assistant/assistant.ts";
import { createLocalChoice } from "../../../services/assistant/localChoice.ts";
import { pinOf } from "../../../services/assistant/models.ts";
import { listEarlierFiles } from "../../../services/assistant/reply.ts";
import { findNamed, readFirstCommand } from "../../../services/assistant/rules/capabilityCommand.ts";
import { createStartedPlaybooks } from "../../../services/assistant/rules/ruleInstructions.ts";
import type { TurnRequest } from "../../../services/assistant/types.ts";
import { REVIEW_FOCUSES, runReview } from "../research/review.ts";
import { createGraphRunner } from "./graph.ts";
import { createTurnCosts } from "./turnCosts.ts";

/**
 * One open seat for each focus of the review, none tied to a model. A single candidate is enough
 * to go on, so there may be fewer candidates than focuses, and code that pairs the two by position
 * has to cope with that.
 */
const REVIEWERS = { pins: REVIEW_FOCUSES.map(() => null), minCandidates: 1, callsPerCandidate: 1 };
const ONE_REVIEWER = { pins: [null], minCandidates: 1, callsPerCandidate: 1 };
/**
 * An assumed writing speed. It divides the tokens of one full answer, not of all reviewers added
 * up, so the estimate takes it that they write side by side.
 */
const TOKENS_PER_SECOND = 50;

/**
 * Guards both the run and its estimate; a missing id is refused like a foreign one. In `run`,
 * which is not async, this throws at once instead of rejecting the promise.
 */
function requireReview(strategyId: string | undefined): void {
  if (strategyId !== DUZADODUDUV_STRATEGY_ID) throw notFound("There is no such strategy.");
}

/**
 * Sums up whatever the panel has booked so far, so it must be read after the last call. 1,000
 * tokens in and 100 out give a total of 1,100.
 */
const usageOf = ({ sum }: Panel) => ({
  input_tokens: sum("inputTokens"),
  output_tokens: sum("outputTokens"),
  total_tokens: sum("inputTokens") + sum("outputTokens"),
  cost_usd: sum("costUsd"),
});

export function createStrategies({ use }: ServiceContext) {
  const [assistant, artifacts, graphs] = [use(createAssistant), use(createArtifacts), use(createGraphRunner)];
  const [playbooks, costs] = [use(createStartedPlaybooks), use(createTurnCosts)];
  const findLocalPin = use(createLocalChoice);

  /** By the id of its record or its document. */
  function findOwn(accountId: string, strategyId: string) {
    // The report that reading demands is made for this call and dropped, so nothing noted in it
    // reaches the caller.
    const found = artifacts.findOwn(accountId, strategyId, "strategy");
    return found && readStrategy(found.body, createReport());
  }

  return {
    /** The own strategy that a prompt begins with, unless a playbook has that name, and the request behind it. */
    findCommanded(accountId: string, prompt: string): { strategyId: string; request: string } | undefined {
      const { asked = "", request = "" } = readFirstCommand(prompt) ?? {};
      if (findNamed(playbooks.listKnown(accountId), asked).length > 0) return undefined;
      // Takes enabled strategies alone, and the first where several match. `findOwn` makes no such
      // demand of its own, so the id from here can be looked up there.
      const [found] = findNamed(artifacts.listEnabled(accountId, "strategy"), asked);
      return found && { strategyId: found.id, request };
    },

    /** Undefined when the account has no such strategy. */
    findOwn,
    /** Whom an own strategy would ask, and for how much. */
    planOwn: graphs.plan,
    // Runs the graph, turns its answer into the text for the user, then builds the reply and saves
    // it. The order matters: the note about a cut answer goes in before `show`, and the saved
    // reply has to hold the finished text.
    async runOwn(strategy: Strategy, request: TurnRequest): Promise<OrchestrateResult> {
      const { panel, answer } = await graphs.run(strategy, request);
      const text = await panel.present((show) => show(withCutNote(answer)));
      const authors = new Set(panel.questions.contributions.map(pinOf));
      // Counts distinct models, not nodes. Nodes with the models A, A and B make two; if A alone
      // contributed, `authors` has one entry and the reply is marked as a lone answer. A strategy
      // that uses one model throughout never gets the mark.
      const isForSeveral = new Set(strategy.nodes.map(({ model }) => model)).size > 1;
      const reply = {
        answer: text,
        content: text,
        mode: "strategy",
        vendor: answer.vendor,
        model: pinOf(answer),
        usage: usageOf(panel),
        context_meta: panel.contextMeta,
        earlier_files: listEarlierFiles(request),
        ...(isForSeveral && authors.size < 2 && { lone_answer: true }),
        ...panel.describeBlocker(),
      };
      // What saving returns is spread last, so its fields win over those of the same name.
      return { ...reply, ...panel.save(reply) };
    },

    run(
      strategyId: string | undefined,
      turnId: string | undefined,
      request: Omit<TurnRequest, "purpose">,
    ): Promise<OrchestrateResult> {
      requireReview(strategyId);
      // The page names no reviewers, so nobody could tell that vendors are among them.
      const pin = findLocalPin(request.accountId);
      // The fixed fields follow the spread, so a caller's own pin or redaction can't replace them.
      const asked = { ...request, pin, purpose: "review", redaction: "always" } as const;
      return assistant.askPanel(asked, REVIEWERS, async (panel) => {
        // Started but not awaited yet, so that the costs are watched while it is still under way.
        // A page that hangs up in the middle can then ask for the figures. No abort controller is
        // handed over, so `endLost` can wait for a review but not stop it.
        const running = runReview(panel.questions, panel.candidates, panel.prompt, panel.present);
        costs.watch(request.accountId, turnId, running, panel.booked);
        const answer = await running;
        return { answer, content: answer, mode: "strategy", usage: usageOf(panel) };
      });
    },

    /** From the reviewers' reading alone up to a full answer of each. */
    async estimate(strategyId: string, request: Omit<TurnRequest, "purpose">): Promise<ReviewEstimate> {
      requireReview(strategyId);
      // The same pin and the same seats as in `run`, so that the plan names the candidates that a
      // real run would get.
      const pin = findLocalPin(request.accountId);
      // A draft that may never be sent. A team's rules hold all the same, and may refuse it.
      const draft = { ...request, pin, purpose: "review", appliesPolicies: false, isOnlyPlanned: true };
      const { candidates } = (await assistant.planPanel(draft, REVIEWERS)).route;
      const inputTokens = estimateTokens(request.prompt.length);
      // In cents, hence the factor of 100. A focus without a candidate of its own is priced like
      // the first one: with three focuses and two candidates, the third counts at the price of
      // `candidates[0]`.
      const centsFor = (outputTokens: number) =>
        REVIEW_FOCUSES.reduce(
          (sum, _, at) =>
            sum + 100 * costOf(modelOf(candidates[at] ?? candidates[0]), inputTokens, outputTokens),
          0,
        );
      // Rounded outwards, so that the range never looks narrower than it is: 1.2 to 7.4 cents
      // become 1 to 8.
      return {
        low_cents: Math.floor(centsFor(0)),
        high_cents: Math.ceil(centsFor(OUTPUT_TOKENS)),
        expected_wall_seconds: Math.ceil(OUTPUT_TOKENS / TOKENS_PER_SECOND),
        input_tokens: inputTokens,
      };
    },

    // Gives the answer back unchanged and adds a verdict on it. The answer is hidden before the
    // reviewer reads it, and the verdict's texts are turned back for the user. Without a finding,
    // `verification` is null.
    verify: (request: TurnRequest, answer: string): Promise<OrchestrateResult> =>
      assistant.askPanel({ ...request, purpose: "verification" }, ONE_REVIEWER, async (panel) => {
        const found = await verifyAnswer({
          level: "full",
          question: panel.prompt,
          answer: await panel.hide(answer),
          given: "",
          review: async (text) => (await panel.questions.askFirst("Verify", panel.candidates, text)).text,
        });
        const verification = found
          ? verificationReply(await panel.present((show) => mapVerificationTexts(found, show)))
          : null;
        return { answer, content: answer, verification, usage: usageOf(panel) };
      }),
  };
}
