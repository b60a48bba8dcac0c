/** The look as this browser keeps it, and the migration from releases that had no themes. */
import { localStore } from "#ui/helpers/storage.ts";
import { isFramed, modeWithoutChoice } from "./colorScheme.ts";
import { THEME_KEYS } from "./keys.ts";
import { type AppearanceState, DEFAULT_APPEARANCE, isThemeMode } from "./options.ts";
import { DEFAULT_THEME_ID } from "./themeTraits.ts";
import { dropBrought, legacyAppearanceToThemeId, type OwnSettings, type ThemeOverrides } from "./traits.ts";

/** One key for each setting that a browser keeps; the others are kept by the account alone. */
const SETTING_KEYS = {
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

const STORED_FIELDS = Object.entries(SETTING_KEYS) as [keyof typeof SETTING_KEYS, string][];

/** What the migration removes. No theme has a say in the chat's sizes, so they stay. */
const LEGACY_APPEARANCE_KEYS = [
  THEME_KEYS.mode,
  ...STORED_FIELDS.filter(([field]) => !field.startsWith("chat")).map(([, key]) => key),
  ...Object.values(THEME_KEYS.lastOfMode),
];

export function persistLook(mode: AppearanceState["theme"], own: OwnSettings): void {
  localStore.set(THEME_KEYS.mode, mode);
  for (const [field, key] of STORED_FIELDS) {
    const value = own[field] ?? undefined;
    if (value === undefined) localStore.remove(key);
    else localStore.set(key, String(typeof value === "number" ? Math.round(value) : value));
  }
}

/** Just the settings that are stored. */
function readStoredSettings(): OwnSettings {
  const stored: Record<string, unknown> = {};
  for (const [field, key] of STORED_FIELDS) {
    const text = localStore.get(key);
    if (text === null) continue;
    if (field === "chatWidthCustomPx")
      stored[field] = text && Number.isFinite(Number(text)) ? Number(text) || null : null;
    else stored[field] = typeof DEFAULT_APPEARANCE[field] === "boolean" ? text === "true" : text;
  }
  return stored;
}

export const readOwnSettings = (themeId: string, overrides: ThemeOverrides): OwnSettings =>
  dropBrought(readStoredSettings(), themeId, overrides);

/** The look of a release that had no themes. */
const readLegacyAppearance = (): AppearanceState => ({
  ...DEFAULT_APPEARANCE,
  ...readStoredSettings(),
  theme: (localStore.get(THEME_KEYS.mode) ?? DEFAULT_APPEARANCE.theme) as AppearanceState["theme"],
});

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

  const themeId = isFirstRun ? DEFAULT_THEME_ID : legacyAppearanceToThemeId(readLegacyAppearance());
  localStore.set(THEME_KEYS.themeId, themeId);
  localStore.set(THEME_KEYS.overrides, "{}");
  localStore.set(THEME_KEYS.highContrastRepaired, "true");
  if (!isFirstRun) for (const key of LEGACY_APPEARANCE_KEYS) localStore.remove(key);
  return { themeId, overrides: {} };
}
