/** How the leaderboard names task classes and vendors, and which of its entries it shows. */
import type { LeaderboardEntry } from "#common/api/usage/community.ts";
import { LEADERBOARD_MIN_SAMPLES } from "#common/usage.ts";

const BENCHMARK_TASK_LABELS = new Map([
  ["code_review", "Code review"],
  ["code_generation", "Code generation"],
  ["math_reasoning", "Math & reasoning"],
  ["legal_summary", "Legal summaries"],
  ["creative_writing", "Creative writing"],
  ["data_analysis", "Data analysis"],
  ["q_and_a", "Q&A"],
  ["summarization", "Summarization"],
  ["translation", "Translation"],
  ["other", "Other"],
]);

const VENDOR_PREFIXES = [
  [/^claude/, "Anthropic"],
  [/^(gpt|o1|o3|o4)/, "OpenAI"],
  [/^gemini/, "Google"],
  [/^deepseek/, "DeepSeek"],
  [/^(llama|meta)/, "Meta"],
  [/^(mistral|mixtral)/, "Mistral"],
  [/^grok/, "xAI"],
] as const;

export function leaderboardVendor(model: string | undefined): string {
  if (!model) return "unknown";
  const known = VENDOR_PREFIXES.find(([prefix]) => prefix.test(model))?.[1];
  return known ?? (model.includes("/") ? model.slice(0, model.indexOf("/")) : "Other");
}

/** Drops entries with too few samples, and the task classes that are left without any. */
export const keepMeasured = (board: Readonly<Record<string, LeaderboardEntry[]>>) =>
  Object.entries(board)
    .map(([key, entries]) => ({
      key,
      label: BENCHMARK_TASK_LABELS.get(key) ?? key,
      entries: Array.isArray(entries)
        ? entries.filter((entry) => entry.sample_count >= LEADERBOARD_MIN_SAMPLES)
        : [],
    }))
    .filter(({ entries }) => entries.length > 0);
