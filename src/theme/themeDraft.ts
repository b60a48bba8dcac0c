/** A theme while it is being composed, the choices for it, and the tokens that it comes to. */
import { formatDecimal } from "#common/figures.ts";
import { contrastOf, inkOn, READABLE } from "./contrast.ts";
import { INVALID_COLOR, isHexColor } from "./options.ts";

/**
 * Both shades go into the tokens as they are. A new draft starts with the values of the first
 * entry.
 */
export const ACCENT_PALETTE = [
  { label: "Indigo", accent: "#6366f1", accentDark: "#4f46e5" },
  { label: "Violet", accent: "#8b5cf6", accentDark: "#7c3aed" },
  { label: "Rose", accent: "#f43f5e", accentDark: "#e11d48" },
  { label: "Amber", accent: "#f59e0b", accentDark: "#d97706" },
  { label: "Emerald", accent: "#10b981", accentDark: "#059669" },
  { label: "Cyan", accent: "#06b6d4", accentDark: "#0891b2" },
  { label: "Slate", accent: "#64748b", accentDark: "#475569" },
];

/**
 * The id is itself the CSS value that ends up in --dw-radius, so changing one changes the themes
 * built with it.
 */
export const THEME_RADII = [
  { id: "0px", label: "None" },
  { id: "4px", label: "Small" },
  { id: "8px", label: "Medium" },
  { id: "12px", label: "Large" },
  { id: "999px", label: "Full" },
];

export const THEME_DENSITIES = [
  { id: "0.75", label: "Compact" },
  { id: "0.9", label: "Comfortable" },
  { id: "1.1", label: "Spacious" },
];

/**
 * The first entry is the font of a new draft, so the order matters.
 */
export const THEME_FONTS = [
  ["'Inter', system-ui, sans-serif", "Inter (default)"],
  ["system-ui, -apple-system, sans-serif", "System"],
  ["'Georgia', 'Crimson Pro', serif", "Serif"],
  ["'JetBrains Mono', 'Fira Code', monospace", "Monospace"],
] as const;

/** What goes with a dark background, and with a light one. */
const SURFACES = {
  dark: {
    bg: "#0a0b0d",
    surface: "#111318",
    surface2: "#181c22",
    border: "#1e2430",
    text: "#e8eaf0",
    muted: "#9099a8",
  },
  light: {
    bg: "#f8f9fa",
    surface: "#ffffff",
    surface2: "#f1f3f5",
    border: "#dee2e6",
    text: "#1a1b1e",
    muted: "#6c757d",
  },
};

/** A muted text is small, but never the only one. */
const FAINTEST = 4;

/**
 * The casts widen the types, since ThemeDraft is derived from this object: without them surface
 * could not hold a string.
 */
export const NEW_DRAFT = {
  name: "",
  accent: "#6366f1",
  accentDark: "#4f46e5",
  /** The accent is typed, not one of the palette. */
  hasCustomAccent: false,
  bg: SURFACES.dark.bg,
  /** Until they are typed, surface and border go with the background. */
  surface: undefined as string | undefined,
  border: undefined as string | undefined,
  radius: "8px",
  density: "0.9",
  fontFamily: THEME_FONTS[0][0] as string,
};

export type ThemeDraft = typeof NEW_DRAFT;

/**
 * Picks the mode whose text reads better on the background: on #f8f9fa the light mode's text
 * reaches about 16:1, the dark mode's about 1.1:1. A background that is not a valid color scores 0
 * for both, and a tie gives dark.
 */
export const baseModeOf = ({ bg }: ThemeDraft): "dark" | "light" => {
  const readability = ({ text }: { text: string }) => (isHexColor(bg) ? contrastOf(bg, text) : 0);
  return readability(SURFACES.light) > readability(SURFACES.dark) ? "light" : "dark";
};

/**
 * The undefined fields are there on purpose: spread over a draft, they clear a typed surface and
 * border, which would otherwise stay.
 */
export const surfacesOf = (mode: "dark" | "light"): Partial<ThemeDraft> => ({
  bg: SURFACES[mode].bg,
  surface: undefined,
  border: undefined,
});

export function buildThemeTokens(draft: ThemeDraft): Record<string, string> {
  const usual = SURFACES[baseModeOf(draft)];
  // The defaults step in for undefined only; a half-typed color goes through and is left to
  // checkTheme.
  const { bg, surface = usual.surface, border = usual.border, accent, accentDark } = draft;
  // A typed surface serves for both levels; otherwise they differ, as #111318 and #181c22 do in
  // dark.
  const surface2 = draft.surface ?? usual.surface2;
  // One bad background is enough to give up the muted color. On #444444 the dark one reaches about
  // 3.4, below 4, so the normal text color is used.
  const isFaint = [bg, surface, surface2].some(
    (color) => isHexColor(color) && contrastOf(usual.muted, color) < FAINTEST,
  );
  return {
    "--dw-bg": bg,
    "--dw-surface": surface,
    "--dw-surface-2": surface2,
    "--dw-border": border,
    "--dw-text": usual.text,
    "--dw-muted": isFaint ? usual.text : usual.muted,
    "--dw-accent": accent,
    "--dw-accent-dark": accentDark,
    "--dw-on-accent": inkOn(accent),
    "--dw-font-family": draft.fontFamily,
    "--dw-density": draft.density,
    "--dw-radius": draft.radius,
  };
}

/** The sentence that refuses the theme, or nothing. */
export function checkTheme(draft: ThemeDraft): string | undefined {
  // Judges the finished tokens, so colors that were filled in are checked along with typed ones.
  const tokens = buildThemeTokens(draft);
  const colorOf = (name: string) => tokens[`--dw-${name}`] ?? "";
  // Has to come before the contrast check, which needs valid colors.
  if (!["bg", "surface", "border", "accent"].map(colorOf).every(isHexColor)) return INVALID_COLOR;
  // The text color follows from the background alone, so a typed surface can clash with it: white
  // under a dark background gives about 1.2:1 and is refused. If both fail, the background is
  // reported.
  for (const name of ["bg", "surface"]) {
    const ratio = contrastOf(colorOf("text"), colorOf(name));
    if (ratio < READABLE)
      return `Text on the ${name === "bg" ? "background" : "surface"} has a contrast ratio of ${formatDecimal(ratio)}:1, below WCAG AA (4.5:1). Choose both colors light, or both dark.`;
  }
  return undefined;
}
