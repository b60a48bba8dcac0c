/** Where the browser keeps the look. The script that runs before the first paint reads them too. */
export const THEME_KEYS = {
  themeId: "corvane.themeId",
  mode: "dw_theme",
  overrides: "corvane.themeOverrides",
  matchSystem: "corvane.matchSystem",
  preset: "theme_preset",
  highContrastRepaired: "corvane.hcRepair841",
  lastOfMode: { light: "corvane.theme.light", dark: "corvane.theme.dark" },
} as const;
