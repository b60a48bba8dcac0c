/** What pages may use of the theme engine and its catalogue. */

export { contrastOf, READABLE } from "./contrast.ts";
export { type CustomTheme, loadCustomThemes, newCustomThemeId, saveCustomTheme } from "./customThemes.ts";
export * from "./options.ts";
export { APPEARANCE_PRESETS } from "./presets.ts";
export { ThemeProvider, useTheme } from "./ThemeProvider.tsx";
export * from "./themeDraft.ts";
export { DEFAULT_THEME_ID } from "./themeTraits.ts";
export { PICKABLE_THEMES, TOKEN_THEMES, type TokenTheme, themeAttributes } from "./tokenThemes.ts";
export { useInstalledTheme } from "./useInstalledTheme.ts";
