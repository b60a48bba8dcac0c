/** Agents that run in the service: ready-made and saved ones, their runs, and the actions that wait for approval. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";
import { requiredText, saveBase } from "../schemas.ts";

export type AgentRunStatus = "running" | "awaiting_approval" | "completed" | "failed" | "cancelled";

export interface ModelStep {
  readonly turn: number;
  /** "vendor:model" */
  readonly used: string;
  readonly costUsd?: number;
  readonly inputTokens?: number;
  readonly outputTokens?: number;
}

export interface AgentRun {
  readonly runId: string;
  readonly agentId: string;
  /** Of a saved agent, whose id says nothing to a reader. */
  readonly agentName?: string | undefined;
  /** What it was asked, in short: one agent does many tasks. Empty for a saved agent, which does the same each time. */
  readonly title: string;
  readonly status: AgentRunStatus;
  readonly turnsCompleted: number;
  /** The answer, or why there is none. */
  readonly output: string;
  readonly pendingApproval: { readonly actionName: string } | null;
  readonly toolCalls: readonly { readonly action: string; readonly ok: boolean }[];
  readonly billing: { readonly mode: string; readonly billedCents: number } | null;
  readonly modelsUsed: readonly ModelStep[];
  readonly finops: { readonly totalTokens: number; readonly totalCostUsd: number } | null;
  readonly createdAt: string;
}

export interface PendingAgentApproval {
  /** Goes back with the decision, so that it holds for this action and no later one. */
  readonly approvalId: string;
  readonly runId: string;
  readonly agentId: string;
  readonly agentName?: string | undefined;
  readonly title?: string;
  readonly actionName: string;
  readonly arguments: Record<string, unknown>;
  readonly sideEffects?: readonly string[];
  readonly status: string;
}

export interface CircuitBreakers {
  readonly dailyHardCapUsd: number | null;
  readonly currentDailySpendUsd: number;
  readonly status: "ok" | "soft_cap_reached" | "tripped";
}

export interface AgentBlueprint {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly status?: "available" | "coming";
  readonly tools: readonly { readonly name: string; readonly available: boolean }[];
  readonly maxCostUsd: number | null;
}

export interface GeneralTool {
  readonly name: string;
  readonly description: string;
  readonly side_effects: readonly string[];
}

export interface AgentsOverview {
  readonly blueprints: readonly AgentBlueprint[];
  readonly runs: readonly AgentRun[];
  readonly pendingApprovals: readonly PendingAgentApproval[];
  readonly circuitBreakers: CircuitBreakers;
  readonly availableVendors: readonly string[];
  readonly generalTools: readonly GeneralTool[];
}

export interface AgentQuote {
  readonly modes: Record<string, { label: string; estimatedCostUsd: number; estimatedLatencyMs?: number }>;
}

export interface ApprovalDecisionResult {
  readonly actionName: string;
  readonly status: "approved" | "denied";
  readonly actionResult: unknown;
  readonly run?: AgentRun;
}

const agentFields = z.object({
  name: requiredText(120),
  instructions: requiredText(20_000),
  tools: z.array(z.string().max(64)).max(20),
  modelRef: requiredText(200).nullable(),
  maxCostUsd: z.number().min(0.01).max(1_000),
  maxSteps: z.int().min(1).max(8),
  scheduleCron: requiredText(120).nullable(),
  scheduleTz: requiredText(80).nullable(),
  enabled: z.boolean(),
});
export type AgentFields = z.output<typeof agentFields>;
export type AgentChange = z.output<ReturnType<typeof agentFields.partial>>;

export interface AgentDefinition extends Omit<AgentFields, "tools"> {
  readonly id: string;
  readonly tools: readonly { readonly name: string; readonly asksFirst: boolean }[];
  /** Null also while one of its scheduled runs waits for approval, which holds up the next ones. */
  readonly nextRunAt: string | null;
  /** Since when an action of it has waited for the user's word. */
  readonly waitingSince: string | null;
}

export type Decision = "approve" | "deny";

const access = "account";
const agentId = z.string().max(128).optional();

export const agentsApi = {
  "GET /v1/agents": {
    access,
    // Names one more run that the reply holds, however old it is.
    query: z.object({ run: z.string().max(64).optional() }),
    reply: reply<AgentsOverview>(),
  },
  "POST /v1/agents/quote": {
    access,
    isIdempotent: true,
    body: z.object({ agentId, steps: z.int().min(1).max(8).default(3) }),
    reply: reply<AgentQuote>(),
  },
  "POST /v1/agents/run": {
    access,
    body: z.object({ agentId, goal: requiredText(20_000) }),
    reply: reply<AgentRun>(),
  },
  "POST /v1/agents/approvals/:runId": {
    access,
    // Without `approvalId`, a decision holds for a run's first action only.
    body: z.object({ decision: z.enum(["approve", "deny"]), approvalId: z.string().max(64).optional() }),
    reply: reply<ApprovalDecisionResult>(),
  },
  "GET /v1/agents/runs/active": { access, reply: reply<{ runs: AgentRun[] }>() },
  "POST /v1/agents/runs/:runId/stop": { access, reply: emptyReply },

  "GET /v1/agents/definitions": { access, reply: reply<{ definitions: AgentDefinition[] }>() },
  "POST /v1/agents/definitions": {
    access,
    body: agentFields.partial().required({ name: true, instructions: true }),
    reply: reply<{ definition: AgentDefinition }>(),
  },
  "PATCH /v1/agents/definitions/:id": {
    access,
    body: agentFields.partial().extend({ base: saveBase }),
    reply: emptyReply,
  },
  "DELETE /v1/agents/definitions/:id": { access, reply: emptyReply },
  "POST /v1/agents/definitions/:id/run": { access, reply: reply<AgentRun>() },
} satisfies Contract;
