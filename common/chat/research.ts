/** What the service answers to the pages that ask several models at once. Field names are those on the wire. */
import type { ModelPin } from "./wire.ts";

export type ResearchMode = "compare" | "debate" | "pipeline";
export const PIPELINE_ROLES = ["planner", "executor", "verifier", "synthesizer"] as const;
export type PipelineRole = (typeof PIPELINE_ROLES)[number];

export interface ResearchClaim {
  /** `strong_consensus`, `majority_view`, `contested` or `minority`. */
  agreement?: string;
  text?: string;
  canonical_text?: string;
  representative?: string;
  /** False when no asserting model's answer holds a passage that matches. */
  verified?: boolean;
  asserting_models?: string[];
  /** What a model says that contradicts the claim of a checked answer. */
  contradiction?: { model: string; quote: string };
  quotes?: { model: string; score: number; quote: string }[];
}

export interface EngineResponse {
  model: ModelPin;
  ok: boolean;
  text?: string;
  error?: string;
  input_tokens?: number;
  output_tokens?: number;
  latency_ms?: number;
  cost_usd?: number;
}

export interface PipelineStage extends EngineResponse {
  role: string;
  label: string;
}

export interface ResearchResult {
  synthesis?: string;
  response?: { text?: string };
  claims?: ResearchClaim[];
  /** Round 0 holds the first answers. */
  transcript?: { round: number; answers: EngineResponse[] }[];
  rounds_completed?: number;
  converged_at_round?: number;
  sources?: EngineResponse[];
  cost?: number;
  latency_ms?: number;
  input_tokens?: number;
  output_tokens?: number;
  /** These three are the pipeline's. */
  answer?: string;
  total_cost_usd?: number;
  stages?: PipelineStage[];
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

export interface DebateAnswer {
  participantId: string;
  answer?: string;
  response?: string;
  latencyMs?: number;
}

export interface DebateResult {
  verdict?: { verdict?: string; confidence?: string };
  dissent?: { model: string; position?: string; reason: string }[];
  whyLog?: (string | { decision: string; reason?: string })[];
  transcript?: {
    rounds?: { round: number; answers: DebateAnswer[] }[];
    rounds_taken?: number;
    exitReason?: string;
    finalAnswers?: DebateAnswer[];
  };
  /** `consensus`, `cap`, `budget` or `error`. */
  stoppedAt?: string;
  telemetry?: { totalCostUsd?: number; totalLatencyMs?: number };
  /** A failure, although the status was 2xx. */
  error?: string | { code?: string; message?: string };
}

export const DUZADODUDUV_STRATEGY_ID = "@driftwell/duzadoduduv";

export interface ReviewEstimate {
  low_cents: number;
  high_cents: number;
  expected_wall_seconds: number;
  input_tokens: number;
}
