/** The appearance settings, and the values that each of them can take. */

export const FONT_SIZES = {
  s: { label: "Small", value: 0.875 },
  m: { label: "Medium", value: 1 },
  l: { label: "Large", value: 1.125 },
  xl: { label: "X-large", value: 1.25 },
  xxl: { label: "Extra large", value: 1.5 },
} as const;

/**
 * The browser takes the first font in a stack that it has, so each ends in a generic family.
 */
export const FONT_FAMILIES = {
  system: { label: "System", stack: "system-ui, -apple-system, 'Segoe UI', sans-serif" },
  sans: { label: "Sans-serif", stack: "'Inter', system-ui, sans-serif" },
  serif: { label: "Serif", stack: "'Crimson Pro', 'Georgia', 'Cambria', 'Times New Roman', serif" },
  mono: { label: "Monospace", stack: "'JetBrains Mono', 'SF Mono', 'Menlo', monospace" },
} as const;

/**
 * `onAccent` is the ink for text on `accent`. Black on indigo reaches about 4.7:1 where white
 * stays just under 4.5; on slate it is white that passes, with about 4.8:1. Work it out again when
 * a colour changes.
 */
export const ACCENTS = {
  indigo: { label: "Indigo", accent: "#6366f1", accentDark: "#4f46e5", onAccent: "#000000" },
  emerald: { label: "Emerald", accent: "#10b981", accentDark: "#059669", onAccent: "#111111" },
  rose: { label: "Rose", accent: "#f43f5e", accentDark: "#e11d48", onAccent: "#111111" },
  amber: { label: "Amber", accent: "#f59e0b", accentDark: "#d97706", onAccent: "#111111" },
  violet: { label: "Violet", accent: "#8b5cf6", accentDark: "#7c3aed", onAccent: "#000000" },
  slate: { label: "Slate", accent: "#64748b", accentDark: "#475569", onAccent: "#ffffff" },
} as const;

/**
 * The key is what gets stored and matched, so a label can differ from it, as "Cozy" does, and be
 * reworded freely.
 */
export const DENSITIES = {
  compact: { label: "Compact", scale: 0.85 },
  comfortable: { label: "Comfortable", scale: 1 },
  spacious: { label: "Cozy", scale: 1.2 },
} as const;

/**
 * `px` holds any CSS length, not a number of pixels: `full` is a percentage.
 */
export const CHAT_WIDTHS = {
  narrow: { label: "Narrow", px: "720px" },
  comfortable: { label: "Comfortable", px: "860px" },
  wide: { label: "Wide", px: "1100px" },
  extraWide: { label: "Extra Wide", px: "1400px" },
  full: { label: "Full", px: "100%" },
} as const;

/**
 * Pixels, both ends included. A custom width outside them is ignored, not moved to the nearest
 * bound.
 */
export const CUSTOM_CHAT_WIDTH = { min: 480, max: 1800 } as const;

/**
 * The vh heights are shares of the window, but 100% is a share of the containing element.
 */
export const CHAT_HEIGHTS = {
  short: { label: "Short", height: "60vh" },
  medium: { label: "Medium", height: "80vh" },
  full: { label: "Full", height: "100%" },
} as const;

/** Relative, so that answers grow with the font size and with the browser's own larger text. */
export const CHAT_FONT_SIZES = {
  s: { label: "Small", size: "0.8125rem" },
  m: { label: "Medium", size: "0.9375rem" },
  l: { label: "Large", size: "1.0625rem" },
  xl: { label: "X-large", size: "1.1875rem" },
} as const;

export const RADII = {
  none: { label: "Square", size: "0px" },
  small: { label: "Subtle", size: "4px" },
  medium: { label: "Rounded", size: "8px" },
  large: { label: "Pill", size: "16px" },
} as const;

export type ThemeMode = "light" | "dark";
/**
 * These types follow the keys of their tables, so a new entry in a table is allowed here at once.
 */
export type FontSize = keyof typeof FONT_SIZES;
export type FontFamily = keyof typeof FONT_FAMILIES;
export type ColorTheme = keyof typeof ACCENTS;
export type Density = keyof typeof DENSITIES;
export type Radius = keyof typeof RADII;

/**
 * The types describe valid settings, but stored ones may hold anything, which is why they are
 * looked up through optionOf.
 */
export interface AppearanceState {
  /** Counts only while the theme has no mode of its own. */
  theme: ThemeMode | "auto";
  fontSize: FontSize;
  highContrast: boolean;
  fontFamily: FontFamily;
  colorTheme: ColorTheme;
  /** A typed hex colour. It holds over `colorTheme` until a swatch or a theme is chosen. */
  customAccent: string | null;
  density: Density;
  chatWidth: keyof typeof CHAT_WIDTHS;
  /**
   * Null leaves the width to `chatWidth`; a number within the bounds wins over it.
   */
  chatWidthCustomPx: number | null;
  chatHeight: keyof typeof CHAT_HEIGHTS;
  chatFontSize: keyof typeof CHAT_FONT_SIZES;
  radius: Radius;
  /**
   * Kept as text and turned into a number when it is applied.
   */
  lineHeight: string;
  reduceMotion: boolean;
  shadowStyle: "none" | "sharp" | "soft" | "glow";
  /**
   * Each pattern but "none" also needs its entry in BACKGROUND_PATTERNS, or its body class is
   * never set.
   */
  bgPattern: "none" | "scanlines" | "dots" | "grid" | "paper" | "grain";
  bgPatternOpacity: number;
  animationStyle: "none" | "quick" | "smooth" | "dramatic";
  effectGlowOnFocus: boolean;
}

/**
 * Readonly for the type checker only, so copy it before changing a value.
 */
export const DEFAULT_APPEARANCE: Readonly<AppearanceState> = {
  theme: "dark",
  fontSize: "m",
  highContrast: false,
  fontFamily: "sans",
  colorTheme: "indigo",
  customAccent: null,
  density: "comfortable",
  chatWidth: "comfortable",
  chatWidthCustomPx: null,
  chatHeight: "full",
  chatFontSize: "m",
  radius: "medium",
  lineHeight: "1.65",
  reduceMotion: false,
  shadowStyle: "soft",
  bgPattern: "none",
  bgPatternOpacity: 0.05,
  animationStyle: "smooth",
  effectGlowOnFocus: false,
};

export const INVALID_COLOR = "Enter a valid hex color (e.g. #ff6b35)";
/**
 * Exactly six digits: "#ff6b35" passes, "#f63" and a colour with alpha do not. The contrast
 * calculation reads the channels at fixed places and relies on this form.
 */
export const isHexColor = (text: string): boolean => /^#[0-9a-fA-F]{6}$/.test(text);

/**
 * False for "auto", which still has to be resolved to a mode.
 */
export const isThemeMode = (value: unknown): value is ThemeMode => value === "light" || value === "dark";

/** A table's entry. Keys come from storage and from the account, so an unknown one gives the fallback's. */
export function optionOf<Table extends object>(
  table: Table,
  key: unknown,
  fallback: keyof Table,
): Table[keyof Table] {
  // Object.hasOwn keeps inherited names such as "toString" from passing as entries. With
  // FONT_SIZES and the fallback "m", the key "huge" gives the entry with value 1.
  return table[typeof key === "string" && Object.hasOwn(table, key) ? (key as keyof Table) : fallback];
}
