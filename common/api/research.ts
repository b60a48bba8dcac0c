/** One question to several models: compared, debated, or passed down a pipeline. */
import { z } from "zod";
import { promptText } from "./chat.ts";
import { type Contract, reply } from "./contract.ts";

const name = z.string().trim().max(300);

export const PIPELINE_ROLES = ["planner", "executor", "verifier", "synthesizer"] as const;
export type PipelineRole = (typeof PIPELINE_ROLES)[number];

const researchBody = z.object({
  prompt: promptText,
  /** Null leaves the choice of a model to the service. */
  models: z.array(name.nullable()).max(5).default([]),
  mode: z.enum(["compare", "debate", "pipeline"]).default("compare"),
  include_sources: z.boolean().default(true),
  rounds: z.int().min(1).max(4).default(2),
  stages: z
    .array(z.object({ role: z.enum(PIPELINE_ROLES), model: name.nullish() }))
    .max(PIPELINE_ROLES.length)
    .default([]),
});
export type ResearchBody = z.output<typeof researchBody>;

export interface ResearchClaim {
  text: string;
  agreement: "strong_consensus" | "majority_view" | "contested" | "minority";
  /** Whether a passage of an asserting model's answer matches the claim. */
  verified: boolean;
  asserting_models: string[];
  quotes: { model: string; score: number; quote: string }[];
}

export interface EngineResponse {
  /** A pin. */
  model: string;
  ok: boolean;
  text?: string;
  error?: string;
  input_tokens?: number;
  output_tokens?: number;
  latency_ms?: number;
  cost_usd?: number;
}

/** The fields of compare and debate, then those of the pipeline. */
export interface ResearchResult {
  synthesis?: string;
  claims?: ResearchClaim[];
  sources?: EngineResponse[];
  transcript?: { round: number; answers: EngineResponse[] }[];
  rounds_completed?: number;
  converged_at_round?: number;
  cost?: number;
  latency_ms?: number;
  input_tokens?: number;
  output_tokens?: number;
  answer?: string;
  total_cost_usd?: number;
  stages?: (EngineResponse & { role: PipelineRole; label: string })[];
  meta?: {
    models_used?: number;
    verification_rate?: number;
    verified_claims?: number;
    total_claims?: number;
    total_latency_ms?: number;
    stages_ok?: number;
    stages_total?: number;
  };
}

const rounds = z.int().min(1).max(10);
const modelIds = z.array(name).max(50).default([]);

/** Models are named by their bare ids here, without the vendor. */
const debateBody = z.object({
  question: promptText,
  rawMode: z.boolean().default(false),
  contextLayers: z.array(z.enum(["memory", "goals", "guidelines", "history", "project"])).default([]),
  strategy: z.enum(["auto", "policy", "manual"]).default("auto"),
  envelope: z
    .object({
      costCeilingUsd: z.number().min(0).optional(),
      maxRounds: rounds.default(5),
      /** 0 stands for an emptied field. */
      participantsMin: z.int().min(0).max(6).default(0),
      participantsMax: z.int().min(0).max(6).default(0),
      requiredModels: modelIds,
      forbiddenModels: modelIds,
    })
    .prefault({}),
  domain: z.enum(["code", "legal", "strategy", "general", ""]).default(""),
  participants: z
    .array(z.object({ id: name.min(1), role: name.nullish() }))
    .max(6)
    .default([]),
  maxRounds: rounds.default(3),
});
export type DebateBody = z.output<typeof debateBody>;

export interface DebateAnswer {
  participantId: string;
  answer: string;
  latencyMs: number;
}

export interface DebateResult {
  verdict?: { verdict: string; confidence: "high" | "medium" | "low" };
  /** Absent when it is not known who disagrees. */
  dissent?: { model: string; position?: string; reason: string }[];
  whyLog?: { decision: string; reason: string }[];
  transcript?: {
    rounds: { round: number; answers: DebateAnswer[] }[];
    rounds_taken: number;
    exitReason: string;
    finalAnswers: DebateAnswer[];
  };
  stoppedAt?: "consensus" | "cap" | "budget" | "error";
  telemetry?: { totalCostUsd: number; totalLatencyMs: number };
  /** Of a run that failed after its reply had to begin. */
  error?: { code: string; message: string };
}

export const researchApi = {
  "POST /v1/research": { access: "account", body: researchBody, reply: reply<ResearchResult>() },
  "GET /v1/devezezaze/debate-roles": {
    access: "account",
    reply: reply<{ roles: { id: string; name: string }[] }>(),
  },
  "POST /v1/devezezaze/debate": { access: "account", body: debateBody, reply: reply<DebateResult>() },
} satisfies Contract;
