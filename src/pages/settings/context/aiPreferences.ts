/** The choices of the AI preferences form, and its values for an account. */

import { CHAT_MODE_NAMES } from "#common/chat/modeNames.ts";
import {
  type AccountPreferences,
  PROMPT_DEFAULT_KEYS,
  type PromptDefaults,
  parseAIPreference,
} from "#common/preferences.ts";

/**
 * Supplies the option lists of the AI preferences form and turns an account's stored preferences
 * into a complete set of form values. `as const` keeps each `value` and `field` a literal type, so
 * code that uses the lists can be checked against the exact strings. toFormValues fills what the
 * account has not set, which gives the form's inputs a defined value from the start.
 */
export const AI_MODES = [
  {
    value: "multi-auto",
    title: "Auto (recommended)",
    note: "Corvane picks the best model for each task. Changes per request.",
  },
  {
    value: "solo",
    title: "One AI, always",
    note: "Every request goes to your chosen vendor. Same model every time.",
  },
  {
    value: "solo-smart",
    title: "One AI, smart tier",
    note: "Stays with your chosen vendor but picks Haiku/Sonnet/Opus based on task complexity.",
  },
  {
    value: "multi-manual",
    title: CHAT_MODE_NAMES.council,
    note: "Run the same prompt through multiple models and compare.",
  },
] as const;

/**
 * "balanced" is also the fallback in toFormValues. If that value is renamed here, the fallback has
 * to change with it, or a new account would start with no style chosen.
 */
export const RESPONSE_STYLE_CHOICES = [
  {
    value: "concise",
    title: "Concise",
    note: "Short, direct answers. Best for quick lookups and yes/no questions.",
  },
  { value: "balanced", title: "Balanced", note: "Moderate length. Good for most tasks." },
  {
    value: "detailed",
    title: "Detailed",
    note: "Thorough explanations with examples. Best for learning or complex topics.",
  },
] as const;

/**
 * Each `field` is the name of a boolean in the result of toFormValues. A further switch needs its
 * default there as well.
 */
export const QUALITY_SWITCHES = [
  {
    field: "always_preview",
    title: "Always show routing plan before sending",
    note: "See which AI will be used and estimated cost before every request.",
  },
  {
    field: "show_actual_cost",
    title: "Show actual cost after each response",
    note: "Display tokens used and cost in a dim line below every answer.",
  },
  {
    field: "clean_prompts",
    title: "Clean up my prompts before sending",
    note: "Automatically fix obvious typos and grammar, with one more model call. Your history keeps the original — the answering model gets the cleaned version.",
  },
] as const;

/**
 * The Record type demands a label for each key of PromptDefaults, so a new default does not
 * compile until it has one here.
 */
export const PROMPT_DEFAULT_LABELS: Record<keyof PromptDefaults, string> = {
  saveHistory: "Save every turn to history",
  injectContext: "Inject relevant context from history",
  promptEngineering: "Let Corvane rewrite my prompt for clarity",
  applyPolicy: "Redact secrets using my policy",
  applyMemory: "Inject saved memory facts",
  showPreview: "Show plan preview before every request",
  showCost: "Show cost estimate in the preview",
};

/** Beside `applyPolicy`, whose label names the least of it. */
export const POLICY_NOTE =
  "Off, none of your hard rules acts on your chats: those that block, limit costs or name vendors are off, too.";

/**
 * `??` replaces null and undefined alone, so a stored false or empty text survives. Prompt
 * defaults start on, apart from showPreview: a stored { saveHistory: false } gives saveHistory
 * false, applyMemory true and showPreview false. The cast is needed because Object.fromEntries
 * loses the key names; it holds as long as PROMPT_DEFAULT_KEYS lists them all.
 */
export const toFormValues = (stored: AccountPreferences) => ({
  ...parseAIPreference(stored.ai_preference),
  response_style: stored.response_style ?? "balanced",
  always_preview: stored.always_preview ?? false,
  show_actual_cost: stored.show_actual_cost ?? false,
  clean_prompts: stored.clean_prompts ?? false,
  prompt_defaults: Object.fromEntries(
    // The preview starts off, as in the chat: a first save must not put a question before every turn.
    PROMPT_DEFAULT_KEYS.map((key) => [key, stored.prompt_defaults?.[key] ?? key !== "showPreview"]),
  ) as PromptDefaults,
  system_prompt: stored.system_prompt ?? "",
});
