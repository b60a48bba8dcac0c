/** From a theme to the appearance settings that it brings, and back. */

import { findCustomTheme } from "./customThemes.ts";
import { type AppearanceState, DEFAULT_APPEARANCE, optionOf, type ThemeMode } from "./options.ts";
import { DEFAULT_THEME_ID, THEME_MAPPINGS, THEMES, THEMES_BY_ID, type ThemeTraits } from "./themeTraits.ts";
import { TOKEN_THEMES } from "./tokenThemes.ts";

/** A user's changes to a built-in theme's traits, either flat or under `appearance`. */
export type ThemeOverrides = Partial<ThemeTraits> & { appearance?: Partial<ThemeTraits> };

/** Settings made by hand. The mode is always the theme's. */
export type OwnSettings = Partial<Omit<AppearanceState, "theme">>;

export function themeModeOf(id: string | null): ThemeMode | null {
  if (!id) return null;
  const builtIn = THEMES_BY_ID.get(id);
  if (builtIn) return builtIn.appearance.mode;
  const dark = (TOKEN_THEMES.find((theme) => theme.id === id) ?? findCustomTheme(id))?.dark;
  if (typeof dark !== "boolean") return null;
  return dark ? "dark" : "light";
}

export function themeToAppearance(id: string, overrides: ThemeOverrides = {}): Partial<AppearanceState> {
  const builtIn = THEMES_BY_ID.get(id);
  if (!builtIn) {
    const theme = themeModeOf(id);
    return theme ? { theme } : {};
  }
  const traits = { ...builtIn.appearance, ...(overrides.appearance ?? overrides) };
  return {
    theme: traits.mode,
    highContrast: Boolean(traits.highContrast),
    reduceMotion: Boolean(traits.reduceMotion),
    colorTheme: optionOf(THEME_MAPPINGS.accent, traits.accent, "indigo"),
    fontFamily: optionOf(THEME_MAPPINGS.font, traits.fontFamily, "inter"),
    fontSize: traits.fontSize,
    density: traits.density,
    radius: optionOf(THEME_MAPPINGS.radius, traits.radius, "medium"),
  };
}

export const lookOf = (id: string, overrides: ThemeOverrides, own: OwnSettings): AppearanceState => ({
  ...DEFAULT_APPEARANCE,
  ...themeToAppearance(id, overrides),
  ...own,
});

/** Undefined takes a setting back. */
export const overlay = (settings: OwnSettings, changes: OwnSettings): OwnSettings =>
  Object.fromEntries(Object.entries({ ...settings, ...changes }).filter(([, value]) => value !== undefined));

/**
 * Earlier releases kept the whole appearance, with what the theme had brought. Of such a record, known by its high
 * contrast, which nobody sets by hand, only what differs from the theme's look counts as the user's.
 */
export function dropBrought(
  { theme: _theme, ...stored }: Partial<AppearanceState>,
  id: string,
  overrides: ThemeOverrides,
): OwnSettings {
  if (stored.highContrast === undefined) return stored;
  const brought: Record<string, unknown> = { ...lookOf(id, overrides, {}) };
  return Object.fromEntries(Object.entries(stored).filter(([field, value]) => value !== brought[field]));
}

/** The theme nearest to what a browser stored before there were themes. */
export function legacyAppearanceToThemeId({
  theme,
  highContrast,
  colorTheme,
  density,
}: AppearanceState): string {
  if (highContrast) return theme === "dark" ? "high-contrast-dark" : "high-contrast-light";
  const accent = Object.entries(THEME_MAPPINGS.accent).find(([, color]) => color === colorTheme)?.[0];
  const ofMode = THEMES.filter(({ appearance }) => appearance.mode === theme && !appearance.highContrast);
  const ofAccent = ofMode.filter(({ appearance }) => appearance.accent === accent);
  const nearest =
    ofAccent.find(({ appearance }) => appearance.density === density) ?? ofAccent[0] ?? ofMode[0];
  return nearest?.id ?? DEFAULT_THEME_ID;
}
