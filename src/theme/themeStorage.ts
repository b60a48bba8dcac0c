/** The look as this browser keeps it, and the migration from releases that had no themes. */
import { localStore } from "#ui/helpers/storage.ts";
import { isFramed, modeWithoutChoice } from "./colorScheme.ts";
import { THEME_KEYS } from "./keys.ts";
import { type AppearanceState, DEFAULT_APPEARANCE, isThemeMode } from "./options.ts";
import { DEFAULT_THEME_ID } from "./themeTraits.ts";
import { legacyAppearanceToThemeId, type ThemeOverrides } from "./traits.ts";

/** One key for each of twelve settings; the others are kept by the account alone. */
const APPEARANCE_KEYS = {
  theme: THEME_KEYS.mode,
  fontSize: "dw_font_size",
  highContrast: "dw_high_contrast",
  fontFamily: "dw_font_family",
  colorTheme: "dw_color_theme",
  density: "dw_density",
  chatWidth: "dw_chat_width",
  chatWidthCustomPx: "dw_chat_width_custom_px",
  chatHeight: "dw_chat_height",
  chatFontSize: "dw_chat_font_size",
  radius: "dw_radius",
  reduceMotion: "dw_reduce_motion",
} as const;

const STORED_FIELDS = Object.entries(APPEARANCE_KEYS) as [keyof typeof APPEARANCE_KEYS, string][];

/** What the migration removes. No theme has a say in the chat's sizes, so they stay. */
const LEGACY_APPEARANCE_KEYS = [
  ...STORED_FIELDS.filter(([field]) => !field.startsWith("chat")).map(([, key]) => key),
  ...Object.values(THEME_KEYS.lastOfMode),
];

export function persistLegacyAppearance(appearance: AppearanceState): void {
  const width = Math.round(Number(appearance.chatWidthCustomPx));
  const values = { ...DEFAULT_APPEARANCE, ...appearance, chatWidthCustomPx: width };
  for (const [field, key] of STORED_FIELDS) localStore.set(key, String(values[field]));
  if (Number.isNaN(width)) localStore.remove(APPEARANCE_KEYS.chatWidthCustomPx);
}

/** Just the settings that are stored. */
export function readLegacyAppearance(): Partial<AppearanceState> {
  const stored: Record<string, unknown> = {};
  for (const [field, key] of STORED_FIELDS) {
    const text = localStore.get(key);
    if (text === null) continue;
    if (field === "chatWidthCustomPx")
      stored[field] = text && Number.isFinite(Number(text)) ? Number(text) : null;
    else stored[field] = typeof DEFAULT_APPEARANCE[field] === "boolean" ? text === "true" : text;
  }
  return stored;
}

export function readThemeOverrides(): ThemeOverrides {
  const drop = (reason: unknown) => {
    console.warn("[ThemeProvider]", reason);
    localStore.remove(THEME_KEYS.overrides);
    return {};
  };
  try {
    const overrides = JSON.parse(localStore.get(THEME_KEYS.overrides) || "{}");
    if (typeof overrides !== "object" || overrides === null || Array.isArray(overrides)) return {};
    for (const level of [overrides, overrides.appearance]) {
      if (level?.mode === "auto") level.mode = "dark";
      if (level?.mode !== undefined && !isThemeMode(level.mode)) {
        return drop("Dropping corrupted themeOverrides from localStorage");
      }
    }
    return overrides;
  } catch (error) {
    return drop(error);
  }
}

/** An earlier release gave high contrast to people who had not asked for it. That is taken back, once. */
function repairHighContrastThemeId(id: string): string {
  if (localStore.get(THEME_KEYS.highContrastRepaired)) return id;
  localStore.set(THEME_KEYS.highContrastRepaired, "true");
  return id.replace(/^high-contrast-(dark|light)$/, "corvane-$1");
}

export function initThemeState(): { themeId: string; overrides: ThemeOverrides } {
  const stored = localStore.get(THEME_KEYS.themeId);
  if (stored) {
    const themeId = repairHighContrastThemeId(stored);
    if (themeId !== stored) localStore.set(THEME_KEYS.themeId, themeId);
    return { themeId, overrides: readThemeOverrides() };
  }
  const isFirstRun = localStore.get(THEME_KEYS.mode) === null;
  // A framed page stores nothing, so that it goes on following the window around it.
  if (isFirstRun && isFramed()) return { themeId: `corvane-${modeWithoutChoice()}`, overrides: {} };

  const themeId = isFirstRun
    ? DEFAULT_THEME_ID
    : legacyAppearanceToThemeId({ ...DEFAULT_APPEARANCE, ...readLegacyAppearance() });
  localStore.set(THEME_KEYS.themeId, themeId);
  localStore.set(THEME_KEYS.overrides, "{}");
  localStore.set(THEME_KEYS.highContrastRepaired, "true");
  if (!isFirstRun) for (const key of LEGACY_APPEARANCE_KEYS) localStore.remove(key);
  return { themeId, overrides: {} };
}
