/** A theme while it is being composed, the choices for it, and the tokens that it comes to. */

export const ACCENT_PALETTE = [
  { label: "Indigo", accent: "#6366f1", accentDark: "#4f46e5" },
  { label: "Violet", accent: "#8b5cf6", accentDark: "#7c3aed" },
  { label: "Rose", accent: "#f43f5e", accentDark: "#e11d48" },
  { label: "Amber", accent: "#f59e0b", accentDark: "#d97706" },
  { label: "Emerald", accent: "#10b981", accentDark: "#059669" },
  { label: "Cyan", accent: "#06b6d4", accentDark: "#0891b2" },
  { label: "Slate", accent: "#64748b", accentDark: "#475569" },
];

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

export const THEME_FONTS = [
  ["'Inter', system-ui, sans-serif", "Inter (default)"],
  ["system-ui, -apple-system, sans-serif", "System"],
  ["'Georgia', 'Crimson Pro', serif", "Serif"],
  ["'JetBrains Mono', 'Fira Code', monospace", "Monospace"],
] as const;

export const SURFACES = {
  dark: { bg: "#0a0b0d", surface: "#111318", surface2: "#181c22", border: "#1e2430" },
  light: { bg: "#f8f9fa", surface: "#ffffff", surface2: "#f1f3f5", border: "#dee2e6" },
};

export const NEW_DRAFT = {
  name: "",
  dark: true,
  accent: "#6366f1",
  accentDark: "#4f46e5",
  /** The accent is typed, not one of the palette. */
  hasCustomAccent: false,
  ...SURFACES.dark,
  radius: "8px",
  density: "0.9",
  fontFamily: THEME_FONTS[0][0] as string,
};

export type ThemeDraft = typeof NEW_DRAFT;

export function buildThemeTokens(draft: ThemeDraft): Record<string, string> {
  const { bg, surface, surface2, border } = draft.dark ? draft : SURFACES.light;
  return {
    "--dw-bg": bg,
    "--dw-surface": surface,
    "--dw-surface-2": surface2,
    "--dw-border": border,
    "--dw-text": draft.dark ? "#e8eaf0" : "#1a1b1e",
    "--dw-muted": draft.dark ? "#9099a8" : "#6c757d",
    "--dw-accent": draft.accent || NEW_DRAFT.accent,
    "--dw-accent-dark": draft.accentDark || NEW_DRAFT.accentDark,
    "--dw-font-family": draft.fontFamily,
    "--dw-density": draft.density,
    "--dw-radius": draft.radius,
  };
}
