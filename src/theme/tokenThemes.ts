/** The themes that pickers list. Their colours are the rules of ui/styles, found by the id. */
import type { ThemeMode } from "./options.ts";

/**
 * Knows only whether a theme is dark, not its traits. For an id that `THEMES_BY_ID` lacks, such as
 * `nord`, this is all that `themeToAppearance` has to go by, so such a theme sets the mode and
 * leaves the other settings alone.
 */
export interface TokenTheme {
  /**
   * Written unchanged into `data-theme` and compared exactly by `themeModeOf`, so its spelling has
   * to match the stylesheet's rule.
   */
  id: string;
  /**
   * For display only and no key: two entries are both called Midnight.
   */
  name: string;
  audience: "professional" | "neutral" | "family";
  /**
   * `themeModeOf` turns this into the mode, but asks `THEMES_BY_ID` first, so a built-in
   * definition of the same id decides. `themeAttributes` uses it for the colour scheme only where
   * the theme has tokens.
   */
  dark: boolean;
  /**
   * False takes a theme out of `PICKABLE_THEMES` but not out of `TOKEN_THEMES`, so a browser that
   * has `kids` stored still gets the mode light.
   */
  pickable: boolean;
  /**
   * Many entries have none, `terminal` among them, so whatever shows it must cope with undefined.
   */
  description?: string;
  /**
   * Light or dark only, unlike the category of a `ThemeDefinition`, which also knows specialty and
   * accessibility.
   */
  category?: ThemeMode;
  /** Values of --dw-… variables, for a theme that no stylesheet knows. */
  tokens?: Readonly<Record<string, string>>;
}

/**
 * One mode fills both `dark` and `category`, so the two agree unless the particulars say
 * otherwise. `kids`, with light, the audience family and pickable false, becomes dark false and
 * category light; `terminal` passes no particulars and is professional and pickable.
 */
function define(
  id: string,
  name: string,
  mode: ThemeMode,
  particulars: Partial<TokenTheme> = {},
): TokenTheme {
  // The particulars are spread last because they replace the defaults above them. Placed first,
  // they would lose to `pickable: true`, and every retired theme would show up in the pickers
  // again.
  return {
    id,
    name,
    audience: "professional",
    dark: mode === "dark",
    pickable: true,
    category: mode,
    ...particulars,
  };
}

/** Those that can't be picked stay because browsers have their ids stored. */
export const TOKEN_THEMES: readonly TokenTheme[] = [
  define("corvane-dark", "Corvane Dark", "dark", {
    description: "Deep neutral dark with violet accent — the AI workbench default",
  }),
  define("corvane-light", "Corvane Light", "light", {
    description: "Clean white surface with blue accent — the professional light theme",
  }),
  define("midnight", "Midnight", "dark", {
    description: "Deep navy with electric indigo — calm, focused, low-fatigue night work",
  }),
  define("rose-pine", "Rosé Pine", "dark", {
    description: "Warm mauve-rose dark — elegant, cozy, distinctive",
  }),
  define("forest-night", "Forest Night", "dark", {
    description: "Dark forest green with emerald accent — organic, calm, earthy",
  }),
  define("nord", "Nord", "dark", {
    description: "Arctic grey-blue with frost accent — cool, clean, Scandinavian",
  }),
  define("solarized-dark", "Solarized Dark", "dark", {
    description: "Warm amber tones with cyan accent — the classic developer dark theme",
  }),
  define("monokai", "Monokai", "dark", {
    description: "The iconic editor theme — warm dark base with vivid orange and rose accents",
  }),
  define("paper", "Paper", "light", {
    audience: "neutral",
    description: "Warm cream/sepia light theme — reading-focused, distraction-free, comfortable",
  }),
  define("material-ocean", "Material Ocean", "dark", {
    description: "Deep blue-grey Material Design inspired — precise, structured, tech",
  }),
  define("claude-warm-dark", "Midnight", "dark", { pickable: false }),
  define("chatgpt", "Minimal Dark", "dark", { pickable: false }),
  define("linear", "Indigo", "dark"),
  define("vercel", "Vercel", "dark", { pickable: false }),
  define("terminal", "Terminal", "dark"),
  define("cyberpunk", "Cyberpunk", "dark", { audience: "neutral", pickable: false }),
  define("notion-light", "Document", "light", { audience: "neutral", pickable: false }),
  define("apple-light", "Clean", "light", { audience: "neutral" }),
  define("corporate-light", "Corporate", "light", { pickable: false }),
  define("kids", "Kids Pastel", "light", { audience: "family", pickable: false }),
  define("branded-family", "Family", "light", { audience: "family", pickable: false }),
  define("branded-corporate", "Corporate Dark", "dark", { pickable: false }),
  define("vintage", "Vintage", "light", { audience: "neutral" }),
  define("brutalist", "Brutalist", "dark", { audience: "neutral", pickable: false }),
  define("glass", "Glass", "dark", { audience: "neutral", pickable: false }),
  define("high-contrast", "High Contrast", "light", { audience: "neutral" }),
  define("reader", "Reader", "light", { audience: "neutral" }),
  define("antigravity", "Antigravity", "dark"),
  define("corvane-warm", "Corvane Warm", "light", {
    description: "Warm sand light theme with amber accent — editorial warmth, comfortable reading",
  }),
  define("corvane-warm-dark", "Corvane Warm Dark", "dark", {
    description: "Deep warm dark with amber-orange accent — cozy, low-eye-strain dark default",
  }),
  define("corvane-linen", "Corvane Linen", "light", {
    description: "Indigo on warm linen — focused writing surface with a cultured, editorial feel",
  }),
  define("corvane-amber", "Corvane Amber", "light", {
    description: "Amber accent on warm cream — golden warmth with energetic focus",
  }),
  define("corvane-clay", "Corvane Clay", "light", {
    description: "Clay accent on earthy tan — textured, tactile, warm-toned creative surface",
  }),
  define("corvane-crv", "Corvane CRV", "light", {
    description: "Editorial black with indigo accent — sharp, high-contrast, newspaper-precise",
  }),
  define("corvane-architect", "Corvane Architect", "light", {
    description: "Clean white with indigo accent — minimal, structured, precision-tool aesthetic",
  }),
  define("corvane-hybrid-light", "Corvane Hybrid Light", "light", {
    description: "Warm parchment with rust accent — balanced light theme bridging warmth and precision",
  }),
  define("corvane-glass", "Corvane Glass", "dark", {
    description: "Dark indigo glassmorphism with violet accent — translucent, depth, premium feel",
  }),
  define("corvane-hybrid-dark", "Corvane Hybrid Dark", "dark", {
    description: "Warm dark with rust accent — a hybrid that bridges warm and neutral dark palettes",
  }),
];

/**
 * Filtered once when the module loads. It keeps the order of `TOKEN_THEMES`, so moving an entry
 * there moves it here as well. To look up a stored id, search the full list, since this one lacks
 * the retired themes.
 */
export const PICKABLE_THEMES: readonly TokenTheme[] = TOKEN_THEMES.filter((theme) => theme.pickable);

/** Spread on an element of class "themed", these dress it in a theme other than the page's, as for a preview. */
export const themeAttributes = ({ id, dark, tokens }: Pick<TokenTheme, "id" | "dark" | "tokens">) => ({
  "data-theme": id,
  "data-scheme": tokens && (dark ? "dark" : "light"),
  style: tokens && { colorScheme: dark ? "dark" : "light", ...tokens },
});
