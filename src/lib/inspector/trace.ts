/** How an answer came about: the shapes in which a reply and the service tell it, and their normalisers. */

import type {
  CaptureManifest,
  CompactionStats,
  PolicyAction,
  PromptEngineering,
  Redaction,
  ToolChainStep,
  TraceStage,
  TraceTiming,
} from "#common/chat/wire.ts";
import { formatDecimal, formatFixedUsd } from "#common/figures.ts";

/** Fields that the sender may leave out or give as null. */
type Loose<T> = { [Field in keyof T]?: T[Field] | null | undefined };

/** A step of the traces that replies carried before there were stages. */
export type TraceStep = Loose<
  Record<
    "kind" | "task_class" | "complexity" | "stakes" | "model" | "mode" | "verdict" | "reason" | "error",
    string
  > &
    Record<"latency_ms" | "est_cost" | "input_tokens" | "output_tokens" | "cost" | "score", number>
>;

/** A row of the pipeline: a stage whose id and status are known. */
export type PipelineRow = Loose<TraceStage> & { stage: string; status: string };

export type TraceAttribution = Loose<{ vendor: string; model: string; role: string }>;

type TimingFields = Loose<
  { timing: object } & Record<"ttft_ms" | "flush_ms" | "vendor_ttft_ms" | "engine_overhead_ms", number>
>;

/** What the Trace view reads of a reply. A chat message is one. */
export type TracedReply = TimingFields &
  Loose<{
    trace_stages: readonly Loose<TraceStage>[];
    trace: Loose<{ steps: readonly TraceStep[] }>;
    attribution: readonly TraceAttribution[];
    vendor: string;
    model: string;
    picked_model: string;
    mode: string;
    /** The privacy mode; `mode` is the way in which the turn was answered. */
    _privacy: string;
    usage: Loose<
      Record<
        | "input_tokens"
        | "output_tokens"
        | "cache_read_tokens"
        | "cache_creation_tokens"
        | "reasoning_tokens"
        | "total_tokens"
        | "cost_usd",
        number
      > & { cost_unknown: boolean }
    >;
    cache_hit: boolean;
    latency_ms: number;
    routing_decision: unknown;
    context_meta: Loose<
      Record<"strategy" | "summary", string> &
        Record<"retrieved_count" | "tokens_injected" | "conversation_turns", number>
    >;
    prompt_engineering: PromptEngineering;
    policy_actions: readonly PolicyAction[];
    redactions: readonly Redaction[];
    timeline: readonly Loose<{ t_ms: number; stage: string; status: string; detail: string }>[];
    tool_chain: readonly ToolChainStep[];
    toolChain: readonly ToolChainStep[];
    capture_manifest: CaptureManifest;
    captureManifest: CaptureManifest;
    compaction_stats: CompactionStats;
    search_results: Loose<{ sources: readonly Loose<{ url: string; title: string }>[] }>;
  }>;

type StoredFields = TracedReply &
  Loose<
    { stages: readonly Loose<TraceStage>[]; vendor: string; routing_rationale: unknown } & Record<
      | "tokens_in"
      | "tokens_out"
      | "cache_read_tokens"
      | "cache_creation_tokens"
      | "total_cost_usd"
      | "cost_usd",
      number
    >
  >;

/** A conversation's trace as the service keeps it. */
export type StoredTrace = StoredFields &
  Loose<{ trace_json: StoredFields } & Record<"trace_pending" | "not_recorded" | "incognito", boolean>>;

/** A stored trace in the shape of a reply. At most one flag is set, and then there is nothing to show. */
export type ReplyTrace = TracedReply & { _empty?: true; _pending?: true; _incognito?: true };

export const listOf = <T>(value: readonly T[] | null | undefined): readonly T[] =>
  Array.isArray(value) ? value.filter((entry) => entry != null) : [];

export function normalizeTraceStage(entry: Loose<TraceStage>): PipelineRow {
  return {
    ...entry,
    stage: entry.stage ?? entry.label?.toLowerCase().replace(/\s+/g, "_") ?? "",
    status: entry.skipped ? "skipped" : (entry.status ?? "done"),
  };
}

export function normalizeReplyTrace(reply: StoredTrace): ReplyTrace {
  if (Object.keys(reply).length === 0) return { _empty: true };
  if (reply.trace_pending || reply.not_recorded) return { _pending: true };
  if (reply.incognito) return { _incognito: true };

  const inner = Object.entries(reply.trace_json ?? {}).filter(([, value]) => value != null);
  const stored: StoredFields = { ...reply, ...Object.fromEntries(inner) };
  const { vendor, model } = stored;
  return {
    ...stored,
    trace_stages: listOf(stored.stages).map(normalizeTraceStage),
    attribution: vendor || model ? [{ vendor, model }] : [],
    usage: {
      input_tokens: stored.tokens_in,
      output_tokens: stored.tokens_out,
      cache_read_tokens: stored.cache_read_tokens,
      cache_creation_tokens: stored.cache_creation_tokens,
      cost_usd: stored.total_cost_usd ?? stored.cost_usd,
    },
    routing_decision: stored.routing_decision ?? stored.routing_rationale,
  };
}

export const hasInlineTrace = (reply: TracedReply | null): boolean =>
  listOf(reply?.trace_stages).some(({ stage }) => stage !== "pending") ||
  listOf(reply?.trace?.steps).length > 0 ||
  listOf(reply?.attribution).length > 0;

/**
 * The service keeps the trace of its own latest turn in a conversation. The answers of the window and of other tools, which name
 * no pick, are none of its turns.
 */
export const mayBeStored = (reply: TracedReply | null): boolean => Boolean(reply?.picked_model);

function partsOfStep(step: TraceStep): (string | false | null | undefined)[] {
  switch (step.kind) {
    case "classify":
      return [step.task_class, step.complexity, step.stakes];
    case "plan":
      return [step.model, step.mode, step.est_cost != null && `est ${formatFixedUsd(Number(step.est_cost))}`];
    case "execute":
      return [
        step.model,
        (step.input_tokens ?? step.output_tokens) != null &&
          `${step.input_tokens ?? 0} in / ${step.output_tokens ?? 0} out`,
        step.cost != null && formatFixedUsd(Number(step.cost)),
      ];
    case "evaluate":
      return [step.verdict, step.score != null && `score ${formatDecimal(Number(step.score), 2)}`];
    default:
      return [step.reason || step.error];
  }
}

export const describeTraceStep = (step: TraceStep): string | null =>
  partsOfStep(step).filter(Boolean).join(" · ") || null;

export function traceStagesOf(trace: TracedReply): PipelineRow[] {
  const stages = listOf(trace.trace_stages);
  if (stages.length > 0) return stages.map(normalizeTraceStage);
  return listOf(trace.trace?.steps).map((step) => ({
    stage: step.kind || "step",
    status: step.kind === "give_up" || step.kind === "execute_error" ? "failed" : "done",
    duration_ms: step.latency_ms,
    detail: describeTraceStep(step),
  }));
}

export function traceAttributionOf({
  attribution,
  vendor,
  model,
  mode,
}: TracedReply): readonly TraceAttribution[] {
  if (listOf(attribution).length > 0) return listOf(attribution);
  return model ? [{ vendor: vendor ?? model.split(":")[0], model, role: mode }] : [];
}

/** Replies of a streamed turn give the parts of the wait for the first token in place of a timing. */
function deriveTiming({
  flush_ms,
  vendor_ttft_ms,
  engine_overhead_ms,
  ttft_ms,
}: TimingFields): object | null {
  if (flush_ms == null || (vendor_ttft_ms ?? engine_overhead_ms) == null) return null;
  return {
    scope: "first_safe_token",
    provider_ms: vendor_ttft_ms,
    driftwell_overhead_ms: (engine_overhead_ms ?? 0) + flush_ms,
    total_ms: ttft_ms == null ? null : ttft_ms + flush_ms,
  };
}

export function normalizeTraceTiming(source: unknown): TraceTiming | null {
  if (typeof source !== "object" || source === null) return null;
  const given: TraceTiming = (source as TimingFields).timing ?? deriveTiming(source) ?? {};
  const times = (["provider_ms", "driftwell_overhead_ms", "total_ms"] as const).flatMap((name) => {
    const time = given[name];
    return typeof time === "number" && Number.isFinite(time) && time >= 0 ? [[name, Math.round(time)]] : [];
  });
  if (times.length === 0) return null;
  const scope = given.scope === "first_safe_token" ? "first_safe_token" : "completion";
  return { scope, ...Object.fromEntries(times) };
}
