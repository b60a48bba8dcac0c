/** The light and dark switch of the public pages. The rest of the look is the theme's matter. */
import { localStore } from "./storage.ts";

export type ThemeMode = "light" | "dark";

export const THEME_MODE_KEY = "dw_theme";
const THEME_KEY = "corvane.themeId";

/** Framed by the desktop window, the app looks like what is around it: its frame hands the colour scheme down. */
export const modeWithoutChoice = (): ThemeMode =>
  window !== window.top && matchMedia("(prefers-color-scheme: light)").matches ? "light" : "dark";

export function readQuickThemeMode(): ThemeMode {
  const chosen = localStore.get(THEME_MODE_KEY);
  if (!chosen) return modeWithoutChoice();
  return chosen === "light" ? "light" : "dark";
}

export function setQuickTheme(mode: ThemeMode): void {
  const theme = `corvane-${mode}`;
  localStore.set(THEME_MODE_KEY, mode);
  localStore.set(THEME_KEY, theme);
  document.documentElement.dataset.theme = theme;
  document.body.dataset.theme = theme;
  document.body.classList.toggle("light", mode === "light");
}
