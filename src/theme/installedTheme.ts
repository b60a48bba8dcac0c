/** Turns the body of a theme artifact into one of this browser's own themes. Its author may be a stranger. */
import { isUnsafeCss } from "#common/catalogue/validateTemplate.ts";
import { slugify } from "#common/dwp/artifactForm.ts";
import { asRecord, trimText } from "#common/normalise.ts";
import { systemMode } from "./colorScheme.ts";
import { inkOn } from "./contrast.ts";
import { type CustomTheme, newCustomThemeId, saveCustomTheme } from "./customThemes.ts";
import { isHexColor } from "./options.ts";
import { buildThemeTokens, NEW_DRAFT, surfacesOf } from "./themeDraft.ts";

/**
 * Token values are strings. Any density that is not listed here, or is missing, ends as "1".
 */
const DENSITIES = new Map([
  ["compact", "0.85"],
  ["spacious", "1.1"],
]);

/** The variables of a template's `tokens` that a theme of ours knows. */
const TOKENS = {
  "--bg": "--dw-bg",
  "--surface": "--dw-surface",
  "--surface-2": "--dw-surface-2",
  "--border": "--dw-border",
  "--text": "--dw-text",
  "--muted": "--dw-muted",
  "--accent": "--dw-accent",
  "--accent-dark": "--dw-accent-dark",
  "--font-sans": "--dw-font-family",
  "--radius": "--dw-radius",
  "--density": "--dw-density",
};

export function buildInstalledTheme(
  body: Readonly<Record<string, unknown>>,
  prefersDark: boolean,
): CustomTheme {
  const [name, accent, font] = [body.name, body.accent_color, body.font_family].map((value) =>
    trimText(value, 200),
  );
  // Only "dark", or "system" on a dark system, gives a dark theme; a missing or unknown mode gives
  // a light one.
  const dark = body.mode === "system" ? prefersDark : body.mode === "dark";
  // Renames "--bg" to "--dw-bg" and so on. Names without a counterpart, values that are not
  // strings and CSS that isUnsafeCss refuses are dropped without an error.
  const given = Object.entries(asRecord(body.tokens)).flatMap(([key, value]) => {
    const known = (TOKENS as Record<string, string>)[key];
    return known && typeof value === "string" && !isUnsafeCss(value) ? [[known, value] as const] : [];
  });
  // The template's tokens come last and win: with accent_color "#112233" and an "--accent" of
  // "#445566", the accent is "#445566".
  const tokens = {
    ...buildThemeTokens({
      ...NEW_DRAFT,
      ...surfacesOf(dark ? "dark" : "light"),
      ...(isHexColor(accent ?? "") && { accent: accent ?? "", accentDark: accent ?? "" }),
      density: DENSITIES.get(String(body.density)) ?? "1",
      fontFamily: font && !isUnsafeCss(font) ? font : NEW_DRAFT.fontFamily,
    }),
    ...Object.fromEntries(given),
  };
  // Read after the merge, so that the ink suits the accent that is really worn. An accent that is
  // not six-digit hex gets no new ink.
  const worn = tokens["--dw-accent"] ?? "";
  // The id comes from the name, so installing a theme of the same name again replaces the stored
  // one. Without a usable name a fresh id is made.
  return {
    id: `custom-installed-${slugify(name ?? "") || newCustomThemeId()}`,
    name: name || "Installed theme",
    audience: "professional",
    dark,
    pickable: true,
    tokens: { ...tokens, ...(isHexColor(worn) && { "--dw-on-accent": inkOn(worn) }) },
  };
}

/** Keeps it among the themes of this browser. Undefined when the browser refused to store it. */
export function addInstalledTheme(body: Readonly<Record<string, unknown>>): string | undefined {
  // "system" is settled once, at installation: the stored theme keeps that mode when the system's
  // scheme changes later.
  const prefersDark = systemMode() === "dark";
  const theme = buildInstalledTheme(body, prefersDark);
  return saveCustomTheme(theme) ? theme.id : undefined;
}
