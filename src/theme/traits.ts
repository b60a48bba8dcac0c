/** From a theme to the appearance settings that it brings, and back. */

import { findCustomTheme } from "./customThemes.ts";
import { type AppearanceState, optionOf, type ThemeMode } from "./options.ts";
import { DEFAULT_THEME_ID, THEME_MAPPINGS, THEMES, THEMES_BY_ID, type ThemeTraits } from "./themeTraits.ts";
import { TOKEN_THEMES } from "./tokenThemes.ts";

/** A user's changes to a built-in theme's traits, either flat or under `appearance`. */
export type ThemeOverrides = Partial<ThemeTraits> & { appearance?: Partial<ThemeTraits> };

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
