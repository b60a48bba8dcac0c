/** The settings that follow an account from browser to browser, as pages write them and the assistant reads them. */

import type { RedactionMode } from "./vocabulary.ts";

export const RESPONSE_STYLES = ["concise", "balanced", "detailed"] as const;
export type ResponseStyle = (typeof RESPONSE_STYLES)[number];

export const PROMPT_DEFAULT_KEYS = [
  "saveHistory",
  "injectContext",
  "promptEngineering",
  "applyPolicy",
  "applyMemory",
  "showPreview",
  "showCost",
] as const;
export type PromptDefaults = Record<(typeof PROMPT_DEFAULT_KEYS)[number], boolean>;

export const MAX_FAVORITE_MODELS = 500;
export const LONGEST_FALLBACK_CHAIN = 5;
/** `updatedBy` of the shared settings when their last change was the choice of a default model, not a command. */
export const DEFAULT_MODEL_SURFACE = "preferences";

export type ModelRef = {
  vendor: string;
  model_id: string;
};

/** A favourite is kept whole, with whatever else the catalogue said of it. */
export type FavoriteModel = ModelRef & {
  label?: string | undefined;
  display_name?: string | undefined;
};

/** A field that was never saved is absent. */
export interface AccountPreferences {
  favorite_vendors: string[];
  favorite_models: FavoriteModel[];
  /** Nothing that the account asks goes to these. */
  blocked_vendors?: string[];
  /** By vendor: how many US dollars it may cost in a day before nothing more goes to it. */
  vendor_daily_usd?: Record<string, number>;
  /** The model of the shared settings: changing either changes both. */
  default_model: ModelRef | null;
  /** Who stands in for the default model, the first one first. */
  fallback_models?: ModelRef[];
  profile_timezone?: string;
  display_name?: string;
  avatar_data_url?: string;
  default_privacy_mode?: "smart" | "private";
  pseudonymizer_mode?: RedactionMode;
  /** Read it with `parseAIPreference`. */
  ai_preference?: string;
  response_style?: ResponseStyle;
  always_preview?: boolean;
  show_actual_cost?: boolean;
  clean_prompts?: boolean;
  prompt_defaults?: Partial<PromptDefaults>;
  system_prompt?: string;
  appearance?: Record<string, unknown>;
  mode_config?: Record<string, { count?: number; vendors?: string[] }>;
}

export const isSameModel = (one?: ModelRef | null, other?: ModelRef | null): boolean =>
  Boolean(one && other && one.vendor === other.vendor && one.model_id === other.model_id);

export type AIMode = "multi-auto" | "multi-manual" | "solo" | "solo-smart";

const BARE_VENDORS = ["anthropic", "openai", "google", "deepseek", "local"];

/** The two `multi-` modes have no vendor of their own; theirs is what the form preselects. */
export function parseAIPreference(text = ""): { mode: AIMode; vendor: string } {
  if (text === "multi-manual") return { mode: text, vendor: "anthropic" };
  for (const mode of ["solo-smart", "solo"] as const)
    if (text.startsWith(`${mode}:`)) return { mode, vendor: text.slice(mode.length + 1) };
  if (BARE_VENDORS.includes(text)) return { mode: "solo", vendor: text };
  return { mode: "multi-auto", vendor: "anthropic" };
}

export const formatAIPreference = (mode: AIMode, vendor: string): string =>
  mode === "multi-auto" || mode === "multi-manual" ? mode : `${mode}:${vendor}`;

/** `Intl.supportedValuesOf` is no test of this: it lacks "UTC", "Asia/Kolkata" and other current names. */
export function isTimeZone(name: string): boolean {
  try {
    new Intl.DateTimeFormat("en", { timeZone: name });
    return true;
  } catch {
    return false;
  }
}

/** The first that exists: a routine without a schedule can name any. */
export const pickTimeZone = (...zones: (string | undefined)[]): string =>
  zones.find((zone) => zone && isTimeZone(zone)) ?? "UTC";
