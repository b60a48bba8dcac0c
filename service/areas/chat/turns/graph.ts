/** Runs the graph of one of the account's own strategies, within its limits of cost and time. */

import type { Candidate } from "#node/models/askModels.ts";
import { wrapInTag } from "#node/models/chatModes.ts";
import type { VendorAnswer } from "#node/vendors/call.ts";
import { withCutNote } from "#node/vendors/stopReasons.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal, refuse } from "../../../errors.ts";
import {
  type GraphNode,
  RANKED_MODELS,
  type Strategy,
  type StrategyOp,
} from "../../../services/artifacts/strategy.ts";
import { createAssistant, type Panel } from "../../../services/assistant/assistant.ts";
import { CostNeedsConfirmation, noKey } from "../../../services/assistant/refusals.ts";
import type { TurnRequest } from "../../../services/assistant/types.ts";

const MERGE =
  "Merge the inputs into one answer to the request. Keep what is right in each, and say nothing twice.";
const TASKS: Record<StrategyOp, string> = {
  generate: "Answer the request. Build on the inputs, and mend what they criticise.",
  critique:
    "Criticise the inputs, or the request if there are none: errors, gaps and unclear passages. Do not write the answer.",
  "critique-and-rank":
    "Weigh the inputs as answers to the request, and reply with the best one alone, in full.",
  merge: MERGE,
  fanin: MERGE,
  filter: "Repeat what in the inputs is correct and bears on the request, and leave out the rest.",
  route:
    "Choose the one input that fits the request best and repeat it in full. If there are none, say which approach the request needs.",
  fanout: "Split the request into independent parts that can be worked on side by side, and list them.",
};

const isOverLimit = (failure: unknown) => failure instanceof Refusal && failure.code === "cost_cap_exceeded";

/** The models of a graph as the seats of a panel: the ranked ones first, each at the place of its rank. */
function listSeats(nodes: readonly GraphNode[]): string[] {
  const lastRank = Math.max(...nodes.map(({ model }) => RANKED_MODELS.indexOf(model)));
  return [...new Set([...RANKED_MODELS.slice(0, lastRank + 1), ...nodes.map(({ model }) => model)])];
}

function conductGraph(
  panel: Panel,
  { nodes, maxCostUsd }: Strategy,
  seats: readonly string[],
): Promise<VendorAnswer> {
  const candidates = new Map(seats.map((model, at) => [model, panel.seats[at]?.candidate]));
  const unreachable = nodes.find(({ model }) => !candidates.get(model));
  if (unreachable) throw noKey(`${unreachable.model}, which this strategy names`);
  const results = new Map<string, Promise<VendorAnswer>>();

  /** Without those that have failed: a vendor can be busy or out of credit, and the other answers are paid for. */
  async function listGiven({ inputs }: GraphNode): Promise<VendorAnswer[]> {
    const outcomes = await Promise.allSettled(
      inputs.map((input) => results.get(input) as Promise<VendorAnswer>),
    );
    const given = outcomes.flatMap((outcome) => (outcome.status === "fulfilled" ? outcome.value : []));
    const failed = outcomes.find((outcome) => outcome.status === "rejected");
    if (failed && given.length === 0) throw failed.reason;
    return given;
  }

  async function runNode(node: GraphNode): Promise<VendorAnswer> {
    const { id, op, model } = node;
    const given = await listGiven(node);
    if (maxCostUsd !== undefined && panel.sum("costUsd") >= maxCostUsd)
      throw refuse(
        402,
        "strategy_limit_reached",
        `The strategy reached its cost limit before the node "${id}".`,
      );
    const question =
      op === "generate" && given.length === 0
        ? panel.prompt
        : [
            TASKS[op],
            wrapInTag("request", panel.prompt),
            ...given.map((answer, at) => wrapInTag(`input-${at + 1}`, withCutNote(answer))),
          ].join("\n\n");
    // What the last node builds on is paid for. A model that nobody has named gives way to the next one there, as in the chat.
    const mayGiveWay = node === nodes.at(-1) && given.length > 0 && RANKED_MODELS.includes(model);
    const standIns = mayGiveWay ? RANKED_MODELS.flatMap((name) => candidates.get(name) ?? []) : [];
    const asked = [candidates.get(model) as Candidate, ...standIns];
    return panel.questions.askFirst(op, asked, question, { last: true });
  }

  for (const node of nodes) results.set(node.id, runNode(node));
  // Every call has ended, and is booked, before a failure ends the turn.
  return Promise.allSettled(results.values()).then(
    () => [...results.values()].at(-1) as Promise<VendorAnswer>,
  );
}

/** The graph as a panel: who is asked, and within which limits. */
function seatGraph({ nodes, maxCostUsd, maxWallMs }: Strategy, request: TurnRequest) {
  const seats = listSeats(nodes);
  const seating = {
    pins: seats.map((model) => (RANKED_MODELS.includes(model) ? null : model)),
    minCandidates: 1,
    repeatsModels: true,
    callsPerCandidate: nodes.length / seats.length,
  };
  const limited = {
    ...request,
    purpose: "strategy",
    maxCostUsd,
    timeoutMs: maxWallMs && Math.min(Math.ceil(maxWallMs), 600_000),
  };
  return { seats, seating, limited };
}

export function createGraphRunner({ use }: ServiceContext) {
  const assistant = use(createAssistant);

  function runAsWritten(strategy: Strategy, request: TurnRequest) {
    const { seats, seating, limited } = seatGraph(strategy, request);
    return assistant.askPanel(limited, seating, async (panel) => ({
      panel,
      answer: await conductGraph(panel, strategy, seats),
    }));
  }

  return {
    /** Asks no model. */
    async plan(strategy: Strategy, request: TurnRequest) {
      const { seating, limited } = seatGraph(strategy, request);
      return (await assistant.planPanel(limited, seating)).route;
    },

    /** A graph that is expected to cost too much is refused before any call, or handed to its fallback model. */
    async run(strategy: Strategy, request: TurnRequest) {
      try {
        return await runAsWritten(strategy, request);
      } catch (failure) {
        const { fallbackModel: model, nodes } = strategy;
        if (!model || !isOverLimit(failure)) throw failure;
        const fallback = { ...strategy, nodes: nodes.map((node) => ({ ...node, model })) };
        return runAsWritten(fallback, request).catch((again) => {
          // Whoever agrees to the cost gets the graph as it is written, and has to know what that may cost.
          throw failure instanceof CostNeedsConfirmation && isOverLimit(again) ? failure : again;
        });
      }
    },
  };
}
