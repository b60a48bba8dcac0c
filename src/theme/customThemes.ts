/** The themes that the user made, kept in this browser. */
import { localStore } from "#ui/helpers/storage.ts";
import type { TokenTheme } from "./tokenThemes.ts";

export interface CustomTheme extends TokenTheme {
  tokens: Readonly<Record<string, string>>;
  /** Set on reading, never stored. */
  _custom?: true;
}

const KEY = "corvane.customThemes";

export function loadCustomThemes(): CustomTheme[] {
  try {
    const stored: CustomTheme[] = JSON.parse(localStore.get(KEY) ?? "[]");
    return stored.map((theme) => ({ ...theme, _custom: true }));
  } catch {
    return [];
  }
}

/** Adds a theme, or replaces the one with its id. False when the browser refused to store it. */
export function saveCustomTheme(theme: CustomTheme): boolean {
  const themes = loadCustomThemes();
  const place = themes.findIndex(({ id }) => id === theme.id);
  themes[place < 0 ? themes.length : place] = theme;
  const text = JSON.stringify(themes.map(({ _custom, ...stored }) => stored));
  localStore.set(KEY, text);
  return localStore.get(KEY) === text;
}

export const newCustomThemeId = (): string =>
  `custom-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 6)}`;

export const findCustomTheme = (id: string | null): CustomTheme | undefined =>
  loadCustomThemes().find((theme) => theme.id === id);

/** The variables that put a custom theme on the root element; no stylesheet knows its colours. */
export const customThemeVariables = (theme: CustomTheme | undefined): Record<string, string> =>
  theme ? { "color-scheme": theme.dark ? "dark" : "light", ...theme.tokens } : {};

/** The build turns light-dark() into rules that need a selector, so the variables alone are not enough. */
export function wearScheme(root: HTMLElement, themeId: string | null): void {
  const theme = findCustomTheme(themeId);
  if (theme) root.dataset.scheme = theme.dark ? "dark" : "light";
  else delete root.dataset.scheme;
}
