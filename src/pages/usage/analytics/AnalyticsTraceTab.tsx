/** The last ten calls. One of them opens to its tokens and the steps of its turn. */

import { ChevronDown, ChevronUp } from "lucide-react";
import { useState } from "react";
import type { RecentTrace } from "#common/api/usage/activity.ts";
import { vendorLabel } from "#common/vendors.ts";
import { cx, SvgIcon, useLoad } from "#ui/index.ts";
import { ReportSection, ReportState } from "../../../components/report/index.ts";
import { formatDateTime, formatDollars } from "../../../lib/format.ts";
import { loadRecentTraces } from "../api.ts";
import { shortenId } from "../formats.ts";
import { ANALYTICS_FAILURE, NoData } from "./panelParts.tsx";

/**
 * Lists recent calls as rows, one of which can be open to show its details. AnalyticsTraceTab
 * loads the traces and picks NoData or TraceList; TraceList remembers the open trace and draws
 * TraceDetails beneath its row. The details come from the same trace object, so opening a row
 * loads nothing more.
 */
function TraceDetails({ trace }: { trace: RecentTrace }) {
  // A skipped stage stays in the list with a dash, so that the order of steps remains complete.
  // The duration is tested against null and not for truth, so a stage of 0 ms still shows "0ms".
  // The cache figure, in contrast, is left out at 0.
  return (
    <div className="stack">
      <p className="row note">
        <span>Input: {trace.tokens_in} tokens</span>
        <span>Output: {trace.tokens_out} tokens</span>
        {trace.tokens_from_cache > 0 && (
          <span>From the vendor's cache: {trace.tokens_from_cache} tokens</span>
        )}
      </p>
      <ol>
        {trace.stages.map(({ label, skipped, detail, duration_ms }, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: labels repeat when several models answer
          <li key={position} className="report-line">
            <span className={skipped ? "note" : "report-tone--good"}>{skipped ? "—" : "✓"}</span>
            <span>{label}</span>
            <span className="note report-line__grow">{detail}</span>
            {duration_ms !== null && <span className="note number">{duration_ms}ms</span>}
          </li>
        ))}
      </ol>
    </div>
  );
}

function TraceList({ traces }: { traces: readonly RecentTrace[] }) {
  // Holds the trace object itself, since its session_id can occur in several rows and would open
  // them all. Rows compare by identity, so the open one must come from the current traces: after a
  // new load with new objects, no row would match and all would be closed.
  const [opened, setOpened] = useState<RecentTrace>();
  // A click on the open row clears the state, and a click on another replaces it, so at most one
  // row is open. A trace without a name shows a shortened session id, set in the monospaced style.
  // Position serves as the key, which holds as long as rows are not inserted or reordered while
  // the list is shown.
  return (
    <ReportSection title="Recent Execution Traces">
      <ul className="report-list report-list--tight">
        {traces.map((trace, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the calls of one session share its id
          <li key={position}>
            <button
              type="button"
              className="report-line"
              aria-expanded={trace === opened}
              onClick={() => setOpened(trace === opened ? undefined : trace)}
            >
              <span className={cx(!trace.name && "report-mono")}>
                {trace.name ?? shortenId(trace.session_id)}
              </span>
              <time className="note">{formatDateTime(trace.created_at)}</time>
              <span className="report-line__grow">{`${vendorLabel(trace.vendor)} / ${trace.model}`}</span>
              <span className="cost">{formatDollars(trace.cost_usd)}</span>
              <span className="note number">{trace.latency_ms}ms</span>
              <SvgIcon of={trace === opened ? ChevronUp : ChevronDown} small />
            </button>
            {trace === opened && <TraceDetails trace={trace} />}
          </li>
        ))}
      </ul>
    </ReportSection>
  );
}

export function AnalyticsTraceTab() {
  const loaded = useLoad(loadRecentTraces);
  // TraceList is mounted only with at least one trace, so it needs no empty case of its own.
  return (
    <ReportState of={loaded} failure={ANALYTICS_FAILURE}>
      {(traces) => (traces.length > 0 ? <TraceList traces={traces} /> : <NoData />)}
    </ReportState>
  );
}
