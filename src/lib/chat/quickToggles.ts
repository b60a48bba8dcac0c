/** The built-in rules that a turn switches on or off by name. */
import type { QuickToggles } from "#common/chat/wire.ts";

/**
 * Ids must stay unique, because `defaultQuickToggles` uses them as keys and a repeated one would
 * silently replace the earlier default. `default` is a word and not a boolean: "off" is truthy, so
 * compare it by value.
 */
export const QUICK_TOGGLES = [
  {
    id: "redact-secrets",
    label: "Redact my secrets",
    description: "Removes API keys, credentials, and PII from your messages.",
    kind: "policy",
    ref: "@driftwell/dlp-secrets",
    default: "on",
    icon: "🔒",
  },
  {
    id: "be-concise",
    label: "Keep replies short",
    description: "Instructs the model to give brief, direct answers.",
    kind: "guideline",
    ref: "@driftwell/be-concise",
    default: "off",
    icon: "✂️",
  },
  {
    id: "socratic",
    label: "Teach, don't answer",
    description: "Model asks guiding questions instead of giving answers.",
    kind: "guideline",
    ref: "@driftwell/socratic-tutor",
    default: "off",
    icon: "🎓",
  },
  {
    id: "code-review",
    label: "Code reviewer",
    description: "Activates the code review intent for this conversation.",
    kind: "intent",
    ref: "@driftwell/code-review",
    default: "off",
    icon: "🔍",
  },
] as const;

/**
 * Builds a new object on each call, keyed by `id` and not by `ref`: `redact-secrets` starts "on",
 * the other three "off".
 */
export const defaultQuickToggles = (): QuickToggles =>
  Object.fromEntries(QUICK_TOGGLES.map((toggle) => [toggle.id, toggle.default]));
