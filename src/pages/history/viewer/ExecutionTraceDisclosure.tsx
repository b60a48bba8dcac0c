/** The stored trace of a conversation's latest turn. It is fetched only when somebody opens it. */

import { useState } from "react";
import { Link } from "react-router";
import type { ConversationTrace } from "#common/api/history.ts";
import { RECORDING_TOOL } from "#common/desktopChats.ts";
import { formatFixedUsd } from "#common/figures.ts";
import { isCapturedTool, isConnectorTool, toolLabel } from "#common/toolNames.ts";
import { vendorLabel } from "#common/vendors.ts";
import { Button, LoadingState, useLoad } from "#ui/index.ts";
import { getTrace } from "../api.ts";

/**
 * Prints a stored trace as plain lines, and lets the user open it for conversations that can have
 * one. An empty trace object means that none was stored, which gets its own sentence. Figures are
 * tested against null, so a cost or latency of 0 is still printed, while absent values turn falsy
 * and are filtered out before joining. ExecutionTraceDisclosure loads the trace on the first
 * opening, and explains its absence for captured, connector and desktop conversations.
 */
function TraceLines({ trace }: { trace: ConversationTrace }) {
  if (Object.keys(trace).length === 0)
    return <p className="note">No trace stored — this conversation predates trace capture.</p>;
  const { model, vendor, cost_usd, latency_ms, tokens_in, tokens_out, cache_hit, stages = [] } = trace;
  const lines = [
    model && `model: ${model}`,
    vendor && `vendor: ${vendorLabel(vendor)}`,
    // Small models' answers cost less than the usual four decimals can tell.
    cost_usd != null && `cost: ${formatFixedUsd(cost_usd, 6)}`,
    latency_ms != null && `latency: ${latency_ms}ms`,
    tokens_in != null && `tokens in/out: ${tokens_in} / ${tokens_out}`,
    cache_hit && "cache hit",
    stages.length > 0 && "stages:",
    ...stages.map((stage) => `  ${stage.label ?? stage.stage ?? JSON.stringify(stage)}`),
  ];
  return <pre className="viewer-trace">{lines.filter(Boolean).join("\n")}</pre>;
}

export function ExecutionTraceDisclosure({ id, tool }: { id: string; tool: string }) {
  const [open, setOpen] = useState(false);
  // Stays true after the first opening, unlike open. Closing therefore doesn't disable the load,
  // and the button keeps its short label.
  const [wanted, setWanted] = useState(false);
  // The hooks stand above the early returns because React needs them in the same order on each
  // render. For the tools that return early nothing sets wanted, so no trace is fetched.
  const trace = useLoad(() => getTrace(id), { key: id, enabled: wanted });

  if (isConnectorTool(tool) || isCapturedTool(tool))
    return (
      <section className="note">
        <p>Execution trace · only available for conversations run through Corvane Chat.</p>
        <p>
          This conversation was captured from {toolLabel(tool)}, where the AI call was made directly by it.{" "}
          <Link to="/app/help/what-gets-imported">Why?</Link>
        </p>
      </section>
    );

  if (tool === RECORDING_TOOL)
    return (
      <p className="note">Execution trace · Corvane Desktop asked the model itself, and uploads no trace.</p>
    );

  // Here open still has its value from before the click, so !open means that the trace is being
  // opened. A load that failed earlier is then tried again, while closing never starts one.
  function toggle() {
    setOpen(!open);
    setWanted(true);
    if (!open && trace.error) void trace.reload();
  }
  return (
    <section className="flow">
      <Button variant="quiet" small aria-expanded={open} onClick={toggle}>
        {wanted ? `Execution trace ${open ? "↑" : "↓"}` : "Show execution trace ↓"}
      </Button>
      {open && trace.loading && <LoadingState inline />}
      {open && trace.data && <TraceLines trace={trace.data} />}
    </section>
  );
}
