/** Puts a theme and the appearance settings on the document: attributes, body classes and --dw-… variables. */

import { resolveThemeMode } from "./colorScheme.ts";
import { customThemeVariables, findCustomTheme, wearScheme } from "./customThemes.ts";
import {
  ACCENTS,
  type AppearanceState,
  CHAT_FONT_SIZES,
  CHAT_HEIGHTS,
  CHAT_WIDTHS,
  CUSTOM_CHAT_WIDTH,
  DEFAULT_APPEARANCE,
  DENSITIES,
  FONT_FAMILIES,
  FONT_SIZES,
  isHexColor,
  optionOf,
  RADII,
  type ThemeMode,
} from "./options.ts";
import { THEME_MAPPINGS, THEMES_BY_ID } from "./themeTraits.ts";
import { type OwnSettings, themeModeOf, themeToAppearance } from "./traits.ts";

type Variables = Record<string, string>;

const shadows = (card: string, button: string): Variables => ({
  "--dw-shadow-card": card,
  "--dw-shadow-button": button,
});
/**
 * The colour refers to the accent variable, so a glow follows any later accent: glow(20, 25) is a
 * 20px blur at 25% accent.
 */
const glow = (blur: number, percent: number) =>
  `0 0 ${blur}px color-mix(in srgb, var(--dw-accent) ${percent}%, transparent)`;

/**
 * The empty `soft` entry sets no variable, which leaves the shadows to whatever a stylesheet
 * declares.
 */
const SHADOWS = {
  none: shadows("none", "none"),
  sharp: shadows("4px 4px 0 var(--dw-border)", "2px 2px 0 var(--dw-border)"),
  glow: shadows(glow(20, 25), glow(8, 38)),
  soft: {},
};

/**
 * The 1.56 in the `dramatic` curve carries a movement past its end before it settles.
 */
const ANIMATIONS = {
  none: { quick: "0ms", normal: "0ms", easing: "linear" },
  quick: { quick: "80ms", normal: "120ms", easing: "ease-out" },
  smooth: { quick: "150ms", normal: "200ms", easing: "cubic-bezier(0.4, 0, 0.2, 1)" },
  dramatic: { quick: "100ms", normal: "350ms", easing: "cubic-bezier(0.34, 1.56, 0.64, 1)" },
};

/**
 * "none" is left out on purpose of the marking below: choosing it matches no key, so every pattern
 * class goes.
 */
const BACKGROUND_PATTERNS = ["scanlines", "dots", "grid", "paper", "grain"];

/**
 * The theme's own mode comes first, then a word in its id, then the user's setting. An id with
 * both "light" and "dark" in it counts as light, because that test runs first.
 */
function modeOf(themeId: string, appearance: AppearanceState): ThemeMode {
  const known = themeModeOf(themeId);
  if (known) return known;
  if (/light/i.test(themeId)) return "light";
  if (/dark|night|mocha|monokai|synthwave|terminal/i.test(themeId)) return "dark";
  return resolveThemeMode(appearance.theme);
}

/** A house theme keeps the accent of its stylesheet until the user picks another. */
function accentVariables(themeId: string, { colorTheme }: AppearanceState): Variables {
  // Returning nothing works only because applyAppearance has already removed the inline accent of
  // the look before; otherwise that one would still cover the stylesheet's.
  if (themeId.startsWith("corvane-") && themeToAppearance(themeId).colorTheme === colorTheme) return {};
  const { accent, accentDark, onAccent } = optionOf(ACCENTS, colorTheme, "indigo");
  return { "--dw-accent": accent, "--dw-accent-dark": accentDark, "--dw-on-accent": onAccent };
}

function customAccentVariables(themeId: string, appearance: AppearanceState): Variables {
  const { customAccent: accent } = appearance;
  // Text that is not a six-digit hex colour sets nothing, so the accent chosen before it stays in
  // force.
  if (!accent || !isHexColor(accent)) return {};
  const onAccent = modeOf(themeId, appearance) === "light" ? "#ffffff" : "#000000";
  return { "--dw-accent": accent, "--dw-accent-dark": accent, "--dw-on-accent": onAccent };
}

function chatWidthOf({ chatWidth, chatWidthCustomPx: custom }: AppearanceState): string {
  // Both bounds are included, and null or a stored string fails the type test. 1000.4 gives
  // "1000px", while 300 falls back to the named width, such as "860px" for comfortable.
  const fits =
    typeof custom === "number" && custom >= CUSTOM_CHAT_WIDTH.min && custom <= CUSTOM_CHAT_WIDTH.max;
  return fits ? `${Math.round(custom)}px` : optionOf(CHAT_WIDTHS, chatWidth, "comfortable").px;
}

/** Which setting has a say in a custom theme's variable. */
const SETTING_OF: Readonly<Record<string, keyof OwnSettings>> = {
  "--dw-accent": "colorTheme",
  "--dw-accent-dark": "colorTheme",
  "--dw-on-accent": "colorTheme",
  "--dw-font-family": "fontFamily",
  "--dw-density": "density",
  "--dw-radius": "radius",
};

/**
 * Lets the user's own choice win over a custom theme. With own.density set, the theme's
 * --dw-density is dropped, but its --dw-bg stays, since no setting speaks for that name.
 */
const withoutOwn = (variables: Variables, own: OwnSettings): Variables =>
  Object.fromEntries(
    Object.entries(variables).filter(([name]) => {
      const setting = SETTING_OF[name];
      return !setting || own[setting] === undefined;
    }),
  );

/**
 * The order of the spreads is the order of precedence, as a later one overwrites the same name:
 * base settings, accent swatch, shadows, custom theme, and last the typed accent. A line height
 * that is not a number, or is 0, becomes the default.
 */
function variablesOf(themeId: string, appearance: AppearanceState, own: OwnSettings): Variables {
  const animation = optionOf(ANIMATIONS, appearance.animationStyle, "smooth");
  return {
    "--dw-font-scale": String(optionOf(FONT_SIZES, appearance.fontSize, "m").value),
    "--dw-font-family": optionOf(FONT_FAMILIES, appearance.fontFamily, "sans").stack,
    "--dw-density": String(optionOf(DENSITIES, appearance.density, "comfortable").scale),
    "--dw-chat-width": chatWidthOf(appearance),
    "--dw-chat-height": optionOf(CHAT_HEIGHTS, appearance.chatHeight, "full").height,
    "--dw-chat-font": optionOf(CHAT_FONT_SIZES, appearance.chatFontSize, "m").size,
    "--dw-radius": optionOf(RADII, appearance.radius, "medium").size,
    "--dw-line-height": String(Number(appearance.lineHeight) || DEFAULT_APPEARANCE.lineHeight),
    "--dw-bg-pattern": appearance.bgPattern || "none",
    "--dw-bg-pattern-opacity": String(appearance.bgPatternOpacity ?? DEFAULT_APPEARANCE.bgPatternOpacity),
    "--dw-anim-quick": animation.quick,
    "--dw-anim-normal": animation.normal,
    "--dw-anim-easing": animation.easing,
    "--dw-glow-on-focus": appearance.effectGlowOnFocus ? "1" : "0",
    ...accentVariables(themeId, appearance),
    ...optionOf(SHADOWS, appearance.shadowStyle, "soft"),
    ...withoutOwn(customThemeVariables(findCustomTheme(themeId)), own),
    ...customAccentVariables(themeId, appearance),
  };
}

/** Variables that only some looks set, and that the next one must not inherit. Pages own the others. */
const isOptionalVariable = (name: string) =>
  /^(color-scheme$|--dw-(accent|on-accent|shadow-|bg$|surface|border|text|muted|subtle|font-mono))/.test(
    name,
  );

/**
 * Can be called again at each change: it replaces what the last call left. `appearance` holds the
 * values to show, whereas `own` only tells which of them the user set, so that a custom theme does
 * not override those.
 */
export function applyAppearance(themeId: string, appearance: AppearanceState, own: OwnSettings): void {
  const { documentElement: root, body } = document;
  root.dataset.theme = themeId;
  body.dataset.theme = themeId;
  wearScheme(root, themeId);
  root.dataset.density = Object.hasOwn(DENSITIES, appearance.density) ? appearance.density : "comfortable";
  // A theme that the catalogue lacks, such as one the user made, takes the solid surface.
  root.dataset.surface = THEME_MAPPINGS.surface[THEMES_BY_ID.get(themeId)?.appearance.background ?? "solid"];

  // The style list is live and shrinks with each removal, so the names are copied first. This has
  // to come before the new variables are set, or it would remove them too.
  for (const name of Array.from(root.style).filter(isOptionalVariable)) root.style.removeProperty(name);
  for (const [name, value] of Object.entries(variablesOf(themeId, appearance, own)))
    root.style.setProperty(name, value);

  body.classList.toggle("light", modeOf(themeId, appearance) === "light");
  body.classList.toggle("high-contrast", appearance.highContrast === true);
  body.classList.toggle("reduce-motion", appearance.reduceMotion === true);
  // Goes through every key rather than adding the chosen one, so the class of the previous choice
  // is taken off. A value outside the keys leaves none of them on.
  const mark = (prefix: string, keys: string[], chosen: string) => {
    for (const key of keys) body.classList.toggle(`${prefix}-${key}`, key === chosen);
  };
  mark("dw-bg-pattern", BACKGROUND_PATTERNS, appearance.bgPattern);
  mark("accent", Object.keys(ACCENTS), appearance.colorTheme);
  mark("density", Object.keys(DENSITIES), appearance.density);
  mark("font", Object.keys(FONT_FAMILIES), appearance.fontFamily);
}
