/**
 * What each built-in theme brings besides its colours. A new theme goes into `tokenThemes.ts` and
 * `ui/styles/themes.css`.
 */
import type { ColorTheme, Density, FontFamily, FontSize, Radius, ThemeMode } from "./options.ts";

/** From a theme's traits to appearance settings. The first accent name of a colour theme stands for it. */
export const THEME_MAPPINGS = {
  surface: {
    solid: "flat",
    linen: "paper",
    sepia: "paper",
    paper: "paper",
    gradient: "gradient",
    glass: "glass",
  },
  accent: {
    amber: "amber",
    indigo: "indigo",
    cyan: "emerald",
    rose: "rose",
    emerald: "emerald",
    violet: "indigo",
    slate: "indigo",
    orange: "amber",
    pink: "rose",
    teal: "emerald",
    olive: "emerald",
    brown: "amber",
    plum: "indigo",
    green: "emerald",
  } satisfies Record<string, ColorTheme>,
  font: { inter: "sans", crimson: "serif", jetbrains: "mono", system: "sans" } satisfies Record<
    string,
    FontFamily
  >,
  radius: { sharp: "none", medium: "medium", soft: "large" } satisfies Record<string, Radius>,
} as const;

/**
 * Traits use the themes' own vocabulary, not that of the settings. `themeToAppearance` lays a
 * user's overrides over them and then translates accent, font and radius through `THEME_MAPPINGS`,
 * while mode, font size and density pass unchanged.
 */
export interface ThemeTraits {
  mode: ThemeMode;
  temperature: "cool" | "warm" | "neutral";
  /**
   * Must be a key of the mapping, so a new accent name needs its line there first. Several names
   * share one colour: violet gives the setting indigo. The way back in `legacyAppearanceToThemeId`
   * takes the first key with that colour, so emerald becomes cyan, and a dark emerald record ends
   * at the theme `glass`. Reordering the keys changes such results.
   */
  accent: keyof typeof THEME_MAPPINGS.accent;
  background: keyof typeof THEME_MAPPINGS.surface;
  fontFamily: keyof typeof THEME_MAPPINGS.font;
  fontSize: FontSize;
  /**
   * Also decides between themes of equal mode and accent when an old record is matched: light,
   * indigo and comfortable gives `corvane-linen`, whereas compact gives `corvane-light`.
   */
  density: Density;
  /**
   * Translated by name: sharp becomes none, and soft becomes large.
   */
  radius: keyof typeof THEME_MAPPINGS.radius;
  /**
   * Themes with true are left out of the search by accent and density, because a record with high
   * contrast has already been answered there by a fixed id.
   */
  highContrast: boolean;
  /**
   * No entry of `THEMES` sets it, so it becomes true only through a user's overrides.
   */
  reduceMotion: boolean;
}

export interface ThemeDefinition {
  /**
   * The literal type admits no other number; `define` fills it in, so entries don't state it.
   */
  schemaVersion: 1;
  /**
   * Has to be unique: `THEMES_BY_ID` would keep the last of two entries with one id, while a
   * search through `THEMES` meets the first.
   */
  id: string;
  name: string;
  description: string;
  /**
   * Says more than the mode does: `high-contrast-dark` is dark in its traits but belongs to
   * accessibility here.
   */
  category: "dark" | "light" | "specialty" | "accessibility";
  /** The theme of the other mode, to which "Match system color scheme" switches. */
  pair: string | null;
  /**
   * Holds every trait, since `define` fills the gaps; readers need no defaults of their own.
   */
  appearance: ThemeTraits;
}

/**
 * Mode and accent are missing because each theme has to state them. Without `as const` the values
 * would widen to plain strings and no longer fit the unions in `ThemeTraits`. A changed value
 * reaches every theme that doesn't state that trait, and also `dropBrought`, which would then
 * count the former value in an old record as the user's own.
 */
const USUAL_TRAITS = {
  temperature: "warm",
  background: "solid",
  fontFamily: "inter",
  fontSize: "m",
  density: "comfortable",
  radius: "medium",
  highContrast: false,
  reduceMotion: false,
} as const;

/**
 * The intersection keeps mode and accent required although the partial half lists them as
 * optional, so an entry without either does not compile.
 */
type Particulars = Pick<ThemeTraits, "mode" | "accent"> &
  Partial<ThemeTraits & Pick<ThemeDefinition, "category" | "pair">>;

/**
 * Takes category and pair out of the last argument; what remains are traits. `tokyo-night` states
 * only mode, accent and temperature, and so gets a comfortable density, medium corners, no pair
 * and the category dark. A pair is not derived from its counterpart: `sage` names `forest-night`,
 * and `forest-night` has to name `sage` itself.
 */
function define(
  id: string,
  name: string,
  description: string,
  { category, pair = null, ...traits }: Particulars,
): ThemeDefinition {
  // The theme's traits come last so that they win over the usual ones. Leave a trait out to get
  // the usual value; an explicit undefined would overwrite it.
  const appearance = { ...USUAL_TRAITS, ...traits };
  return { schemaVersion: 1, id, name, description, category: category ?? traits.mode, pair, appearance };
}

/**
 * The last resort of `legacyAppearanceToThemeId`, when no theme has the stored mode. It is a plain
 * string, so whoever renames that theme has to change it here too.
 */
export const DEFAULT_THEME_ID = "corvane-dark";

/** The order counts: an appearance of an earlier release becomes the first theme that fits it. */
export const THEMES: readonly ThemeDefinition[] = [
  define("corvane-dark", "Corvane Dark", "The house look by night", {
    mode: "dark",
    accent: "violet",
    pair: "corvane-light",
    temperature: "cool",
    density: "compact",
  }),
  define("corvane-light", "Corvane Light", "The house look by day", {
    mode: "light",
    accent: "indigo",
    pair: "corvane-dark",
    temperature: "cool",
    density: "compact",
  }),
  define("corvane-warm", "Corvane Warm", "Sand with an amber accent", {
    mode: "light",
    accent: "amber",
    pair: "corvane-warm-dark",
    background: "linen",
    radius: "sharp",
  }),
  define("paper", "Paper", "Cream pages and a serif for long reading", {
    mode: "light",
    accent: "amber",
    category: "specialty",
    pair: "catppuccin-mocha",
    background: "linen",
    fontFamily: "crimson",
    fontSize: "l",
    density: "spacious",
    radius: "soft",
  }),
  define("catppuccin-mocha", "Catppuccin Mocha", "Soft violet with a pink accent", {
    mode: "dark",
    accent: "pink",
    pair: "paper",
  }),
  define("sage", "Sage", "Pale green and quiet", {
    mode: "light",
    accent: "olive",
    pair: "forest-night",
    temperature: "cool",
  }),
  define("forest-night", "Forest Night", "Dark green and earthy", {
    mode: "dark",
    accent: "olive",
    pair: "sage",
  }),
  define("brutalist", "Brutalist", "Black lines on white, in a fixed-width type", {
    mode: "light",
    accent: "slate",
    category: "specialty",
    pair: "terminal-green",
    temperature: "neutral",
    fontFamily: "jetbrains",
    density: "compact",
    radius: "sharp",
  }),
  define("terminal-green", "Terminal Green", "Green on black, in a fixed-width type", {
    mode: "dark",
    accent: "green",
    category: "specialty",
    pair: "brutalist",
    temperature: "cool",
    fontFamily: "jetbrains",
    density: "compact",
    radius: "sharp",
  }),
  define("high-contrast-light", "High Contrast Light", "Black on white with strong outlines", {
    mode: "light",
    accent: "indigo",
    category: "accessibility",
    pair: "high-contrast-dark",
    temperature: "neutral",
    highContrast: true,
  }),
  define("high-contrast-dark", "High Contrast Dark", "White on black with strong outlines", {
    mode: "dark",
    accent: "indigo",
    category: "accessibility",
    pair: "high-contrast-light",
    temperature: "neutral",
    highContrast: true,
  }),
  define("tokyo-night", "Tokyo Night", "Night blue with a violet accent", {
    mode: "dark",
    accent: "violet",
    temperature: "cool",
  }),
  define("newspaper-sepia", "Newspaper Sepia", "Sepia pages and a serif", {
    mode: "light",
    accent: "brown",
    category: "specialty",
    background: "sepia",
    fontFamily: "crimson",
    density: "spacious",
    radius: "sharp",
  }),
  define("monokai-pro", "Monokai Pro", "Warm grey with an orange accent", {
    mode: "dark",
    accent: "orange",
    fontFamily: "jetbrains",
  }),
  define("synthwave-84", "Synthwave 84", "Purple with a pink accent", {
    mode: "dark",
    accent: "pink",
    temperature: "cool",
    background: "gradient",
  }),
  define("glass", "Glass", "Violet-black with soft corners", {
    mode: "dark",
    accent: "cyan",
    category: "specialty",
    temperature: "cool",
    background: "glass",
    radius: "soft",
  }),
  define("antigravity", "Antigravity", "Translucent surfaces over near black", {
    mode: "dark",
    accent: "teal",
    category: "specialty",
    temperature: "cool",
    background: "glass",
    fontFamily: "jetbrains",
    radius: "soft",
  }),
  define("dyslexia-friendly", "Dyslexia-Friendly", "Large type and wide spacing on cream", {
    mode: "light",
    accent: "indigo",
    category: "accessibility",
    background: "paper",
    fontFamily: "system",
    fontSize: "l",
    density: "spacious",
  }),
  define("corvane-warm-dark", "Corvane Warm Dark", "Warm black with an amber accent", {
    mode: "dark",
    accent: "amber",
    pair: "corvane-warm",
    radius: "sharp",
  }),
  define("corvane-linen", "Corvane Linen", "Indigo on linen", {
    mode: "light",
    accent: "indigo",
    background: "linen",
    radius: "sharp",
  }),
  define("corvane-amber", "Corvane Amber", "Amber on warm cream", {
    mode: "light",
    accent: "amber",
    radius: "sharp",
  }),
  define("corvane-clay", "Corvane Clay", "Clay on tan", {
    mode: "light",
    accent: "brown",
    background: "linen",
    radius: "sharp",
  }),
  define("corvane-crv", "Corvane CRV", "Black and indigo on white", {
    mode: "light",
    accent: "indigo",
    temperature: "neutral",
    radius: "sharp",
  }),
  define("corvane-architect", "Corvane Architect", "White, tight and square", {
    mode: "light",
    accent: "indigo",
    temperature: "neutral",
    density: "compact",
    radius: "sharp",
  }),
  define("corvane-hybrid-light", "Corvane Hybrid Light", "Rust on parchment", {
    mode: "light",
    accent: "brown",
    pair: "corvane-hybrid-dark",
    background: "linen",
  }),
  define("corvane-glass", "Corvane Glass", "Indigo-black with a violet accent", {
    mode: "dark",
    accent: "violet",
    category: "specialty",
    temperature: "cool",
    background: "glass",
  }),
  define("corvane-hybrid-dark", "Corvane Hybrid Dark", "Rust on warm black", {
    mode: "dark",
    accent: "brown",
    pair: "corvane-hybrid-light",
    radius: "sharp",
  }),
];

/**
 * Built once when the module loads, from the same objects as the list. A miss is normal:
 * `themeModeOf` then goes on to the token themes and the custom ones, and `themeToAppearance`
 * brings nothing but the mode.
 */
export const THEMES_BY_ID: ReadonlyMap<string, ThemeDefinition> = new Map(
  THEMES.map((theme) => [theme.id, theme]),
);
