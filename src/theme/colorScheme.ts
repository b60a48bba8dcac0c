/** The operating system's choice between light and dark. */
import type { ThemeMode } from "./options.ts";

const darkScheme = (): MediaQueryList | undefined => window.matchMedia?.("(prefers-color-scheme: dark)");

export const systemMode = (): ThemeMode => (darkScheme()?.matches === false ? "light" : "dark");

export const resolveThemeMode = (theme: ThemeMode | "auto"): ThemeMode =>
  theme === "auto" ? systemMode() : theme;

/** Calls back at every change of the scheme, until the returned function is called. */
export function watchSystemColorScheme(changed: () => void): () => void {
  const query = darkScheme();
  query?.addEventListener("change", changed);
  return () => query?.removeEventListener("change", changed);
}

export const isFramed = (): boolean => window !== window.top;

/** Framed by the desktop window, the app looks like what is around it: the frame hands its colour scheme down. */
export const modeWithoutChoice = (): ThemeMode => (isFramed() ? systemMode() : "dark");
