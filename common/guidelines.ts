/** The personal guidelines that shape an account's answers. */

export const EMPHASIS_AXES = [
  { key: "stem", label: "STEM", description: "Science, technology, engineering, math emphasis" },
  { key: "humanities", label: "Humanities", description: "History, literature, philosophy, arts emphasis" },
  {
    key: "growth_mindset",
    label: "Growth Mindset",
    description: "Emphasize effort, resilience, learning from failure",
  },
  {
    key: "critical_thinking",
    label: "Critical Thinking",
    description: "Encourage questioning, reasoning, and evidence",
  },
  {
    key: "environmentalism",
    label: "Environmentalism",
    description: "Sustainability and environmental awareness",
  },
  {
    key: "religion",
    label: "Religion / Tradition",
    description: "Incorporate spiritual or faith-based framing",
  },
] as const;
export type EmphasisAxis = (typeof EMPHASIS_AXES)[number]["key"];

/**
 * Both scales share "off", the one level that hasActiveGuidelines counts as inactive.
 */
export const EMPHASIS_LEVELS = ["off", "light", "strong"] as const;
export const RELIGION_LEVELS = ["off", "general", "tradition-specific"] as const;
/**
 * Joins both scales, so the type does not say which levels belong to which axis.
 */
export type EmphasisLevel = (typeof EMPHASIS_LEVELS)[number] | (typeof RELIGION_LEVELS)[number];

export const FREE_TEXTS = [
  { key: "principles", label: "Principles" },
  { key: "vision", label: "Vision" },
  { key: "hobbies", label: "Hobbies" },
  { key: "topics", label: "Topics" },
] as const;
export type FreeTextKey = (typeof FREE_TEXTS)[number]["key"];
/**
 * A limit for callers to apply: withGuidelineDefaults passes longer texts on uncut.
 */
export const LONGEST_FREE_TEXT = 2000;

/**
 * The complete form, with a value for each axis and each text, so that readers need no checks for
 * missing keys.
 */
export interface UserGuidelines {
  toggles: Record<EmphasisAxis, EmphasisLevel>;
  free_text: Record<FreeTextKey, string>;
  /** From 0 to 2. */
  blend_weight: number;
}

/**
 * The same shape with gaps allowed at each level, down to a single axis or text.
 * withGuidelineDefaults turns it into the complete form.
 */
export interface StoredGuidelines {
  toggles?: { [Axis in EmphasisAxis]?: EmphasisLevel | undefined } | undefined;
  free_text?: { [Key in FreeTextKey]?: string | undefined } | undefined;
  blend_weight?: number | undefined;
}

/**
 * Goes through the known axes and texts rather than the stored keys, so a stored key that is on
 * neither list is dropped. Without an argument, each level is "off", each text is empty and the
 * weight is 1, which hasActiveGuidelines reports as inactive.
 */
export function withGuidelineDefaults(stored: StoredGuidelines = {}): UserGuidelines {
  const toggles = EMPHASIS_AXES.map(({ key }) => [key, stored.toggles?.[key] ?? "off"]);
  const texts = FREE_TEXTS.map(({ key }) => [key, stored.free_text?.[key] ?? ""]);
  // The weight needs ?? here: a stored 0 means switched off and must stay 0, while || would turn
  // it into 1.
  return {
    toggles: Object.fromEntries(toggles),
    free_text: Object.fromEntries(texts),
    blend_weight: stored.blend_weight ?? 1,
  };
}

/** A weight of zero switches them all off. */
export const hasActiveGuidelines = ({ toggles, free_text, blend_weight }: UserGuidelines): boolean =>
  blend_weight > 0 &&
  (Object.values(toggles).some((level) => level !== "off") ||
    Object.values(free_text).some((text) => text.trim() !== ""));
