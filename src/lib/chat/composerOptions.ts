/** The choices that the composer offers before a prompt is sent. */
import type { PrivacyMode } from "../api/privacyMode.ts";

/**
 * The default `string` leaves the values of lists such as TONE_OPTIONS unchecked by the compiler;
 * PRIVACY_MODE_OPTIONS names PrivacyMode instead.
 */
export interface SettingOption<T extends string = string> {
  value: T;
  label: string;
  icon?: string;
  hint?: string;
}

export const PRIVATE_MODE_TEXT =
  "Private: nothing from this chat is added to your memory or used to improve answers for anyone else.";

/**
 * `satisfies` rejects a value outside PrivacyMode, but a mode missing from this list still
 * compiles, and isPrivacyMode then refuses it.
 */
export const PRIVACY_MODE_OPTIONS = [
  { value: "smart", label: "Smart", icon: "🟢", hint: "Remembers useful context to improve your answers." },
  { value: "private", label: "Private", icon: "🟡", hint: PRIVATE_MODE_TEXT },
  {
    value: "incognito",
    label: "Incognito",
    icon: "⚫",
    hint: "Private, and this conversation is not saved.",
  },
] as const satisfies readonly SettingOption<PrivacyMode>[];

/**
 * Takes unknown input because stored settings pass through it: resolveConversationSettings moves
 * on to the next source when a value fails, null and undefined included.
 */
export const isPrivacyMode = (value: unknown): value is PrivacyMode =>
  PRIVACY_MODE_OPTIONS.some((option) => option.value === value);

/** The composer and the chat defaults of the settings offer the same values. */
export const TONE_OPTIONS: readonly SettingOption[] = [
  { value: "match", label: "Match" },
  { value: "formal", label: "Formal" },
  { value: "professional", label: "Professional" },
  { value: "casual", label: "Casual" },
  { value: "technical", label: "Technical" },
  { value: "friendly", label: "Friendly" },
  { value: "brief", label: "Terse" },
];

export const LENGTH_OPTIONS: readonly SettingOption[] = [
  { value: "auto", label: "Auto" },
  { value: "brief", label: "Brief" },
  { value: "standard", label: "Standard" },
  { value: "detailed", label: "Detailed" },
  { value: "exhaustive", label: "Exhaustive" },
];

/**
 * The value is what gets stored and the label is only shown: "aggressive" appears as "Broad". The
 * built-in fallback in resolveConversationSettings is "smart", so the "Default" hint has to move
 * along with it.
 */
export const MEMORY_STRATEGY_OPTIONS: readonly SettingOption[] = [
  { value: "off", label: "Off", hint: "Takes nothing saved along: no memory, persona or instructions" },
  { value: "recent", label: "Recent", hint: "Only the last few messages" },
  { value: "smart", label: "Smart", hint: "Default — the most relevant memory" },
  { value: "aggressive", label: "Broad", hint: "More memory, including loosely related" },
  { value: "full", label: "Everything", hint: "Broad memory, and every earlier message whole" },
  { value: "minimal", label: "Minimal", hint: "Only what bears on the question most" },
  { value: "manual", label: "Manual", hint: "Only the sources you pick" },
];

/** The lengths under the names that the chat defaults once gave them. */
const OLDER_LENGTHS = new Map([
  ["short", "brief"],
  ["medium", "standard"],
  ["long", "detailed"],
]);

/**
 * Translates and does not validate: "medium" becomes "standard", while "auto" or an unknown text
 * comes back unchanged.
 */
export const readLength = (value: string): string => OLDER_LENGTHS.get(value) ?? value;

/**
 * Keyed by the part of the task class before its first dot, in exact case: "code.review" looks up
 * "code" and gets 0.2. A family not listed here gets 0.7.
 */
const TEMPERATURE_BY_FAMILY = new Map([
  ["creative", 0.9],
  ["code", 0.2],
  ["extraction", 0.2],
  ["analysis", 0.5],
]);

/** The temperature for a task while the user leaves it on automatic. */
export const autoTemperature = ({ task_class }: { task_class: string }): number =>
  TEMPERATURE_BY_FAMILY.get(task_class.split(".")[0] ?? "") ?? 0.7;
