/** What each chat mode costs against a single model call. */

export const MODE_COSTS = {
  single: 1,
  compare: 5,
  council: 5,
  ensemble: 5,
  debate: 10,
  pipeline: 4,
  verify: 5,
} as const;

const COST_BY_MODE = new Map<string, number>(Object.entries(MODE_COSTS));
const DRIFT_COST = 3.5;
const USD_PER_MILLION = { input: 2, output: 8 };

export function modeCostLabel(mode: string): string {
  const cost = COST_BY_MODE.get(mode) ?? 1;
  return cost > 1 ? `~${cost}× cost` : "";
}

export const costMultiplier = (mode: string): number =>
  COST_BY_MODE.get(mode) ?? (mode === "drift" ? DRIFT_COST : 1);

/** Four characters stand for one token. */
export const estimateTokens = (length: number): number => Math.ceil(length / 4);

/** US dollars, at the answering model's price for a million tokens where that is known, else at a typical one. */
export function estimateTurnCost(
  text: string,
  mode: string,
  maxOutputTokens?: number,
  extraInputTokens = 0,
  price = USD_PER_MILLION,
): number {
  const input = estimateTokens(text.length) + extraInputTokens;
  const output = maxOutputTokens || 500;
  const base = (input * price.input + output * price.output) / 1_000_000;
  return base * costMultiplier(mode);
}
