/** Named bundles of appearance settings. A preset never changes the theme, even where one has the same id. */
import type { AppearanceState, ColorTheme, ThemeMode } from "./options.ts";

/**
 * None of these five has a key in SETTING_KEYS of themeStorage.ts, so a browser does not keep them
 * across a reload; they come back with the account's copy.
 */
type Effects = Pick<
  AppearanceState,
  "shadowStyle" | "bgPattern" | "bgPatternOpacity" | "animationStyle" | "effectGlowOnFocus"
>;

/**
 * The engine's setPreset takes off id, label and theme and publishes the rest as the user's own
 * settings. Font, density and colorTheme are required here, so every preset sets those three,
 * while an effect that is left out is not published.
 */
export type AppearancePreset = { id: string; label: string } & Pick<
  AppearanceState,
  "theme" | "colorTheme" | "fontFamily" | "density"
> &
  Partial<Effects>;

function define(
  id: string,
  label: string,
  theme: ThemeMode,
  colorTheme: ColorTheme,
  particulars: Partial<AppearancePreset> = {},
): AppearancePreset {
  // The particulars are spread last, so they win over the defaults: "linear" passes density
  // "compact" and gets that instead of "comfortable", but keeps "sans".
  return { id, label, theme, colorTheme, fontFamily: "sans", density: "comfortable", ...particulars };
}

/**
 * The const assertion keeps both values as literal types instead of widening them to string. Many
 * presets share this object, but define spreads it into a new one each time.
 */
const SOFT = { shadowStyle: "soft", animationStyle: "smooth" } as const;

/**
 * setPreset takes the first entry with a matching id, so ids must stay unique; an unknown id is
 * published without settings. Values such as "none", 0 and false do real work: after "terminal",
 * choosing "linear" turns the scanlines off, whereas "reader" names no effects and leaves them on.
 */
export const APPEARANCE_PRESETS: readonly AppearancePreset[] = [
  define("claude-warm-dark", "Midnight", "dark", "indigo"),
  define("chatgpt-clean", "Minimal Dark", "light", "emerald"),
  define("linear", "Indigo", "dark", "indigo", {
    density: "compact",
    shadowStyle: "soft",
    bgPattern: "none",
    bgPatternOpacity: 0,
    animationStyle: "smooth",
    effectGlowOnFocus: false,
  }),
  define("vercel", "Vercel", "dark", "slate", { density: "compact" }),
  define("terminal", "Terminal", "dark", "emerald", {
    fontFamily: "mono",
    density: "compact",
    shadowStyle: "none",
    bgPattern: "scanlines",
    bgPatternOpacity: 0.07,
    animationStyle: "none",
    effectGlowOnFocus: false,
  }),
  define("cyberpunk", "Cyberpunk", "dark", "rose", {
    fontFamily: "mono",
    shadowStyle: "glow",
    bgPattern: "scanlines",
    bgPatternOpacity: 0.04,
    animationStyle: "dramatic",
    effectGlowOnFocus: true,
  }),
  define("notion-light", "Document", "light", "slate"),
  define("apple-light", "Clean", "light", "indigo", {
    fontFamily: "system",
    shadowStyle: "soft",
    bgPattern: "none",
    bgPatternOpacity: 0,
    animationStyle: "smooth",
    effectGlowOnFocus: false,
  }),
  define("corporate-light", "Corporate", "light", "indigo", { density: "compact" }),
  define("kids-pastel", "Kids Pastel", "light", "rose", { density: "spacious" }),
  define("branded-family", "Family", "light", "amber"),
  define("branded-corporate", "Corporate Dark", "dark", "slate", { density: "compact" }),
  define("vintage", "Vintage", "light", "amber", {
    fontFamily: "serif",
    shadowStyle: "soft",
    bgPattern: "paper",
    bgPatternOpacity: 0.04,
    animationStyle: "smooth",
    effectGlowOnFocus: false,
  }),
  define("brutalist", "Brutalist", "light", "amber", {
    fontFamily: "mono",
    density: "compact",
    shadowStyle: "sharp",
    bgPattern: "none",
    bgPatternOpacity: 0,
    animationStyle: "none",
    effectGlowOnFocus: false,
  }),
  define("glass", "Glass", "dark", "violet"),
  define("high-contrast", "High Contrast", "light", "slate", { fontFamily: "system" }),
  define("reader", "Reader", "light", "slate", { fontFamily: "serif" }),
  define("corvane-warm", "Corvane Warm", "light", "amber", SOFT),
  define("corvane-linen", "Corvane Linen", "light", "indigo", SOFT),
  define("corvane-amber", "Corvane Amber", "light", "amber", SOFT),
  define("corvane-clay", "Corvane Clay", "light", "amber", SOFT),
  define("corvane-crv", "Corvane CRV", "light", "indigo", SOFT),
  define("corvane-architect", "Corvane Architect", "light", "indigo", SOFT),
  define("corvane-hybrid-light", "Corvane Hybrid Light", "light", "amber", SOFT),
  define("corvane-warm-dark", "Corvane Warm Dark", "dark", "amber", SOFT),
  define("corvane-glass", "Corvane Glass", "dark", "violet", {
    shadowStyle: "glow",
    animationStyle: "smooth",
  }),
  define("corvane-hybrid-dark", "Corvane Hybrid Dark", "dark", "amber", SOFT),
];
