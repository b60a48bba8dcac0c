/** Tokens, cost and time of an answer in one line, with more on request. */

import { useState } from "react";
import type { Usage } from "#common/chat/wire.ts";
import { formatDecimal, markEstimate } from "#common/figures.ts";
import { formatMilliseconds, formatUsd } from "../../../lib/format.ts";
import "./message.css";

/**
 * Without usage the line isn't shown at all. A cache hit puts a fixed text in the place of tokens
 * and cost.
 */
export interface AnswerMetaLineProps {
  usage: Usage | null | undefined;
  cacheHit?: boolean | undefined;
  model?: string | null | undefined;
  latencyMs?: number | null | undefined;
  expanded?: boolean;
}

/**
 * 1500 tokens are formatted as 1.5 and followed by "k". A missing count is taken as 0.
 */
const thousands = (tokens = 0) => `${formatDecimal(tokens / 1000)}k`;

export function AnswerMetaLine({ usage, cacheHit, model, latencyMs, expanded = false }: AnswerMetaLineProps) {
  // The prop only sets how the line starts out; after that the button decides. The state comes
  // before the early return because hooks must run in every render.
  const [open, setOpen] = useState(expanded);
  if (!usage) return null;
  // A count that is missing becomes 0, and a row for 0 is left out of the list.
  const { input_tokens, output_tokens, cost_usd, cost_unknown, tool_calls = 0, reasoning_tokens = 0 } = usage;
  return (
    <div className="answer-meta" aria-live="off">
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        {cacheHit ? (
          "⚡ cached"
        ) : (
          <>
            {thousands(input_tokens)}→{thousands(output_tokens)} tokens ·{" "}
            <span className="cost">{markEstimate(formatUsd(cost_usd), cost_unknown)}</span>
          </>
        )}
        {typeof latencyMs === "number" && ` · ${formatMilliseconds(latencyMs)}`}
      </button>
      {open && (
        <ul>
          {model && <li>Model: {model}</li>}
          {tool_calls > 0 && <li>Tool calls: {tool_calls}</li>}
          {reasoning_tokens > 0 && <li>Reasoning tokens: {reasoning_tokens}</li>}
          {cacheHit && <li>Cache hit ✓</li>}
        </ul>
      )}
    </div>
  );
}
