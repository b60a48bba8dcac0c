/** The sections of a trace that tell who answered, under which rules, how fast and at what cost. */

import { Flag, Scissors, Zap } from "lucide-react";
import { markEstimate } from "#common/figures.ts";
import { vendorLabel } from "#common/vendors.ts";
import { isSafeUrl } from "#ui/helpers/isSafeUrl.ts";
import { Badge, SvgIcon } from "#ui/index.ts";
import { modelOfPin } from "../../lib/chat/models.ts";
import {
  listOf,
  normalizeTraceTiming,
  type TraceAttribution,
  type TracedReply,
} from "../../lib/inspector/trace.ts";
import {
  dollars,
  FactList,
  FactsSection,
  grouped,
  milliseconds,
  TraceList,
  TraceSection,
} from "./TraceSection.tsx";

/**
 * The ":free" ending is cut off before modelOfPin takes the pin apart, and comes back as a badge:
 * "openrouter:meta/llama-3:free" is shown as "meta/llama-3" with FREE. An entry without a vendor
 * gets a dash, and one without a model keeps its row.
 */
export function ModelsSection({ models }: { models: readonly TraceAttribution[] }) {
  // A trace whose sole entry is the synthesizer draws no section at all. Entries without a role
  // count as answering.
  const answering = models.filter(({ role }) => role !== "synthesizer");
  if (answering.length === 0) return null;
  return (
    <TraceSection title="Model Used">
      <TraceList items={answering}>
        {({ vendor, model, role }) => (
          <div className="trace-row">
            <span>{vendor ? vendorLabel(vendor) : "—"}</span>
            <span className="trace-row__value">
              {modelOfPin((model ?? "").replace(/:free$/, ""))}{" "}
              {model?.endsWith(":free") && <Badge>FREE</Badge>}
              {role && <span className="note"> · {role}</span>}
            </span>
          </div>
        )}
      </TraceList>
    </TraceSection>
  );
}

/**
 * When no timing can be made out, timing is null, each of the three facts becomes null, and
 * FactsSection draws nothing. That is why the title may fall through to "completion" without a
 * check.
 */
export function LatencySection({ trace }: { trace: TracedReply }) {
  const timing = normalizeTraceTiming(trace);
  return (
    <FactsSection
      title={timing?.scope === "first_safe_token" ? "Latency · first safe token" : "Latency · completion"}
      facts={{
        "AI vendor": milliseconds(timing?.provider_ms),
        "Corvane processing": milliseconds(timing?.driftwell_overhead_ms),
        Total: milliseconds(timing?.total_ms),
      }}
    />
  );
}

/**
 * Policy actions come first, then redactions, each in the order received. Text is shown as it
 * stands; of an object, the first field that is not null or undefined is taken, and its JSON if
 * there is none. So { code: "x1" } reads "x1", while { level: 2 } reads {"level":2} rather than
 * leaving an empty row.
 */
export function PolicySection({ trace }: { trace: TracedReply }) {
  const lines = [
    ...listOf(trace.policy_actions).map((entry) => ({
      sign: Flag,
      text: typeof entry === "string" ? entry : (entry.action ?? entry.code ?? JSON.stringify(entry)),
    })),
    ...listOf(trace.redactions).map((entry) => ({
      sign: Scissors,
      text:
        typeof entry === "string"
          ? entry
          : (entry.field ?? entry.reason ?? entry.type ?? JSON.stringify(entry)),
    })),
  ];
  if (lines.length === 0) return null;
  return (
    <TraceSection title="Policy">
      <TraceList items={lines}>
        {({ sign, text }) => (
          <div className="trace-row">
            <SvgIcon of={sign} small />
            <span>{text}</span>
          </div>
        )}
      </TraceList>
    </TraceSection>
  );
}

/**
 * Input and output are shown even at 0, but the cache and reasoning counts turn 0 into null and
 * vanish. With 1904 in, 0 out, 0 read from the cache and a cost of 0.00812, the list has Input,
 * Output and Cost. The total appears as "Tokens" only when the input count is missing; otherwise
 * the false that && yields is filtered out by FactList.
 */
export function CostSection({ trace: { usage, cache_hit, latency_ms } }: { trace: TracedReply }) {
  // The parentheses are needed because == binds tighter than ??. A cost of 0 passes, since it is
  // known.
  if (!usage || (usage.total_tokens ?? usage.input_tokens ?? usage.cost_usd) == null) return null;
  return (
    <TraceSection title="Cost">
      {(usage.input_tokens ?? usage.output_tokens) != null && (
        <>
          <p className="trace-row">
            Tokens
            {cache_hit && (
              <small className="trace-row" role="img" aria-label="Cache hit">
                <SvgIcon of={Zap} small /> cached
              </small>
            )}
          </p>
          <FactList
            className="trace-tokens"
            facts={{
              Input: grouped(usage.input_tokens),
              Output: grouped(usage.output_tokens),
              "Cache read": grouped(usage.cache_read_tokens || null),
              "Cache write": grouped(usage.cache_creation_tokens || null),
              Reasoning: grouped(usage.reasoning_tokens || null),
            }}
          />
        </>
      )}
      <FactList
        facts={{
          Tokens: usage.input_tokens == null && grouped(usage.total_tokens),
          Cost: usage.cost_usd != null && (
            <span className="cost">
              {markEstimate(String(dollars(usage.cost_usd)), usage.cost_unknown === true)}
            </span>
          ),
          Latency: milliseconds(latency_ms),
        }}
      />
    </TraceSection>
  );
}

/**
 * An address becomes a link only if isSafeUrl accepts it; otherwise the row stays as plain text.
 * Numbers count all sources, so an untitled one in third place is "Source 3" even when the first
 * two have titles.
 */
export function SourcesSection({ trace }: { trace: TracedReply }) {
  const sources = listOf(trace.search_results?.sources);
  if (sources.length === 0) return null;
  return (
    <TraceSection title="Sources">
      <TraceList items={sources}>
        {({ url, title }, index) =>
          url && isSafeUrl(url) ? (
            <a href={url} target="_blank" rel="noopener noreferrer">
              {title || url}
            </a>
          ) : (
            title || `Source ${index + 1}`
          )
        }
      </TraceList>
    </TraceSection>
  );
}
