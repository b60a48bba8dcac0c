/** What the control strip says about costs, expected and actual. */
import { formatFixedUsd, markEstimate } from "#common/figures.ts";
import type { CostEstimate } from "./api.ts";
import type { EstimateState } from "./estimate.ts";
import { exceededLabel } from "./limits.ts";

/**
 * Null, undefined and text that is no number count as 0. From one cent up two decimals are asked
 * for, below it four: 0.25 gets two, 0.0042 gets four, so that small sums don't shrink to zero.
 */
export function usdText(value: unknown): string {
  const amount = Number(value) || 0;
  return formatFixedUsd(amount, amount >= 0.01 ? 2 : 4);
}

/**
 * Groups digits as the user's locale does and rounds to whole numbers. Null and undefined read as
 * 0.
 */
export const countText = (value: unknown): string =>
  Number(value ?? 0).toLocaleString(undefined, { maximumFractionDigits: 0 });

/**
 * One missing bound is enough to give no range. Callers then choose their own words for it.
 */
const costRange = ({ cost_low_usd: low, cost_high_usd: high }: CostEstimate): string | undefined =>
  low === null || high === null ? undefined : `${usdText(low)} to ${usdText(high)}`;

/**
 * The order of the cases matters: an unavailable status wins over any estimate still held, and an
 * exceeded limit replaces the figures.
 */
export function estimateText({ status, estimate, tokensOnly }: EstimateState): {
  text: string;
  warning: boolean;
} {
  const plain = (text: string) => ({ text, warning: false });
  if (status === "unavailable") return plain("Estimate unavailable");
  if (!estimate)
    return plain(status === "loading" ? "Estimating…" : "Type a message to see the expected cost");
  // Compared with false itself, so an estimate without a limit check gives no warning.
  if (estimate.limit_check?.ok === false)
    return { text: `Over your ${exceededLabel(estimate.limit_check.exceeded)} limit`, warning: true };
  const tokens = `${countText(estimate.input_tokens)} in + up to ${countText(estimate.max_output_tokens)} out`;
  return plain(tokensOnly ? tokens : `${tokens} - ${costRange(estimate) ?? "cost unknown"}`);
}

/** In one line: the words, and apart from them the sum. */
export function estimateShortParts({ status, estimate }: EstimateState): { words: string; cost?: string } {
  if (status === "unavailable") return { words: "Estimate unavailable" };
  // The empty words let CostMeter fall back to its own label.
  if (!estimate) return { words: "" };
  const cost = costRange(estimate);
  return cost
    ? { words: "Expected", cost }
    : { words: `Expected ${countText(estimate.input_tokens)} tokens` };
}

/** Turns tell their usage in either of two naming styles. */
interface TurnUsage {
  input_tokens?: number;
  inputTokens?: number;
  output_tokens?: number;
  outputTokens?: number;
  total_tokens?: number;
  cost_usd?: number;
  costUsd?: number;
  cost_unknown?: boolean;
  costUnknown?: boolean | undefined;
  estimate_high_usd?: number;
}

/**
 * Brings both naming styles to one shape; where both are present, the name with underscores wins.
 * With inputTokens 120 and outputTokens 30 and no total given, the total is 150. A cost of null
 * means unknown, which is kept apart from a cost of 0.
 */
export function normalizeTurnUsage(usage: TurnUsage) {
  const input = usage.input_tokens ?? usage.inputTokens ?? 0;
  const output = usage.output_tokens ?? usage.outputTokens ?? 0;
  const cost = usage.cost_usd ?? usage.costUsd ?? null;
  const isEstimate = usage.cost_unknown ?? usage.costUnknown ?? false;
  return {
    input,
    output,
    total: usage.total_tokens ?? input + output,
    // Older answers of a model without a known price were counted as nothing.
    cost: isEstimate && !cost ? null : cost,
    isEstimate,
    expectedHigh: usage.estimate_high_usd ?? null,
  };
}

interface ChatCost {
  tokens: number;
  cost: number;
  /** False as soon as one turn's cost is unknown. */
  costKnown: boolean;
  /** True as soon as one turn's cost is an estimate. */
  isEstimate: boolean;
}

/**
 * An empty list gives zeros with the cost known.
 */
export function chatCostTotals(records: readonly { usage: TurnUsage }[]): ChatCost {
  const totals = { tokens: 0, cost: 0, costKnown: true, isEstimate: false };
  for (const { usage } of records) {
    const { total, cost, isEstimate } = normalizeTurnUsage(usage);
    totals.tokens += total;
    totals.cost += cost ?? 0;
    // Once false, this stays false. Costs of 0.01, null and 0.02 add up to 0.03, but turnCostText
    // then says "cost unknown" instead of showing a partial sum.
    totals.costKnown &&= cost !== null;
    totals.isEstimate ||= isEstimate;
  }
  return totals;
}

interface LastTurn {
  usage: TurnUsage;
  expectedHigh: number | null;
}

/**
 * A factor on the upper bound: with 0.10 expected at most, a cost of 0.11 passes without remark
 * and 0.13 is marked.
 */
const MORE_THAN_EXPECTED = 1.2;

export function turnCostText({ lastTurn, chat }: { lastTurn: LastTurn | undefined; chat: ChatCost }): {
  last: string;
  chat: string;
  more: boolean;
} {
  if (!lastTurn) return { last: "No turns yet", chat: "", more: false };
  const { input, output, cost, isEstimate, expectedHigh } = normalizeTurnUsage(lastTurn.usage);
  // The bound kept beside the turn goes before the one inside its usage. If both are null, the
  // turn is never marked as costing more.
  const high = lastTurn.expectedHigh ?? expectedHigh;
  const costText = (value: number | null, isEstimated: boolean) =>
    value === null ? "cost unknown" : markEstimate(usdText(value), isEstimated);
  return {
    last: `${countText(input)} in + ${countText(output)} out - ${costText(cost, isEstimate)}`,
    chat: `This chat: ${countText(chat.tokens)} - ${costText(chat.costKnown ? chat.cost : null, chat.isEstimate)}`,
    more:
      cost !== null &&
      high !== null &&
      Number.isFinite(cost) &&
      Number.isFinite(high) &&
      high > 0 &&
      cost > MORE_THAN_EXPECTED * high,
  };
}
