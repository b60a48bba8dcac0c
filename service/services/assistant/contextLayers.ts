/** Which kinds of saved context go along with a question: what it says itself, and else the account's own switches. */
import type { TurnBody } from "#common/api/chat.ts";
import type { PromptDefaults } from "#common/preferences.ts";
import { CONTEXT_LAYERS, type ContextLayer, MEMORY_LAYERS } from "./types.ts";

type Options = TurnBody["prompt_options"];

/** The account's "Default behavior for every prompt" fills in what a request leaves open. */
export const withPromptDefaults = (options: Options, defaults: Partial<PromptDefaults> = {}): Options => ({
  inject_context: defaults.injectContext,
  apply_policy: defaults.applyPolicy,
  apply_memory: defaults.applyMemory,
  show_preview: defaults.showPreview,
  ...options,
});

export function chooseLayers({ context_strategy, inject_context, apply_memory }: Options): ContextLayer[] {
  // Raw mode adds no saved context at all.
  if (context_strategy === "off") return [];
  const leftOut: ContextLayer[] =
    inject_context === false ? MEMORY_LAYERS : apply_memory === false ? ["memory"] : [];
  return CONTEXT_LAYERS.filter((layer) => !leftOut.includes(layer));
}
