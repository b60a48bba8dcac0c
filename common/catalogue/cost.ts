/** What an item is expected to add to every turn, worked out from the item alone. */
import type { TemplateItem } from "../api/marketplace.ts";
import { formatFixedUsd } from "../figures.ts";

const ZERO_COST_KINDS = ["verifier", "redaction-pattern", "theme", "trace"];
const SAVING_KINDS = ["compactor", "cache-anchor", "router-gate"];
/** Their whole text goes to the model. */
const KINDS_OF_TEXT = ["guideline", "persona", "playbook"];
/**
 * US dollars, the same rate for every kind.
 */
const USD_PER_TOKEN = 0.000003;
const TYPICAL_SAVING = -900;
const MIN_TOKENS = 40;

/**
 * Rounded to five decimals: 40 tokens cost 0.00012, and a single token rounds to 0.
 */
export const priceTokens = (tokens: number): number => Number((tokens * USD_PER_TOKEN).toFixed(5));

export interface TokenCost {
  readonly tokens: number;
  readonly usd: number;
  readonly pill: "saving" | "zero" | "spending";
  readonly text: string;
}

/**
 * Figures given on the item win over derived ones, while its kind and cost class still decide how
 * the result is worded.
 */
export function estimateTokenCost(item: Partial<TemplateItem>): TokenCost {
  const { kind = "guideline", cost_class, name = "", description = "", source_yaml = "" } = item;
  const isZero = cost_class === "zero" || ZERO_COST_KINDS.includes(kind);
  const isSaving = cost_class === "saving" || SAVING_KINDS.includes(kind);
  // The largest of three estimates. A guideline of 8,000 characters gives 8,000 / 4 = 2,000
  // tokens.
  const byLength = Math.max(
    MIN_TOKENS,
    Math.ceil((name.length + description.length) / 2),
    KINDS_OF_TEXT.includes(kind) ? Math.ceil(source_yaml.length / 4) : 0,
  );
  const derived = isZero ? 0 : isSaving ? TYPICAL_SAVING : byLength;
  // Only undefined falls back to the derived figure; `Number` would turn null into 0.
  const tokens =
    item.estimated_tokens_per_turn === undefined ? derived : Number(item.estimated_tokens_per_turn);
  const usd = item.estimated_usd_per_turn ?? priceTokens(tokens);

  const [count, dollars] = [Math.abs(tokens).toLocaleString(), formatFixedUsd(Math.abs(usd))];
  // Saving is tested before zero, so a negative figure reads as a saving for any kind. The text
  // has its own minus sign, hence the absolute values above.
  if (tokens < 0 || isSaving)
    return { tokens, usd, pill: "saving", text: `Saves ~${count} tokens per turn (-${dollars})` };
  // A kind without cost reads "+0" even where the item states a figure such as 50.
  if (tokens === 0 || isZero)
    return { tokens, usd, pill: "zero", text: `+0 prompt tokens (${formatFixedUsd(0)} per turn)` };
  return { tokens, usd, pill: "spending", text: `+${count} tokens per turn (~${dollars})` };
}
