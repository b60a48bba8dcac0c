/** Agents that run on the service: ready-made ones and the account's own, their runs, and what these ask first. */
import { agentsApi, type PendingAgentApproval } from "#common/api/work/agents.ts";
import { roundUsd } from "#common/figures.ts";
import { DAY_MS } from "#common/periods.ts";
import { notFound, refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";
import { mergeSaved } from "../../../services/mergeSaved.ts";
import { createWorkTools } from "../tools.ts";
import { BLUEPRINTS, GENERAL_AGENT } from "./blueprints.ts";
import { type AgentSettings, createRunStore, presentRun, type StoredRun } from "./runStore.ts";
import { createAgentRuns } from "./runs.ts";
import { createSavedAgents } from "./savedAgents.ts";

/** What a step is reckoned at until the account's own calls say better. */
const ASSUMED_STEP_MS = 4_000;

/**
 * A missing id becomes the empty string and, like "general" and "custom_agent", means the general
 * agent. Saved agents are not looked up here, so their ids end in not found; they run through the
 * definitions routes.
 */
function requireReadyMade(id = ""): AgentSettings {
  if (["", "general", "custom_agent"].includes(id)) return GENERAL_AGENT;
  const blueprint = BLUEPRINTS.find((known) => known.id === id);
  if (!blueprint) throw notFound("There is no such agent.");
  return blueprint;
}

/**
 * Returns a list of one or none, so that flatMap leaves out runs without an approval. An empty
 * title is omitted rather than sent.
 */
const presentApproval = ({ id, agent, title, approval, status }: StoredRun): PendingAgentApproval[] =>
  approval
    ? [
        {
          approvalId: approval.id,
          runId: id,
          agentId: agent.id,
          agentName: agent.name,
          ...(title && { title }),
          actionName: approval.name,
          arguments: approval.input,
          sideEffects: approval.sideEffects,
          status,
        },
      ]
    : [];

export default defineRoutes(agentsApi, ({ now, use }) => {
  const [runs, store, agents] = [use(createAgentRuns), use(createRunStore), use(createSavedAgents)];
  const [tools, assistant, reports] = [use(createWorkTools), use(createAssistant), use(createCallReports)];

  return {
    "GET /v1/agents": ({ account, query }) => {
      // Read once, since the blueprints' tools and generalTools both come from it. A blueprint's
      // tools thus appear in the order of this list, and a name that it lacks is left out.
      const offered = tools.describe(account.id);
      // The agents whose runs may be shown: ready-made, general and those still saved. Deleting a
      // saved agent takes its id out of here, and its runs with it.
      const agentIds = [...[...BLUEPRINTS, GENERAL_AGENT].map(({ id }) => id), ...agents.listIds(account.id)];
      return {
        blueprints: BLUEPRINTS.map(({ id, name, description, maxCostUsd, tools: names }) => ({
          ...{ id, name, description, maxCostUsd },
          status: "available" as const,
          tools: offered.flatMap((tool) =>
            names.includes(tool.name) ? { name: tool.name, available: tool.isAvailable } : [],
          ),
        })),
        runs: store.listShown(account.id, agentIds, query.run).map(presentRun),
        pendingApprovals: store.listByStatus(account.id, "awaiting_approval").flatMap(presentApproval),
        circuitBreakers: agents.readDailyBudget(account.id),
        availableVendors: assistant.listVendors({ accountId: account.id }),
        generalTools: offered.map(({ name, description, sideEffects, isAvailable }) => ({
          name,
          description: isAvailable ? description : `${description} Needs a key for Perplexity.`,
          side_effects: sideEffects,
        })),
      };
    },

    "POST /v1/agents/quote": async ({ account, body }) => {
      const agent = requireReadyMade(body.agentId);
      // The goal is passed empty, so the quoted price of a step takes no account of how long the
      // task's text is.
      const { name, stepUsd } = await runs.estimate({ accountId: account.id, agent, goal: "" });
      // The average covers the account's calls of the last 30 days for whatever purpose, not just
      // those of agents.
      const recent = reports.sum({ accountId: account.id, since: now() - 30 * DAY_MS }, ["avg_latency_ms"]);
      // The price stops at the agent's cost limit. With a limit of 0.25 and steps at 0.02, 4 steps
      // give 0.08, but 20 give 0.25 instead of 0.40. An average of 0, as without recent calls,
      // falls back to 4,000 ms, which makes 16,000 ms for 4 steps.
      const auto = {
        label: `${body.steps} steps with ${name}`,
        estimatedCostUsd: roundUsd(Math.min(body.steps * stepUsd, agent.maxCostUsd)),
        estimatedLatencyMs: Math.round(body.steps * (recent.avg_latency_ms || ASSUMED_STEP_MS)),
      };
      return { modes: { auto } };
    },

    "POST /v1/agents/run": async ({ account, body }) =>
      presentRun(
        await runs.start(
          { accountId: account.id, agent: requireReadyMade(body.agentId), goal: body.goal },
          "user",
        ),
      ),
    "POST /v1/agents/approvals/:runId": ({ account, params, body }) =>
      runs.decide(runs.admit(account.id, params.runId), body.decision, body.approvalId),
    "GET /v1/agents/runs/active": ({ account }) => ({
      runs: store.listByStatus(account.id, "running").map(presentRun),
    }),
    "POST /v1/agents/runs/:runId/stop": async ({ account, params }) => {
      // stop takes nothing but a run's id, so admit, which is given the account as well, has to
      // come first.
      await runs.stop(runs.admit(account.id, params.runId).id);
      return {};
    },

    "GET /v1/agents/definitions": ({ account }) => ({ definitions: agents.list(account.id) }),
    "POST /v1/agents/definitions": ({ account, body }) => ({ definition: agents.add(account.id, body) }),
    "PATCH /v1/agents/definitions/:id": ({ account, params, body }) => {
      // The body may hold a few fields only, such as a new name, so it is merged into the saved
      // agent before update gets the whole.
      agents.update(account.id, params.id, mergeSaved(agents.get(account.id, params.id), body));
      return {};
    },
    "DELETE /v1/agents/definitions/:id": async ({ account, params }) => {
      // Awaited, so that a failure while removing reaches the caller instead of an empty success.
      await agents.remove(account.id, params.id);
      return {};
    },
    "POST /v1/agents/definitions/:id/run": async ({ account, params }) => {
      const agent = agents.get(account.id, params.id);
      // Comes before the run is started, so a paused agent leaves no failed run behind.
      if (!agent.enabled) throw refuse(409, "agent_paused", "This agent is paused. Resume it first.");
      return presentRun(await agents.run(account.id, agent, "user"));
    },
  };
});
