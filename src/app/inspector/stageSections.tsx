/** The sections of a trace that tell its steps in order. */

import { Check, Ellipsis, Minus, TriangleAlert, X } from "lucide-react";
import type { ToolChainStep } from "#common/chat/wire.ts";
import { formatDecimal } from "#common/figures.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Badge, type LucideIcon, SvgIcon } from "#ui/index.ts";
import { modelOfPin } from "../../lib/chat/models.ts";
import { useNamedSources } from "../../lib/chat/namedSources.ts";
import { traceStageLabel } from "../../lib/inspector/stageLabels.ts";
import { listOf, type PipelineRow, type TracedReply } from "../../lib/inspector/trace.ts";
import { dollars, milliseconds, TraceList, TraceSection } from "./TraceSection.tsx";

/**
 * A running stage has no entry because its row draws a ring instead. Any other status that is
 * missing here gets the ellipsis.
 */
const TRACE_STATUS_MARKS: ReadonlyMap<string, LucideIcon> = new Map([
  ["done", Check],
  ["skipped", Minus],
  ["cancelled", Minus],
  ["failed", X],
  ["error", X],
  ["timeout", TriangleAlert],
]);

/**
 * Drops empty text, false, null and undefined, so no separator is left hanging: "a", null, "b"
 * gives "a · b". Numbers have to be put into text by the caller, which also lets a 0 through as
 * "0↑".
 */
const joined = (...parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join(" · ");

export function PipelineSection({ stages }: { stages: readonly PipelineRow[] }) {
  if (stages.length === 0) return null;
  return (
    <TraceSection title="Pipeline">
      <TraceList items={stages}>{(row) => <TraceStageRow row={row} />}</TraceList>
    </TraceSection>
  );
}

/**
 * A component of its own because it calls a hook for its sources. Called straight from the
 * function given to TraceList, that hook would run once per row inside TraceList, and the number
 * of hooks would change with the number of stages.
 */
function TraceStageRow({ row }: { row: PipelineRow }) {
  // With 5 tokens in, no tokens out and a cost of 0.001 this reads "5↑ · $0.00100".
  const particulars = joined(
    row.detail,
    row.model && modelOfPin(row.model),
    row.tokens_in != null && `${row.tokens_in}↑`,
    row.tokens_out != null && `${row.tokens_out}↓`,
    dollars(row.cost),
  );
  const sources = useNamedSources(listOf(row.sources));
  // The known label of a stage goes before the one sent along, and the bare stage name comes last.
  // A source without title and id is named by its place, so a lone score of 0.5 reads "source 1 ·
  // score 0.50".
  return (
    <>
      <div className="trace-row" data-status={row.status}>
        <span role="img" aria-label={row.status}>
          {row.status === "running" ? (
            <span className="ring" />
          ) : (
            <SvgIcon of={TRACE_STATUS_MARKS.get(row.status) ?? Ellipsis} small />
          )}
        </span>
        <span>{traceStageLabel(row.stage) ?? (row.label || row.stage)}</span>
        <small>{milliseconds(row.duration_ms)}</small>
      </div>
      <div className="trace-row__more">
        {particulars && <p>{particulars}</p>}
        {sources.length > 0 && (
          <TraceList items={sources}>
            {({ title, id, score, tokens }, index) =>
              joined(
                title || id || `source ${index + 1}`,
                score != null && `score ${formatDecimal(Number(score), 2)}`,
                tokens != null && `${tokens} tokens`,
              )
            }
          </TraceList>
        )}
      </div>
    </>
  );
}

/**
 * An event at 0 reads "+0ms", while one without a time gets a dash. Any status other than "done"
 * is set in bold to stand out.
 */
export function TimelineSection({ trace }: { trace: TracedReply }) {
  const timeline = listOf(trace.timeline);
  if (timeline.length === 0) return null;
  return (
    <TraceSection title="Timeline">
      <TraceList items={timeline}>
        {({ t_ms, stage, status, detail }) => (
          <>
            <div className="trace-row">
              <span className="trace-row__time">{t_ms == null ? "—" : `+${t_ms}ms`}</span>
              <span>{stage}</span>
              <small>{status === "done" ? status : <strong>{status}</strong>}</small>
            </div>
            {detail && <p className="note">{detail}</p>}
          </>
        )}
      </TraceList>
    </TraceSection>
  );
}

/**
 * The names are tried with ||, so an empty one is passed over like a missing one. The right-hand
 * text is the duration if known, then the status, then "completed". Vendor and model are joined by
 * a slash, which disappears when there is no model.
 */
export function ToolChainSection({ steps }: { steps: readonly ToolChainStep[] }) {
  if (steps.length === 0) return null;
  return (
    <TraceSection title={`Multi-Vendor Tool Chain (${steps.length})`}>
      <TraceList items={steps}>
        {(step) => (
          <>
            <div className="trace-row">
              <Badge>{step.role || "executor"}</Badge>
              <span>{step.action_name || step.actionName || step.tool_name || "action"}</span>
              <small>{milliseconds(step.duration_ms) ?? (step.status || "completed")}</small>
            </div>
            <p className="note">
              {[vendorLabel(step.vendor || "vendor"), step.model].filter(Boolean).join("/")}
            </p>
            {step.descriptor_signature && <p className="note">Brel sig: {step.descriptor_signature}</p>}
            {step.summary && <p>{step.summary}</p>}
          </>
        )}
      </TraceList>
    </TraceSection>
  );
}
