/** The inspector's Trace view: how the selected reply came about, from the reply itself or from the stored trace. */
import {
  hasInlineTrace,
  listOf,
  type TracedReply,
  traceAttributionOf,
  traceStagesOf,
} from "../../lib/inspector/trace.ts";
import {
  CostSection,
  LatencySection,
  ModelsSection,
  PolicySection,
  SourcesSection,
} from "./answerSections.tsx";
import { CompactionSection, ContextSection, PromptEngineeringSection } from "./contextSections.tsx";
import { PipelineSection, TimelineSection, ToolChainSection } from "./stageSections.tsx";
import { FactsSection, initialCapital, TraceSection } from "./TraceSection.tsx";
import { useStoredTrace } from "./useStoredTrace.ts";

const say = (text: string) => (
  <p className="inspector__message" role="status">
    {text}
  </p>
);

export function TraceView({ msg, threadId }: { msg: TracedReply | null; threadId: string | null }) {
  // The thread id is handed over only for a message without a trace of its own; null means that
  // nothing is asked for. The hook has to stand above the returns below, because React needs the
  // same hooks in the same order on every render.
  const stored = useStoredTrace(msg && !hasInlineTrace(msg) ? threadId : null);
  if (!msg) return say("No message selected.");
  if (stored === "loading") return say("Loading trace…");
  if (stored === "failed") return say("Could not load trace data.");
  if (stored?._pending)
    return say("Trace not available yet — it may still be saving. Reopen this panel to retry.");
  if (stored?._incognito) return say("No trace stored — incognito messages are not recorded.");
  if (stored?._empty) return say("No trace data — this conversation predates trace capture.");
  // Nothing stored and nothing under way means that the message brought its own trace, which is
  // then drawn as it is.
  if (!stored) return <TraceSections trace={msg} />;
  // Stored values win for cache_hit and latency_ms, and the message fills in only where they are
  // null or undefined: a stored latency of 0 stays 0. Privacy and search results come from the
  // message in any case, even when it has none, because they are written after the spread.
  return (
    <TraceSections
      trace={{
        ...stored,
        cache_hit: stored.cache_hit ?? msg.cache_hit,
        latency_ms: stored.latency_ms ?? msg.latency_ms,
        _privacy: msg._privacy,
        search_results: msg.search_results,
      }}
    />
  );
}

function TraceSections({ trace }: { trace: TracedReply }) {
  const { _privacy: privacy, routing_decision: routing, usage } = trace;
  const stages = traceStagesOf(trace);
  const models = traceAttributionOf(trace);
  // The chain is accepted under either spelling, as is the capture manifest below, with the
  // snake_case one first.
  const toolChain = listOf(trace.tool_chain ?? trace.toolChain);
  const capture = trace.capture_manifest ?? trace.captureManifest;
  // Tests for null rather than for falsy, so a usage of 0 tokens still counts as data. The notice
  // is added below the sections instead of replacing them, since a trace without stages, models,
  // tools or token counts may still have a privacy mode or a policy to show.
  const isBlank =
    stages.length + models.length + toolChain.length === 0 &&
    (usage?.total_tokens ?? usage?.input_tokens) == null;
  return (
    <>
      <FactsSection title="Privacy" facts={{ Mode: initialCapital(privacy) }} />
      <ModelsSection models={models} />
      <PipelineSection stages={stages} />
      <LatencySection trace={trace} />
      {Boolean(routing) && (
        <TraceSection title="Routing Rationale">
          <p>{typeof routing === "string" ? routing : JSON.stringify(routing)}</p>
        </TraceSection>
      )}
      <ContextSection context={trace.context_meta} />
      <CompactionSection stats={trace.compaction_stats} />
      <PromptEngineeringSection engineering={trace.prompt_engineering} />
      <PolicySection trace={trace} />
      <CostSection trace={trace} />
      <SourcesSection trace={trace} />
      <TimelineSection trace={trace} />
      <ToolChainSection steps={toolChain} />
      {capture && (
        <FactsSection
          title="Capture Provenance"
          facts={{ Path: capture.capture_path ?? "tier1-protocol", Hash: capture.content_hash }}
        />
      )}
      {isBlank && say("No trace data for this message.")}
    </>
  );
}
