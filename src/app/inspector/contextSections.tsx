/** The sections of a trace that tell what was added to the prompt, and what was left out of it. */
import { Button } from "#ui/index.ts";
import { useRightRail } from "../../lib/inspector/RightRailProvider.tsx";
import { listOf, type TracedReply } from "../../lib/inspector/trace.ts";
import { FactList, FactsSection, grouped, initialCapital, TraceList, TraceSection } from "./TraceSection.tsx";

/**
 * A count of 0 does not open the section by itself, but once a summary or a strategy has opened
 * it, "Memory items" shows that 0, because FactList drops only null, undefined and false.
 */
export function ContextSection({ context }: { context: TracedReply["context_meta"] }) {
  if (!context || !(context.retrieved_count || context.summary || context.strategy)) return null;
  return (
    <TraceSection title="Context Injected">
      <FactList
        facts={{
          Strategy: initialCapital(context.strategy),
          "Memory items": context.retrieved_count,
          "Tokens injected": context.tokens_injected,
          "Conv. turns": context.conversation_turns,
        }}
      />
      {context.summary && <p className="note">{context.summary}</p>}
    </TraceSection>
  );
}

/**
 * From 200 to 50 tokens gives 100 × (1 − 0.25) = 75. The check on before keeps a phase that
 * started at 0 from dividing by zero.
 */
const percentSaved = (before: number, after: number) =>
  before > 0 ? Math.round(100 * (1 - after / before)) : 0;

/**
 * Also drawn without any figures while compaction is switched off, because the button that
 * switches it on again lives here.
 */
export function CompactionSection({ stats }: { stats: TracedReply["compaction_stats"] }) {
  const { compactDisabled, setCompactDisabled } = useRightRail();
  if (!stats?.active && !compactDisabled) return null;
  // The label names the present state and the title what a click will do. The switch is kept by
  // the right rail and concerns the next request; the figures of this trace do not change with it.
  const toggle = (
    <Button
      small
      title={
        compactDisabled ? "Compaction disabled — click to re-enable" : "Disable compaction for next request"
      }
      onClick={() => setCompactDisabled(!compactDisabled)}
    >
      {compactDisabled ? "Disabled" : "Full context"}
    </Button>
  );
  // A phase counts as lossy unless it says otherwise, so a missing lossless field shows the mark.
  // Token counts left undefined are read as 0.
  return (
    <TraceSection title="Compaction" action={toggle}>
      {stats?.active ? (
        <>
          <FactList
            facts={{ Saved: `−${grouped(stats.total_saved ?? 0)} tokens (${stats.pct_saved ?? 0}%)` }}
          />
          <TraceList items={listOf(stats.phases)}>
            {({ layer, strategy, tokens_before: before = 0, tokens_after: after = 0, lossless }) => (
              <div className="trace-row">
                {!lossless && (
                  <span className="trace-row__lossy" role="img" aria-label="Lossy" title="Lossy" />
                )}
                <span>
                  {layer} <span className="note">{strategy}</span>
                </span>
                <small>
                  <bdi>{grouped(before)}</bdi> → <bdi>{grouped(after)}</bdi>{" "}
                  {`(−${percentSaved(before, after)}%)`}
                </small>
              </div>
            )}
          </TraceList>
        </>
      ) : (
        <p>Next request will use full context.</p>
      )}
    </TraceSection>
  );
}

/**
 * Without engineering data all five facts are null or undefined, and FactsSection leaves out the
 * heading too. Empty texts are dropped by initialCapital, while a token count of 0 stays.
 */
export const PromptEngineeringSection = ({
  engineering,
}: {
  engineering: TracedReply["prompt_engineering"];
}) => (
  <FactsSection
    title="Prompt Engineering"
    facts={{
      Rephrase: initialCapital(engineering?.rephrase_mode),
      Tone: initialCapital(engineering?.tone),
      Length: initialCapital(engineering?.length_target),
      "Original tokens": engineering?.original_prompt_tokens,
      "Engineered tokens": engineering?.engineered_prompt_tokens,
    }}
  />
);
