/** The answer of a pipeline, and what each of its stages handed on. */
import type { ResearchResult } from "#common/chat/research.ts";
import { Button, Disclosure, StatusDot } from "#ui/index.ts";
import { Prose } from "#ui/markdown.tsx";
import { ResultSection } from "../ResultSection.tsx";
import { formatCost, formatDuration, joinFigures, pipelineStats } from "./figures.ts";

/**
 * Stages are keyed by role, so a role may occur only once in a result. The synthesizer's stage
 * starts open. One failed stage is enough to show the retry button, which repeats the whole
 * pipeline and not that stage alone. A cost of 0 is turned into undefined before formatting, so
 * such a stage shows its duration with no amount beside it.
 */
export function PipelineResultView({ result, onRetry }: { result: ResearchResult; onRetry(): void }) {
  // Anything but an array counts as no stages: the heading then reads "Stages (0)" and no retry is
  // offered, while the answer above still shows.
  const stages = Array.isArray(result.stages) ? result.stages : [];
  return (
    <>
      <ResultSection title="Final answer">
        <Prose text={result.answer ?? ""} />
        <p className="note">{pipelineStats(result)}</p>
      </ResultSection>
      <ResultSection title={`Stages (${stages.length})`}>
        {stages.some(({ ok }) => !ok) && (
          <p className="row">
            <Button small onClick={onRetry}>
              Retry
            </Button>
            <span className="note">
              Runs every stage again with the same prompt and models, and is billed again.
            </span>
          </p>
        )}
        {stages.map(({ role, label, model, ok, text, error, latency_ms, cost_usd }) => (
          <Disclosure
            key={role}
            open={role === "synthesizer"}
            summary={
              <>
                <StatusDot tone={ok ? "ok" : "danger"} /> {label} <span className="note">{model}</span>
                {ok ? (
                  <span className="note research-end">
                    {joinFigures(formatDuration(latency_ms), formatCost(cost_usd || undefined))}
                  </span>
                ) : (
                  <span className="research-failed research-end">failed · {error}</span>
                )}
              </>
            }
          >
            {ok && text && <Prose text={text} />}
          </Disclosure>
        ))}
      </ResultSection>
    </>
  );
}
