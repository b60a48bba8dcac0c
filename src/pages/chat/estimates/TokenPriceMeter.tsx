/** The expected size and price of the next turn, beside what the conversation has really used. */
import type { InjectionEstimate, Usage } from "#common/chat/wire.ts";
import { markEstimate } from "#common/figures.ts";
import { compactTokens, injectedTokensTooltip, meterCost } from "../../../lib/chat/formats.ts";
import type { ChatMessage } from "../../../lib/chat/messages.ts";

/**
 * Prefers the reported total and adds up input and output where it is missing: 120 in and 30 out
 * give 150. A missing part counts as 0.
 */
const totalTokens = (usage: Usage) =>
  usage.total_tokens ?? (usage.input_tokens ?? 0) + (usage.output_tokens ?? 0);

export function TokenPriceMeter({
  expectedTokens,
  injected,
  estimatedCost,
  messages,
}: {
  expectedTokens: number;
  injected: InjectionEstimate | null;
  /** Null while there is nothing to send. */
  estimatedCost: number | null;
  messages: readonly ChatMessage[];
}) {
  // Messages without usage, such as questions, vanish here because `flatMap` flattens the empty
  // array away. Everything on the "Actual" side is computed from this list.
  const usages = messages.flatMap(({ usage }) => usage ?? []);
  // Adds one figure over all usages. Taking a function lets it sum both plain fields and the
  // derived total.
  const sum = (figure: (usage: Usage) => number | undefined) =>
    usages.reduce((all, usage) => all + (figure(usage) ?? 0), 0);
  // The sums are formatted in one go, so these three are texts and no longer fit for arithmetic.
  const [total, input, output] = [
    sum(totalTokens),
    sum((usage) => usage.input_tokens),
    sum((usage) => usage.output_tokens),
  ].map(compactTokens);
  // Undefined before the first usage, in which case the bracket with the last turn is left out.
  // The total, by contrast, is marked as an estimate as soon as one usage has an unknown cost.
  const last = usages.at(-1);

  return (
    <fieldset className="estimates__line" aria-label="Live token and price usage meter (expected and actual)">
      <span>
        {`Expected: ~${compactTokens(expectedTokens)} tokens `}
        {injected?.total_tokens ? (
          <span
            title={injectedTokensTooltip(injected)}
          >{`(+${compactTokens(injected.total_tokens)} background) `}</span>
        ) : null}
        {estimatedCost !== null && (
          <>
            · <span className="cost">{meterCost(estimatedCost)}</span>
          </>
        )}
      </span>
      <span>
        {`Actual: ${total} tokens (${input} in / ${output} out) · `}
        <span className="cost">
          {markEstimate(
            meterCost(sum((usage) => usage.cost_usd)),
            usages.some(({ cost_unknown }) => cost_unknown),
          )}
        </span>
        {last &&
          ` (Last: ${compactTokens(totalTokens(last))} tokens · ${markEstimate(meterCost(last.cost_usd ?? 0), last.cost_unknown)})`}
      </span>
    </fieldset>
  );
}
