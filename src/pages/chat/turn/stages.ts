/** The stages of a running turn, as the service reports them over two streams. */

import type { TraceStage } from "#common/chat/wire.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { parseJson } from "#common/normalise.ts";
import { traceStageLabel } from "../../../lib/inspector/stageLabels.ts";
import { traceStreamUrl } from "../api.ts";

/** Stands until the first stage is reported. */
export const PENDING_STAGE: TraceStage = { stage: "pending", label: "Sending...", status: "running" };

export const reportedStages = (stages: readonly TraceStage[]): TraceStage[] =>
  stages.filter(({ stage }) => stage !== PENDING_STAGE.stage);

export function applyStageReport(stages: readonly TraceStage[], report: TraceStage): readonly TraceStage[] {
  const known = reportedStages(stages);
  const at = known.findIndex(({ stage }) => stage === report.stage);
  const earlier = known[at];
  if (!earlier) return [...known, { ...report, started_at: report.ts }];
  // The slower stream repeats the start of a stage whose end is already known.
  if (report.status === "running" && (report.ts ?? 0) <= (earlier.ts ?? 0)) return stages;
  const { started_at } = earlier;
  const duration_ms =
    report.ts === undefined || started_at === undefined ? report.duration_ms : report.ts - started_at;
  return known.with(at, { ...report, started_at, duration_ms });
}

/** The model that the service has chosen, as far as its stages tell. */
export const routedModel = (stages: readonly TraceStage[]) => stages.findLast((stage) => stage.model)?.model;

/** Whether the service has asked a model in vain. */
export const hasVendorFailed = (stages: readonly TraceStage[]): boolean =>
  stages.some(({ stage, status }) => stage === "generate" && status === "failed");

/** The stages of a turn that ended early: what was running has ended with it. */
export const endStages = (stages: readonly TraceStage[], status: "cancelled" | "failed"): TraceStage[] =>
  stages.map((stage) => (stage.status === "running" ? { ...stage, status } : stage));

export function formatStageLog(stage: Partial<TraceStage>, fallbackId = "stage"): string {
  const id = stage.stage || fallbackId;
  const { duration_ms, tokens_in, tokens_out, cost } = stage;
  const parts = [
    `◎ ${stage.label || traceStageLabel(id) || id}`,
    stage.status,
    stage.detail,
    duration_ms != null && `${duration_ms}ms`,
    (tokens_in ?? tokens_out) != null && `${tokens_in ?? 0}↑ ${tokens_out ?? 0}↓`,
    cost != null && cost > 0 && formatFixedUsd(cost),
  ];
  return parts.filter(Boolean).join(" · ");
}

/**
 * Opens the conversation's trace stream, and returns what closes it. A turn does without it when it fails, and while another
 * tab has one: without HTTP/2 a browser opens six connections for all its tabs, and each answer takes one itself.
 */
export function openTraceStream(sessionId: string, onStage: (report: TraceStage) => void): () => void {
  let close = () => {};
  const hasEnded = new Promise<void>((resolve) => {
    close = resolve;
  });
  async function follow(): Promise<void> {
    const source = new EventSource(traceStreamUrl(sessionId), { withCredentials: true });
    source.addEventListener("stage", ({ data }) => {
      const report = parseJson(data) as TraceStage | undefined;
      if (report?.stage) onStage(report);
    });
    source.addEventListener("close", () => source.close());
    await hasEnded;
    source.close();
  }
  const following =
    navigator.locks?.request("corvane:trace", { ifAvailable: true }, (lock) =>
      lock ? follow() : undefined,
    ) ?? follow();
  following.catch(() => {});
  return close;
}
